/** The panel "AI 监控助手" in 路网监控: its controls, and the bubbles of the conversation. */
import './assistant.css';
import { on, value } from '../core/kit/events.ts';
import { byId, html, type Markup, put } from '../core/kit/markup.ts';
import { define, type OpName } from '../core/kit/registry.ts';
import { shows } from '../core/kit/views.ts';
import { partsWriter } from './answer.ts';

/**
 * Draws the assistant's panel and writes its conversation straight into the page, with no list of
 * messages beside it. buildAssistantUI puts the markup in place; until then there is no message
 * list and aiAddMsg returns null. Otherwise it returns the new bubble, which rewrite or growing
 * can fill later. Both go through stayingAtEnd, which decides whether the view follows the text,
 * and unseen carries a scroll over from a hidden panel to its next showing.
 */
const EXAMPLES = html`输入问题即可，例如「解放路周期多少合适」「早高峰怎么配时」。<br>点下方按钮可直接看操作办法或评价当前路口。`;

/**
 * Built by a call, because aiChip is declared below and couldn't be used while the module loads.
 */
const panel = (): Markup => html`<header class="ruled">
    <h2 class="panel-title" id="monitorAiTitle">AI 监控助手</h2>
    <button type="button" class="text-btn"${on('click', 'generateMonitorReport')}>生成报告</button>
    <button type="button" class="text-btn" id="aiWordBtn" title="全部干线的绿波协调优化效果评估报告"${on('click', 'exportWordReport')}>导出 Word</button>
    <button type="button" class="text-btn"${on('click', 'aiNewChat')}>新建</button>
  </header>
  <div id="monitorAiMessages" class="column-body" role="log"></div>
  <div id="aiChips" class="chips">
    ${aiChip('路口档案怎么做', on('click', 'aiQuickAsk', '路口档案'))}
    ${aiChip('单点优化怎么做', on('click', 'aiQuickAsk', '单点优化'))}
    ${aiChip('干线优化怎么做', on('click', 'aiQuickAsk', '干线优化'))}
    ${aiChip('快速评价路口', on('click', 'aiQuickEval'))}
    ${aiChip('快速创建模板', on('click', 'aiCreateTemplate'))}
  </div>
  <div class="ai-entry">
    <input type="text" id="monitorAiInput" placeholder="问我怎么做路口档案 / 单点优化 / 干线优化，或评价、建模板…" aria-label="问题"${on('enterkey', 'sendMonitorAiMessage')}>
    <select id="aiModelSel" class="small" title="选择大模型" aria-label="选择大模型"${on('change', 'aiChooseModel', value)}></select>
    <button type="button" class="btn small quiet" id="aiMicBtn" title="语音输入（Chrome/Edge）"${on('click', 'aiToggleVoice')}>语音</button>
    <button type="button" class="btn small main" id="aiSendBtn"${on('click', 'sendMonitorAiMessage')}>发送</button>
  </div>`;

export const aiChip = (label: string, control: Markup): Markup =>
  html`<button type="button" class="chip ai-chip"${control}>${label}</button>`;

/** What the panel says of itself, apart from answers. */
export const muted = (text: Markup | string): Markup => html`<span class="hint">${text}</span>`;
export const warning = (text: string): Markup => html`<span class="ai-warn">${text}</span>`;

const messages = (): HTMLElement | null => byId('monitorAiMessages');

/** Something was written while another tab was open. */
let unseen = false;

function showEnd(list: HTMLElement): void {
  list.scrollTop = list.scrollHeight;
  // A hidden list has no height and can't be scrolled; the flag has the move repeated once it
  // shows.
  unseen = !list.clientHeight;
}

export function aiAddMsg(role: string, message: Markup): HTMLElement | null {
  const list = messages();
  if (!list) return null;
  // A role other than user gets the assistant's look.
  const from = role === 'user' ? 'user' : 'ai';
  list.insertAdjacentHTML(
    'beforeend',
    html`<div class="chat-msg monitor-ai-message ${from}">${message}</div>`.text,
  );
  showEnd(list);
  return list.lastElementChild as HTMLElement;
}

/** A remark without a bubble's ground, with which a conversation begins. */
export function aiGreet(text: Markup | string): void {
  aiAddMsg('ai', muted(text))?.classList.add('bare');
}

/** Who reads the end of an answer goes on reading there; who has scrolled up stays where they are. */
function stayingAtEnd(bubble: Element | null, write: (bubble: Element) => void): void {
  const list = messages();
  // A bubble removed by clearMessages is no longer connected, so the rest of a running answer is
  // dropped.
  if (!list || !bubble?.isConnected) return;
  // Measured before writing, since new text raises scrollHeight. With 1000 px of content, 400
  // visible and scrollTop at 580, 20 px remain and the view follows; with scrollTop at 500, 100
  // remain and it stays.
  const atEnd = list.scrollHeight - list.scrollTop - list.clientHeight < 24;
  write(bubble);
  if (atEnd) showEnd(list);
}

/** Writes an answer anew. */
export function rewrite(bubble: Element | null, message: Markup): void {
  stayingAtEnd(bubble, (place) => put(place, message));
}

/** Shows an answer while it is being written. */
export function growing(bubble: Element | null): (answer: string) => void {
  // The elements are kept between calls, so that one part can be written again without touching
  // the others.
  const parts: Element[] = [];
  const write = partsWriter((part, content) => {
    if (!parts[part]) {
      parts[part] = document.createElement('div');
      // Part 0 replaces what the bubble held; if later parts did so too, the earlier ones would
      // vanish.
      if (part) bubble?.append(parts[part]);
      else bubble?.replaceChildren(parts[part]);
    }
    put(parts[part], content);
  });
  return (answer) => stayingAtEnd(bubble, () => write(answer));
}

export function clearMessages(): void {
  messages()?.replaceChildren();
}

/** While an answer streams, it can be stopped where questions are sent. */
export function setAISending(sending: boolean): void {
  const button = byId('aiSendBtn');
  if (!button) return;
  button.textContent = sending ? '停止' : '发送';
  button.classList.toggle('main', !sending);
  // One button both sends and stops, by the operation named here; satisfies makes the compiler
  // refuse a name that is no registered operation.
  button.dataset.click = (sending ? 'aiStop' : 'sendMonitorAiMessage') satisfies OpName;
}

const operations = {
  buildAssistantUI(): void {
    const section = byId('monitorAi');
    if (!section) return;
    put(section, panel());
    // Needs the message list that the line above has just put in place.
    aiGreet(EXAMPLES);
  },

  addMonitorAiMessage(role: 'ai' | 'user', message: Markup): void {
    aiAddMsg(role, message);
  },
};
type PanelOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends PanelOperations {}
}

export function install(): void {
  define(operations);
  shows(['entry'], 'monitorAiMessages', () => {
    const list = messages();
    // Only after a missed scroll: otherwise a reader who had scrolled up would lose their place.
    if (list && unseen) showEnd(list);
  });
}
