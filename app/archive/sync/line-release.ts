/**
 * How junctions leave their arterial, and how one comes back: the user takes it out, or the arterial is deleted and
 * governs nothing more.
 */
import { define, qv } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry, LineSyncRecord, TimingScheme } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import { isInUse } from '../../core/model/line-model.ts';
import { state } from '../../core/work/state.ts';
import { amendDesign } from '../../shell/unsaved.ts';
import { lineJunctions } from '../entries/entry-facts.ts';
import { isForeign, ownEntry } from '../entries/own-entries.ts';
import { archManualScheme, isIssuedBy } from '../schemes/running.ts';
import { noteEnded } from './arterial-scheme.ts';
import { catchUp, lackedOf, standingOf } from './catch-up.ts';
import { giveJunction } from './line-push.ts';
import { lineRecords, namesLine } from './line-timing.ts';
import { isSameJunction } from './same-junction.ts';

/** An entry, or a design. */
interface Governed {
  linePhases?: LineSyncRecord | null;
  lineTimeMap?: unknown;
  schemes?: TimingScheme[];
}

/** Takes out what an arterial has given; true when there was anything. */
function release(record: Governed | null | undefined, line: Line): boolean {
  if (!record) return false;
  const { linePhases, schemes = [] } = record;
  const isTimed = !!linePhases && (linePhases.line || linePhases.lineName) === line.name;
  if (isTimed) {
    delete record.linePhases;
    delete record.lineTimeMap;
  }
  const isIts = isIssuedBy(line);
  const kept = schemes.filter((scheme) => !isIts(scheme));
  const hadSchemes = kept.length < schemes.length;
  if (hadSchemes) record.schemes = kept;
  return isTimed || hadSchemes;
}

/** Its timing comes from the arterial that gave it the last one. */
function rejoin(entry: ArchiveEntry): void {
  const standing = standingOf(entry);
  if (!standing.length) return;
  const { linePhases } = entry;
  const { it, line } =
    standing.find((place) => linePhases && namesLine(linePhases, place.line)) ?? standing[0];
  giveJunction(it, lineRecords(line)[line.intersections.indexOf(it)], entry);
  for (const place of standing) catchUp(entry, place);
}

const runsAllDay = (line: Line, entry: ArchiveEntry): boolean =>
  !!line.solution &&
  isInUse(line) &&
  line.intersections.some((it) => isSameJunction(it, entry)) &&
  !qv.qvLineIssues(line);

const operations = {
  /** Lets a junction follow its arterial, or takes it out of it; that of the open design if no other is given. */
  spotFollowLine(follows: boolean, found: ArchiveEntry | null = qv.spotOpenEntry()): void {
    if (!found) return;
    const entry = ownEntry(found);
    if (follows) {
      delete entry.standalone;
      rejoin(entry);
    } else {
      entry.standalone = true;
      if (archManualScheme(entry)?.source === 'arterial') delete entry.manualScheme;
    }
    qv.spotSchemesHydrate();
    changed('archive');
  },

  /**
   * Says with the message about saved plans when the arterial keeps them from running, and how traffic that was typed for
   * them gets there.
   */
  qvTellFollows(entry: ArchiveEntry, isTyped?: boolean): void {
    const { follows, by, pinned } = qv.qvRunsNow(entry);
    if (!follows || (pinned && by === 'scheme')) return;
    // Beside the hours that one arterial has issued, another may run the rest of the day.
    const always = follows.issues ? state.lines.find((line) => runsAllDay(line, entry)) : follows;
    const issuers = entry.schemes?.flatMap((s) => (s.source === 'arterial' && s.fromLine) || []) ?? [];
    if (always) issuers.unshift(always.name);
    const names = [...new Set(issuers)].map((name) => `「${name}」`).join('');
    // An arterial may have issued hours to its other junctions alone.
    if (names)
      qv.toastAlso(
        always
          ? `路口现随${names}全天运行，单点方案在退出干线协调后执行`
          : `${names}下发的时段内仍按干线运行`,
      );
    if (isTyped)
      qv.toastAlso(
        '干线要采用新流量，请逐个时段设「总运行时段」→「载入」该时段已有的方案→「去优化」→「⇄ 同步到干线」→「最优计算」→「保存方案」',
      );
  },

  /** The junctions that would run their own plans without this line. */
  qvLineGoverned(line: Line): ArchiveEntry[] {
    const own = lineJunctions([line]);
    const others = lineJunctions(state.lines.filter((other) => other !== line));
    return state.spotLedger.filter((entry) => {
      // What the rest of a city runs takes long to tell.
      if (!own.find(entry) || isForeign(entry) || others.find(entry)) return false;
      const { follows, by, pinned } = qv.qvRunsNow(entry);
      return follows?.name === line.name && !(pinned && by === 'scheme');
    });
  },

  /**
   * Takes a line's phases and issued schemes out of the user's entries and the open design, where the junction doesn't
   * stand in the line any more, or the line is gone.
   */
  qvLineRelease(line: Line): void {
    const standing = lineJunctions(state.lines.filter(({ name }) => name === line.name));
    if (state.spot && !standing.find(state.spot)) {
      const adopted = !!state.spot.lineTimeMap;
      release(state.spot, line);
      // A saved design stays saved.
      if (adopted && !state.spot.lineTimeMap)
        amendDesign((design) => {
          delete design.lineTimeMap;
        });
    }
    const goesOn = state.lines.some(({ id }) => id === line.id);
    const released = state.spotLedger.filter((entry) => {
      const { schemes } = entry;
      if (isForeign(entry) || standing.find(entry) || !release(entry, line)) return false;
      if (goesOn) entry.leftLines = { ...entry.leftLines, [line.id]: lackedOf({ ...entry, schemes }, line) };
      release(entry.plan, line);
      noteEnded(entry);
      return true;
    });
    if (released.length) changed('archive');
  },
};
type LineReleaseOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LineReleaseOperations {}
}

export function install(): void {
  define(operations);
}
