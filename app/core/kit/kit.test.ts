/*
 * Registers three small operations and uses them to check how markup is escaped, how a control
 * carries its call, and how the registry wraps, survives failures and refuses a second definition.
 * The registry is shared by the tests, and the wrapper put around kitPolite stays on after its
 * test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { on, value } from './events.ts';
import { html } from './markup.ts';
import { attempt, define, failures, qv, wrap } from './registry.ts';

const kit = {
  kitGreet(name: string, polite?: boolean): string {
    // Goes through qv instead of calling the neighbour directly, so that wrappers of kitPolite
    // take part.
    return polite ? qv.kitPolite(name) : `hi ${name}`;
  },
  kitPolite(name: string): string {
    return `good day, ${name}`;
  },
  kitBroken(): void {
    throw new Error('broken');
  },
};
type Kit = typeof kit;
declare module './registry.ts' {
  interface Registry extends Kit {}
}

define(kit);
beforeEach(() => {
  // Empties the imported array in place; the registry goes on writing to the same one.
  failures.length = 0;
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

test('markup escapes every insertion but markup, in text and attributes', () => {
  const name = `<img src=x onerror="alert('1')">&`;
  // null and false leave nothing, while 0 is printed; the inner html is markup already and isn't
  // escaped twice.
  expect(html`<b title="${name}">${[name, null, false, 0]}</b>${html`<i>${'<'}</i>`}`.text).toBe(
    '<b title="&lt;img src=x onerror=&quot;alert(&#39;1&#39;)&quot;&gt;&amp;">&lt;img src=x onerror=&quot;alert(&#39;1&#39;)&quot;&gt;&amp;0</b><i>&lt;</i>',
  );
});

test('a control carries its operation and arguments, also awkward ones', () => {
  const text = html`<input${on('change', 'kitGreet', `a"b'<`)}>`.text;
  expect(text).toContain('data-change="kitGreet"');
  // JSON puts a backslash before the quote first, then the quote itself is escaped for the
  // attribute.
  expect(text).toContain('data-change-args="[&quot;a\\&quot;b&#39;&lt;&quot;]"');
  expect(on('input', 'kitGreet', value, true).text).toContain('{&quot;$&quot;:&quot;value&quot;},true');
});

test('wrappers run for calls made inside the same module, and go on once', () => {
  const log: string[] = [];
  const guard = () =>
    wrap('kitPolite', 'guard', (next) => (name) => {
      log.push(name);
      return next(name.toUpperCase());
    });
  // The second wrap under the same label is refused, hence the single log entry below.
  expect([guard(), guard()]).toEqual([true, false]);
  expect(qv.kitGreet('ann', true)).toBe('good day, ANN');
  expect(log).toEqual(['ann']);
});

test('attempt survives failures and keeps them for the tests', () => {
  expect(attempt('kitBroken')).toBeUndefined();
  expect(failures.map((f) => f.name)).toEqual(['kitBroken']);
});

test('a name belongs to one module', () => {
  // The same function may be defined again; only a different one under a taken name throws.
  expect(() => define({ kitBroken: kit.kitBroken })).not.toThrow();
  expect(() => define({ kitBroken: () => {} })).toThrow('kitBroken is defined twice');
});
