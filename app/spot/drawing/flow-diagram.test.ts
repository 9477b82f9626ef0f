/*
 * Checks the flow diagram by searching its finished markup as text, without a page. Each test
 * draws a default junction with a few fields replaced and reads back colours, line widths or
 * editing attributes.
 */
import { expect, test } from 'vitest';
import { spotDefault } from '../../core/junction/design.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { flowDiagram } from './flow-diagram.ts';
import { paletteOf } from './palette.ts';

const palette = paletteOf(true);
const { N, E } = palette.flowCol;

function draw(
  design: Partial<SpotDesign>,
  moves: Record<string, [L: number, T: number, R: number]>,
  edit = false,
) {
  // The total is summed here because the diagram reads it as given; approaches left out of the
  // record are skipped.
  const record = Object.fromEntries(
    Object.entries(moves).map(([ref, [L, T, R]]) => [ref, { L, T, R, total: L + T + R }]),
  );
  return flowDiagram({ s: { ...spotDefault(), ...design }, moves: record, __flowEdit: edit }, palette).text;
}
/** Colours of the exit arrows, clockwise from north: the filled shapes between the ground and the compass. */
const exits = (text: string) => [...text.matchAll(/Z" fill="(#\w+)"\/>/g)].map((m) => m[1]).slice(1, -1);

test('movements without traffic are left out, and leave no exit behind', () => {
  // A flow must exceed 0.5 to be drawn: 0.5 to the left drops out, 0.6 straight on reaches north.
  const text = draw({}, { S: [0.5, 0.6, 0] });
  expect(exits(text)).toEqual([N]);
  expect(text.match(/stroke-width="3.5"/g)).toHaveLength(1);
});

test('traffic towards a missing road stands out, on custom junctions it takes the road that is there', () => {
  // Both turns head for 270°, so they share one grey arrow.
  expect(exits(draw({ type: 'T_east' }, { N: [0, 0, 100], S: [100, 0, 0] }))).toEqual(['#606266']);
  const arm = spotDefault().arms.N;
  const carms = [0, 80, 190].map((ang) => ({ ...arm, ang }));
  // Left aims at 90° and takes the road at 80°; through aims at 180° and takes 190°.
  expect(exits(draw({ type: 'custom', carms }, { c0: [100, 100, 0] }))).toEqual([E, palette.flowPal[2]]);
});

test('only the figures of the entries can be edited, also those of movements without traffic', () => {
  const marks = draw({}, { N: [10, 20.4, 0] }, true).match(/class="flow-edit"[^>]*/g);
  expect(marks).toEqual([
    'class="flow-edit" data-ref="N" data-mv="L" data-v="10"',
    'class="flow-edit" data-ref="N" data-mv="T" data-v="20"',
    'class="flow-edit" data-ref="N" data-mv="R" data-v="0"',
    'class="flow-edit" data-ref="N" data-mv="*" data-v="30"',
  ]);
});
