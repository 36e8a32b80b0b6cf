import { readFile } from 'node:fs/promises';
import { readText } from '#main/core';
import { THINKING_LEVELS } from '#shared/chat';
import { describeError } from '#shared/errors';
import type { ModelCatalogStatus } from '#shared/ipc';
import {
  CATALOG_DEFAULT_CONTEXT_WINDOW,
  CATALOG_DEFAULT_MAX_TOKENS,
  catalogThinkingLevels,
  MODEL_CATALOG_ORIGIN,
  type ModelConfig,
  type ModelInfo,
  matchNamedPreset,
  NAMED_ENDPOINT_PRESETS,
  normalizedVendorKey,
  pathLeaf,
  positiveTokenCount,
  stripReleaseSuffix,
  stripVariantSuffix,
} from '#shared/models';
import { record, trimmed } from '#shared/values';
import { withoutUndefined } from './members.ts';

/** The provider that a model is asked of, as far as it tells whose model it is. */
export interface CatalogVendor {
  vendorKey?: string;
  baseUrl?: string;
  apiStyle?: string;
}

export interface ModelsDevCatalogOptions {
  /** The snapshot that comes with the application. */
  catalogPath: string;
  /** Reads a public address; needed only to read the catalogue anew. */
  fetchPublic(address: string, init?: RequestInit): Promise<Response>;
  now?: () => Date;
}

const CATALOG_URL = `${MODEL_CATALOG_ORIGIN}/api.json`;
const REFRESH_TIMEOUT_MS = 30_000;
const MAX_CATALOG_BYTES = 32 * 1024 * 1024;

const texts = (value: unknown) =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : undefined;

function readModel(id: string, value: unknown): ModelInfo | undefined {
  const model = record(value);
  if (!model) return undefined;
  const [limit, modalities, cost] = [model.limit, model.modalities, model.cost].map(record);
  const levels = texts(model.thinking_levels);
  const context = positiveTokenCount(limit?.context);
  const output = positiveTokenCount(limit?.output);
  const info: ModelInfo = {
    modelId: id,
    displayName: trimmed(model.name),
    family: trimmed(model.family),
    contextWindow: context,
    maxTokens: output,
    limit: withoutUndefined({ context, output }),
    modalities: modalities && { input: texts(modalities.input), output: texts(modalities.output) },
    reasoning: model.reasoning === true,
    supportedThinkingLevels: levels && THINKING_LEVELS.filter((level) => levels.includes(level)),
    toolCall: model.tool_call === true,
    attachment: model.attachment === true,
    status: trimmed(model.status),
    cost: cost && { input: Number(cost.input) || 0, output: Number(cost.output) || 0 },
    releaseDate: trimmed(model.release_date),
    lastUpdated: trimmed(model.last_updated),
    catalogSource: 'models.dev',
  };
  return withoutUndefined(info);
}

/** The ways in which an id is looked for, the strictest first. */
function keysOf(id: string): string[] {
  const exact = id.trim().toLowerCase();
  const leaf = pathLeaf(exact);
  return [`=${exact}`, `/${leaf}`, `~${stripReleaseSuffix(stripVariantSuffix(leaf))}`];
}

type ModelIndex = Map<string, ModelInfo>;

function addTo(index: ModelIndex, model: ModelInfo): void {
  for (const key of keysOf(model.modelId)) if (!index.has(key)) index.set(key, model);
}

const findIn = (index: ModelIndex | undefined, id: string) =>
  keysOf(id)
    .map((key) => index?.get(key))
    .find(Boolean);

/** The models of a document, by vendor. Fails when it holds none. */
function readCatalog(document: unknown): Map<string, ModelInfo[]> {
  const vendors = Object.entries(record(document) ?? {}).map(([vendor, value]) => {
    const models = Object.entries(record(record(value)?.models) ?? {});
    return [vendor, models.flatMap(([id, model]) => readModel(id, model) ?? [])] as const;
  });
  if (vendors.every(([, models]) => models.length === 0)) throw new Error('no models in it');
  // Among several vendors of a model, those with a preset describe it best.
  const rank = new Map(NAMED_ENDPOINT_PRESETS.map(({ id }, index) => [id, index]));
  const rankOf = (vendor: string) => rank.get(vendor) ?? rank.size;
  return new Map(vendors.sort(([left], [right]) => rankOf(left) - rankOf(right)));
}

/** The public catalogue of models. Never fails: without its document it knows none. */
export class ModelsDevCatalog {
  readonly #options: ModelsDevCatalogOptions;
  #loading: Promise<boolean> | undefined;
  #vendors = new Map<string, ModelInfo[]>();
  #byVendor = new Map<string, ModelIndex>();
  #all: ModelIndex = new Map();
  #status: Omit<ModelCatalogStatus, 'modelCount'> = { source: 'empty' };

  constructor(options: ModelsDevCatalogOptions) {
    this.#options = options;
  }

  /** Reads the snapshot when asked for the first time. True when there is a catalogue. */
  ensureLoaded(): Promise<boolean> {
    this.#loading ??= this.#load('bundled', async () =>
      JSON.parse(await readFile(this.#options.catalogPath, 'utf8')),
    );
    return this.#loading;
  }

  /** Reads the public catalogue anew, for as long as the application runs. */
  async refresh(): Promise<boolean> {
    await this.ensureLoaded();
    return this.#load('remote', async () => {
      const signal = AbortSignal.timeout(REFRESH_TIMEOUT_MS);
      const response = await this.#options.fetchPublic(CATALOG_URL, { signal });
      if (!response.ok) throw new Error(`responded ${response.status}`);
      return JSON.parse(await readText(response, MAX_CATALOG_BYTES));
    });
  }

  get status(): ModelCatalogStatus {
    const modelCount = [...this.#vendors.values()].reduce((sum, models) => sum + models.length, 0);
    return { ...this.#status, modelCount };
  }

  /** The models that a provider's vendor offers. */
  modelsOf(provider: CatalogVendor): ModelInfo[] {
    return this.#vendors.get(vendorOf(provider)) ?? [];
  }

  /** The model at its vendor, else wherever it is offered: services pass on models of others. */
  find(modelId: string, provider: CatalogVendor = {}): ModelInfo | undefined {
    return findIn(this.#byVendor.get(vendorOf(provider)), modelId) ?? findIn(this.#all, modelId);
  }

  async #load(source: 'bundled' | 'remote', read: () => Promise<unknown>): Promise<boolean> {
    try {
      this.#vendors = readCatalog(await read());
      this.#all = new Map();
      this.#byVendor = new Map();
      for (const [vendor, models] of this.#vendors) {
        const index: ModelIndex = new Map();
        this.#byVendor.set(vendor, index);
        for (const model of models) {
          addTo(index, model);
          addTo(this.#all, model);
        }
      }
      const now = this.#options.now?.() ?? new Date();
      this.#status = { source, ...(source === 'remote' && { fetchedAt: now.toISOString() }) };
      return true;
    } catch (error) {
      this.#status = { ...this.#status, lastError: describeError(error) };
      return false;
    }
  }
}

const vendorOf = (provider: CatalogVendor) =>
  matchNamedPreset(provider)?.id ?? normalizedVendorKey(provider.vendorKey);

/** A provider's model as the catalogue describes it, with cautious guesses for an unknown one. */
export function catalogModelConfigFor(
  catalog: Pick<ModelsDevCatalog, 'find'>,
  { modelId, ...provider }: CatalogVendor & { modelId: string },
): ModelConfig {
  const info = catalog.find(modelId, provider);
  const thinkingLevels = catalogThinkingLevels(info);
  return {
    id: modelId,
    name: info?.displayName ?? modelId,
    contextWindow: info?.contextWindow ?? CATALOG_DEFAULT_CONTEXT_WINDOW,
    maxTokens: info?.maxTokens ?? CATALOG_DEFAULT_MAX_TOKENS,
    reasoning: thinkingLevels.length > 0,
    ...(thinkingLevels.length > 0 && { thinkingLevels }),
    input: info?.modalities?.input ?? ['text'],
    ...(info?.modalities?.output && { output: info.modalities.output }),
    ...(!info && { generic: true }),
  };
}
