/** The green-wave engine. It runs on plain records, without a page. */
export * from '../line-model.ts';
export { clamp, num } from '../numbers.ts';
export * from '../phase-names.ts';
export * from '../phase-serve.ts';
export { DIR_OPPOSITE, lineAxis, PHASE_TYPES, phaseType } from '../phase-types.ts';
export * from './bands.ts';
export * from './cycle.ts';
export * from './deviation.ts';
export * from './grade.ts';
export * from './overlap.ts';
export * from './scaling.ts';
export * from './solver.ts';
export * from './windows.ts';
