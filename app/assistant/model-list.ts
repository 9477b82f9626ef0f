/** Which models are offered, which of them is asked unless the user chooses, and what is known when the list fails. */
import type { ModelInfo } from '../cloud/model-client.ts';
import { readKept, writeKept } from '../core/kit/kept.ts';
import { settings } from '../core/kit/settings.ts';

const CACHE = 'qv_ai_models_cache_v1';
const KEPT_MS = 7 * 24 * 3600 * 1000;

/** Fast ones, in the order in which they are preferred. A unit whose service has others names them in its settings. */
const FAST: readonly ModelInfo[] = [
  { id: 'glm-4.5-flash', name: 'GLM 4.5 Flash' },
  { id: 'glm-4-flash', name: 'GLM 4 Flash' },
  { id: 'mimo-v2-flash', name: 'MiMo V2 Flash' },
  { id: 'gemini-2.5-flash', name: 'Gemini 2.5 Flash' },
  { id: 'deepseek-chat', name: 'DeepSeek Chat' },
];

export const fallbackModels = (): readonly ModelInfo[] =>
  settings.modelFallback.length ? settings.modelFallback.map((id) => ({ id })) : FAST;

export const usable = (models: readonly (ModelInfo | null)[]): ModelInfo[] =>
  models.filter((model): model is ModelInfo => !!model?.id && !model.disabled);

/** A model that thinks first would leave the user waiting for its first words. */
export function defaultModel(models: readonly ModelInfo[]): string {
  const preferred = fallbackModels().find(({ id }) => models.some((model) => model.id === id));
  const fast = ({ id }: ModelInfo) => /flash|turbo|chat/i.test(id) && !/image|video/i.test(id);
  return (preferred ?? models.find(fast) ?? models[0]).id;
}

export function keepModels(models: readonly ModelInfo[]): void {
  const kept = models.map(({ id, name }) => ({ id, name: name || id }));
  writeKept(CACHE, { ts: Date.now(), models: kept });
}

/** The list that was fetched last, for a week. */
export function keptModels(): ModelInfo[] {
  const { ts, models } = readKept(CACHE);
  return Date.now() - Number(ts) < KEPT_MS && Array.isArray(models) ? usable(models) : [];
}
