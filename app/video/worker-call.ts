/** Work that a worker does for the page: one request, any number of notes, one result. */

type Answer<Note, Result> = { note: Note } | { result: Result } | { failure: string };

/** The page's side. A worker takes one request at a time. */
export function ask<Request, Note, Result>(
  worker: Worker,
  request: Request,
  heed: (note: Note) => void = () => {},
  transfer: Transferable[] = [],
): Promise<Result> {
  const done = new AbortController();
  const { signal } = done;
  return new Promise<Result>((resolve, reject) => {
    worker.addEventListener(
      'message',
      ({ data }: MessageEvent<Answer<Note, Result>>) => {
        if ('note' in data) heed(data.note);
        else if ('result' in data) resolve(data.result);
        else reject(new Error(data.failure));
      },
      { signal },
    );
    // A worker that can't start says so in this way only.
    worker.addEventListener(
      'error',
      (event) => {
        event.preventDefault();
        reject(new Error(event.message || '后台线程无法启动'));
      },
      { signal },
    );
    worker.postMessage(request, transfer);
  }).finally(() => done.abort());
}

/** The worker's side. */
export function answer<Request, Note, Result>(
  work: (request: Request, note: (note: Note) => void) => Promise<Result>,
): void {
  const send = (message: Answer<Note, Result>) => postMessage(message);
  addEventListener('message', async ({ data }: MessageEvent<Request>) => {
    try {
      send({ result: await work(data, (note) => send({ note })) });
    } catch (error) {
      send({ failure: error instanceof Error ? error.message : String(error) });
    }
  });
}
