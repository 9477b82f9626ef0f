/** Browsers of closed networks are as old as their computers. They can't be had here, but what they lack can be taken away. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Page } from 'playwright-core';
import { expect, test } from './support.ts';

/**
 * The built page, not its source: what matters is what the browser is given in the end.
 */
const file = join(import.meta.dirname, '..', 'build', 'app', 'index.html');
const shown = (page: Page) => page.evaluate(() => document.body.innerText);

/** What browsers have learned since version 105. */
function forget(): void {
  // Runs inside the page and therefore uses nothing from outside the function. Two owners have no
  // global name that all browsers know, so they are reached through an instance: the prototype
  // shared by typed arrays, and the one shared by iterators.
  const lost: [owner: object | undefined, names: string[]][] = [
    [Array, ['fromAsync']],
    [Array.prototype, ['toReversed', 'toSorted', 'toSpliced', 'with']],
    [Object.getPrototypeOf(Uint8Array.prototype), ['toReversed', 'toSorted', 'with']],
    [Object, ['groupBy']],
    [Map, ['groupBy']],
    [Promise, ['withResolvers', 'try']],
    [Set.prototype, ['union', 'intersection', 'difference', 'isSubsetOf', 'isSupersetOf', 'isDisjointFrom']],
    [Object.getPrototypeOf(Object.getPrototypeOf([].values())), ['map', 'filter', 'some', 'every', 'find']],
    [
      Object.getPrototypeOf(Object.getPrototypeOf([].values())),
      ['take', 'drop', 'flatMap', 'reduce', 'toArray'],
    ],
    [String.prototype, ['isWellFormed', 'toWellFormed']],
    [URL, ['canParse', 'parse']],
    [AbortSignal, ['any']],
    [HTMLElement.prototype, ['popover', 'showPopover', 'hidePopover', 'togglePopover']],
    [Document.prototype, ['startViewTransition', 'caretPositionFromPoint']],
  ];
  // Deleting a name that the browser doesn't have does nothing, so the list may run ahead of the
  // browser in use.
  for (const [owner, names] of lost)
    for (const name of names) delete (owner as Record<string, unknown> | undefined)?.[name];
}

test('the oldest browser that fits shows every page', async ({ open }) => {
  const { page } = await open({ before: (page) => page.addInitScript(forget) });
  const tabs = page.locator('.tab-btn[data-click="switchTab"]:visible');
  for (let i = 0; i < (await tabs.count()); i++) await tabs.nth(i).click();
  const hint = page.locator('[title]:visible').first();
  // Read before the pointer arrives, so that the comparison doesn't depend on the attribute still
  // being there afterwards.
  const text = (await hint.getAttribute('title')) ?? '';
  await hint.hover();
  await expect.poll(() => page.locator('.tooltip').innerText()).toContain(text);
});

test('an older one says which is needed, and a page opened as a file how to start the program', async ({
  open,
}) => {
  const { page } = await open({
    signedOut: true,
    // The browser looks ahead, and fetches nothing from a file.
    allow: [/from origin 'null'/],
    // checkVisibility came with Chrome 105, so taking it away makes the browser look like one from
    // before.
    before: (page) =>
      page.addInitScript(() => delete (Element.prototype as Partial<Element>).checkVisibility),
  });
  expect(await shown(page)).toMatch(/版本过低.*\n+需要 105 或更高版本.*当前版本为 \d+/);
  expect(await shown(page)).toContain('"browser": "D:/Chrome/chrome.exe"');
  // The program's own script must not even be requested, as the old browser couldn't run it.
  expect(await page.locator('script[src]').count()).toBe(0);
  await page.goto(pathToFileURL(file).href);
  expect(await shown(page)).toContain('双击程序文件夹中的 Quilvane.exe');
  // Formatters like to modernise; the oldest browsers would then read nothing of it.
  const script = /<script>(.*?)<\/script>/s.exec(readFileSync(file, 'utf8'))?.[1];
  expect(script).toContain('function quilvaneFits');
  // A single piece of newer syntax would stop the whole script from being parsed, and with it the
  // message for the old browser.
  expect(script).not.toMatch(/=>|\b(const|let|class)\b|`|\?\.|\?\?|,\s*\)/);
});

test('a page whose script has been taken away says so', async ({ open }) => {
  const { page } = await open({
    signedOut: true,
    allow: [/ERR_FAILED/],
    // Set up before the page loads. The page itself still arrives, and has to notice without its
    // main script that this is missing.
    before: (page) => page.route('**/assets/index-*.js', (route) => route.abort()),
  });
  expect(await shown(page)).toMatch(/程序文件缺失或损坏.*\n+.*安全软件/);
});
