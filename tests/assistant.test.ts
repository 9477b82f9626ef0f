/** AI 监控助手: questions to a model that the test plays, and what the page answers without one. */
import { copyFileSync, readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { SpotDesign } from '../app/core/model/spot.ts';
import { type ModelService, type Piece, startModelService } from '../services/model-service.ts';
import { test as base, expect } from './support.ts';

/**
 * Only the browser has this object: callbacks given to page.evaluate are sent to the page as
 * source and run there. They see qv but nothing of the test's scope, so values from a test have to
 * go in as an argument.
 */
declare const qv: Registry;

/**
 * Each test that names the fixture gets a service of its own, so what it sets in write, refuse or
 * models cannot reach the next test.
 */
const test = base.extend<{ model: ModelService }>({
  // biome-ignore lint/correctness/noEmptyPattern: vitest reads the wanted fixtures from the pattern
  model: async ({}, use) => {
    const model = await startModelService();
    // The page is expected to offer three of these four. The disabled one must stay out of the
    // list, and TURBO-2 is chosen at first although it comes last.
    model.models = [
      { id: 'deep-thinker' },
      { id: 'off-chat', disabled: true },
      { id: 'image-flash' },
      { id: 'TURBO-2' },
    ];
    await use(model);
    // Some tests have already closed the service when this runs, so a second close must do no
    // harm.
    await model.close();
  },
});

/**
 * Returns once the key is pressed and waits for no answer, so callers poll for what they expect.
 */
const ask = async (page: Page, question: string) => {
  await page.locator('#monitorAiInput').fill(question);
  await page.locator('#monitorAiInput').press('Enter');
};
/**
 * Questions and answers are both bubbles, in the order of the conversation.
 */
const bubbles = (page: Page) => page.locator('.monitor-ai-message');
const last = (page: Page) => bubbles(page).last();
/**
 * Runs of line breaks count as one, so expected texts need not know the gaps between blocks:
 * "a\n\nb" reads as "a\nb".
 */
const text = async (page: Page) => (await last(page).innerText()).replace(/\n+/g, '\n').trim();

/** Speaks one piece each time the test says so, and ends with null. */
function prompter() {
  // A queue, so that pieces said before the model is asked are kept until write reads them.
  const said: (Piece | null)[] = [];
  // Does nothing until write is waiting, which lets say be called first.
  let heard = () => {};
  return {
    say(piece: Piece | string | null) {
      said.push(typeof piece === 'string' ? { content: piece } : piece);
      // Wakes a waiting write. If it is awake already, the call has no effect and the piece waits
      // in the queue.
      heard();
    },
    async *write(): AsyncGenerator<Piece> {
      for (;;) {
        // Looks at the queue again after each waking, and waits only while it is empty.
        while (!said.length)
          await new Promise<void>((done) => {
            heard = done;
          });
        const piece = said.shift();
        // The null has left the queue by now, so the same prompter can write a further answer
        // later.
        if (!piece) return;
        yield piece;
      }
    },
  };
}

test('an answer appears as it is written, and stopping it stops the model', async ({ open, model }) => {
  // The unit's service knows the model, and the desktop only the service.
  const unit = await open({ config: model.config });
  const { page } = await open({ config: { cloudUpstream: unit.url } });
  const select = page.locator('#aiModelSel');
  // The list comes through two servers after the page has opened, so it is polled for.
  await expect
    .poll(() => select.locator('option').allTextContents())
    .toEqual(['deep-thinker', 'image-flash', 'TURBO-2']);
  expect(await select.inputValue()).toBe('TURBO-2');

  const first = prompter();
  model.write = first.write;
  await ask(page, '早高峰怎么配时');
  first.say('周期 **120');
  // A bold mark that is still open is shown as it was written; it turns into bold text when the
  // closing one arrives with the next piece.
  await expect.poll(() => text(page)).toBe('周期 **120');
  // The tag must appear as plain text and not become an element, while the fence lines around the
  // code disappear.
  first.say(' s** <i>\n```\n东西 40s\n```');
  await expect.poll(() => text(page)).toBe('周期 120 s <i>\n东西 40s');
  expect(await last(page).locator('b').textContent()).toBe('120 s');
  first.say(null);
  // The button reads 发送 again only when no answer is under way; until then it reads 停止.
  await page.getByRole('button', { name: '发送' }).waitFor();

  const second = prompter();
  model.write = second.write;
  await page.locator('#monitorAiInput').fill('再短一些');
  // The button changes to 停止 under the pointer, and the second click must not stop the answer that
  // the first one asked for.
  await page.getByRole('button', { name: '发送' }).dblclick();
  second.say('好');
  await expect.poll(() => text(page)).toBe('好');
  // Without the leading message there remain the first question, its answer and the new question,
  // which the double click has sent once.
  expect(model.asked[1].messages.slice(1).map(({ role }) => role)).toEqual(['user', 'assistant', 'user']);
  await page.getByRole('button', { name: '停止' }).click();
  await expect.poll(() => text(page)).toBe('已停止。');
  // The stop has to travel through the desktop and the unit to the model, not just change the text
  // on the page.
  await expect.poll(() => model.writing).toBe(0);

  // The stopped answer is not remembered.
  model.write = first.write;
  // The first prompter serves again. Its queue is empty, so this answer stays silent until
  // something is said below.
  await ask(page, '第三问');
  await expect.poll(() => model.asked.length).toBe(3);
  expect(model.asked[2].messages.map(({ content }) => content)).not.toContain('好');

  // Written while another tab is open, it is there when the user comes back.
  await page.evaluate(() => qv.switchTab('archive'));
  // Sixty line breaks make the answer higher than the panel, so that the scroll position matters.
  first.say('\n'.repeat(60));
  await expect.poll(() => last(page).locator('br').count()).toBe(60);
  await page.evaluate(() => qv.switchTab('monitor'));
  // How many pixels of the conversation lie below the visible part: 0 at the very end. The limit
  // of 2 leaves room for fractions of a pixel.
  const hidden = () =>
    page.locator('#monitorAiMessages').evaluate((e) => e.scrollHeight - e.scrollTop - e.clientHeight);
  await expect.poll(hidden).toBeLessThan(2);
});

test('an answer that runs away can be stopped, and one that was cut off says so', async ({ open, model }) => {
  const { page } = await open({ config: model.config });
  await expect.poll(() => page.locator('#aiModelSel').inputValue()).toBe('TURBO-2');
  model.write = async function* () {
    yield { content: '```\n' };
    // Never ends by itself; only a stop from the page can finish this answer.
    for (let n = 0; ; n++) {
      // Nine pieces make one line of 17 characters: a line break when n is a multiple of 9, then
      // eight times 东西.
      yield { content: n % 9 ? '东西' : '\n' };
      // A timer lets the process do its other work, such as handling the stop. Without it the loop
      // might go on from one resolved promise to the next and leave no turn for anything else.
      if (n % 200 === 0) await new Promise((done) => setTimeout(done));
    }
  };
  await ask(page, '早高峰怎么配时');
  // At 17 characters for nine pieces, this is reached after some 10,600 pieces.
  await expect.poll(async () => (await text(page)).length).toBeGreaterThan(20_000);
  // The fence is never closed here, and its marks must be hidden all the same.
  expect(await text(page)).not.toContain('`');
  await page.getByRole('button', { name: '停止' }).click();
  await expect.poll(() => text(page)).toBe('已停止。');

  model.write = async function* () {
    yield { content: '周期 120 s，' };
    // The model reports that it ran into its length limit. The text so far is kept, with a notice
    // below it.
    yield { finish_reason: 'length' };
  };
  await ask(page, '再短一些');
  await expect.poll(() => text(page)).toMatch(/^周期 120 s，\n回答在此中断/);
});

test('two answers at once stop together, and a new conversation hears nothing of them', async ({
  open,
  model,
}) => {
  const { page } = await open({ config: model.config });
  await expect.poll(() => page.locator('#aiModelSel').inputValue()).toBe('TURBO-2');
  const [a, b] = [prompter(), prompter()];
  model.write = a.write;
  await ask(page, '甲问');
  // The first question must have reached the model before write is replaced, or b could be the one
  // to answer it.
  await expect.poll(() => model.writing).toBe(1);
  model.write = b.write;
  await ask(page, '乙问');
  a.say('甲答');
  b.say('乙答');
  // Both answers grow at the same time, so each is looked for anywhere among the bubbles.
  await expect.poll(() => bubbles(page).allInnerTexts()).toEqual(expect.arrayContaining(['甲答', '乙答']));
  a.say(null);
  // One answer has ended and the other goes on, so there is still something to stop.
  await expect.poll(() => model.writing).toBe(1);
  await page.getByRole('button', { name: '停止' }).click();
  await page.getByRole('button', { name: '发送' }).waitFor();
  // Each answer stands under its own question. The one that had ended before the stop keeps its
  // text; only the open one is replaced.
  expect((await bubbles(page).allInnerTexts()).slice(-4)).toEqual(['甲问', '甲答', '乙问', '已停止。']);

  const c = prompter();
  model.write = c.write;
  await ask(page, '丙问');
  c.say('丙');
  await expect.poll(() => text(page)).toBe('丙');
  await page.getByRole('button', { name: '新建' }).click();
  // Starting a new conversation also ends the answer that the old one was waiting for.
  await expect.poll(() => model.writing).toBe(0);
  expect(await bubbles(page).allInnerTexts()).toEqual(['已新建对话。问操作、要评价，或点下方按钮。']);
  await ask(page, '丁问');
  // The latest request is polled, because until the new one arrives it is still that of 丙问.
  // Nothing of the three earlier questions may come along.
  await expect.poll(() => model.asked.at(-1)?.messages.slice(1)).toEqual([{ role: 'user', content: '丁问' }]);
});

test('a model that only thinks leaves the user with quick steps', async ({ open, model }) => {
  // The clock has to be in place before the page sets its timers; the waits below then pass at
  // once.
  const { page } = await open({ config: model.config, before: (p) => p.clock.install() });
  await expect.poll(() => page.locator('#aiModelSel').inputValue()).toBe('TURBO-2');
  const thinker = prompter();
  model.write = thinker.write;
  await page.getByRole('button', { name: '单点优化怎么做' }).click();
  // Thoughts come in two ways: in a field of their own, or in the text behind a mark. The mark is
  // cut in two here, so it has to be recognised across pieces.
  thinker.say({ reasoning_content: '让我想想' });
  thinker.say('<thi');
  thinker.say('nk>再想想');
  await page.clock.runFor(3000);
  // The number of seconds is left open, since the installed clock also runs on between the jumps.
  expect(await text(page)).toMatch(/^正在思考… \d+s$/);
  await page.clock.runFor(10_000);
  // After 13 seconds without an answer the quick steps appear, although the model has not
  // finished.
  expect(await text(page)).toContain('先给速查步骤');
  thinker.say(null);
  // With nothing but thoughts at the end, the quick steps stay and now open the text.
  await expect.poll(() => text(page)).toMatch(/^配时五步/);
});

test('an answer takes the place of the thought before it, which the model never reads again', async ({
  open,
  model,
}) => {
  const { page } = await open({ config: model.config });
  await expect.poll(() => page.locator('#aiModelSel').inputValue()).toBe('TURBO-2');
  const thinker = prompter();
  model.write = thinker.write;
  await ask(page, '早高峰怎么配时');
  // Some models leave out the mark with which a thought begins.
  thinker.say('想'.repeat(5000));
  // Nothing has yet shown this to be a thought, so all 5,000 characters are on display as if they
  // were the answer.
  await expect.poll(async () => (await text(page)).length).toBeGreaterThan(4999);
  thinker.say('</thi');
  // The closing mark, again in two pieces, turns everything before it into a thought, and only
  // what follows remains.
  thinker.say('nk>\n\n周期 120 s');
  await expect.poll(() => text(page)).toBe('周期 120 s');
  thinker.say(null);
  await page.getByRole('button', { name: '发送' }).waitFor();
  await ask(page, '再短一些');
  thinker.say('<think>想');
  // The limit strikes in the middle of the thought, so there is no answer to keep, and the page
  // says so.
  thinker.say({ finish_reason: 'length' });
  thinker.say(null);
  await expect.poll(() => text(page)).toMatch(/^模型未返回正文/);
  // The last message is the new question and the one before it the first answer, without the
  // thought or the blank lines.
  expect(model.asked[1].messages.at(-2)?.content).toBe('周期 120 s');
});

test('a model that wants questions and answers to alternate answers each question', async ({
  open,
  model,
}) => {
  const { page } = await open({ config: model.config });
  await expect.poll(() => page.locator('#aiModelSel').inputValue()).toBe('TURBO-2');
  // Leaves out the leading message, so that the conversation counts from index 0.
  model.write = async function* ([, ...messages]) {
    // Questions left unanswered arrive in one message with the new one, which is its last line.
    const question = messages.at(-1)!.content.split('\n').at(-1);
    // Never settles, so this question gets no answer until the user stops it.
    if (question === '停') await new Promise(() => undefined);
    // Even places must hold questions and odd ones answers. Two questions in a row, at 0 and 1,
    // would bring the refusal.
    const alternate = messages.every(({ role }, i) => role === (i % 2 ? 'assistant' : 'user'));
    yield { content: alternate ? `答${question}` : '拒绝' };
  };
  await ask(page, '各条干线怎么样');
  await ask(page, '停');
  await page.getByRole('button', { name: '停止' }).click();
  // Twelve rounds make a history of more than twenty messages, and the order must hold at every
  // length on the way.
  for (let n = 1; n <= 12; n++) {
    await ask(page, `第${n}问`);
    await expect.poll(() => text(page)).toBe(`答第${n}问`);
    // The text can be complete before the answer has ended; the next question waits for the end.
    await page.getByRole('button', { name: '发送' }).waitFor();
  }
  // The second request already carries the third question, so one of the first two was never sent
  // by itself. Neither has an answer from the model, and both join the next question in one
  // message.
  expect(model.asked[1].messages[1].content).toBe('各条干线怎么样\n\n停\n\n第1问');
});

test('a model that takes no temperature but its own answers, stops, and writes the text of a report', async ({
  open,
  model,
}) => {
  const { page } = await open({ config: model.config });
  await expect.poll(() => page.locator('#aiModelSel').inputValue()).toBe('TURBO-2');
  // Returns an error as long as a temperature is given, and undefined, which accepts the request,
  // when there is none.
  model.refuse = ({ temperature }) =>
    temperature === undefined ? undefined : { message: 'Only 1 is allowed.', param: 'temperature' };
  const author = prompter();
  model.write = author.write;
  await ask(page, '早高峰怎么配时');
  author.say('周期 120 s');
  await expect.poll(() => text(page)).toBe('周期 120 s');
  author.say(null);
  await page.getByRole('button', { name: '发送' }).waitFor();
  // One question led to two requests: the first with 0.4 was refused, and the page repeated it
  // without a temperature.
  expect(model.asked.map(({ temperature }) => temperature)).toEqual([0.4, undefined]);

  // The author has nothing more to say, so this answer stays open for the stop.
  await ask(page, '再短一些');
  await expect.poll(() => model.writing).toBe(1);
  await page.getByRole('button', { name: '停止' }).click();
  await expect.poll(() => text(page)).toBe('已停止。');
  await expect.poll(() => model.writing).toBe(0);

  const writer = prompter();
  model.write = writer.write;
  // Said before the report asks for it; the queue holds it until then.
  writer.say('===CH1===\n甲');
  writer.say(null);
  // Waiting starts before the click, since a quick download would otherwise be missed.
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: '导出 Word' }).click();
  expect(readFileSync(await (await download).path(), 'utf8')).toContain('由大模型撰写');
});

test('a question is sent with the figures of what it names, and offline the answer says whose they are', async ({
  open,
  model,
}) => {
  const { page } = await open({ config: model.config });
  await expect.poll(() => page.locator('#aiModelSel').inputValue()).toBe('TURBO-2');
  // Asks, and returns the last message of the request that this led to. The count is taken first,
  // and a question that the page answered by itself would fail here.
  const told = async (question: string) => {
    const count = model.asked.length;
    await ask(page, question);
    await expect.poll(() => model.asked.length).toBe(count + 1);
    return model.asked[count].messages.at(-1)!.content;
  };
  // A question that names no junction or arterial goes out unchanged.
  expect(await told('早高峰怎么配时')).toBe('早高峰怎么配时');
  // Read from the page, so the expectation follows the example data when that changes.
  const C = await page.evaluate(() => qv.monitorLinePlans()[0].cycleTime);
  expect(await told('杨高中路周期多少')).toContain(`公共周期：${Math.round(C)} s`);
  // Those of the plan that is loaded, which may not be the one asked about.
  await page.evaluate(() => {
    for (const [C, start, end] of [
      ['90', '07:00', '09:00'],
      ['110', '17:00', '19:00'],
    ]) {
      qv.onCommonCycleChange(C);
      // Changes the schedule in place, and has to come before the plan is saved with it.
      Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { start, end });
      qv.saveCurrentPlanExec();
    }
    // Loads the plan of 90 s for the morning, while the question below is about the evening peak.
    qv.applyPlan(0);
    qv.switchTab('monitor');
  });
  // The model gets the figures of the loaded plan together with the warning that from 17:00 to
  // 19:00 another one runs with 110 s.
  expect(await told('杨高中路晚高峰周期多少')).toMatch(
    /公共周期：90 s[\s\S]+运行时段：\S+ 07:00–09:00；17:00–19:00 按本干线周期 110s 的另一方案运行/,
  );
  const arm = { name: '', crossLen: 20, lanes: [{ t: 'straight', q: 300 }] };
  // Only the first arm has a name; the others must be called by their place, as 进口2 and 进口3. Three
  // arms with one lane of 300 each make the expected 900 on 3 lanes.
  const carms = [0, 90, 200].map((ang, i) => ({ ...arm, ang, name: i ? '' : '环湖路' }));
  const plan = { ...spotDefault(), type: 'custom', carms } as SpotDesign;
  await page.evaluate((plan) => {
    qv.state.spotLedger.push({ id: 'e9', name: '三岔口', city: qv.state.city, plan });
  }, plan);
  expect(await told('评价三岔口')).toContain(
    '环湖路 300 pcu/h（1 车道）；进口2 300 pcu/h（1 车道）；进口3 300 pcu/h（1 车道）；总需求 900 pcu/h，3 条车道',
  );
  // Takes the junction out again, so that the questions below cannot find it.
  await page.evaluate(() => qv.state.spotLedger.pop());

  // A blank template is nobody's answer.
  await page.getByRole('button', { name: '快速创建模板' }).click();
  await page.evaluate(() => qv.switchTab('monitor'));
  // Closed before the reload, so the page starts with no model to reach.
  await model.close();
  await page.reload();
  await ask(page, '评价一下模板-新建路口');
  // The question names the template exactly, yet the answer says that nothing was found and whose
  // figures it shows in its place.
  await expect.poll(() => text(page)).toMatch(/没有找到已有的路口或干线名称，以下是「杨高中路与/);
});

test('a service without a model says so, and a late list leaves the choice that was made', async ({
  open,
  model,
}) => {
  const { models } = model;
  // A list with nothing but a disabled model counts as empty.
  model.models = [{ id: 'off-chat', disabled: true }];
  const { page } = await open({ config: model.config });
  await expect.poll(() => text(page)).toContain('没有提供可用的模型');
  expect(await page.locator('#monitorAiMessages').innerText()).not.toContain('个模型可用');
  await ask(page, '单点优化怎么做');
  await expect.poll(() => text(page)).toContain('配时五步');
  model.models = models;
  await page.getByRole('button', { name: '重试获取模型' }).click();
  await expect.poll(() => page.locator('#aiModelSel').inputValue()).toBe('TURBO-2');
  await page.locator('#aiModelSel').selectOption('deep-thinker');
  // Fetching the list again must not bring back TURBO-2, the choice of the page itself.
  await page.evaluate(() => qv.refreshAIModels());
  expect(await page.locator('#aiModelSel').inputValue()).toBe('deep-thinker');
});

test("a second click ends the wait for the text of a report, which is its own user's alone", async ({
  open,
  model,
}) => {
  const { page } = await open({ config: model.config });
  await expect.poll(() => page.locator('#aiModelSel').inputValue()).toBe('TURBO-2');
  // Collects the downloads of the whole test, so that one too many shows at the end.
  const names: string[] = [];
  page.on('download', (download) => names.push(download.suggestedFilename()));
  const button = page.getByRole('button', { name: '导出 Word' });

  // This model never says a word, so the report would go on waiting for it.
  model.write = prompter().write;
  await button.click();
  // The second click can only end a wait that has begun.
  await expect.poll(() => model.writing).toBe(1);
  const download = page.waitForEvent('download');
  await button.click();
  expect(readFileSync(await (await download).path(), 'utf8')).not.toContain('由大模型撰写');

  const author = prompter();
  model.write = author.write;
  const written = page.waitForEvent('download');
  // The two clicks of a double click are one wish: the second must not end the wait, or the text
  // would be missing.
  await button.dblclick();
  author.say('===CH1===\n3.2 公里的干线。\n===CH2===\n|路口|周期|\n|---|---|\n|甲|90 s|');
  author.say(null);
  const path = await (await written).path();
  // One mark for each of the two chapters that were written.
  expect(readFileSync(path, 'utf8').match(/由大模型撰写/g)).toHaveLength(2);
  // With KEEP set to a path, the report stays there to be looked at by hand.
  if (process.env.KEEP) copyFileSync(path, process.env.KEEP);

  const rambler = prompter();
  model.write = rambler.write;
  const unmarked = page.waitForEvent('download');
  await button.click();
  // Text without chapter marks belongs nowhere in the report, which is made without it, and the
  // conversation tells the user.
  rambler.say('没有分章的正文');
  rambler.say(null);
  expect(readFileSync(await (await unmarked).path(), 'utf8')).not.toContain('由大模型撰写');
  await expect
    .poll(() => bubbles(page).allInnerTexts())
    .toContainEqual(expect.stringContaining('大模型没有写出正文'));

  const late = prompter();
  model.write = late.write;
  await button.click();
  await expect.poll(() => model.writing).toBe(1);
  // The user leaves while the text is still awaited, and a guest takes over the same page.
  await page.evaluate(() => {
    qv.qvLogout();
    qv.qvGateGuest();
  });
  await expect.poll(() => model.writing).toBe(0);
  await expect.poll(() => button.isEnabled()).toBe(true);
  // That nothing arrives cannot be polled for, so a late report gets three seconds to show itself.
  await page.waitForTimeout(3000);
  // The report without a wait, the one with two chapters and the unmarked one; none for the user
  // who left.
  expect(names).toHaveLength(3);
});

test('a model that fails says why, and the page still helps', async ({ open, model }) => {
  const { page, allow } = await open({ config: model.config });
  allow(/\.cloud/);
  await expect.poll(() => page.locator('#aiModelSel').inputValue()).toBe('TURBO-2');
  // Closed after the list has loaded, so the page still counts on the model when the question is
  // asked.
  await model.close();
  await ask(page, '干线优化怎么做');
  await expect.poll(() => text(page)).toMatch(/^调用失败：大模型服务无法连接[\s\S]+绿波五步/);
  await page.evaluate(() => qv.refreshAIModels());
  // The list fetched earlier stays in use, with a button to try again.
  expect(await text(page)).toMatch(/当前使用缓存模型清单[\s\S]+重试获取模型/);
});

test('without a model the page answers at once from its own figures', async ({ open }) => {
  const unit = await open();
  // The upstream is there but has no model either, and the page must say the same as the unit's
  // own.
  const { page } = await open({ config: { cloudUpstream: unit.url } });
  for (const at of [unit.page, page]) await expect.poll(() => text(at)).toContain('未配置大模型服务');
  expect(await page.locator('#aiModelSel').innerText()).toBe('无可用模型');
  await ask(page, '早高峰怎么配时');
  // Read once, without polling: the answer has to be there as soon as the question is sent.
  expect(await text(page)).toContain('AI 模型服务未连接');
  await ask(page, '各条干线怎么样');
  const evaluated = await last(page).locator('.ai-line').allInnerTexts();
  await page.getByRole('button', { name: '生成报告' }).click();
  // The report and the evaluation have to give the same figures, line for line.
  expect(await last(page).locator('.ai-line').allInnerTexts()).toEqual(evaluated);
  const grade = await page.evaluate(() => {
    const [plan] = qv.monitorLinePlans();
    const { text: word, pct } = qv.qvBandGrade(plan);
    return `${word} ${pct.toFixed(1)}%`;
  });
  expect(evaluated).toHaveLength(1);
  // The grade and the percentage are looked for one by one, so the words between them may change.
  for (const part of grade.split(' ')) expect(evaluated[0]).toContain(part);
});

test('templates of one name are designed and saved each for itself', async ({ open }) => {
  const { page } = await open();
  // Creates a template, opens the row at place i and gives each arm the wanted number of lanes, by
  // which the designs can be told apart later.
  const design = async (i: number, lanes: number) => {
    await page.getByRole('button', { name: '快速创建模板' }).click();
    await page.locator('#spotHomeList').getByRole('button', { name: '优化' }).nth(i).click();
    await page.evaluate((count) => {
      const s = qv.spotEnsure();
      for (const arm of Object.values(s.arms)) arm.lanes = Array(count).fill({ t: 'straight', q: 200 });
      qv.renderSpot();
    }, lanes);
  };
  const save = () => page.getByRole('button', { name: '保存到路口台账' }).click();
  await design(0, 3);
  await save();
  await page.evaluate(() => qv.switchTab('monitor'));
  await design(1, 1);
  // The second design has not been saved to the ledger yet, so it must come back from what the
  // page stored by itself.
  await page.reload();
  await page.evaluate(() => qv.switchTab('spot'));
  await page.evaluate(() => qv.spotOpenCalc());
  await page.locator('#spotJnameTop').fill('乙路口');
  await save();
  const kept = () =>
    page.evaluate(() => qv.state.spotLedger.map(({ name, plan }) => [name, plan?.arms.N.lanes.length]));
  // The templates began with the same name; if designs were kept by name, both would show the same
  // number of lanes.
  await expect.poll(kept).toEqual([
    ['模板-新建路口', 3],
    ['乙路口', 1],
  ]);
});

test('a template waits in the list of its city and opens blank; a guest gets none', async ({ open }) => {
  const { page } = await open({ size: [1100, 680] });
  // The second click meets the list that the first one has opened.
  await page.getByRole('button', { name: '快速创建模板' }).dblclick();
  // A double click normally selects the word under it, which must not happen here.
  expect(await page.evaluate(() => getSelection()?.toString())).toBe('');
  const row = page.locator('#spotHomeList').getByText('模板-新建路口');
  // Two clicks, one template.
  await expect.poll(() => row.count()).toBe(1);
  await page.locator('#spotHomeList').getByRole('button', { name: '优化' }).click();
  await expect.poll(() => page.locator('#spotJnameTop').inputValue()).toBe('模板-新建路口');
  expect(await page.locator('#spotGpsTop').inputValue()).toBe('');
  // Blank means no lanes at all, not lanes with example figures.
  expect(await page.evaluate(() => qv.spotEnsure().arms.N.lanes)).toEqual([]);
  await page.evaluate(() => qv.qvLogout());
  await page.evaluate(() => qv.aiCreateTemplate());
  // The one entry is the template from before; the guest's call has added nothing.
  expect(await page.evaluate(() => qv.state.spotLedger.length)).toBe(1);
});
