/** The first task of a new user: a junction from the empty form to the list, by mouse and keyboard. */
import { expect, test } from './support.ts';

test('a new junction is found in the list with its cycle, whatever comes between', async ({ open }) => {
  const { page } = await open({ work: { lines: [], currentLineId: null } });
  const button = (name: string) => page.getByRole('button', { name });
  const tab = () => page.locator('.tab-btn[data-tab="spot"]').click();
  const cycle = () => page.locator('#spotPhaseTable tfoot b').innerText();
  const list = page.locator('#spotHomeList');

  await tab();
  await button('＋ 新建单点路口').click();
  await button('✓ 确定').click();
  await button('十字路口').click();
  for (const [arm, flow] of Object.entries({ N: '300', E: '520', S: '280', W: '480' })) {
    await page.locator(`#sw_flow_${arm}`).fill(flow);
  }
  // Closing the wizard half-way and saving keeps what was typed.
  await page.locator('#spotNewWizard .close-btn').click();
  await button('保存并退出').click();
  const designed = await cycle();
  expect(await page.locator('#spotFlow').textContent()).toContain('520');

  // Nothing is lost by a restart, and the next junction doesn't take the place of this one unasked.
  await page.reload();
  await tab();
  await button('＋ 新建单点路口').click();
  await button('取消').last().click();
  await button('继续配时').click();
  expect(await cycle()).toBe(designed);
  await page.locator('#spotJnameTop').fill('民生路与张杨路');
  await button('← 返回路口列表').click();
  await button('保存并离开').click();
  expect(await list.innerText()).toContain('民生路与张杨路');
  expect(await button('继续配时').count()).toBe(0);

  await page.reload();
  await tab();
  await list.getByRole('button', { name: '优化' }).click();
  expect(await page.locator('#spotCalcName').innerText()).toBe('民生路与张杨路');
  expect(await cycle()).toBe(designed);
}, 90_000);
