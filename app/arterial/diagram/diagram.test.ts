/*
 * Checks the numbers of the layout, the markup of the drawing and the spreading of labels, all
 * without a page. One helper builds a line from distances alone, another adds a solution with
 * simple, even bands, and single tests then bend one part of it. The drawing is judged by its
 * text: patterns pick labels and pills out of the markup, so they depend on the order of its
 * attributes.
 */
import { describe, expect, it } from 'vitest';
import type { Band, Line, Solution } from '../../core/model/line.ts';
import { timeSpaceDrawing } from './diagram-drawing.ts';
import { diagramLayout, gridStep } from './diagram-layout.ts';
import { spread, textWidth } from './diagram-text.ts';

/**
 * The default of 36 km/h is 10 m/s, so metres divided by ten give seconds. Names are awkward on
 * purpose: markup characters in the first, 80 characters in the others.
 */
const lineOf = (distances: unknown[], speed = 36): Line =>
  ({
    id: 'L',
    name: 'A<b>',
    upDir: '东',
    downDir: '西',
    upSpeed: speed,
    downSpeed: speed,
    intersections: distances.map((distance, i) => ({
      name: i ? '80个字'.repeat(20) : '<i>"路口',
      distance,
      outSpeed: speed,
      inSpeed: speed,
    })),
  }) as Line;

describe('the layout of a time-space diagram', () => {
  it('shows as many cycles as the longest way needs', () => {
    expect(diagramLayout(lineOf([0, 1500]), { C: 100 })).toMatchObject({ cycles: 2, plotHeight: 520 });
    // 4000 m take 400 s; with 15 s to spare that is 415 s, hence 5 cycles and a plot of 520 + 45 ·
    // 3 = 655.
    expect(diagramLayout(lineOf([0, 4000]), { C: 100 })).toMatchObject({ cycles: 5, plotHeight: 655 });
    // Where it has to fit, it is as high as it is told.
    expect(diagramLayout(lineOf([0, 4000]), { C: 100 }, 420)).toMatchObject({ cycles: 5, height: 420 });
    expect(diagramLayout(lineOf([0, 400000]), { C: 100 })).toMatchObject({ cycles: 40, plotHeight: 760 });
  });

  it('shows a band to its last junction, however late in the cycle it begins', () => {
    // The band leaves the last junction at 245 + 30 = 275 s. Travel alone needs 150 + 15 s, so two
    // cycles of 100 s would cut it off.
    const segs = [95, 245].map((start, i) => ({ i, start, width: 30 }));
    const bandUp: Band = { ok: true, dir: 'up', segs, pairs: [], width: 30, rawWidth: 30, C: 100 };
    expect(diagramLayout(lineOf([0, 1500]), { C: 100, bandUp }).span).toBeGreaterThanOrEqual(275);
  });

  it('keeps junctions apart and gives unknown gaps 300 m', () => {
    const { xs } = diagramLayout(lineOf([0, 20, undefined, 240]), { C: 100 });
    // 20 m are drawn as 60 and the missing distance as 300, which makes 600 over the 1024 units
    // from 80 to 1104. The second junction is thus at 80 + 1024 · 60 / 600 = 182.4.
    expect(xs.map(Math.round)).toEqual([80, 182, 694, 1104]);
  });

  it('never draws so many grid lines that their labels touch', () => {
    for (const metres of [500, 5000, 50000]) {
      // At 50000 m the cycles stop at 40, or 1600 s. The step doubles from 10 to 80 s, which
      // leaves 38 units between lines.
      const layout = diagramLayout(lineOf([0, metres]), { C: 40 });
      expect((gridStep(layout) / layout.span) * layout.plotHeight).toBeGreaterThan(20);
    }
  });
});

const style = {
  font: 'sans-serif',
  ground: '#fff',
  ink: '#000',
  inkSoft: '#000',
  inkFaint: '#000',
  up: '#0a0',
  down: '#00a',
  grid: '#eee',
  gridStrong: '#ccc',
  minText: 14,
};

/** A line whose junctions all show the same greens, with an up band along it and none down. */
function solved(line: Line): Solution {
  const win = { start: 0, len: 50, C: 100, segs: [[0, 50]] };
  const rows = line.intersections.map((it, i) => ({
    i,
    it,
    offsetRel: 0,
    offsetShown: 0,
    upWin: win,
    downWin: win,
  }));
  const pairs = rows.slice(1).map((_, i) => ({ i, seg: i + 1, width: 20, start: 30, tt: 30 }));
  // 30 s per junction is the travel time over 300 m at 10 m/s.
  const segs = rows.map((_, i) => ({ i, start: 30 * i, width: 3 }));
  return {
    ok: true,
    C: 100,
    rows,
    bandUp: { ok: false, dir: 'up', segs, pairs, width: 0, rawWidth: 3, C: 100 },
    bandDown: { ok: false, dir: 'down', segs: [], pairs, width: 0, rawWidth: 0, C: 100 },
  } as unknown as Solution;
}

describe('the drawing', () => {
  const draw = (line: Line, solution: Solution | null) =>
    timeSpaceDrawing(line, solution, 'x', style).content.text;

  it('shows names as text, whatever they hold', () => {
    const line = lineOf([0, 300, 300]);
    const drawing = draw(line, solved(line));
    expect(drawing).toContain('绿波时距图 · A&lt;b&gt;');
    expect(drawing).toContain('&lt;i&gt;&quot;路口');
    expect(drawing).not.toMatch(/<[bi]>|NaN|undefined/);
  });

  it('draws a continuous band below the minimum width as one, and pairs only where there is none', () => {
    const line = lineOf([0, 300, 300]);
    const drawing = draw(line, solved(line));
    expect(drawing).toContain('上行绿波带宽 3.0s');
    expect(drawing).not.toContain('下行绿波带宽');
    expect(drawing.match(/>20s<\/text>/g)?.length).toBeGreaterThanOrEqual(2);
  });

  it('never hides a speed under the width of a section', () => {
    const line = lineOf([0, 600, 500]);
    // Two cycles in steps of 3 s carry the pills past the speed label at many heights.
    for (let start = 0; start < 200; start += 3) {
      for (const width of [1, 20]) {
        const solution = solved(line);
        solution.bandUp = undefined;
        for (const pair of solution.bandDown!.pairs) Object.assign(pair, { start, width });
        const drawing = timeSpaceDrawing(line, solution, 'x', style, 420).content.text;
        const [, x, y] = /<text x="(\S+)" y="(\S+)"[^>]*>下行 36km/.exec(drawing)!.map(Number);
        for (const pill of drawing.matchAll(
          /<rect x="(\S+)" y="(\S+)" width="(\S+)" height="(\S+)" rx="\S+" fill="\S+" stroke="#fff"/g,
        )) {
          // The pill's middle is compared with the label's position, which keeps 30 units free to
          // either side or 6 above and below.
          const [, left, top, w, h] = pill.map(Number);
          const apart = Math.abs(x - left - w / 2) > w / 2 + 30 || Math.abs(y - top - h / 2) >= h / 2 + 6;
          expect(apart, `${start} ${width}`).toBe(true);
        }
      }
    }
  });

  it('leaves room for times of four figures, and on one way for both widths', () => {
    const line = lineOf([0, 12_000]);
    const solution = solved(line);
    // The down band starts at the far junction and takes the same 30 s, so the two bands cross
    // halfway, where their width labels would meet.
    const segs = [1, 0].map((i, k) => ({ i, start: 30 * k, width: 3 }));
    solution.bandDown = { ...solution.bandUp!, dir: 'down', segs };
    const drawing = timeSpaceDrawing(line, solution, 'x', { ...style, minText: 18 }).content.text;
    const [, size, x] = /<g font-size="(\S+)" text-anchor="end"[^>]*><text x="(\S+)"/
      .exec(drawing)!
      .map(Number);
    expect(drawing).toMatch(/>1\d00</);
    // The label ends at x, so its left edge is x minus its width; the small tolerance allows for
    // rounded coordinates.
    expect(x - textWidth('1200', size)).toBeGreaterThan(-0.1);
    const widths = [...drawing.matchAll(/<text x="(\S+)"[^>]*>带宽 3.0s/g)].map((label) => Number(label[1]));
    expect(Math.abs(widths[0] - widths[1])).toBeGreaterThan(200);
  });

  // The second case pairs a line of three junctions with a solution that has rows for two.
  it('says why there is nothing to see', () => {
    const line = lineOf([0, 300]);
    expect(draw(line, null)).toContain('请配置干线（≥2 个路口）后点击「最优计算」');
    expect(draw(lineOf([0, 300, 300]), solved(line))).toContain('方案数据已过期，请点击「最优计算」重新计算');
  });
});

it('keeps labels apart, inside and in order, and moves none without need', () => {
  expect(spread([100, 300], [80, 80], 0, 400)).toEqual([100, 300]);
  // The first three are pushed to 30, 90 and 150: half a width from the edge, then 60 apart. The
  // last moves from 390 to 400 − 30 = 370.
  const placed = spread([10, 20, 30, 390], [60, 60, 60, 60], 0, 400);
  expect(placed[0]).toBeGreaterThanOrEqual(30);
  for (let i = 1; i < placed.length; i++) expect(placed[i] - placed[i - 1]).toBeGreaterThanOrEqual(59.999);
  expect(placed[3]).toBe(370);
  // With less room than they need, the last one stays inside as well.
  expect(spread([50, 100, 150], [80, 80, 80], 0, 200).at(-1)).toBeLessThan(170);
  expect(textWidth('路口 5', 10)).toBeGreaterThan(textWidth('abc', 10));
});
