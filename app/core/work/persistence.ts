/** Keeps the work state in local storage: written a moment after each change, read back at the start. */
import { setText } from '../kit/markup.ts';
import { attempt, define, has, type Known, qv, tolerate } from '../kit/registry.ts';
import { debounce } from '../kit/time.ts';
import { heed } from '../kit/views.ts';
import { SEED_SKIP, WORK } from './seed-rules.ts';
import { QV_SPOT_VER, state } from './state.ts';
import { readWork, takeIn, type WorkspacePayload } from './work-state.ts';

/** Holds a stored work state that could not be read, so that writing the new one costs nobody anything. */
const UNREADABLE = `${WORK}-unreadable`;

let unreadable: string | null = null;
let failing = false;

function keepUnreadable(): void {
  if (unreadable === null) return;
  try {
    localStorage.setItem(UNREADABLE, unreadable);
  } catch {
    // No room for both: the copy takes the place of the original, which is about to be replaced anyway.
    localStorage.removeItem(WORK);
    localStorage.setItem(UNREADABLE, unreadable);
  }
  unreadable = null;
}

/** False when the seed loader is about to replace the work state. */
function write(): boolean {
  try {
    if (sessionStorage.getItem(SEED_SKIP)) return false;
    const text = JSON.stringify(qv.qvCloudPayload());
    keepUnreadable();
    localStorage.setItem(WORK, text);
    failing = false;
  } catch {
    if (!failing) {
      qv.showToast('保存失败：本机存储空间已满或不可用，之后的改动不会保留。请先「导出配置」留底', 'error');
    }
    failing = true;
  }
  return true;
}

const qvPersistTimer = debounce(400, () => {
  if (!write()) return;
  const cloud = (qv as Partial<Known>).qvDataSync;
  // A guest's work stays on this machine.
  if (cloud && (!has('qvCurrentUser') || attempt('qvCurrentUser')))
    tolerate('qvDataSync', () => cloud.sync());
});

const operations = {
  /** Refers to the live records: serialise it at once. */
  qvCloudPayload(): WorkspacePayload {
    return {
      lines: state.lines,
      currentLineId: state.currentLineId,
      savedPlans: state.savedPlans,
      city: state.city,
      direction: state.direction,
      outWeight: state.outWeight,
      inWeight: state.inWeight,
      phaseScheme: state.phaseScheme,
      minOverlapTime: state.minOverlapTime,
      spot: state.spot,
      spotLedger: state.spotLedger.filter((entry) => !entry.__sharedRef),
      spotVer: QV_SPOT_VER,
      at: Date.now(),
    };
  },

  /** Asks for the work state to be written; a burst of requests writes once. */
  qvPersist(): void {
    qvPersistTimer();
  },

  /** Fills `state` from storage; false when there is nothing usable. */
  qvRestore(): boolean {
    const text = tolerate('qvRestore', () => localStorage.getItem(WORK));
    if (!text) return false;
    let source: unknown;
    try {
      source = JSON.parse(text);
    } catch {
      unreadable = text;
      qv.showToast('上次保存的工作数据已损坏，无法读取；原文已在本机另存备份', 'error');
      return false;
    }
    const work = readWork(source);
    if (!work.lines && !work.spotLedger && !work.savedPlans) return false;
    const { city = '', at = 0 } = work;
    takeIn({ ...work, city: qv.qvCityResolve(city, at) || undefined });
    return true;
  },

  /** The line in which the cloud synchronisation reports. */
  qvCloudTip(text: string): void {
    setText('cloudSyncTip', text);
  },
};
type PersistenceOperations = typeof operations;
declare module '../kit/registry.ts' {
  interface Registry extends PersistenceOperations {}
}

export function install(): void {
  define({ ...operations, QV_SPOT_VER });
  heed(() => qv.qvPersist());
  const flush = () => qvPersistTimer.flush();
  addEventListener('pagehide', flush);
  document.addEventListener('visibilitychange', () => document.hidden && flush());
}
