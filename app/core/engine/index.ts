/** The green-wave engine. It runs on plain records, without a page. */
export * from '../model/line-model.ts';
export { clamp, num } from '../model/numbers.ts';
export * from '../model/phase-serve.ts';
export { DIR_OPPOSITE, lineAxis, PHASE_TYPES, phaseType } from '../model/phase-types.ts';
export * from './bands.ts';
export * from './chainage.ts';
export * from './cycle.ts';
export * from './deviation.ts';
export * from './grade.ts';
export * from './green-test.ts';
export * from './overlap.ts';
export * from './recount.ts';
export * from './scaling.ts';
export * from './solved-from.ts';
export * from './solver.ts';
export * from './windows.ts';
