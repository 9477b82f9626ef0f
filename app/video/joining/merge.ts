/** Joins the listed recordings into one video, which the automatic analysis then reads. */
import { byId, flag, html, type Markup, put } from '../../core/kit/markup.ts';
import { reasonOf } from '../../core/kit/reasons.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { whenReady } from '../../core/work/page.ts';
import { mergedList, type Recorded, tab } from '../state.ts';
import { clockText, LOCAL_TOOL } from '../texts.ts';
import type { MergedVideo } from './joiner.ts';
import { sweepMerged } from './merged-files.ts';

const TITLE = '合并视频.mp4';

function say(status: Markup): void {
  put(byId('vaMergeTxt'), status);
}

/** Why this list can't be merged; another one may. */
const refuse = (reason: Markup): void => say(html`<span id="vaMergeRefusal">${reason}</span>`);

export function dropMerged(): void {
  const { merged, mergedUrl } = tab;
  if (mergedUrl) URL.revokeObjectURL(mergedUrl);
  merged?.release();
  Object.assign(tab, { merged: null, mergedUrl: null });
  sweepMerged();
}

/** The merged video takes the place of the last one. */
function keep(video: MergedVideo, files: readonly Recorded[]): void {
  dropMerged();
  tab.merged = { ...video, parts: files.map(({ file }) => file) };
  tab.mergedUrl = URL.createObjectURL(video.file);
}

/** Counts the merges: of two, the one that was begun last counts, whichever ends last. */
let merges = 0;

const operations = {
  async qvVaMerge(): Promise<void> {
    const list = tab.files;
    const files = [...list];
    if (files.length < 2) {
      refuse(html`至少选择 2 段录像后合并（当前 ${files.length} 段）。`);
      return;
    }
    const own = ++merges;
    // Whoever has signed in meanwhile began a list of their own.
    const isWanted = () => tab.files === list && own === merges;
    say(html`正在加载浏览器内合并组件…（首次较慢，请稍候）`);
    try {
      const { joinVideos } = await import('./joiner.ts').catch(({ message }: Error) => {
        // The browser's message ends with the address.
        throw new Error(`加载失败：${message.split(' ').at(-1)}`);
      });
      const video = await joinVideos(files, TITLE, (part) => {
        if (isWanted()) say(part ? html`正在读取第 ${part}/${files.length} 段…` : html`正在合并…`);
      });
      if (!isWanted()) {
        video.release();
        sweepMerged();
        return;
      }
      keep(video, files);
      const size = (video.file.size / 1024 / 1024).toFixed(1);
      say(html`✅ 合并完成（${size}MB）：<a href="${tab.mergedUrl}" download="${TITLE}">下载${TITLE}</a>
        <span id="vaMergeUse"${flag('hidden', !mergedList())}>「开始自动解析」将解析合并后的录像。</span>
        ${video.broken.map(({ part, brokenAt }) => html`<br><em>第 ${part} 段「${files[part - 1].name}」在 ${clockText(brokenAt)} 处中断，已合并到此处。</em>`)}`);
      qv.showToast(`合并完成${mergedList() ? '，可以开始自动解析' : ''}`);
    } catch (error) {
      if (!isWanted()) return;
      refuse(
        html`⚠ 浏览器内合并不可用：${reasonOf(error)}<br>请改用本地工具（更稳）：<code>${LOCAL_TOOL}</code>`,
      );
      qv.showToast('浏览器合并不可用，请用本地工具合并', 'error');
    }
  },
};
type MergeOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends MergeOperations {}
}

export function install(): void {
  define(operations);
  whenReady('merged videos', sweepMerged);
}
