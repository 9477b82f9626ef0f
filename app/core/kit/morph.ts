/**
 * Turns the content of an element into another one with as few changes as possible, so that whatever has a state of
 * its own stays: the focus and its caret, what was typed, scroll positions, open `<details>`, running transitions.
 */
import { groupBy } from './groups.ts';

/** A node stays itself as long as its id or `data-key`, else its tag and first class, are the same. */
function kindOf(node: Node): string {
  if (!(node instanceof Element)) return node.nodeName;
  const own = node.id || node.getAttribute('data-key') || node.getAttribute('data-live');
  return `${node.nodeName} ${own ? `= ${own}` : (node.getAttribute('class') ?? '').split(' ', 1)[0]}`;
}
const alike = (a: Node, b: Node): boolean => a.nodeName === b.nodeName && kindOf(a) === kindOf(b);

function takeAttributes(old: Element, next: Element): void {
  for (const { name, value } of next.attributes)
    if (old.getAttribute(name) !== value) old.setAttribute(name, value);
  if (old.attributes.length === next.attributes.length) return;
  for (const { name } of [...old.attributes])
    if (!next.hasAttribute(name) && !(name === 'open' && old instanceof HTMLDetailsElement))
      old.removeAttribute(name);
}

function morph(old: Node, next: Node): void {
  if (!(old instanceof Element && next instanceof Element)) {
    if (old.nodeValue !== next.nodeValue) old.nodeValue = next.nodeValue;
  } else if (!old.hasAttribute('data-live') && !old.isEqualNode(next)) {
    takeAttributes(old, next);
    morphContent(old, next);
  }
}

/**
 * `next` stays as it is. What is added, removed or moved lies between what is alike at the beginning and at the end.
 */
export function morphContent(old: Element, next: Element): void {
  const before = [...old.childNodes];
  const after = [...next.childNodes];
  let start = 0;
  let end = 0;
  const shorter = Math.min(before.length, after.length);
  while (start < shorter && alike(before[start], after[start])) start++;
  while (end < shorter - start && alike(before[before.length - 1 - end], after[after.length - 1 - end]))
    end++;

  const between = groupBy(before.slice(start, before.length - end), kindOf);
  const kept = after.map((node, i) => {
    if (i < start) return before[i];
    if (i >= after.length - end) return before[before.length - after.length + i];
    return between.get(kindOf(node))?.shift();
  });
  for (const nodes of between.values()) for (const node of nodes) old.removeChild(node);
  let at = old.firstChild;
  after.forEach((node, i) => {
    const own = kept[i];
    if (own && own === at) at = at.nextSibling;
    else old.insertBefore(own ?? node.cloneNode(true), at);
    if (own) morph(own, node);
  });
}
