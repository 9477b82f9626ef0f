/** The recordings that the user picked, in driving order. */
import { byId, html, put, show } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { mergedList, type Recorded, tab } from './state.ts';
import { MERGE_HINT } from './texts.ts';
import { fileList } from './views/file-list.ts';

/**
 * Either sign is enough, since a browser may leave the type empty for endings it doesn't know.
 */
const isVideo = ({ name, type }: File): boolean =>
  /\.(mp4|mov|avi|mkv|webm|m4v)$/i.test(name) || type.startsWith('video/');

function draw(): void {
  put(byId('vaList'), fileList(tab));
  show(byId('vaMergeUse'), !!mergedList());
}

/**
 * A refusal was about the list as it was, so it gives way to the hint. Other messages, such as the
 * link to a finished merge, stay.
 */
function listChanged(): void {
  if (byId('vaMergeRefusal')) put(byId('vaMergeTxt'), html`${MERGE_HINT}`);
  draw();
}

const operations = {
  qvVaAddFiles(picked: Iterable<File> | null | undefined): void {
    const given = [...(picked ?? [])];
    if (!given.length) return;
    const taken = given.filter(isVideo);
    // The list grows within the loop, so a file without a name is numbered by its own place in it.
    for (const file of taken)
      tab.files.push({ name: file.name || `视频${tab.files.length + 1}`, size: file.size, file });
    // A selection of -1 means none; the first file is then selected, while an existing choice
    // stays.
    if (tab.sel < 0 && tab.files.length) tab.sel = 0;
    listChanged();
    const text = `已加入 ${taken.length} 段录像，共 ${tab.files.length} 段`;
    qv.showToast(text, taken.length ? undefined : 'error');
  },

  qvVaSelect(i: number): void {
    tab.sel = i;
    draw();
  },

  qvVaMove(by: -1 | 1): void {
    const { files, sel } = tab;
    // At either end of the list, or with nothing selected, one of the two places is empty and
    // nothing moves.
    const to = sel + by;
    if (!files[sel] || !files[to]) return;
    [files[sel], files[to]] = [files[to], files[sel]];
    // The selection follows the moved file, so that repeated calls carry the same one further.
    tab.sel = to;
    listChanged();
  },

  qvVaRemoveSel(): void {
    if (!tab.files[tab.sel]) return;
    tab.files.splice(tab.sel, 1);
    // The next file moves up into the selection. After the last of three is removed, index 2
    // becomes 1; an emptied list gives -1.
    tab.sel = Math.min(tab.sel, tab.files.length - 1);
    listChanged();
  },

  // Hands out the list itself, not a copy.
  qvVaFiles: (): Recorded[] => tab.files,
};
type FileOperations = typeof operations;
/**
 * Adds the operations to the registry's type, so that calls through `qv` are checked.
 */
declare module '../core/kit/registry.ts' {
  interface Registry extends FileOperations {}
}

/** Whether files are being dragged; a file field takes those dropped on it by itself. */
const bringsFiles = ({ dataTransfer, target }: DragEvent): boolean =>
  !!dataTransfer?.types.includes('Files') && !(target instanceof HTMLInputElement && target.type === 'file');

/** Recordings may be dropped anywhere in the tab. Beside it, the browser would open them in the page's place. */
function takeDrops(place: HTMLElement): void {
  // A browser sends `drop` only where `dragover` was cancelled.
  document.addEventListener('dragover', (e) => bringsFiles(e) && e.preventDefault());
  document.addEventListener('drop', (e) => {
    if (!bringsFiles(e)) return;
    // Cancelled for the whole page, though only files dropped inside the tab are added.
    e.preventDefault();
    if (place.contains(e.target as Node)) qv.qvVaAddFiles(e.dataTransfer?.files);
  });
}

export function install(): void {
  define(operations);
  takeDrops(byId('tab-videoanalysis')!);
}
