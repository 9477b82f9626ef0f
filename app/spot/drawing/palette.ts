/**
 * The colours of the junction drawings. They are written into the drawing itself, so that a drawing that is
 * saved or printed keeps them; each drawing reads the palette once, at its start.
 */
import { define } from '../../core/kit/registry.ts';

const LIGHT = {
  bg: '#ffffff',
  protBg: '#f4faf3',
  juncFill: '#b2c1d2',
  juncStroke: '#93a6bb',
  road: '#b9c9da',
  sidewalk: '#e6ecf3',
  verge: '#8fc98a',
  tree: '#5aa85e',
  bike: '#e5b3bf',
  flowerA: '#d98a9c',
  flowerB: '#d8a52a',
  median: '#96cf90',
  yellow: '#d6a41e',
  varBand: '#8d9aa9',
  waFill: 'rgba(255,255,255,0.80)',
  waStroke: '#7f97b0',
  waArrow: '#54677b',
  exitArrow: '#7d8ea1',
  label: '#1f2d3d',
  labelHalo: '#ffffff',
  centerText: '#16283c',
  sub: '#5b6b7d',
  /** Factor on the saturation colours of arrows, figures and legend. */
  satDim: 0.72,
  // The live views recolour a finished drawing with these.
  centerBox: 'rgba(255,255,255,.97)',
  centerSub: '#2b6ca3',
  liveG: '#12984e',
  liveY: '#c98a00',
  liveR: '#d93a2b',
  liveOff: '#7b8794',
  liveFree: '#8b97a6',
  flowBg: '#ffffff',
  flowRoad: '#dfe7f0',
  flowStroke: '#bacad9',
  flowCenterLine: '#cfa428',
  flowBox: '#ffffff',
  flowText: '#1f2d3d',
  flowSub: '#5b6b7d',
  /** One colour an approach: its movements, its figures and the exit that leads into it. */
  flowCol: { N: '#c2185b', E: '#177d4c', S: '#946708', W: '#6a5acd' },
};

const DARK: typeof LIGHT = {
  bg: '#08131f',
  protBg: '#0d1e18',
  juncFill: '#1c2c3d',
  juncStroke: '#2a4056',
  road: '#22364a',
  sidewalk: '#2c4257',
  verge: '#2b7a4e',
  tree: '#2f6b45',
  bike: '#7d4a55',
  flowerA: '#7d4a55',
  flowerB: '#b8891f',
  median: '#7aa862',
  yellow: '#e6b93c',
  varBand: '#3b4046',
  waFill: 'rgba(255,255,255,0.10)',
  waStroke: '#ffffff',
  waArrow: '#ffffff',
  exitArrow: '#ffffff',
  label: '#cfe3f6',
  labelHalo: '#0b1626',
  centerText: '#ffffff',
  sub: '#8fa5bb',
  satDim: 1,
  centerBox: 'rgba(8,19,31,.95)',
  centerSub: '#9fd8ff',
  liveG: '#22c55e',
  liveY: '#f2c200',
  liveR: '#e8564a',
  liveOff: '#8792a2',
  liveFree: '#7c8896',
  flowBg: '#08131f',
  flowRoad: '#12283c',
  flowStroke: '#2a4661',
  flowCenterLine: '#c9a227',
  flowBox: '#0b1626',
  flowText: '#cfe3f6',
  flowSub: '#8fa5bb',
  flowCol: { N: '#e0457b', E: '#2eb872', S: '#e8a90c', W: '#8b7fd4' },
};

export type DiagramPalette = typeof LIGHT & {
  /** Colours of custom approaches by index, repeating after eight. */
  flowPal: string[];
};

export function paletteOf(light: boolean): DiagramPalette {
  const set = light ? LIGHT : DARK;
  const { N, E, S, W } = set.flowCol;
  return { ...set, flowCol: { ...set.flowCol }, flowPal: [N, E, S, W, N, E, S, W] };
}

/** Colours that are plain enough for arrows are too pale for text on light ground, and too dark on dark ground. */
export const inked = (colour: string, { satDim }: DiagramPalette): string =>
  `color-mix(in srgb, ${colour} ${satDim < 1 ? '57%, #000' : '80%, #fff'})`;

/** A colour of the form rgb(r, g, b), darkened; any other text stays as it is. */
export function qvDimRgb(colour: string, factor: number): string {
  const rgb = /^rgb\((\d+), *(\d+), *(\d+)\)$/.exec(colour);
  return rgb ? `rgb(${rgb.slice(1).map((channel) => Math.round(Number(channel) * factor))})` : colour;
}

const operations = {
  qvDiagIsLight(): boolean {
    return document.documentElement.getAttribute('data-theme') !== 'dark';
  },

  /** The palette of the theme that is in force now. */
  qvDiagPal(): DiagramPalette {
    return paletteOf(operations.qvDiagIsLight());
  },

  qvDimRgb,
  inked,
};
type PaletteOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PaletteOperations {}
}

export function install(): void {
  define(operations);
}
