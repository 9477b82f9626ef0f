/**
 * The open design is its user's: whoever comes next doesn't see it, and who has left it unsaved finds it again, whoever has
 * worked here meanwhile.
 */
import { attempt, define, qv } from '../core/kit/registry.ts';
import { arrived, prepares } from '../core/kit/views.ts';
import type { SpotDesign } from '../core/model/spot.ts';
import { optimisePeriod, page, whenReady } from '../core/work/page.ts';
import { state } from '../core/work/state.ts';
import { readWork } from '../core/work/work-state.ts';

const LEFT = 'quilvane_v2_left_designs';

/** By account. What storage has no room for counts until the page closes. */
let left: Record<string, SpotDesign | undefined> = {};

function read(): void {
  try {
    left = { ...left, ...JSON.parse(localStorage.getItem(LEFT) ?? '{}') };
  } catch {
    // Damaged: nobody has left anything.
  }
}

function write(): void {
  try {
    localStorage.setItem(LEFT, JSON.stringify(left));
  } catch {
    localStorage.removeItem(LEFT);
  }
}

/** The approaches of a design that has left its arterial because a former user's stood here when it was drawn first. */
let parted: SpotDesign['arms'] | undefined;

/** A design is judged by its own user's arterials. */
function rejoin(): void {
  const s = state.spot;
  if (parted && s?.arms === parted && qv.qvDataSync.isArriving()) {
    if (!qv.spotArterialEligible().ok) return;
    s.ctrlMode = 'arterial';
    attempt('spotShow');
  }
  parted = undefined;
}

const operations = {
  /** The work on this machine goes from one account to another. */
  qvHandOverDesign(from: string, to: string): void {
    read();
    const isUnsaved = qv.qvSpotDirty();
    left[from] = isUnsaved ? state.spot : undefined;
    // It stays on record until this account leaves: the work state may not be on the disk yet.
    const own = left[to] && readWork({ spot: structuredClone(left[to]) }).spot;
    write();
    if (own) state.spot = own;
    else delete state.spot;
    page.__spotRes = null;
    optimisePeriod();
    const follows = own?.ctrlMode === 'arterial';
    attempt('spotOpenCalc');
    parted = follows && own.ctrlMode !== 'arterial' ? own.arms : undefined;
    if (!own && qv.qvCanView('spot')) attempt('renderSpotHome');
    arrived('design');
  },
};
type LeftDesignOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends LeftDesignOperations {}
}

export function install(): void {
  define(operations);
  // Once the arterials that have come are solved.
  whenReady('leftDesign', () => prepares(['lines'], rejoin));
}
