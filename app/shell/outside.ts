/**
 * What the page's server has to fetch from outside, like map tiles and names of places, may take long. The browser has six
 * connections for all that the page asks of that server, and one of them is always left to the rest: saving, signing in.
 */
const MOST = 5;

let open = 0;
const questions: (() => void)[] = [];
const pictures: (() => void)[] = [];

/** Does the work when its turn has come. Questions go before the many pictures of a map. */
export async function fromOutside<T>(work: () => Promise<T>, queue = questions): Promise<T> {
  if (open < MOST) open++;
  else await new Promise<void>((go) => void queue.push(go));
  try {
    return await work();
  } finally {
    const next = questions.shift() ?? pictures.shift();
    if (next) next();
    else open--;
  }
}

/** Loads a picture, unless it has been given another source before its turn came. */
export function loadPicture(picture: HTMLImageElement, url: string): void {
  const load = () =>
    new Promise<void>((end) => {
      if (picture.hasAttribute('src')) return end();
      for (const event of ['load', 'error']) picture.addEventListener(event, () => end(), { once: true });
      picture.src = url;
    });
  void fromOutside(load, pictures);
}
