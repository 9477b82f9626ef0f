/** Alt or F10 open the desktop program's own menu. In an ordinary browser there is none, and nothing happens. */

/** Put into the page by the desktop program; takes one text, which it ignores. */
type Bell = { quilvaneMenu?: (text: string) => void };

export function install(): void {
  const ring = () => (globalThis as Bell).quilvaneMenu?.('');
  let altAlone = false;
  addEventListener('keydown', (event) => {
    altAlone = event.key === 'Alt' && !event.repeat;
    if (event.key !== 'F10' || !(globalThis as Bell).quilvaneMenu) return;
    event.preventDefault();
    ring();
  });
  addEventListener('keyup', (event) => {
    if (event.key === 'Alt' && altAlone) ring();
    altAlone = false;
  });
  for (const other of ['mousedown', 'blur']) addEventListener(other, () => (altAlone = false));
}
