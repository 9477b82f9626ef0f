/** What the page answers by itself: three guides, the evaluation of a junction, or where to look. */
import { html, join, type Markup } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { state } from '../core/work/state.ts';
import { arterialBlock, evaluated } from './arterials.ts';
import { aiCollectIntersectionData, briefOfEntry, type IntersectionBrief, namedNow } from './junction.ts';
import { muted, warning } from './panel.ts';

/**
 * Answers questions without the model and prepares figures for it. localAnswer tries a guide
 * first, then an evaluation: of the arterials, of the junctions and lines named, or of one
 * junction picked from the workspace. Where nothing fits it returns null, and aiOfflineAnswer puts
 * a notice in its place. withFigures serves the model instead and appends the data of what is
 * named to the question as plain text. The quick operations phrase a question and hand it to
 * aiSend, in words that localAnswer recognises too.
 */
interface Guide {
  /** As the user would ask. */
  ask: string;
  tip: Markup;
}

const steps = (title: string, list: readonly string[]): Markup =>
  join([html`<b>${title}</b>`, ...list.map((step, i) => `${i + 1}. ${step}`)], html`<br>`);

/** Labels of the page stand in 「」. */
export const AI_GUIDE: Readonly<Record<'路口档案' | '单点优化' | '干线优化', Guide>> = {
  路口档案: {
    ask: '路口档案怎么建、怎么维护？',
    tip: html`${steps('建档三步', [
      '在「路口档案」点「＋ 新建路口」，把地图上的标记拖到路口实际位置，点「确定」。',
      '填写名称、区域与「路口类型」（十字、T 形、自定义），录入各进口的车道功能与流量（pcu/h）。',
      '「确认生成」后在列表中点「查看」打开，可「编辑配时」或「去优化」。',
    ])}<br>${steps('维护要点', [
      '早高峰、平峰、晚高峰各保留一套时段方案。',
      '路口名称与干线上的名称保持一致。',
      '单点配时用「⇄ 同步到干线」写入干线。',
    ])}`,
  },
  单点优化: {
    ask: '单点优化怎么配时？',
    tip: steps('配时五步', [
      '在「单点优化」选路口点「优化」，或从档案点「去优化」进入。',
      '核对「路口底图」的渠化与流量，看「流量流向图」分清主次流向。',
      '选「周期算法」（Webster、最短周期、阿克塞立克），或填「人工指定周期(s)」。',
      '点「计算单点配时」，核对「相位图」与「时段方案 / 实时模拟」。',
      '早高峰、平峰、晚高峰各用「＋ 存为新时段方案」存一套。',
    ]),
  },
  干线优化: {
    ask: '干线绿波怎么优化？',
    tip: steps('绿波五步', [
      '在「干线优化」点「+ 新建干线」，再点「＋ 路口」，在地图上从起点到终点逐个双击路口，间距由坐标算出。',
      '点干线名称下的「编辑」，设「上行设计速度」与「下行设计速度」（一般 40–60 km/h）。',
      '在同一窗口把路口的「相位模式」改为「自定义」，设相位时间并勾选「协调相位」；公共周期随最繁忙的路口。',
      '点「下一步 → 计算」，在右侧选「协调方向」，点「最优计算」，得到相位差表与双向绿波带；打开「周期自适应」后可用「周期寻优」换周期。',
      '看时距图：绿波带连续即可通过，中断处复核车速与相位差；满意后「保存方案」。',
    ]),
  },
};

/**
 * A cycle of 0 means that none is set, so it isn't shown as 0 s.
 */
const seconds = (C: number): string => (C ? `${C} s` : '未配置');

export function evaluation({ label, C, phN, los, vc, delay }: IntersectionBrief): Markup {
  const grade = los && `，服务水平 ${los}`;
  const load = vc === null ? '' : `，最大 v/c ${vc.toFixed(2)}`;
  // Without the null checks a junction with no v/c would count as under-used, since null < 0.5
  // holds in JavaScript. A v/c from 0.5 to 0.95 brings no remark of its own, 0.97 brings the
  // first; the last line is there whatever the figures.
  const advice = [
    vc !== null &&
      vc > 0.95 &&
      '饱和度偏高 → 优先加长主流向绿灯 5–10 s，或把次要相位压到最短（行人过街时间兜底）。',
    vc !== null && vc < 0.5 && '饱和度偏低 → 周期可减 10–20 s，减少空放；若已是最短周期，考虑感应控制。',
    delay !== null &&
      delay > 55 &&
      '控制延误 >55 s/pcu，已达 E 级 → 先查绿信比分配，再看左转保护相位是否必要。',
    !phN && '尚未配相位 → 去「单点优化」点「计算单点配时」生成相位方案。',
    '需要按手册逐项建议，联网后点「快速评价路口」由模型出完整结论。',
  ];
  return join(
    [html`<b>${label}</b>：周期 ${seconds(C)}，相位 ${phN} 个${grade}${load}`, ...advice.filter(Boolean)],
    html`<br>`,
  );
}

/** Nothing when the page knows nothing of what is asked. */
export function localAnswer(question: string): Markup | null {
  // The question of the 干线优化 guide speaks of 干线绿波 and lacks its own key, so the whole question is
  // compared as well. With two keys in one question the guide listed first wins.
  const guide = Object.entries(AI_GUIDE).find(([key, { ask }]) => question.includes(key) || question === ask);
  if (guide) return guide[1].tip;
  if (!question.includes('评价')) return null;
  if (question.includes('干线')) return evaluated(state.lines);
  const named = namedNow(question);
  if (named.length)
    return join(
      named.map(({ entry, line }) => (entry ? evaluation(briefOfEntry(entry)) : evaluated([line]))),
      html`<br><br>`,
    );
  const junction = aiCollectIntersectionData();
  if (!junction) return html`先在「路口档案」或「单点优化」录入一个路口，再点「快速评价路口」。`;
  // The page's own question names a junction that may not be in the archive.
  const isAsked = question.includes(`「${junction.label}」`);
  // An unnamed junction is labelled 当前路口, and namedNow passes over entries without a name. The
  // quoted label in the question still shows that this junction was meant, and the remark is left
  // out.
  return html`${!isAsked && html`${muted(`问题中没有找到已有的路口或干线名称，以下是「${junction.label}」的数据。`)}<br>`}${evaluation(junction)}`;
}

/** A question as the model gets it: with the figures of what it names. */
export function withFigures(question: string): string {
  const blocks = namedNow(question).map(({ entry, line }) =>
    entry ? `路口数据：\n${briefOfEntry(entry).block}` : `干线数据：\n${arterialBlock(line)}`,
  );
  // With nothing named the question comes back unchanged.
  return [question, ...blocks].join('\n\n');
}

export const WHERE_TO_LOOK = '本地可用的操作办法点下方「路口档案 / 单点优化 / 干线优化」按钮查看。';

export const aiOfflineAnswer = (question: string): Markup =>
  localAnswer(question) ?? warning(`AI 模型服务未连接（需联网）。${WHERE_TO_LOOK}`);

const operations = {
  aiQuickAsk(key: string): void {
    // hasOwn keeps inherited names such as toString from passing as guides; a key without a guide
    // is sent as the question itself.
    void qv.aiSend(Object.hasOwn(AI_GUIDE, key) ? AI_GUIDE[key as keyof typeof AI_GUIDE].ask : key);
  },

  /** Lets the model evaluate a junction from its figures. */
  aiQuickEval(): void {
    const junction = aiCollectIntersectionData();
    if (!junction) {
      qv.showToast('暂无可评价的路口（请先在路口档案或单点优化录入路口）', 'error');
      return;
    }
    const question = `评价一下「${junction.label}」的现状配时`;
    void qv.aiSend(question, `${question}\n\n路口数据：\n${junction.block}`);
  },
};
type OfflineOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends OfflineOperations {}
}

export function install(): void {
  define(operations);
}
