/** A small window's page where no steered browser can be handed it: it is fetched from the program, and answers there. */
import { randomBytes } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { FormProblem } from './desktop-shell.ts';
import { type Answer, listenForChoice, type SmallPage, showProblem, smallDocument } from './small-page.ts';

const REPORT = 'quilvaneAnswer';
const MAX_ANSWER = 10_000;

/** Makes the window small, so that the main one shows behind it and goes on loading; then reports each answer. */
const script = ({ width, height }: SmallPage) => `<script>
  const fit = () => {
    // On a scaled screen sizes are rounded: it would never fit, and not let itself be moved.
    if (Math.abs(innerWidth - ${width}) + Math.abs(innerHeight - ${height}) < 10) return;
    const wide = ${width} + outerWidth - innerWidth;
    const high = ${height} + outerHeight - innerHeight;
    resizeTo(wide, high);
    moveTo((screen.availWidth - wide) / 2, (screen.availHeight - high) / 3);
  };
  fit();
  // On a busy computer the browser may still be giving the window its first size.
  const fitting = setInterval(fit, 100);
  setTimeout(() => clearInterval(fitting), 5000);
  const show = ${showProblem};
  const ${REPORT} = async (body) => {
    const problem = await (await fetch(location.href, { method: 'POST', body })).json();
    if (problem) return show(problem);
    document.body.innerHTML = '<main><h1>已完成，可以关闭此窗口。</h1></main>';
    close();
  };
  globalThis.${REPORT} = ${REPORT};
  (${listenForChoice})('${REPORT}');
</script>`;

/**
 * Listens on this computer until the first answer in which `check` finds nothing wrong. Only whoever has been given
 * the address, which holds a secret made for this one page, sees it and can answer.
 */
export async function offerPage(
  page: SmallPage,
  check: (answer: Answer) => FormProblem | null,
): Promise<{ address: string; answer: Promise<Answer>; isSeen: () => boolean }> {
  const path = `/${randomBytes(24).toString('hex')}`;
  let accept: (answer: Answer) => void;
  const answer = new Promise<Answer>((done) => {
    accept = done;
  });
  let isSeen = false;
  const server = createServer(async (request, reply) => {
    reply.setHeader('Cache-Control', 'no-store');
    if (request.url !== path) {
      reply.writeHead(404).end();
      return;
    }
    if (request.method !== 'POST') {
      isSeen = true;
      reply.setHeader('Content-Type', 'text/html; charset=utf-8');
      reply.end(smallDocument(page, 'light') + script(page));
      return;
    }
    try {
      let text = '';
      for await (const piece of request.setEncoding('utf8')) {
        text += piece;
        if (text.length > MAX_ANSWER) throw new Error('too long');
      }
      const given: Answer = JSON.parse(text);
      const problem = check(given);
      reply.setHeader('Connection', 'close');
      reply.end(JSON.stringify(problem));
      if (problem) return;
      server.close();
      accept(given);
    } catch {
      reply.writeHead(400).end();
    }
  });
  await new Promise<void>((listening, failed) => {
    server.once('error', failed);
    server.listen(0, '127.0.0.1', listening);
  });
  const { port } = server.address() as AddressInfo;
  return { address: `http://127.0.0.1:${port}${path}`, answer, isSeen: () => isSeen };
}
