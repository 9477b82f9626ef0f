/** The way to the language model, and the list of models to choose from. */
import type { CloudClient } from '../cloud/client.ts';
import { clientConfig } from '../cloud/connection.ts';
import { failureOf } from '../cloud/failure.ts';
import type { ModelInfo } from '../cloud/model-client.ts';
import { on } from '../core/kit/events.ts';
import { byId, flag, html, put } from '../core/kit/markup.ts';
import { define, expose, qv } from '../core/kit/registry.ts';
import { settings } from '../core/kit/settings.ts';
import { after } from '../core/kit/time.ts';
import { defaultModel, fallbackModels, keepModels, keptModels, usable } from './model-list.ts';
import { aiAddMsg, aiChip, muted, warning } from './panel.ts';

const PATIENCE_MS = 6000;
const RETRY_MS = 1500;
const HOW_TO_ASK = '直接提问，或点下方按钮看操作办法 / 快速评价。';

/** None: nobody could answer. */
let aiCloud: CloudClient | null = null;
let aiCurModel: string | null = null;
/** The user's own choice, which outlives every list that holds it. */
let chosen: string | null = null;
/** A newer refresh silences every older one. */
let aiModelsSeq = 0;

function offer(models: readonly ModelInfo[], none: string): void {
  put(
    byId('aiModelSel'),
    models.length
      ? html`${models.map(({ id, name }) => html`<option value="${id}"${flag('selected', id === aiCurModel)}>${name || id}</option>`)}`
      : html`<option value="">${none}</option>`,
  );
}

const ready = (head: string, note = ''): void => {
  aiAddMsg('ai', html`<span class="ai-ready">${head}</span>${note}`);
};

/** Every list brings its own default, for who has chosen none of it. Without a note nothing is said. */
function aiFillModels(models: readonly ModelInfo[], note?: string): void {
  if (models.length) aiCurModel = models.find(({ id }) => id === chosen)?.id ?? defaultModel(models);
  offer(models, '无可用模型');
  const select = byId<HTMLSelectElement>('aiModelSel');
  if (select && models.length) select.value = aiCurModel!;
  if (models.length && note) ready(`已就绪，${models.length} 个模型可用。`, note);
}

/** Questions are answered by what the page knows. */
function doWithoutModel(): void {
  aiCloud = null;
  aiCurModel = null;
  offer([], '无可用模型');
  aiAddMsg(
    'ai',
    warning('未配置大模型服务（配置文件中的 modelUpstream）。本地功能（操作办法、评价、模板）仍可使用。'),
  );
}

function aiFetchModelsOnce(ms = PATIENCE_MS): Promise<ModelInfo[]> {
  return new Promise((done, fail) => {
    if (!aiCloud) throw new Error('云端 SDK 未就绪');
    const timer = after(ms, () => fail(new Error('请求超时')));
    aiCloud.llm.models
      .list()
      .then(done, fail)
      .finally(() => timer.stop());
  });
}

const EMPTY = 'EMPTY';

async function fetchUsable(): Promise<ModelInfo[]> {
  const models = usable(await aiFetchModelsOnce());
  if (!models.length) throw new Error(EMPTY);
  keepModels(models);
  return models;
}

/** The service has answered: no list from elsewhere names a model that it would let answer. */
function tellNoneOffered(): void {
  aiCurModel = null;
  offer([], '无可用模型');
  aiAddMsg(
    'ai',
    html`${warning('大模型服务目前没有提供可用的模型，请联系管理员。本地功能（操作办法、评价、模板）仍可使用。')}<br>${aiChip('重试获取模型', on('click', 'refreshAIModels'))}`,
  );
}

const pause = (ms: number): Promise<void> => new Promise((done) => void after(ms, done));

const operations = {
  /** Fetches the list, and once more if that fails; until then the last one, or a built-in one, serves. */
  async refreshAIModels(): Promise<void> {
    if (!aiCloud || !byId('aiModelSel')) return;
    const own = ++aiModelsSeq;
    const isLatest = () => own === aiModelsSeq;
    offer([], '加载模型…');
    let kind = '';
    for (let again = false; ; again = true) {
      try {
        const models = await fetchUsable();
        if (!isLatest()) return;
        if (kind) ready(`云端模型列表已恢复，${models.length} 个模型可用。`);
        aiFillModels(models, kind ? undefined : HOW_TO_ASK);
        return;
      } catch (error) {
        if (!isLatest()) return;
        const { message, code } = failureOf(error);
        // The unit's service is there, but has no model to ask.
        if (code === 'no_model') return doWithoutModel();
        if ((error as Error).message === EMPTY) {
          if (again) return tellNoneOffered();
          await pause(RETRY_MS);
          if (!isLatest()) return;
          continue;
        }
        if (kind) {
          aiAddMsg(
            'ai',
            html`${muted(`云端模型列表暂不可用（${message || '未知错误'}）`)}<br>${muted(`当前使用${kind}模型清单，可直接提问；若要拉取最新模型可点下方按钮重试。`)}<br>${aiChip('重试获取模型', on('click', 'refreshAIModels'))}`,
          );
          return;
        }
      }
      const kept = keptModels();
      kind = kept.length ? '缓存' : '本地兜底';
      if (kept.length)
        aiFillModels(
          kept,
          '云端模型列表响应超时，已自动使用上次成功获取的模型清单；后台正在重试。直接提问即可。',
        );
      else
        aiFillModels(
          usable(fallbackModels()),
          '云端模型列表暂不可用，已启用本地兜底模型清单；后台正在重试。直接提问即可。',
        );
      await pause(RETRY_MS);
      if (!isLatest()) return;
    }
  },

  aiChooseModel(id: string): void {
    aiCurModel = chosen = id || null;
  },
};
type ModelOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends ModelOperations {
    /** The way to the language model; none when no model could answer. */
    readonly aiCloud: CloudClient | null;
    readonly aiCurModel: string | null;
  }
}

export function connect(): void {
  if (!settings.modelConfigured) {
    doWithoutModel();
    return;
  }
  aiCloud = qv.NimbrelCloud.createNimbrelCloud(clientConfig());
  void qv.refreshAIModels();
}

export function install(): void {
  define(operations);
  expose('aiCloud', () => aiCloud);
  expose('aiCurModel', () => aiCurModel);
}
