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

export interface ChatRequest {
  model: string;
  messages: ChatMessage[];
  stream: true;
  temperature?: number;
  signal?: AbortSignal;
}

export interface ChatChunk {
  choices?: { delta?: { content?: string | null; reasoning_content?: string | null } }[];
}

/** The data of each server-sent event, as it becomes complete. */
export async function* eventsOf(pieces: AsyncIterable<string>): AsyncGenerator<string> {
  let rest = '';
  for await (const piece of pieces) {
    const lines = (rest + piece).split(/\r?\n/);
    rest = lines.pop() ?? '';
    for (const line of lines) if (line.startsWith('data:')) yield line.slice(5).trim();
  }
  if (rest.startsWith('data:')) yield rest.slice(5).trim();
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
  const request = { method: 'POST', body: JSON.stringify(asked), headers: { Accept: 'text/event-stream' } };
  try {
    const response = await openRequest(config, 'llm/chat/completions', request, signal);
    for await (const event of eventsOf(textOf(response))) {
      if (event === '[DONE]') return;
      const chunk = JSON.parse(event) as ChatChunk & { error?: unknown };
      if (chunk.error) throw new CloudFailure(failureIn(response.status, event));
      yield chunk;
    }
  } catch (error) {
    // An abort keeps its own words: by them it is told from a failure.
    throw signal?.aborted ? error : new CloudFailure(failureOf(error));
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
        const told: unknown = JSON.parse(text);
        const models = Array.isArray(told) ? told : (told as { data?: unknown } | null)?.data;
        return Array.isArray(models) ? models : [];
      },
    },
    chat: { completions: { create: (request) => chat(config, request) } },
  };
}
