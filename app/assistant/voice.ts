/** Dictates a question into the input box. The user reads it and sends it. */
import { byId } from '../core/kit/markup.ts';
import { reasonOf } from '../core/kit/reasons.ts';
import { define, qv } from '../core/kit/registry.ts';

/**
 * Runs the browser's speech recognition for the microphone button. aiRec holds the current
 * recognition, and listening changes it together with the look of the button. A press starts a
 * recognition or asks the current one to stop; aiRec is cleared later, by the end or error event,
 * or at once when starting fails.
 */
interface Recognition {
  lang: string;
  interimResults: boolean;
  continuous: boolean;
  onresult: (event: { results: ArrayLike<ArrayLike<{ transcript: string }>> }) => void;
  onend: () => void;
  onerror: (event: { error?: string }) => void;
  start(): void;
  stop(): void;
}
type Host = typeof globalThis &
  Partial<Record<'SpeechRecognition' | 'webkitSpeechRecognition', new () => Recognition>>;

let aiRec: Recognition | null = null;

function listening(recognition: Recognition | null): void {
  aiRec = recognition;
  byId('aiMicBtn')?.classList.toggle('on', recognition !== null);
  byId('aiMicBtn')?.setAttribute('aria-pressed', String(recognition !== null));
}

/** What has been sent doesn't come back with the last words that are heard. */
export function endDictation(): void {
  if (!aiRec) return;
  // stop() may still deliver a last result, which would write into the box again. onend stays in
  // place, since it resets the button.
  aiRec.onresult = () => {};
  aiRec.stop();
}

const operations = {
  /** Listens to one utterance; a second press ends it. */
  aiToggleVoice(): void {
    const host = globalThis as Host;
    const Speech = host.SpeechRecognition ?? host.webkitSpeechRecognition;
    if (!Speech) {
      qv.showToast('当前浏览器不支持语音输入（请用 Chrome / Edge）', 'error');
      return;
    }
    if (aiRec) {
      aiRec.stop();
      return;
    }
    try {
      const recognition = new Speech();
      Object.assign(recognition, { lang: 'zh-CN', interimResults: true, continuous: false });
      recognition.onresult = ({ results }) => {
        const input = byId<HTMLInputElement>('monitorAiInput');
        // Each event carries the results of the whole session, so the text is replaced; appending
        // would repeat the interim words. What was typed before is replaced too.
        if (input) input.value = Array.from(results, (result) => result[0].transcript).join('');
      };
      recognition.onend = () => listening(null);
      recognition.onerror = ({ error }) => {
        listening(null);
        qv.showToast(`语音识别：${error || '失败'}`, 'error');
      };
      recognition.start();
      // Comes after start(), which can throw: the button lights up only once that call has gone
      // through.
      listening(recognition);
    } catch (error) {
      listening(null);
      qv.showToast(`无法启动语音：${reasonOf(error)}`, 'error');
    }
  },
};
type VoiceOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends VoiceOperations {}
}

export function install(): void {
  define(operations);
}
