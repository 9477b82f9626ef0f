/** Every control that looks like removing something is one of which a double click takes only the first click. */
import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { NO_DOUBLE_CLICK } from './no-double-click.ts';

test('no control that removes something takes a double click for two', () => {
  const files = readdirSync('app', { recursive: true, encoding: 'utf8' });
  const views = files.filter((file) => file.endsWith('.ts') && !file.endsWith('.test.ts'));
  const names = views.flatMap((file) => {
    const buttons =
      readFileSync(`app/${file}`, 'utf8').match(/<button(?:(?!<\/button>)[\s\S])*?(?=<\/button>)/g) ?? [];
    return buttons
      .filter((button) => /class="[^"]*\bdanger\b|>[^<]*(?:删|移除)|"(?:删除|移除)/.test(button))
      .flatMap((button) => /on\('click', '(\w+)'/.exec(button)?.[1] ?? []);
  });
  expect(names.length).toBeGreaterThan(20);
  expect(names.filter((name) => !NO_DOUBLE_CLICK.has(name))).toEqual([]);
});
