import type { ProviderCreateInput } from '#shared/host';
import type { ModelConfigImportCandidate } from '#shared/ipc';
import {
  type ApiStyle,
  bindingForCustomModel,
  type ModelBinding,
  matchNamedPreset,
  normalizeEndpointUrl,
} from '#shared/models';
import { record, trimmed, withoutMark } from '#shared/values';

/** A provider that another tool is set up with. */
export interface ImportDraft extends ModelConfigImportCandidate {
  vendorKey: string;
  models: ModelBinding[];
  /** Never leaves the main process. */
  secretValue?: string;
  supportsReasoning?: boolean;
}

/** The facts that a parser finds; the rest of a draft follows from them. */
export interface DraftParts {
  source: ModelConfigImportCandidate['source'];
  externalId: string;
  name: unknown;
  baseUrl: unknown;
  apiStyle: ApiStyle;
  modelIds: unknown[];
  secret: unknown;
  vendorKey?: string;
  models?: ModelBinding[];
  supportsReasoning?: boolean;
}

/** By the names of the variables. */
export type Environment = Readonly<Record<string, string | undefined>>;

export const MAX_NAME_CHARS = 80;
const MAX_MODELS = 64;

const PLACEHOLDERS = [/^\$\{?\w+\}?$/, /your[-_]?api[-_]?key/i, /changeme/i, /^x+$/i];

/** A key as it is used; nothing for a text that only holds its place. */
export function sanitizeSecret(value: unknown): string | undefined {
  const secret = trimmed(value);
  return secret && !PLACEHOLDERS.some((pattern) => pattern.test(secret)) ? secret : undefined;
}

export function makeDraft(parts: DraftParts): ImportDraft {
  const { source, externalId, apiStyle, models, supportsReasoning } = parts;
  const baseUrl = trimmed(parts.baseUrl) ?? null;
  const secretValue = sanitizeSecret(parts.secret);
  const named = parts.modelIds.flatMap((id) => trimmed(id) ?? []);
  const modelIds = [...new Set(named)].slice(0, MAX_MODELS);
  const preset = matchNamedPreset({ baseUrl, apiStyle });
  return {
    source,
    externalId,
    name:
      trimmed(parts.name)?.replace(/\s+/g, ' ').slice(0, MAX_NAME_CHARS).trim() ||
      'Imported provider',
    baseUrl,
    apiStyle,
    modelIds,
    hasSecret: secretValue !== undefined,
    vendorKey: preset?.vendorKey ?? parts.vendorKey ?? 'custom',
    models: modelIds.map(
      (id) => models?.find((binding) => binding.id === id) ?? bindingForCustomModel(id),
    ),
    ...(secretValue && { secretValue }),
    ...(supportsReasoning !== undefined && { supportsReasoning }),
  };
}

/** The draft as a page may see it. */
export function publicModelConfigCandidate(draft: ImportDraft): ModelConfigImportCandidate {
  const { source, externalId, name, baseUrl, apiStyle, modelIds, hasSecret } = draft;
  return { source, externalId, name, baseUrl, apiStyle, modelIds, hasSecret };
}

/** A provider that is there already, with its key as far as it could be read. */
export interface KnownProvider {
  baseUrl?: string | null;
  vendorKey?: string | null;
  apiStyle?: string | null;
  secretValue?: string | null;
  hasSecret?: boolean;
}

function matchKey({ baseUrl, vendorKey, apiStyle }: KnownProvider): string {
  const endpoint = normalizeEndpointUrl(baseUrl);
  const place = endpoint
    ? `url:${endpoint}`
    : `vendor:${(trimmed(vendorKey) ?? 'custom').toLowerCase()}`;
  return `${place}|${(apiStyle ?? '').trim().toLowerCase()}`;
}

/** Whether the provider is there already: the same endpoint, asked in the same way with one key. */
export function draftMatchesExisting(draft: ImportDraft, known: KnownProvider): boolean {
  if (matchKey(draft) !== matchKey(known)) return false;
  const [theirs, ours] = [draft.secretValue, known.secretValue].map(sanitizeSecret);
  return theirs || ours ? theirs === ours : !draft.hasSecret && !known.hasSecret;
}

export function providerCreateInputFromDraft(draft: ImportDraft): ProviderCreateInput {
  const { name, vendorKey, baseUrl, models, secretValue, apiStyle, supportsReasoning } = draft;
  return {
    name,
    vendorKey,
    type: 'openai_compatible',
    protocol: 'openai_compatible',
    baseUrl: baseUrl ?? '',
    authKind: 'api_key_and_base_url',
    models,
    defaultModelId: models[0]?.id,
    secretValue,
    apiStyle,
    supportsReasoning,
  };
}

/**
 * Strings stay as they are; comments and the commas before a closing bracket go. What never ends goes
 * to the end of the text, or each of its quotes would be tried as the beginning of another string.
 */
const withoutExtras = (text: string) =>
  text
    .replace(/("(?:\\.|[^"\\])*"?)|\/\/[^\n]*|\/\*[\s\S]*?(?:\*\/|$)/g, '$1')
    .replace(/("(?:\\.|[^"\\])*"?)|,(\s*[}\]])/g, '$1$2');

/** JSON as people write it for their tools; null for what is none. */
export function parseJsonDocument(text: string): unknown {
  const plain = withoutMark(text);
  for (const source of [plain, withoutExtras(plain)]) {
    try {
      return JSON.parse(source);
    } catch {
      // The next form may be readable.
    }
  }
  return null;
}

/** The value behind a reference such as "$NAME", "${NAME}" or "{env:NAME}", or the text itself. */
export function resolveReference(value: unknown, env: Environment): string | undefined {
  const text = trimmed(value);
  const name = /^(?:\$\{?(\w+)\}?|\{env:(\w+)\})$/.exec(text ?? '');
  return name ? trimmed(env[name[1] ?? name[2] ?? '']) : text;
}

/** The members of a record that are records themselves. */
export const recordsIn = (value: unknown) =>
  Object.entries(record(value) ?? {}).flatMap(([key, item]) => {
    const fields = record(item);
    return fields ? [[key, fields] as const] : [];
  });
