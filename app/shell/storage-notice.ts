/** Stays under the header for as long as work can't be stored, or a damaged work state waits to be saved to a file. */
import { offerFile } from '../core/kit/download.ts';
import { on } from '../core/kit/events.ts';
import { byId, html, put, show } from '../core/kit/markup.ts';
import { define, qv, wrap } from '../core/kit/registry.ts';
import { debounce } from '../core/kit/time.ts';
import { heedAsides } from '../core/model/limits.ts';
import { icon } from './icons.ts';

let works = true;
let isInService = false;
let damaged = '';
/** Stored values that are left out of account, and how many of them are named. */
const aside = new Set<string>();
const NAMED = 3;

const LOST = '关闭页面后改动会丢失';
const HELD = '干线、方案和路口档案的最新改动已在数据服务中，其余改动关闭页面后会丢失';

/** Messages that something has been saved; while nothing reaches the disk, they say so. */
const SAVED = /[已并](保存|存[为入回])/;
const UNWRITTEN = '（尚未写入磁盘）';
const isHalfTrue = (text: string): boolean => !works && SAVED.test(text) && !text.endsWith(UNWRITTEN);

function draw(): void {
  let notice = byId('storageNotice');
  if (!notice) {
    if (works && !damaged && !aside.size) return;
    notice = document.createElement('div');
    notice.id = 'storageNotice';
    notice.setAttribute('role', 'alert');
    document.querySelector('.app-header')?.after(notice);
  }
  show(notice, !works || !!damaged || aside.size > 0);
  put(
    notice,
    html`${
      !works &&
      html`<p>${icon('alarm')}<span>无法保存：本机存储空间已满或不可用，${isInService ? HELD : LOST}。</span>
        <button type="button" class="btn"${on('click', 'exportConfig')}>导出配置</button></p>`
    }${
      damaged &&
      html`<p>${icon('alarm')}<span>上次保存的工作数据已损坏，无法读取；原文已在本机另存备份。</span>
        <button type="button" class="btn"${on('click', 'qvUnreadableSave')}>另存为文件</button>
        <button type="button" class="close-btn" aria-label="关闭"${on('click', 'qvUnreadable', '')}>×</button></p>`
    }${
      aside.size > 0 &&
      html`<p>${icon('alarm')}<span title="${[...aside].join('\n')}">数据中有超出可用范围的数值，未予采用：${[...aside].slice(0, NAMED).join('、')}${
        aside.size > NAMED && ` 等 ${aside.size} 处`
      }。请核对；修改该处之前，原值仍保留在数据中。</span>
        <button type="button" class="close-btn" aria-label="关闭"${on('click', 'qvAsidesSeen')}>×</button></p>`
    }`,
  );
  qv.qvRequestMapResize();
}

const operations = {
  /** Tells whether the work state can be stored and, if not, whether the data service has its newest version. */
  qvStorageNotice(canStore: boolean, inService = false): void {
    if (canStore === works && inService === isInService) return;
    works = canStore;
    isInService = inService;
    draw();
    // What has just been saved is still being told.
    const said = byId('toast')?.checkVisibility() && byId('toastMsg')?.textContent;
    if (said && isHalfTrue(said)) qv.showToast(said);
  },

  /** Offers the text of a work state that could not be read; no text ends the offer. */
  qvUnreadable(text: string): void {
    damaged = text;
    draw();
  },

  qvAsidesSeen(): void {
    aside.clear();
    draw();
  },

  qvUnreadableSave(): void {
    offerFile('无法读取的工作数据.json', new Blob([damaged], { type: 'application/json' }));
    qv.qvUnreadable('');
  },
};
type StorageNoticeOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends StorageNoticeOperations {}
}

const drawSoon = debounce(0, draw);

export function install(): void {
  define(operations);
  heedAsides((what) => {
    aside.add(what);
    drawSoon();
  });
  wrap('showToast', 'disk', (next) => (text, kind) => {
    next(!kind && isHalfTrue(text) ? text + UNWRITTEN : text, kind);
  });
}
