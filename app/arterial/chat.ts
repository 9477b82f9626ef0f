/** The panel "AI 配置助手": short Chinese commands and quick buttons for the current line and its settings. */
import { MAX_CYCLE, MIN_CYCLE } from '../core/engine/index.ts';
import { byId, html, type Markup, setText, show } from '../core/kit/markup.ts';
import { attempt, define, qv } from '../core/kit/registry.ts';
import { after } from '../core/kit/time.ts';
import { changed, shows } from '../core/kit/views.ts';
import { freshId } from '../core/model/identity.ts';
import { junctionName } from '../core/model/junction-list.ts';
import { DESIGN_SPEED, FIELD_MAX } from '../core/model/limits.ts';
import type { CoordMode, Intersection, PhaseScheme } from '../core/model/line.ts';
import { markEnd } from '../core/model/phase-serve.ts';
import type { LatLng } from '../core/model/place.ts';
import { EXAMPLE_JUNCTIONS, state } from '../core/work/state.ts';
import { DEFAULT_CITY } from '../geo/cities.ts';
import { qvKm } from '../geo/distance.ts';
import { type Command, type CommandName, commandsIn } from './chat-commands.ts';
import { mayEdit, placeForNext } from './editor/junction-edit.ts';
import { greenLimits, setGreen } from './editor/line-settings.ts';
import { keepChoice } from './solve/optimise.ts';
import { setWeights } from './solve/parameters.ts';

/**
 * Only addIntersection checks this limit, and its message spells the number out, so the two have
 * to change together.
 */
const MAX_JUNCTIONS = 20;

/** A junction as the panel makes it. The line model adds its phases. */
type ShortJunction = Omit<Intersection, 'phases'>;

/** The example's neighbourhood. */
const START: LatLng = [31.2264, 121.605];

/** Rows of junctions run to the south-west, about 500 m apart; the next row begins 1 km to the south-east. */
const NEXT_ROW: LatLng = [-0.0049, 0.0088];

/** Where the current line begins: not on junctions of another one, or it would share them. */
function freeStart([lat, lng]: LatLng): LatLng {
  // Distances are in km: an unplaced junction of another line keeps 0.6 km around it clear, a
  // placed one only 0.03 km. The current line's own junctions don't count, so it can begin again
  // where it stands.
  const isTaken = state.lines.some(
    ({ id, intersections }) =>
      id !== state.currentLineId &&
      intersections.some((it) => qvKm([lat, lng], [it.lat, it.lng]) < (it.unplaced ? 0.6 : 0.03)),
  );
  // Tries one row further each time. From START the second try is at 31.2215, 121.6138. It ends
  // because the other lines have a finite number of junctions.
  return isTaken ? freeStart([lat + NEXT_ROW[0], lng + NEXT_ROW[1]]) : [lat, lng];
}

function appended(list: readonly ShortJunction[]): ShortJunction {
  const line = qv.qvCurLine();
  const isHome = !line.city || line.city === DEFAULT_CITY;
  // The list may still be growing and not yet belong to the line, so placeForNext gets a copy of
  // the line that holds this list. Otherwise several junctions added in one go would all be placed
  // after the same old end.
  const next = () => placeForNext({ ...line, intersections: list as Intersection[] });
  // Only the first junction of an empty list looks for a free start; later ones simply follow the
  // one before.
  const [lat, lng] = list.length ? next() : freeStart(isHome ? START : next());
  // With three junctions in the list this makes 路口4 at 400 m from the third. The first of a line
  // has distance 0, since nothing comes before it.
  return {
    id: freshId(),
    name: `路口${list.length + 1}`,
    distance: list.length ? 400 : 0,
    greenTime: 35,
    roadWidth: 30,
    outSpeed: state.designSpeed,
    inSpeed: state.designSpeed,
    lat,
    lng,
    unplaced: true,
  };
}

/** Those that are missing in the list leave the line, and run their own plans. */
function setJunctions(list: readonly ShortJunction[]): void {
  state.intersections = list as Intersection[];
  attempt('qvLineRelease', qv.qvCurLine());
}

/**
 * Shows nothing itself: the reply goes back to parseCommand or toggleDirection, which put it on
 * the message line and announce the change.
 */
function setDirection(direction: CoordMode, reply: string): string {
  state.direction = direction;
  // Comes after the assignment because the new direction isn't passed on here, only the line.
  keepChoice(qv.qvCurLine());
  qv.fillParameters();
  return reply;
}

function setScheme(scheme: PhaseScheme, reply: string): string {
  state.phaseScheme = scheme;
  qv.fillParameters();
  return reply;
}

/** Weighs the directions and gives the answer. */
function weigh(up: number, down: number): string {
  setWeights(up, down);
  keepChoice(qv.qvCurLine());
  qv.fillParameters();
  // Reads the weights back from the state, so the answer tells what setWeights stored and not what
  // was typed.
  return `权重 正${state.outWeight.toFixed(2)} : 反${state.inWeight.toFixed(2)}`;
}

/** Whether the chosen city has an arterial to act on; says so when it has none. */
function hasLine(): boolean {
  // Has to run before the check below, which then judges the line that this leaves current.
  qv.qvFollowCity();
  if (qv.qvLineHere()) return true;
  qv.showToast(`「${state.city}」还没有干线，请先在「干线优化」新建`, 'error');
  return false;
}

/** Asks before the current line loses its junctions from `first` on. Its plan with them stays in the history. */
function mayRemove(first: number): boolean {
  const line = qv.qvCurLine();
  // Cuts off the junctions that stay: with five junctions and `first` 3, the question names the
  // last two. If `first` is the length or more, nothing is lost and there is no question, so
  // callers can also ask when a line grows.
  const names = line.intersections.map(junctionName).slice(first);
  if (!names.length) return true;
  const question = `「${line.name}」的 ${names.length} 个路口及其相位、配时将被删除：${names.join('、')}。确认继续？`;
  if (!confirm(question)) return false;
  // Saved after the consent and before the caller replaces the list, while the line still has all
  // its junctions.
  qv.qvHistSave('edit', '删除路口前', false, line);
  return true;
}

/**
 * Shows its reply and announces the change itself, which is why the commands that end here return
 * undefined.
 */
function startAfresh(junctions: readonly ShortJunction[], reply: string): void {
  setJunctions(junctions);
  const line = qv.qvCurLine();
  // Directions that were set by hand survive a fresh start; others are detected again, now that
  // the new junctions are in place.
  if (!line.dirManuallySet) qv.autoDetectDirs(line, true);
  state.designSpeed = 40;
  state.direction = 'two-way';
  state.phaseScheme = 'auto';
  setWeights(1, 1);
  // Follows the direction, scheme and weights, so that the choice is kept with all of them set.
  keepChoice(line);
  qv.fillParameters();
  qv.updateCycleInputVisibility();
  qv.showToast(reply);
  changed('line', 'lines');
}

/** What a command does to numbers of the junctions; says so when they are as they were. */
function changing(read: () => unknown, act: () => string, unchanged: string): string {
  // A text snapshot is needed because the acts change the junctions in place: comparing the
  // objects would find them the same before and after.
  const before = JSON.stringify(read());
  const reply = act();
  return JSON.stringify(read()) === before ? unchanged : reply;
}

/** The numbers that can be set. */
const RANGES: Partial<Record<CommandName, [what: string, least: number, most: number, unit: string]>> = {
  spacings: ['路口间距', 0, FIELD_MAX.distance, ' m'],
  speed: ['设计速度', DESIGN_SPEED.least, DESIGN_SPEED.most, ' km/h'],
  cycle: ['周期', MIN_CYCLE, MAX_CYCLE, ' s'],
  upWeight: ['上行权重', 0, 1, ''],
};

/** Whether all numbers can be set as they are; says so when one can't. */
function canTake({ name, numbers }: Command): boolean {
  const range = RANGES[name];
  if (!range) return true;
  const [what, least, most, unit] = range;
  // One number out of range refuses the whole command, so a list is never applied in part.
  if (numbers.every((n) => n >= least && n <= most)) return true;
  qv.showToast(`${what}可设 ${least}–${most}${unit}，未作任何改动`, 'error');
  return false;
}

/** The answer goes to the message line and the page update follows, unless the command has seen to both itself. */
const ACTS: Record<CommandName, (numbers: number[]) => string | undefined> = {
  count([n]) {
    // Only adding needs this permission check; a smaller count is confirmed in mayRemove instead.
    if (n > state.intersections.length && !mayEdit('btn', '添加路口')) return undefined;
    qv.setIntersectionCount(n);
    // If the user declines the removal, the length stays as it was and no success is reported.
    if (state.intersections.length === n) qv.showToast(`已设置 ${n} 个路口`);
    return undefined;
  },
  spacings(metres) {
    // The first junction has none before it, so the first number belongs to the second junction.
    const rest = state.intersections.slice(1);
    const spacings = () => rest.map(({ distance }) => distance);
    const set = () => {
      // A missing number or a 0 leaves the spacing alone. With 400,500,300 on five junctions, the
      // second to fourth are set and the fifth keeps its own.
      for (const [i, it] of rest.entries()) if (metres[i]) it.distance = metres[i];
      return '路口间距已更新';
    };
    return changing(spacings, set, '路口间距没有变化');
  },
  speed([kmh]) {
    // appended copies this into both speeds of a new junction. Existing junctions get other speeds
    // through adjustSpeed.
    state.designSpeed = kmh;
    return `设计速度 ${state.designSpeed}km/h，用于新增的路口`;
  },
  cycle([seconds]) {
    qv.onCommonCycleChange(seconds);
    return `周期 ${qv.qvCurLine().commonCycle}s`;
  },
  greens(times) {
    const line = qv.qvCurLine();
    const greens = () => line.intersections.map(({ phases }) => phases.map(({ time }) => time));
    let short = 0;
    const set = () => {
      for (const [i, it] of line.intersections.entries()) {
        // A single number goes to every junction, several go by position. With 30,35 on three
        // junctions the third keeps its times.
        const time = times.length === 1 ? times[0] : times[i];
        // Counts the junctions for which setGreen reports no success; greenLimits turns the count
        // into an addition to either reply.
        if (time && !setGreen(it, line, time)) short++;
      }
      return '绿灯时间已更新';
    };
    return changing(greens, set, '绿灯时间没有变化') + greenLimits(short);
  },
  // RANGES holds the number within 0 to 1, so the rest for the other direction can't be negative.
  upWeight: ([up]) => weigh(up, 1 - up),
  // A missing second number makes the sum NaN and two zeros make it 0. Both are falsy and lead to
  // the message.
  weights([up, down]) {
    // One number alone doesn't say whose weight it is.
    if (up + down) return weigh(up, down);
    qv.showToast('请输入上行和下行的权重，如 60:40，不能都为 0。未作任何改动', 'error');
    return undefined;
  },
  twoWay: () => setDirection('two-way', '已切换双向协调'),
  outbound: () => setDirection('outbound', '已切换正向协调'),
  inbound: () => setDirection('inbound', '已切换反向协调'),
  sync: () => setScheme('sync', '已切换为全部同步放行'),
  auto: () => setScheme('auto', '已切换为自动检测搭接'),
  singleSide: () => setScheme('single-side', '已切换为全部单边单放'),
  example() {
    if (mayEdit('btn', '加载示例')) qv.loadExample();
    return undefined;
  },
  reset() {
    qv.resetAll();
    return undefined;
  },
};

const help = (several: boolean): Markup => html`未识别指令。可输入：<br>
  • <b>5个路口</b> — 设置路口数<br>
  • <b>距离 400,500,300</b> — 设置间距<br>
  • <b>速度45</b> — 设计速度<br>
  • <b>周期120</b> — 信号周期<br>
  • <b>绿灯30</b> 或 <b>绿灯30,35,30</b> — 绿灯时间<br>
  • <b>双向/上行/下行</b> — 协调方向<br>
  未作任何改动${several && '，请分开输入'}。`;

const operations = {
  toggleChat(): void {
    const panel = byId('chatPanel');
    if (!panel) return;
    // Focus moves to the button before the panel is hidden, since a hidden element can't keep it.
    if (panel.contains(document.activeElement)) byId('chatToggle')?.focus();
    panel.hidden = !panel.hidden;
    if (!panel.hidden) byId('chatInput')?.focus();
  },

  /** Leaves the greeting alone. */
  clearChat(): void {
    for (const message of document.querySelectorAll('#chatMessages > :not(:first-child)')) message.remove();
    show(byId('chatPanel'), false);
  },

  addMessage(from: 'system' | 'user', message: Markup | string): void {
    const list = byId('chatMessages');
    if (!list) return;
    list.insertAdjacentHTML('beforeend', html`<div class="chat-msg ${from}">${message}</div>`.text);
    // Must follow the insertion, so that the height includes the new message.
    list.scrollTop = list.scrollHeight;
  },

  sendMessage(): void {
    const input = byId<HTMLInputElement>('chatInput');
    const text = input?.value.trim();
    if (!input || !text) return;
    qv.addMessage('user', text);
    input.value = '';
    // The text was read before the field was emptied, so typing on during the 300 ms doesn't
    // change the command.
    after(300, () => qv.parseCommand(text));
  },

  parseCommand(text: string): void {
    // Exactly one command is carried out. None, or more than one, gets the help text and changes
    // nothing.
    const [command, ...more] = commandsIn(text);
    if (!command || more.length) {
      qv.addMessage('system', help(more.length > 0));
      return;
    }
    // The example brings its own.
    if ((command.name !== 'example' && !hasLine()) || !canTake(command)) return;
    const reply = ACTS[command.name](command.numbers);
    if (!reply) return;
    qv.showToast(reply);
    changed('line');
  },

  setIntersectionCount(count: number): void {
    if (!mayRemove(count)) return;
    // The slice is a new array, so pushing below doesn't touch the state's list, but the junctions
    // in it are the same objects.
    const list: ShortJunction[] = state.intersections.slice(0, count);
    // Each new junction is made from the list including the one before it: going from 2 to 4 gives
    // 路口3, then 路口4, each placed after the last.
    while (list.length < count) list.push(appended(list));
    // Has to be worked out before setJunctions replaces the list that it compares with.
    const isShorter = count < state.intersections.length;
    if (isShorter && list[0]) list[0].distance = 0;
    setJunctions(list);
    // Runs on the new list, whose last junction used to have another one after it.
    if (isShorter) markEnd(state.intersections.at(-1), qv.qvCurLine());
    changed('line');
  },

  addIntersection(): void {
    if (!hasLine()) return;
    // Taken before the list grows, so length + 1 in the message matches the name that appended
    // gives.
    const { length } = state.intersections;
    if (length >= MAX_JUNCTIONS) {
      qv.showToast('最多支持20个路口', 'error');
      return;
    }
    setJunctions([...state.intersections, appended(state.intersections)]);
    qv.showToast(`已添加路口${length + 1}`);
    changed('line');
  },

  removeIntersection(): void {
    if (!hasLine()) return;
    if (state.intersections.length <= 1) {
      qv.showToast('至少需要1个路口', 'error');
      return;
    }
    if (!mayRemove(state.intersections.length - 1)) return;
    setJunctions(state.intersections.slice(0, -1));
    markEnd(state.intersections.at(-1), qv.qvCurLine());
    changed('line');
  },

  toggleDirection(): void {
    if (!hasLine()) return;
    // Goes round from two-way to outbound to inbound; inbound has no entry and falls back to
    // two-way.
    const next: Partial<Record<CoordMode, CoordMode>> = { 'two-way': 'outbound', outbound: 'inbound' };
    qv.showToast(setDirection(next[state.direction] ?? 'two-way', '方向已切换'));
    changed('line');
  },

  adjustSpeed(change: number): void {
    if (!hasLine()) return;
    // Within 20 to 80 km/h; a speed outside stays where it is.
    const adjusted = (speed: number) =>
      change > 0
        ? Math.max(speed, Math.min(80, speed + change))
        : Math.min(speed, Math.max(20, speed + change));
    const line = qv.qvCurLine();
    // With a change of +10, 75 becomes 80 and 90 stays 90; with -10, 25 becomes 20 and 15 stays
    // 15.
    line.upSpeed = adjusted(line.upSpeed);
    line.downSpeed = adjusted(line.downSpeed);
    for (const it of line.intersections) {
      it.outSpeed = adjusted(it.outSpeed);
      it.inSpeed = adjusted(it.inSpeed);
    }
    changed('line');
  },

  /** A line of its own: the example's streets are in Shanghai. */
  loadExample(): void {
    if (!qv.qvCityAllowed(DEFAULT_CITY)) {
      qv.showToast(`示例干线在「${DEFAULT_CITY}」，不在当前账号的区域内`, 'error');
      return;
    }
    qv.qvBeginLine(DEFAULT_CITY);
    if (!qv.qvIsNationwide() && state.city !== DEFAULT_CITY) qv.onCityChange(DEFAULT_CITY);
    // The clone keeps the constant intact, because later commands write distances and speeds
    // straight into the line's junctions.
    startAfresh(structuredClone(EXAMPLE_JUNCTIONS), '已加载示例干线');
  },

  resetAll(): void {
    // From 0 on means all junctions, so the question names the whole line.
    if (!hasLine() || !mayRemove(0)) return;
    const line = qv.qvCurLine();
    const [lat, lng] = freeStart(qv.qvMapCenter(line.city));
    const first: ShortJunction = {
      name: '路口1',
      distance: 0,
      greenTime: 35,
      roadWidth: 30,
      outSpeed: 40,
      inSpeed: 40,
      lat,
      lng,
      unplaced: true,
    };
    // The second junction's place depends on the first, so placeForNext gets a copy of the line
    // with that one alone.
    const beside = placeForNext({ ...line, intersections: [first as Intersection] });
    const second = { ...first, name: '路口2', distance: 400, lat: beside[0], lng: beside[1] };
    startAfresh([first, second], '已重置');
  },
};
type ChatOperations = typeof operations;
/**
 * Adds the operations to the type of the registry, so that they can be called through `qv` with
 * their types checked.
 */
declare module '../core/kit/registry.ts' {
  interface Registry extends ChatOperations {}
}

export function install(): void {
  define(operations);
  shows(['line', 'lines', 'city'], 'chatLine', () => {
    // As `hasLine` finds it.
    const line = qv.qvLineHere() ?? qv.qvCityLines()[0];
    setText('chatLine', line && `修改「${line.name}」`);
  });
}
