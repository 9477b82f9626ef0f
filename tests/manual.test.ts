/*
 * Follows the way from the program into its manual: F1 offers the chapters, the chosen one opens
 * in a second page beside the program, and its pictures enlarge there. The Word edition is then
 * downloaded from the first page, which has stayed open throughout.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from './support.ts';

test('help leads to a chapter of the manual, whose pictures can be enlarged, and to its Word edition', async ({
  open,
}) => {
  const { page } = await open();
  await page.keyboard.press('F1');
  const [manual] = await Promise.all([
    page.context().waitForEvent('page'),
    page.getByRole('button', { name: '单点路口配时' }).click(),
  ]);
  const chapter = manual.locator('h1', { hasText: '单点路口配时' });
  // A small y means that the manual has scrolled to the chapter instead of opening at its top.
  await expect.poll(async () => (await chapter.boundingBox())?.y).toBeLessThan(100);

  const picture = manual.locator('figure img').nth(3);
  await picture.click();
  const enlarged = manual.locator('#lbi');
  expect(await enlarged.getAttribute('src')).toBe(await picture.getAttribute('src'));
  await enlarged.click();
  expect(await enlarged.isVisible()).toBe(false);

  const [word] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('link', { name: '下载 Word 版' }).click(),
  ]);
  expect(word.suggestedFilename()).toBe('Quilvane 用户手册.docx');
  // A .docx is a ZIP archive, and those begin with the bytes PK.
  expect(
    readFileSync(await word.path())
      .subarray(0, 2)
      .toString(),
  ).toBe('PK');
});
