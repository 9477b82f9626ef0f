/** The junctions of the current line: adding, fields, deleting, spacings. */

import { define, qv } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import { changed, outdated } from '../../core/kit/views.ts';
import { insertJunction } from '../../core/model/junction-list.ts';
import { toDesignSpeed } from '../../core/model/limits.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import { markEnd } from '../../core/model/phase-serve.ts';
import type { LatLng } from '../../core/model/place.ts';
import { removeAmong } from '../../geo/spacing.ts';
import { allowed } from '../../shell/rights.ts';

/** A typed number that is not negative; the former value where the field was left empty or can't be read. */
function readAmount(text: unknown, former: unknown): number {
  const typed = Number.parseFloat(String(text));
  return typed >= 0 ? typed : num(former, 0);
}
/** A design speed, km/h. Nobody drives at 0: that leaves the former one, too. */
function readSpeed(text: unknown, former: unknown): number {
  return toDesignSpeed(readAmount(text, former) || num(former));
}

/** About 500 m to the south-west of the last junction; the first one in the middle of the line's city. */
export function placeForNext({ city, intersections }: Line): LatLng {
  const last = intersections.findLast((it) => it.lat && it.lng);
  return last ? [last.lat - 0.004, last.lng - 0.003] : city ? qv.qvMapCenter(city) : qv.qvCityCenterOf();
}

/** Whether the user may do what these operations do. */
export function mayEdit(right: 'btn' | 'edit', label: string): boolean {
  return allowed('config', right, label);
}

let isRefused = false;
/** Whether a name was refused by the click that is being answered: a field reports what was typed only when it is left. */
export const hasRefusedName = (): boolean => isRefused;

/** False when the junction keeps its name. */
function rename(it: Intersection, text: string): boolean {
  if (!mayEdit('edit', '修改路口名称')) return false;
  const name = text.replace(/\s+/g, ' ').trim();
  if (!name) qv.showToast('路口名称不能为空', 'error');
  if (!name || !qv.qvJunctionRename(it, name)) return false;
  it.nameAuto = false;
  return true;
}

const operations = {
  ldAddIt(): void {
    const line = qv.qvCurLine();
    const previous = line.intersections.at(-1);
    const [lat, lng] = placeForNext(line);
    const name = qv.qvJunctionNextName(line, { lat, lng }, line.intersections.length + 1);
    const it = qv.newIntersection(name, lat, lng);
    it.unplaced = true;
    if (previous) it.distance = 400;
    it.outSpeed = line.upSpeed;
    it.inSpeed = line.downSpeed;
    qv.autoCoordFlags(it, line);
    insertJunction(line, line.intersections.length, it);
    changed('line');
    qv.showToast(`已添加路口「${name}」，尚未定位：可手工填写名称，或在地图上拖到实际位置后自动取名`);
  },

  ldSetIt(index: number, field: 'name' | 'distance' | 'roadWidth', text: string): void {
    const it = qv.qvCurLine().intersections[index];
    if (!it) return;
    if (field !== 'name') it[field] = readAmount(text, it[field]);
    else if (!rename(it, text)) {
      isRefused = true;
      after(0, () => {
        isRefused = false;
      });
      outdated('line');
      return;
    }
    changed('line');
  },

  ldDelIt(index: number): void {
    const line = qv.qvCurLine();
    if (line.intersections.length <= 1) {
      qv.showToast('至少保留 1 个路口', 'error');
      return;
    }
    removeAmong(line, index);
    if (!index) markEnd(line.intersections[0], line);
    if (index === line.intersections.length) markEnd(line.intersections.at(-1), line);
    changed('line');
  },

  ldRecalcDist(): void {
    const line = qv.qvCurLine();
    if (line.intersections.length < 2) {
      qv.showToast('至少 2 个路口才能重算间距', 'error');
      return;
    }
    qv.recalcDistances();
    changed('line');
    const unplaced = line.intersections.filter((it) => it.unplaced).length;
    const kept = unplaced ? `；${unplaced} 个路口还没有在地图上定位，与其相邻的间距保持不变` : '';
    qv.showToast(`已按路口坐标重算间距${kept}`);
  },

  /** Edits the segment that ends at junction `index`, from the schematic. */
  schSetSeg(index: number, field: 'dist' | 'upSpeed' | 'downSpeed', text: string): void {
    const line = qv.qvCurLine();
    const it = line.intersections[index];
    const before = line.intersections[index - 1];
    if (!it || !before) return;
    if (field === 'dist') it.distance = readAmount(text, it.distance);
    else if (field === 'upSpeed') before.outSpeed = readSpeed(text, before.outSpeed);
    else it.inSpeed = readSpeed(text, it.inSpeed);
    changed('line');
  },
};
type JunctionEditOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends JunctionEditOperations {}
}

export function install(): void {
  define(operations);
}
