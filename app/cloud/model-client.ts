/** The language model behind the data service: the list of models, and answers that arrive piece by piece. */
import { CloudFailure, failureIn, failureOf } from './failure.ts';
import { type CloudClientConfig, openRequest, type Transport } from './transport.ts';

export interface ModelInfo {
  id: string;
  name?: string;
  disabled?: boolean;
}

export interface ChatMessage {
  role: 'system' | 'user' | 'assistant';
  content: string;
}

interface ChatRequest {
  model: string;
  messages: ChatMessage[];
  stream: true;
  temperature?: number;
  signal?: AbortSignal;
}

export interface ChatChunk {
  choices?: {
    delta?: { content?: string | null; reasoning_content?: string | null };
    /** With the last piece: `length` when the answer was cut off. */
    finish_reason?: string | null;
  }[];
}

export const isCutOff = ({ choices }: ChatChunk): boolean => choices?.[0]?.finish_reason === 'length';

/** The data of each server-sent event, as it becomes complete. Empty ones only keep the connection alive. */
async function* eventsOf(pieces: AsyncIterable<string>): AsyncGenerator<string> {
  let rest = '';
  const dataOf = (line: string) => (line.startsWith('data:') ? line.slice(5).trim() : '');
  for await (const piece of pieces) {
    const lines = (rest + piece).split(/\r?\n/);
    rest = lines.pop() ?? '';
    yield* lines.map(dataOf).filter(Boolean);
  }
  if (dataOf(rest)) yield dataOf(rest);
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new CloudFailure({ message: '大模型服务的应答无法识别，请换个模型重试' });
  }
}

async function* textOf(response: Response): AsyncGenerator<string> {
  const reader = response.body?.getReader();
  if (!reader) return;
  const decoder = new TextDecoder();
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return;
      yield decoder.decode(value, { stream: true });
    }
  } finally {
    // Whoever stops reading also stops the model.
    await reader.cancel().catch(() => {});
  }
}

async function* chat(
  config: CloudClientConfig,
  { signal, ...asked }: ChatRequest,
): AsyncGenerator<ChatChunk> {
  const open = (body: object) => {
    const request = { method: 'POST', body: JSON.stringify(body), headers: { Accept: 'text/event-stream' } };
    return openRequest(config, 'llm/chat/completions', request, signal);
  };
  let begun = false;
  let finished = false;
  try {
    const response = await open(asked).catch((error) => {
      // Several models that think take no temperature but their own.
      if (!(error instanceof CloudFailure && /temperature/i.test(error.reply))) throw error;
      return open({ ...asked, temperature: undefined });
    });
    begun = true;
    for await (const event of eventsOf(textOf(response))) {
      if (event === '[DONE]') return;
      const chunk = parse(event) as ChatChunk & { error?: unknown };
      if (chunk.error) throw new CloudFailure(failureIn(response.status, event, '大模型服务'));
      finished ||= !!chunk.choices?.[0]?.finish_reason;
      yield chunk;
    }
    if (!finished) yield { choices: [{ finish_reason: 'length' }] };
  } catch (error) {
    // An abort keeps its own words: by them it is told from a failure.
    if (signal?.aborted) throw error;
    const isCut = begun && error instanceof TypeError;
    throw new CloudFailure(isCut ? { message: '回答中断，请重试' } : failureOf(error));
  }
}

export interface ModelClient {
  models: { list(): Promise<ModelInfo[]> };
  chat: { completions: { create(request: ChatRequest): AsyncGenerator<ChatChunk> } };
}

export function modelClient(config: CloudClientConfig, send: Transport): ModelClient {
  return {
    models: {
      async list() {
        const { text } = await send('llm/models');
        const told = parse(text);
        const models = Array.isArray(told) ? told : (told as { data?: unknown } | null)?.data;
        return Array.isArray(models) ? models : [];
      },
    },
    chat: { completions: { create: (request) => chat(config, request) } },
  };
}
