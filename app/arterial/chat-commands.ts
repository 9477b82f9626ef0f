/** What the AI 配置助手 understands: a message is commands from its first to its last character, or it is none. */
import { qvFw2hw } from '../accounts/password.ts';

/**
 * Punctuation and words that add nothing, wherever they stand. After a digit, a full stop is a decimal point, and a colon
 * or a slash tells a time or a ratio.
 */
const FILLING =
  /(?:[\s,、;!…()]|[.。](?!\d)|(?<!\d)[:=/](?![hH]|小时)|[把将请吧和]|麻烦|帮忙|[帮给]我|我(?:想要?|要)|[你您]好?|一下|谢谢|然后|并且?|同时)+/g;

const VERB = '设置|调整|修改|更改|切换|[设定取调改换]';
/** With a value behind it, any of these will do. Without one, 修改搭接 and 设置上行 leave open what is wanted. */
const SET = `${VERB}|(?:提高|降低?|增?加|减少?|延长|缩短)[到至]|[为成到至]|依次|分别`;
/** No word may be read in two ways, like 设置为 and 设置, 为: each doubles the time that a message takes. */
const BECOME = `(?:设定|${VERB})[为成到至]|(?<!设置|切换)为`;
const WAVE = '干线|绿波带?|协调|公共|信号|相位';
const ALL = '(?:全部|所有|每个|各个?)(?:路口)?|统一|都';
const CHOOSE = `${BECOME}|恢复|开启|启用|采用|打开|仅|只`;

/** Any of these words, in any number. */
const any = (...words: string[]): string => ` ?(?:(?:${words.join('|')})的? ?)*`;

/** Words like 双向 mean something else with what follows: 双向绿灯30. */
const END = '(?:$|(?<= ))';
const WHOLE = '\\d+';
const NUMBER = '\\d*\\.?\\d+';
/** The number of the next command is none of the list's. */
const list = (unit: string): string => {
  const one = `${NUMBER}(?![\\d.]| ?个)(?: ?(?:${unit}))?`;
  return `${one}(?: ${one})*`;
};
const SECONDS = '秒钟?|[sS]';
const KMH = '(?:[kK][mM]|公里|千米)(?:[/每]?(?:[hH]|小时))?';

const directed = (direction: string): string =>
  `${any(CHOOSE, WAVE, ALL, '切换|方向|单向')}(?:${direction})${any('绿波带?|协调|方向|单向')}${END}`;
const overlapping = (scheme: string): string =>
  `${any(CHOOSE, WAVE, ALL)}(?:${scheme})${any('全部|开启')}${END}`;

/**
 * Each takes only words that leave its meaning as it is: spacings and the design speed are not set for all junctions
 * (所有路口速度45), and 协调5个路口 asks for no other number of them.
 */
const COMMANDS = {
  count: `${any(BECOME, '干线|设置')}0*(?:[1-9]|1\\d|20) ?个 ?路口`,
  spacings: `${any(SET, WAVE)}(?:路口之?间?的?)?(?:间距|距离)${any(SET)}${list('米|[mM]')}`,
  speed: `${any(SET, WAVE)}(?:(?:上下行|上行|下行|双向|正向|反向|出城|进城)的?)?(?:设计)?(?:速度|车速)${any(SET)}${WHOLE}(?: ?${KMH})?`,
  cycle: `${any(SET, WAVE, ALL)}周期(?:时长)?${any(SET, ALL)}${WHOLE}(?: ?(?:${SECONDS}))?`,
  greens: `${any(SET, WAVE, ALL)}绿灯(?:时[间长])?${any(SET, ALL)}${list(SECONDS)}`,
  upWeight: `${any(SET, WAVE)}(?:上行|正向)的?权重${any(SET)}${NUMBER}%?`,
  weights: `${any(SET, WAVE)}(?:上下行)?权重${any(SET)}(?:${NUMBER}[ :/] ?${NUMBER}|${NUMBER}% ${NUMBER}%|${NUMBER}%?)`,
  twoWay: directed('双向'),
  outbound: directed('上行|出城|正向'),
  inbound: directed('下行|进城|反向'),
  sync: overlapping('同步放行|不搭接'),
  auto: overlapping('自动搭接|自动检测(?:搭接)?'),
  singleSide: overlapping('搭接|单边单放'),
  example: `${any('加载|载入|打开', WAVE)}(?:示例|例子|demo)${any(WAVE)}${END}`,
  reset: ` ?(?:重置|清空|reset) ?${END}`,
};
export type CommandName = keyof typeof COMMANDS;

const COMMAND = new RegExp(
  Object.entries(COMMANDS)
    .map(([name, pattern]) => `(?<${name}>${pattern})`)
    .join('|'),
  'gy',
);

export interface Command {
  name: CommandName;
  numbers: number[];
}

/** The commands of which a message consists; none when anything else is said in it. */
export function commandsIn(text: string): Command[] {
  const said = qvFw2hw(text).replace(FILLING, ' ').trim();
  const found = [...said.matchAll(COMMAND)];
  if (found.map(([part]) => part).join('') !== said) return [];
  const commands = found.map(({ 0: part, groups = {} }) => ({
    name: Object.keys(groups).find((name) => groups[name] !== undefined) as CommandName,
    numbers: [...part.matchAll(new RegExp(`(${NUMBER})(%?)`, 'g'))].map(([, n, percent]) =>
      percent ? +n / 100 : +n,
    ),
  }));
  // It takes everything away, so that it has to be the whole message.
  return commands.length === 1 && commands[0].name === 'reset' && said !== text.trim() ? [] : commands;
}
