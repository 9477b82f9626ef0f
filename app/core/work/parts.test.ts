/*
 * Divides small work states into parts and checks that joining them gives the same work, and that
 * a renamed junction changes the marks of a history.
 */
import { expect, test } from 'vitest';
import type { Line } from '../model/line.ts';
import { joinHistories, joinParts, partsOf } from './parts.ts';
import type { WorkspacePayload } from './work-state.ts';

test('parts make the same work again, and plans kept before the histories have been read come behind them', () => {
  const lines = ['a', 'b'].map((id) => ({ id, name: id, history: [{ id: `${id}1`, ts: 1 }] }));
  // With 300 entries in 128 groups some must share a part, so their sequence can only come back
  // through `order`.
  const spotLedger = Array.from({ length: 300 }, (_, i) => ({ id: `E${i}`, name: `路口${i}` }));
  const work = {
    lines,
    savedPlans: [],
    spotLedger,
    currentLineId: 'a',
    city: '上海市',
    direction: 'two-way',
  };
  const texts = new Map(partsOf(work as unknown as WorkspacePayload).map((part) => [part.key, part.text()]));
  const read = joinParts(texts) as unknown as { lines: Line[] };
  read.lines[0].history = [{ id: 'new', ts: 2 }] as Line['history'];
  // The generator does nothing until it is drained; each step puts one line's stored plans before
  // those it has by then.
  Array.from(joinHistories(read.lines, texts));
  expect(read.lines[0].history!.map((plan) => (plan as { id: string }).id)).toEqual(['a1', 'new']);
  read.lines[0].history!.pop();
  expect(read).toEqual({ ...work, spot: undefined });
});

test('the newest plan of a history is stored anew when its junctions have got other names', () => {
  const marksOf = (name: string) => {
    const lines = [{ id: 'a', history: [{ id: 'a1', ts: 1, rows: [{ name }] }] }];
    const work = { lines, savedPlans: [], spotLedger: [] } as unknown as WorkspacePayload;
    // Both histories give the mark "a1 1"; only the newest snapshot itself, which comes last in
    // the marks, tells them apart.
    return partsOf(work).find(({ key }) => key === 'history/a')!.marks;
  };
  expect(marksOf('甲路口')).not.toEqual(marksOf('乙路口'));
});
