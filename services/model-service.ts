/**
 * Stands in for a language model with the usual chat interface. It answers with what `write` yields, piece by piece;
 * tests bring their own.
 */
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { ChatMessage, ModelInfo } from '../app/cloud/model-client.ts';

/**
 * `finish_reason` is placed beside the delta of the reply; the other fields form the delta itself.
 */
export interface Piece {
  content?: string;
  reasoning_content?: string;
  finish_reason?: string;
}
type Writer = (messages: readonly ChatMessage[]) => AsyncIterable<Piece>;
interface Question {
  model: string;
  messages: ChatMessage[];
  temperature?: number;
}

/**
 * The server looks up `write`, `refuse` and `models` at each request, so a test can replace them
 * while it runs.
 */
export interface ModelService {
  models: ModelInfo[];
  write: Writer;
  /** Why it refuses a question, if it does. */
  refuse: (question: Question) => object | undefined;
  /** What has been asked so far. */
  asked: Question[];
  /** How many answers are being written. */
  readonly writing: number;
  /** Points a configuration at this service. */
  config: { modelUpstream: string };
  close(): Promise<void>;
}

/**
 * Gives the same text whatever was asked, with 40 ms before each piece.
 */
async function* speak(): AsyncGenerator<Piece> {
  const answer =
    '**演示模型**：这是一段固定的回答，用来展示逐字显示。\n1. 回答中可以有**粗体**。\n2. 也可以有代码框：\n```\n东西直行 40s　东西左转 19s\n```\n实际回答由 `config.json` 中配置的大模型给出。';
  // Cuts the text into three characters at a time, line breaks included; the last piece may be
  // shorter.
  for (const content of answer.match(/[\s\S]{1,3}/g) ?? []) {
    await new Promise((done) => setTimeout(done, 40));
    yield { content };
  }
}

async function stream(reply: ServerResponse, pieces: AsyncIterable<Piece>): Promise<void> {
  // The headers leave at once, so the client sees the answer begin before the first piece is
  // ready.
  reply.writeHead(200, { 'Content-Type': 'text/event-stream' }).flushHeaders();
  // A piece `{ content: 'abc' }` is sent as `{"choices":[{"delta":{"content":"abc"}}]}`: JSON
  // leaves out an undefined `finish_reason`.
  for await (const { finish_reason, ...delta } of pieces) {
    // Leaving the loop also ends the writer's generator. A lost client is noticed only when the
    // next piece arrives.
    if (reply.destroyed) return;
    reply.write(`data: ${JSON.stringify({ choices: [{ delta, finish_reason }] })}\n\n`);
  }
  reply.end('data: [DONE]\n\n');
}

export async function startModelService(write: Writer = speak): Promise<ModelService> {
  const open = new Set<ServerResponse>();
  const server = createServer(async (request, reply) => {
    if (request.url === '/v1/models') {
      reply.setHeader('Content-Type', 'application/json').end(JSON.stringify({ data: service.models }));
      return;
    }
    let body = '';
    for await (const piece of request) body += piece;
    const question: Question = JSON.parse(body);
    // Recorded before `refuse` decides, so refused questions are in the list too.
    service.asked.push(question);
    const error = service.refuse(question);
    if (error) {
      reply.writeHead(400).end(JSON.stringify({ error }));
      return;
    }
    open.add(reply);
    // Fires after a finished answer as well as a dropped connection, so `writing` goes down in
    // both cases.
    reply.on('close', () => open.delete(reply));
    await stream(reply, service.write(question.messages));
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  // Built after listening because `config` needs the port. The handler above uses it only when a
  // request comes in.
  const service: ModelService = {
    models: [{ id: 'demo-chat', name: '演示模型' }],
    write,
    refuse: () => undefined,
    asked: [],
    // A getter, so that each read gives the present number.
    get writing() {
      return open.size;
    },
    config: { modelUpstream: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1` },
    close: () =>
      new Promise((done) => {
        server.close(() => done());
        server.closeAllConnections();
      }),
  };
  return service;
}
