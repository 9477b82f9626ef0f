/*
 * Tests the plan record and its naming and entry checks on one shared fixture, without app state.
 * The `save` helper passes the same line, solution and settings to `planRecord`, so tests differ
 * only in the entry. The solution's rows point at the line's own junction objects, and one test
 * edits them, so later tests see the edited line.
 */
import { expect, it } from 'vitest';
import type { Line, Solution } from '../../core/model/line.ts';
import {
  CUSTOM_SLOT,
  defaultPlanName,
  entryFault,
  type PlanEntry,
  planLineName,
  planRecord,
} from './plan-record.ts';

/**
 * The empty city makes the record fall back to the city in the settings.
 */
const line = {
  id: 'L1',
  name: '解放路',
  city: '',
  cycleMin: 60,
  cycleMax: 180,
  upDir: '东',
  downDir: '西',
  intersections: [
    { name: 'A', phases: [{ k: 'ew_str', time: 50 }] },
    { name: 'B', phases: [] },
  ],
} as unknown as Line;

/**
 * The up band has a raw width of 3 but a width of 0, which shows that the record stores `width`.
 */
const solution = {
  ok: true,
  C: 100,
  fullBand: false,
  bandUp: { ok: false, width: 0, rawWidth: 3 },
  bandDown: { ok: true, width: 20.4, rawWidth: 20.4 },
  rows: line.intersections.map((it, i) => ({
    it,
    offsetRel: i * 99.7,
    offsetShown: 0,
    rUp: 5,
    rDn: -5,
    cand: { key: 'none', label: '不搭接' },
    overlapApplied: i === 1,
    upWin: { len: 48 },
    downWin: { len: 40 },
  })),
} as unknown as Solution;

const settings = {
  city: '上海市',
  direction: 'two-way',
  outWeight: 0.5,
  inWeight: 0.5,
  phaseScheme: 'auto',
  minOverlapTime: 15,
} as const;
const save = (entry: PlanEntry) =>
  planRecord(line, solution, settings, entry, { id: 7, savedAt: '2026/5/1 07:30:00' });

it('keeps a copy of the timing that later edits leave alone', () => {
  const plan = save({ name: '早高峰方案', slot: '早高峰' });
  // This edit comes after saving: the record still reads 50 because `planRecord` clones the
  // junctions.
  line.intersections[0].phases[0].time = 99;
  expect(plan.intersections[0].phases[0].time).toBe(50);
  expect(plan).toMatchObject({
    id: 7,
    city: '上海市',
    timeSlot: '早高峰',
    timeSlotStart: '',
    offsets: [0, 100],
    outBand: { bandwidth: 0 },
    inBand: { bandwidth: 20.4 },
    phaseSchemes: ['sync', 'single-side'],
  });
  // Row offsets come from `offsetShown`, here 0, while `offsets` holds the rounded `offsetRel`:
  // 99.7 gives 100.
  expect(plan.rows[1]).toEqual({
    name: 'B',
    offset: 0,
    rUp: 5,
    rDn: -5,
    combo: '不搭接',
    upWin: 48,
    downWin: 40,
  });
});

it('stores the times of a custom slot only, and no preset', () => {
  expect(save({ name: 'x', slot: CUSTOM_SLOT, slotStart: '07:00' })).toMatchObject({
    timeSlot: '全部日期',
    timeSlotStart: '07:00',
    timeSlotEnd: '',
  });
  expect(save({ name: 'x', slotStart: '07:00' })).toMatchObject({ timeSlot: '全部日期', timeSlotStart: '' });
});

it('names plans after their line and finds the line again', () => {
  expect(defaultPlanName({ name: '' }, [])).toBe('干线 · 方案1');
  // The first of them has been deleted.
  const left = [{ name: '解放路 · 方案2' }, { name: '解放路 · 方案3' }];
  // Two plans are left, so counting starts at 3; that name is taken, which gives 4.
  expect(defaultPlanName({ name: '解放路' }, left)).toBe('解放路 · 方案4');
  expect(planLineName('解放路 · 方案12')).toBe('解放路');
  expect(planLineName('解放路 早高峰')).toBe('解放路 早高峰');
});

// Equal slot times are refused, but only for a custom slot; a lone end date passes.
it.each([
  [{ name: '  ' }, '请填写方案名称'],
  [{ name: 'x', execStart: '2026-05-01', execEnd: '2026-04-30' }, '执行结束日期不能早于开始日期'],
  [{ name: 'x', execEnd: '2026-04-30' }, null],
  [
    { name: 'x', slot: CUSTOM_SLOT, slotStart: '09:00', slotEnd: '09:00' },
    '自定义时段结束时间须晚于开始时间',
  ],
  [{ name: 'x', slot: '早高峰', slotStart: '09:00', slotEnd: '09:00' }, null],
] as [PlanEntry, string | null][])('%j: %s', (entry, fault) => {
  expect(entryFault(entry)).toBe(fault);
});
