/** The bar over the accounts' console: whether they are in step with the service, and what can be done about it. */
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { CloudSyncState } from '../../core/model/accounts.ts';
import { isFactory } from './adopt.ts';
import { known, storeHere } from './known.ts';
import { purgedIds } from './pending.ts';
import { nameKey } from './records.ts';
import './bar.css';

interface CloudSummary {
  local: number;
  remote: number;
  missing: number;
  conflict: number;
}

/**
 * The first state that fits wins, so `online` counts only once the page is `ready` and outside
 * local mode. The style becomes a class of both the bar and its dot.
 */
function stateOf({ mode, ready, online, lastErr }: CloudSyncState): [style: string, text: string] {
  if (mode === 'local') return ['local', '本机模式（本地文件打开，未连接云端）'];
  if (!ready) return ['wait', '正在连接云端账号库…'];
  return online ? ['ok', '已同步'] : ['err', `云端同步失败：${lastErr || '未知错误'}`];
}

const operations = {
  // Accounts are matched by name key, not by id. With A and B here and only A known there,
  // `missing` is 1. Until a pull has been made, `missing` and `conflict` stay 0.
  qvCloudSummary(): CloudSummary {
    const { pulled, lastSyncAt } = qv.qvCloudState();
    // What is known may stem from this machine's own store before any exchange, so it counts as
    // the service's only after one has succeeded.
    const there = lastSyncAt ? Object.values(known.read().users) : [];
    const hashes = new Map(there.map(({ username, pwd_hash }) => [nameKey(username), pwd_hash]));
    const here = qv.qvExplicitDelFilter(storeHere().users, purgedIds());
    const named = pulled ? here.filter(({ username }) => nameKey(username)) : [];
    const differs = named.filter(({ username, pwdHash, salt }) => {
      const hash = hashes.get(nameKey(username));
      // An admin still on the factory password is no conflict, whatever hash the service has for
      // that name.
      if (nameKey(username) === 'admin' && salt && isFactory({ pwd_hash: pwdHash, salt })) return false;
      // An empty hash on either side means there is nothing to compare, so only two different
      // hashes count.
      return pwdHash && hash && pwdHash !== hash;
    });
    return {
      local: here.length,
      remote: there.length,
      missing: named.filter(({ username }) => !hashes.has(nameKey(username))).length,
      conflict: differs.length,
    };
  },

  /** The login gate has a place for the state of the accounts, which stays empty. */
  qvCloudRenderGate(): void {
    const box = byId('qvGateSync');
    box?.replaceChildren();
    box?.setAttribute('hidden', '');
  },

  /** Draws the bar where the console has a place for it. */
  qvCloudRenderBar(): void {
    const status = qv.qvCloudState();
    const bar = byId('qvCloudBar');
    if (bar) {
      // The state is read anew at each drawing; `exchange` asks for one after every exchange,
      // failed ones included.
      const [style, text] = stateOf(status);
      bar.className = `qv-cloud-bar ${style}`;
      put(
        bar,
        html`<span class="qv-cloud-dot ${style}"></span><span class="qv-cloud-txt" title="${status.lastDetail}">${text}</span>
          ${status.ready && details()}`,
      );
    }
    // Runs even where the page has no bar, so that the gate is emptied as well.
    qv.qvCloudRenderGate();
  },
};
type BarOperations = typeof operations;
/**
 * Gives `qv` the types of these operations; `install` has to run before they can be called through
 * it.
 */
declare module '../../core/kit/registry.ts' {
  interface Registry extends BarOperations {}
}

function details(): Markup {
  // Counted afresh for each drawing, so the text and the upload button show the same `missing`.
  const { local, remote, missing, conflict } = operations.qvCloudSummary();
  return html`<span class="qv-cloud-cnt"
      >本机 ${local} 个 · 云端 ${remote} 个${
        missing > 0 && html` · <b class="qv-warn">待上传 ${missing}</b>`
      }${conflict > 0 && html` · <b class="qv-warn">密码不一致 ${conflict}</b>`}</span
    >
    <button class="qv-cloud-btn btn small quiet"${on('click', 'qvCloudSync')}>立即同步</button>
    <button class="qv-cloud-btn qv-cloud-btn-up btn small secondary"${on('click', 'qvCloudUploadAll')}>
      上传本机账号${missing > 0 && `（${missing}）`}
    </button>`;
}

export function install(): void {
  define(operations);
}
