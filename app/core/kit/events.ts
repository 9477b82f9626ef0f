/**
 * Events without inline handlers. A control carries the name of its operation and the arguments as data
 * attributes; one delegated listener an event type looks the operation up and calls it.
 *
 *     html`<button ${on('click', 'selectLine', line.id)}>${line.name}</button>`
 *     html`<input ${on('change', 'ldSetSpeed', 'up', value)}>`
 *
 * Written by hand in static markup: `data-click="switchTab" data-click-args='["monitor"]'`.
 */

import { followPresses, meantAnother } from './double-click.ts';
import { isTick, isUnfinished, typed, typing } from './entries.ts';
import { escapeHtml, Markup, waitForDrawing } from './markup.ts';
import { NO_DOUBLE_CLICK } from './no-double-click.ts';
import { attempt, callByName, type OpArgs, type OpName, type Registry, survived } from './registry.ts';
import { settle } from './views.ts';

/** Stands in an argument list for something that is only known when the event happens. */
interface Token<T> {
  readonly $: string;
  readonly type?: T;
  /** What identifies a record that is looked up. */
  readonly of?: readonly unknown[];
}
export type Arg<T> = T | Token<T>;
type Args<A extends readonly unknown[]> = { [I in keyof A]: Arg<A[I]> };

const token = <T>(name: string): Token<T> => ({ $: name });

interface LookUp {
  what: string;
  find: (...identity: never[]) => number;
}
const lookUps = new Map<string, LookUp>();

/**
 * For records that operations take by their place in a list: the control carries what identifies the record, and it is
 * looked up when the event happens. Lists change after they are drawn, from other windows too. Where it is gone, the user
 * is told so, `what` being its name there, and nothing is called.
 *
 *     const planAt = lookedUp('该方案', (id: number) => state.savedPlans.findIndex((plan) => plan.id === id));
 *     html`<button${on('click', 'deletePlan', planAt(plan.id))}>`
 */
export function lookedUp<I extends readonly unknown[]>(
  what: string,
  find: (...identity: I) => number,
): (...identity: I) => Token<number> {
  const name = `${what} ${lookUps.size}`;
  lookUps.set(name, { what, find: find as unknown as LookUp['find'] });
  return (...identity) => ({ $: name, of: identity });
}

/** Tells the user that another window or machine has taken away what he meant. */
export const tellGone = (what: string, how = '删除'): void =>
  void attempt('showToast', `${what}已在其他窗口或设备上${how}`, 'error');

/** An argument as it is now; -1 for a record that is gone. */
function readArg(arg: unknown, el: HTMLElement, e: Event): unknown {
  if (!isToken(arg)) return arg;
  const lookUp = lookUps.get(arg.$);
  if (!lookUp) return READ[arg.$](el, e);
  const place = lookUp.find(...((arg.of ?? []) as never[]));
  if (place === -1) tellGone(lookUp.what, '删除或更改');
  return place;
}

export const value = token<string>('value');
/** The value of a list of choices that offers just what the operation takes. */
export const choice = token<never>('value');
/** The field's value as a number; NaN when it is empty or no number. */
export const numberValue = token<number>('number');
export const checked = token<boolean>('checked');
/** The files that were picked. The field is emptied, so that the same ones can be picked again. */
export const files = token<File[]>('files');
export const file = token<File | undefined>('file');
export const element = token<HTMLElement>('element');
export const event = token<Event>('event');
/** Pointer position in the window. */
export const clientX = token<number>('x');
export const clientY = token<number>('y');

function pickedIn(el: HTMLElement): File[] {
  const field = el as HTMLInputElement;
  const picked = [...(field.files ?? [])];
  field.value = '';
  return picked;
}

const READ: Record<string, (el: HTMLElement, e: Event) => unknown> = {
  value: (el) => (el as HTMLInputElement).value,
  number: (el) => ((v) => (v.trim() === '' ? Number.NaN : Number(v)))((el as HTMLInputElement).value),
  checked: (el) => (el as HTMLInputElement).checked,
  files: pickedIn,
  file: (el) => pickedIn(el)[0],
  element: (el) => el,
  event: (_el, e) => e,
  x: (_el, e) => (e as MouseEvent).clientX,
  y: (_el, e) => (e as MouseEvent).clientY,
};

/** `enterkey` is the Enter key in a field; `mouseenter` and `mouseleave` concern the element as a whole. */
type ControlEvent =
  | 'click'
  | 'dblclick'
  | 'contextmenu'
  | 'mousedown'
  | 'change'
  | 'input'
  | 'enterkey'
  | 'mouseenter'
  | 'mouseleave';

/** The attributes that let a control call an operation; name and arguments are checked by type. */
export function on<K extends OpName>(type: ControlEvent, name: K, ...args: Args<OpArgs<K>>): Markup {
  const list = args.length ? ` data-${type}-args="${escapeHtml(JSON.stringify(args))}"` : '';
  return new Markup(` data-${type}="${name}"${list}`);
}

function isToken(arg: unknown): arg is Token<unknown> {
  return typeof arg === 'object' && arg !== null && typeof (arg as Token<unknown>).$ === 'string';
}

/** The operation that a control calls on an event, or none. Looks at the element itself only. */
function operationOf(el: Element, type: ControlEvent = 'click'): keyof Registry | null {
  return el.getAttribute(`data-${type}`) as keyof Registry | null;
}

let mayCall: (name: string, el?: HTMLElement) => boolean = () => true;

/** Lets the accounts refuse what a control is about to call. Calls from code go through. */
export function askBeforeCalls(ask: typeof mayCall): void {
  mayCall = ask;
}

/** For operations whose control names another one, which they are to call. */
export const controlMayCall = (name: string): boolean => mayCall(name);

function failed(name: string, error: unknown): void {
  survived(name, error);
  attempt('showToast', '操作未完成，请重试', 'error');
}

function call(el: HTMLElement, type: ControlEvent, e: Event): void {
  const name = operationOf(el, type);
  if (!name) return;
  if (!mayCall(name, el)) {
    if (type === 'change') typed(e);
    return;
  }
  try {
    const given = JSON.parse(el.getAttribute(`data-${type}-args`) ?? '[]') as unknown[];
    const args = given.map((arg) => readArg(arg, el, e));
    if (type === 'change') typed(e);
    const isGone = given.some((arg, i) => isToken(arg) && lookUps.has(arg.$) && args[i] === -1);
    const result = !isGone && callByName(name, args);
    if (result instanceof Promise) result.catch((error) => failed(name, error));
  } catch (error) {
    failed(name, error);
  }
  settle();
}

function controlAt(e: Event, type: ControlEvent): HTMLElement | null {
  const from = e.target instanceof Element ? e.target : null;
  const el = from?.closest<HTMLElement>(`[data-${type}]`) ?? null;
  return el?.matches(':disabled, [aria-disabled="true"]') ? null : el;
}

/**
 * A text field reports its change while the focus is on its way to the next control, or while a button is being
 * pressed. A redraw at that moment would take this control away, so the operation waits until it is reached.
 */
const waiting: (() => void)[] = [];
let leaving: 'by key' | 'by press' | null = null;

function arrive(): void {
  leaving = null;
  for (const run of waiting.splice(0)) run();
}

/** A tick is set before its click is told, and reported after it: the redraw in between leaves it as it was set. */
function arriveByClick({ target }: Event): void {
  const tick = target instanceof HTMLInputElement && isTick(target) ? target : null;
  const isSet = !!tick?.checked;
  // A click on a radio button that was on already sets nothing.
  const wasOn = tick?.type === 'radio' && tick.defaultChecked;
  arrive();
  if (tick && !wasOn && !tick.matches(':disabled')) tick.checked = isSet;
}

const isTextField = (el: Element): boolean =>
  el instanceof HTMLTextAreaElement ||
  (el instanceof HTMLInputElement && !['checkbox', 'radio', 'range', 'file', 'color'].includes(el.type));

function followFocus(root: Document): void {
  const on = (type: string, work: (e: Event) => void) => root.addEventListener(type, work, true);
  const arriveSoon = () => void setTimeout(arrive);
  on('keydown', (e) => {
    if ((e as KeyboardEvent).key === 'Tab') leaving = 'by key';
  });
  on('focusin', () => leaving === 'by key' && arrive());
  on('keyup', () => leaving === 'by key' && arrive());
  on('pointerdown', ({ target }) => {
    leaving = 'by press';
    // The list that opens takes the rest of the press.
    if (target instanceof HTMLSelectElement) arriveSoon();
  });
  on('click', arriveByClick);
  on('pointerup', arriveSoon);
  on('pointercancel', arriveSoon);
  // A menu of the system that opens at the press takes the rest of it, too.
  on('contextmenu', arriveSoon);
}

/** No operation ever reads more from a number field than its `max`. */
function holdToBounds({ type, target }: Event): void {
  if (!(target instanceof HTMLInputElement) || target.type !== 'number' || !target.max) return;
  // Where only the end of the typing counts, nothing changes under the user's hands.
  if (type === 'input' && !operationOf(target, 'input')) return;
  if (Number(target.value) > Number(target.max)) target.value = target.max;
}

/** Starts the delegated listeners; once, before the first render. */
export function listen(root: Document = document): void {
  followFocus(root);
  followPresses(root);
  for (const type of ['change', 'input']) root.addEventListener(type, holdToBounds, true);
  root.addEventListener('input', typing, true);
  for (const type of ['click', 'dblclick', 'contextmenu', 'mousedown', 'change', 'input'] as const) {
    const answer = (e: Event): void => {
      // Browsers report the change of a field that a redraw takes away. It counts unless the field comes back as it was.
      if (waitForDrawing(() => isUnfinished(e) && answer(e))) return;
      const el = controlAt(e, type);
      if (!el) {
        if (type === 'change') typed(e);
        return;
      }
      if (type === 'contextmenu' || el instanceof HTMLAnchorElement) e.preventDefault();
      // Where one thing has gone, the next has come under the pointer: a double click would take that as well.
      if (type === 'click' && (e as MouseEvent).detail > 1 && NO_DOUBLE_CLICK.has(operationOf(el)!)) return;
      if (type === 'click' && meantAnother(e, el)) return;
      if (type === 'change' && leaving && isTextField(el)) waiting.push(() => call(el, type, e));
      else call(el, type, e);
    };
    root.addEventListener(type, answer);
  }
  root.addEventListener('keydown', (e) => {
    if (e.isComposing) return;
    if (e.key === 'Enter') {
      const field = controlAt(e, 'enterkey');
      if (field) {
        e.preventDefault();
        call(field, 'enterkey', e);
        return;
      }
    }
    // Rows and other elements that are made controls by role answer to the keyboard like buttons.
    const el = e.target as HTMLElement;
    if (
      (e.key === 'Enter' || e.key === ' ') &&
      el.matches?.('[data-click][tabindex]:not(button, a, input, select, textarea)')
    ) {
      e.preventDefault();
      call(el, 'click', e);
    }
  });
  for (const type of ['mouseenter', 'mouseleave'] as const) {
    root.addEventListener(
      type,
      (e) => {
        if (e.target instanceof HTMLElement && e.target.hasAttribute(`data-${type}`)) call(e.target, type, e);
      },
      true,
    );
  }
}
