/*
 * Tests how an entry's phases, cycle, controlling mode, province and identity are derived, using
 * small entries made up on the spot. Most cases change one or two fields of a base entry and
 * compare the derived text or number. The last test also replaces `state.spotLedger` and defines
 * an operation in the registry, both of which are shared and are not put back, so a test added
 * after it must set up its own archive.
 */
import { expect, test } from 'vitest';
import { spotDefault } from '../../core/junction/design.ts';
import { define } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { provinceOf } from '../../geo/regions.ts';
import { newPeriod } from '../periods/periods.ts';
import { archCycleOf, archPhaseSet, controlOf, lineJunctions } from './entry-facts.ts';
import { entryById } from './entry-lookup.ts';
import { joinEntry } from './own-entries.ts';
import { ARCH_PROVS, archProvOfCity, archTypeLabel } from './regions.ts';

/**
 * Given fields replace those of the base whole: a case with a `plan` of its own keeps nothing of
 * the default design.
 */
const entry = (fields: Partial<ArchiveEntry> = {}): ArchiveEntry => ({
  id: '1',
  name: '甲',
  plan: spotDefault(),
  C: 50,
  ...fields,
});

test('the phases that stand for an entry, and the cycle that goes with them', () => {
  const linePhases = {
    C: 118,
    phases: [{ k: 'ew_str', time: 60, coord: true }],
    lineName: '学府路',
    savedAt: '',
  };
  const own = { ...newPeriod('晚高峰'), customPhases: [{ k: 'ns_str', time: 40 }] };
  // Each case reaches a later source. The line's own cycle of 118 wins over its phase of 60; a
  // plan and a period give the sum of their phases, 70 and 40. 晚高峰 is passed over although it has
  // phases, because its mode isn't custom. Solved greens are stretched to the stored 90, and with
  // no phases at all the stored 50 remains.
  const cases: [Partial<ArchiveEntry>, string, number][] = [
    [{ linePhases: linePhases as unknown as ArchiveEntry['linePhases'] }, 'line 学府路', 118],
    [{ plan: { ...spotDefault(), phases: [{ key: 'ew_str', time: 70 }] } }, 'plan', 70],
    [{ periods: [own, { ...own, name: '平峰', phaseMode: 'custom' }] }, 'period 平峰', 40],
    [{ C: 90 }, 'solve', 90],
    [{ plan: { ...spotDefault(), type: 'custom', carms: [] } }, '', 50],
  ];
  for (const [fields, source, cycle] of cases) {
    const { src, pname = '' } = archPhaseSet(entry(fields));
    expect([`${src} ${pname}`.trim(), archCycleOf(entry(fields))]).toEqual([source, cycle]);
  }
  // Too short a cycle leaves the solved greens as they are.
  expect(archCycleOf(entry({ C: 15 }))).toBe(archCycleOf(entry({ C: 0 })));
});

// A stored mode wins over the line on which the junction lies, and `standalone` turns 干线绿波 into
// 单点优化 even where it is stored.
test('who controls an entry', () => {
  const names = lineJunctions([{ intersections: [{ name: '甲' }] } as Line]);
  expect(controlOf(entry(), names)).toBe('干线绿波');
  expect(controlOf(entry({ name: '乙' }), names)).toBe('单点优化');
  expect(controlOf(entry({ ctrlMode: '感应控制' }), names)).toBe('感应控制');
  expect(controlOf(entry({ ctrlMode: '干线绿波', standalone: true }), names)).toBe('单点优化');
});

test('provinces are named as entries name them', () => {
  const cities = ['南宁市', '桂林市', ' 邯郸市', '克拉玛依市', '香港岛', '', '远方'];
  expect(cities.map(archProvOfCity)).toEqual([
    ...['广西自治区', '广西自治区', '河北省', '新疆自治区', '中国香港', '', ''],
  ]);
  // The two lookups differ: `archProvOfCity` finds 邯郸市, even after a space, while `provinceOf`
  // answers 未分配 when given it as the city.
  expect([provinceOf({ sub: '大连市' }), provinceOf({ city: '邯郸市' })]).toEqual(['辽宁省', '未分配']);
  expect([ARCH_PROVS.length, archTypeLabel('T_north'), archTypeLabel('?')]).toEqual([
    31,
    'T形路口（朝北）',
    '?',
  ]);
});

test('an entry that has become one with another is found, also when that is deleted and filed anew under its id', () => {
  define({ archWizGoOn: () => undefined });
  const [one, other] = [entry({ id: 'SLA1' }), entry({ id: 'SLA2' })];
  // Makes the given entries the whole archive, then looks up both ids.
  const found = (...entries: ArchiveEntry[]) => {
    state.spotLedger = entries;
    return [one, other].map(({ id }) => entryById(id));
  };
  joinEntry(other, one);
  expect(found(one)).toEqual([one, one]);
  // Now each id has been joined to the other. The lookup must still end, with the entry that
  // exists, or with undefined when the archive is empty.
  joinEntry(one, other);
  expect(found(other)).toEqual([other, other]);
  expect(found()).toEqual([undefined, undefined]);
});
