import { expect, test, vi } from 'vitest';
import { spotDefault } from '../core/junction/design.ts';
import { define } from '../core/kit/registry.ts';
import type { ArchiveEntry } from '../core/model/archive.ts';
import type { Line } from '../core/model/line.ts';
import * as running from '../live/timing/running.ts';
import { aiFormat, partsWriter, withoutThought } from './answer.ts';
import { aiIsLineEvalAsk } from './arterials.ts';
import { aiCollectIntersectionData, namedNow } from './junction.ts';
import { defaultModel, keepModels, keptModels } from './model-list.ts';
import { namedIn } from './named.ts';
import { evaluation } from './offline.ts';

// Two conditions must hold, the word 干线 and one of the evaluation words, and a report or a line
// numbered in digits overrules both. So 第二条 passes while 第 2 条 is left to the model.
test.each([
  ['各条干线绿波怎么样', true],
  ['评价一下第二条干线', true],
  ['评价一下第 2 条干线', false],
  ['干线评价报告怎么写', false],
  ['解放路怎么样', false],
  ['干线绿波怎么优化？', false],
])('%s: evaluated in the page: %s', (question, expected) => {
  expect(aiIsLineEvalAsk(question)).toBe(expected);
});

test.each([
  [['deep', 'image-flash', 'My-TURBO'], 'My-TURBO'],
  [['some-chat', 'deepseek-chat', 'glm-4-flash'], 'glm-4-flash'],
  [['deep', 'video-chat'], 'deep'],
])('of %j the first to be asked is %s', (ids, expected) => {
  expect(defaultModel(ids.map((id) => ({ id })))).toBe(expected);
});

// The clock is faked before the list is kept, so its age is exact: after 604,799,999 ms it still
// serves, one millisecond later it is gone. A model without a name gets its id as name.
test('the last list of models serves for a week', () => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  vi.useFakeTimers();
  expect(keptModels()).toEqual([]);
  keepModels([{ id: 'a' }]);
  vi.advanceTimersByTime(7 * 24 * 3600 * 1000 - 1);
  expect(keptModels()).toEqual([{ id: 'a', name: 'a' }]);
  vi.advanceTimersByTime(1);
  expect(keptModels()).toEqual([]);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// The line break right after the opening backticks is dropped, the one before them stays as a
// break, and an unclosed ** is left as written.
test('marks of an answer become markup, and markup stays text', () => {
  const told = aiFormat('**甲**<b>\n```\n**乙** & 丙\n丁```**未完').text;
  expect(told).toBe('<b>甲</b>&lt;b&gt;<br><pre><b>乙</b> &amp; 丙<br>丁</pre>**未完');
});

// An unfinished opening mark already hides the text. Without one, only a backtick left open on the
// closing mark's own line counts as code, so the stray one a line earlier doesn't keep the
// thought.
test.each([
  ['\n<thi', ''],
  ['<think>想想', ''],
  ['<think>想想</think>\n\n', ''],
  ['<think>想想</think>\n\n答：`<think>甲</think>`', '答：`<think>甲</think>`'],
  ['想想 ` 这个\n</think>答', '答'],
  ['<table>', '<table>'],
  ['标记如下：\n```\n<think>甲</think>\n```', '标记如下：\n```\n<think>甲</think>\n```'],
  ['它以 `</think>` 结束。', '它以 `</think>` 结束。'],
])('of %j the answer is %j', (said, answer) => {
  expect(withoutThought(said)).toBe(answer);
});

// The limits themselves bring no advice: 0.95 and 55 s give none, 0.96 and 56 s give two. One more
// piece follows the head in each case, hence the + 1.
test.each([
  [0.95, 55, 0],
  [0.96, 56, 2],
  [0.5, 10, 0],
  [0.49, 10, 1],
])('a junction with v/c %f and a delay of %f s gets %i pieces of advice', (vc, delay, count) => {
  const junction = { label: '<甲>', block: '', C: 90, phN: 4, vc, delay, los: 'E' };
  const [head, ...advice] = evaluation(junction).text.split('<br>');
  expect(head).toBe(`<b>&lt;甲&gt;</b>：周期 90 s，相位 4 个，服务水平 E，最大 v/c ${vc.toFixed(2)}`);
  expect(advice).toHaveLength(count + 1);
});

// The sides carry 100, 200, 300 and 400 pcu/h, so a total of 600 proves that the west approach,
// which T_east lacks, was left out.
test('the junction that is judged lies in the city in view, and has only the approaches of its shape', () => {
  const flowing = (name: string, type: string): ArchiveEntry => {
    const plan = Object.assign(spotDefault(), { name, type });
    for (const [i, side] of (['N', 'E', 'S', 'W'] as const).entries())
      plan.arms[side].lanes = [{ t: 'straight', q: 100 * (i + 1) }] as never;
    return { id: name, name, plan } as ArchiveEntry;
  };
  const [far, near] = [flowing('远', 'cross'), flowing('近', 'T_east')];
  running.install();
  let inView = [near];
  define({ qvCityLedger: () => inView, qvVisibleLedger: () => [far, near], qvCityLines: () => [] });
  expect(aiCollectIntersectionData()).toMatchObject({ label: '近' });
  expect(aiCollectIntersectionData()!.block).toContain('总需求 600 pcu/h，3 条车道');
  expect(namedNow('评价一下远和密')).toEqual([{ entry: far }]);
  inView = [];
  // With nothing in the city's ledger the first visible entry is judged, here the cross with all
  // four sides: 1000.
  expect(aiCollectIntersectionData()!.block).toContain('总需求 1000 pcu/h，4 条车道');
  // Nobody has entered any traffic for the present moment.
  const periodFlow = { 早高峰: { N: 900 } };
  const filed = { id: '新', name: '新', autoFromLine: '一路', plan: spotDefault() };
  inView = [{ ...filed, periods: [{ name: '早高峰' }], periodFlow } as ArchiveEntry];
  expect(aiCollectIntersectionData()!.block).toMatch(/各进口流量（早高峰时段）：北进口解放北路 900 pcu/);
});

test.each([
  ['人民路与中山路周期多少', ['人民路与中山路']],
  ['中山路的绿波，比人民路与中山路早几秒？', ['中山路', '人民路与中山路']],
  ['K12 怎么配时', []],
  ['K1怎么配时', ['K1']],
])('%s: names %j', (question, names) => {
  // The empty name is there because every question contains it, yet it must never be found.
  const entries = ['人民路与中山路', 'K1', ''].map((name) => ({ id: name, name }));
  const lines = ['人民路', '中山路'].map((name) => ({ id: name, name }) as Line);
  expect(namedIn(question, entries, lines).map(({ entry, line }) => (entry ?? line)!.name)).toEqual(names);
});

// The answer has 8270 characters and is cut after whole lines into five parts, two of them lying
// entirely within the code. Each part closes its own block, so breaks and pre tags are stripped
// before comparing.
test('a growing answer is written in parts that read like the whole', () => {
  const parts: string[] = [];
  const write = partsWriter((part, { text }) => {
    parts[part] = text;
  });
  const line = `东西 **40** s${'，'.repeat(90)}\n`;
  const answer = `${line.repeat(30)}\`\`\`\n${line.repeat(50)}\`\`\`\n${line}`;
  for (let length = 0; length <= answer.length; length += 700) write(answer.slice(0, length));
  write(answer);
  const plain = (text: string) => text.replace(/<br>|<\/?pre>/g, '');
  expect(parts.length).toBeGreaterThan(3);
  expect(plain(parts.join(''))).toBe(plain(aiFormat(answer).text));
});
