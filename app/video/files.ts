/** The recordings that the user picked, in driving order. */
import { byId, put } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { type Recorded, tab } from './state.ts';
import { fileList } from './views/file-list.ts';

const isVideo = ({ name, type }: File): boolean =>
  /\.(mp4|mov|avi|mkv|webm|m4v)$/i.test(name) || type.startsWith('video/');

function draw(): void {
  put(byId('vaList'), fileList(tab));
}

const operations = {
  qvVaAddFiles(picked: readonly File[]): void {
    if (!picked.length) return;
    const taken = picked.filter(isVideo);
    for (const file of taken)
      tab.files.push({ name: file.name || `视频${tab.files.length + 1}`, size: file.size, file });
    if (tab.sel < 0 && tab.files.length) tab.sel = 0;
    draw();
    qv.showToast(`已加入 ${taken.length} 段录像，共 ${tab.files.length} 段`);
  },

  qvVaSelect(i: number): void {
    tab.sel = i;
    draw();
  },

  qvVaMove(by: -1 | 1): void {
    const { files, sel } = tab;
    const to = sel + by;
    if (!files[sel] || !files[to]) return;
    [files[sel], files[to]] = [files[to], files[sel]];
    tab.sel = to;
    draw();
  },

  qvVaRemoveSel(): void {
    if (!tab.files[tab.sel]) return;
    tab.files.splice(tab.sel, 1);
    tab.sel = Math.min(tab.sel, tab.files.length - 1);
    draw();
  },

  qvVaFiles: (): Recorded[] => tab.files,
};
type FileOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends FileOperations {}
}

/** Recordings may also be dropped anywhere in the tab; elsewhere the browser would open them in the page's place. */
function takeDrops(place: HTMLElement): void {
  place.addEventListener('dragover', (e) => e.preventDefault());
  place.addEventListener('drop', (e) => {
    e.preventDefault();
    qv.qvVaAddFiles([...(e.dataTransfer?.files ?? [])]);
  });
}

export function install(): void {
  define(operations);
  takeDrops(byId('tab-videoanalysis')!);
}
