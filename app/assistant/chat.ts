/** Questions to the language model, and its answers as they are written. */
import { failureOf } from '../cloud/failure.ts';
import { type ChatMessage, isCutOff } from '../cloud/model-client.ts';
import { byId, html, type Markup } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { breather, every, oncePerFrame } from '../core/kit/time.ts';
import { aiFormat, withoutThought } from './answer.ts';
import { aiIsLineEvalAsk } from './arterials.ts';
import { AI_KNOWLEDGE_BASE } from './knowledge.ts';
import { aiOfflineAnswer, localAnswer, WHERE_TO_LOOK, withFigures } from './offline.ts';
import { aiAddMsg, aiGreet, clearMessages, growing, muted, rewrite, setAISending, warning } from './panel.ts';
import { endDictation } from './voice.ts';

/** So many messages travel with a question, itself included: an odd number, so that the first is one, too. */
const REMEMBERED = 19;
/** After so many seconds without a word the user gets what the page knows. */
const PATIENCE_S = 12;

const CUT_OFF = '回答在此中断，没有写完；可发送「继续」接着写。';

/** Whoever answers late writes into the conversation that was asked. */
interface Conversation {
  messages: ChatMessage[];
  /** The replies that are being written. */
  replies: Set<AbortController>;
}
const newConversation = (): Conversation => ({ messages: [], replies: new Set() });
let conversation = newConversation();

/** Some models refuse two messages of one side in a row, as they stand after a question that got no answer. */
function remember(messages: ChatMessage[], role: ChatMessage['role'], content: string): void {
  const last = messages.at(-1);
  if (last?.role === role) last.content += `\n\n${content}`;
  else messages.push({ role, content });
}

type Local = Markup | null;

/** Tells how long the model takes, and after a while what the page knows itself. */
function passTime(bubble: Element | null, local: Local, hasBegun: () => boolean) {
  const begun = Date.now();
  const wait = { helped: false, stop: () => timer.stop() };
  const timer = every(
    1000,
    () => !wait.helped,
    () => {
      // What has begun may still prove to be a thought.
      if (hasBegun()) return;
      const seconds = Math.round((Date.now() - begun) / 1000);
      wait.helped = seconds >= PATIENCE_S;
      rewrite(
        bubble,
        wait.helped
          ? html`${muted('先给速查步骤（模型仍在生成，稍后自动替换）：')}<br>${local ?? WHERE_TO_LOOK}`
          : muted(`正在思考… ${seconds}s`),
      );
    },
  );
  return wait;
}

function whole(answer: string, isCut: boolean, local: Local, helped: boolean): Markup {
  if (answer.trim()) return html`${aiFormat(answer)}${isCut && html`<br>${warning(CUT_OFF)}`}`;
  if (helped && local) return local;
  return html`${warning('模型未返回正文（所选模型响应过慢，可换个模型）')}${local && html`<br>${local}`}`;
}

async function reply(question: string, model: string): Promise<void> {
  const { messages, replies } = conversation;
  const bubble = aiAddMsg('ai', html``);
  const local = localAnswer(question);
  let said = '';
  let isWritten = false;
  const wait = passTime(bubble, local, () => !!withoutThought(said));
  const stop = new AbortController();
  replies.add(stop);
  setAISending(true);
  let show = growing(bubble);
  let shown = '';
  const showSoon = oncePerFrame(() => {
    const answer = withoutThought(said);
    // What stood there has proved to be a thought.
    if (!answer.startsWith(shown)) show = growing(bubble);
    shown = answer;
    if (!isWritten && answer) show(answer);
  });
  try {
    const pieces = qv.aiCloud!.llm.chat.completions.create({
      model,
      messages: [{ role: 'system', content: AI_KNOWLEDGE_BASE }, ...messages.slice(-REMEMBERED)],
      stream: true,
      temperature: 0.4,
      signal: stop.signal,
    });
    let isCut = false;
    const breathe = breather();
    for await (const chunk of pieces) {
      isCut ||= isCutOff(chunk);
      const piece = chunk.choices?.[0]?.delta?.content;
      if (!piece) continue;
      said += piece;
      showSoon();
      await breathe();
    }
    isWritten = true;
    const answer = withoutThought(said);
    if (answer.trim()) remember(messages, 'assistant', answer);
    rewrite(bubble, whole(answer, isCut, local, wait.helped));
  } catch (error) {
    isWritten = true;
    const { message, detail } = failureOf(error);
    if (detail && !stop.signal.aborted) console.warn(message, detail);
    rewrite(
      bubble,
      stop.signal.aborted
        ? muted('已停止。')
        : html`<span class="ai-bad" title="${detail}">调用失败：${message}</span>${local && html`<br>${local}`}`,
    );
  } finally {
    wait.stop();
    replies.delete(stop);
    if (!conversation.replies.size) setAISending(false);
  }
}

/** No model has been offered, yet or at all. */
function unanswered(question: string): Markup {
  const local = localAnswer(question);
  return html`${warning('尚未获取到可用模型，请稍候或刷新页面。')}${local && html`<br>${local}`}`;
}

const operations = {
  /** Asks `sent`, which may say more than what is shown, and shows the answer. */
  async aiSend(shown: string, sent?: string): Promise<void> {
    const question = shown.trim();
    if (!question) return;
    const input = byId<HTMLInputElement>('monitorAiInput');
    endDictation();
    if (input) input.value = '';
    aiAddMsg('user', html`${question}`);
    const isOurs = aiIsLineEvalAsk(question);
    const model = !isOurs && qv.aiCloud && qv.aiCurModel;
    const content = sent?.trim() || (model ? withFigures(question) : question);
    remember(conversation.messages, 'user', content);
    if (isOurs) qv.qvRealLineEval();
    else if (!qv.aiCloud) aiAddMsg('ai', aiOfflineAnswer(question));
    else if (!model) aiAddMsg('ai', unanswered(question));
    else await reply(question, model);
  },

  sendMonitorAiMessage(): void {
    const input = byId<HTMLInputElement>('monitorAiInput');
    if (input) void qv.aiSend(input.value);
  },

  /** Stops all that is being written. */
  aiStop(): void {
    for (const reply of conversation.replies) reply.abort();
  },

  aiNewChat(): void {
    qv.aiStop();
    conversation = newConversation();
    clearMessages();
    setAISending(false);
    aiGreet('已新建对话。问操作、要评价，或点下方按钮。');
  },
};
type ChatOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends ChatOperations {
    readonly AI_KNOWLEDGE_BASE: string;
  }
}

export function install(): void {
  define({ ...operations, AI_KNOWLEDGE_BASE });
}
