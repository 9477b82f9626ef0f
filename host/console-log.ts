/** What the server logs while it runs. */
import { isatty } from 'node:tty';
import { Worker } from 'node:worker_threads';

const WRITER = `
  const { WriteStream } = require('node:tty');
  const out = new WriteStream(1);
  require('node:worker_threads').parentPort.on('message', (line) => out.write(line + '\\n'));
`;

let writer: Worker | null = null;

/**
 * A console can hold up who writes there: on Windows each click into it does, until the next key. So a thread of its own
 * writes, and requests are answered meanwhile.
 */
export function logLine(line: string): void {
  if (!isatty(1)) {
    console.log(line);
    return;
  }
  if (!writer) {
    writer = new Worker(WRITER, { eval: true });
    writer.on('error', () => {});
    writer.unref();
  }
  writer.postMessage(line);
}
