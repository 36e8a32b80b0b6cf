import { parse as parseToml } from 'smol-toml';
import { THINKING_LEVELS } from '#shared/chat';
import { type ApiStyle, bindingForCatalogModel, positiveTokenCount } from '#shared/models';
import { type JsonRecord, record, trimmed } from '#shared/values';
import {
  type Environment,
  type ImportDraft,
  makeDraft,
  recordsIn,
  resolveReference,
} from './drafts.ts';

const CLAUDE_MODELS = [
  'ANTHROPIC_DEFAULT_SONNET_MODEL',
  'ANTHROPIC_DEFAULT_OPUS_MODEL',
  'ANTHROPIC_DEFAULT_HAIKU_MODEL',
  'ANTHROPIC_MODEL',
];

/** Settings for one project or machine count before those that hold everywhere. */
export function parseClaudeCodeModelConfig(
  settings: unknown,
  localSettings?: unknown,
): ImportDraft[] {
  const [everywhere, here] = [record(settings), record(localSettings)];
  const env: JsonRecord = { ...record(everywhere?.env), ...record(here?.env) };
  const draft = makeDraft({
    source: 'claude-code',
    externalId: 'default',
    name: 'Claude Code',
    baseUrl: trimmed(env.ANTHROPIC_BASE_URL) ?? env.ANTHROPIC_API_URL,
    apiStyle: 'anthropic_messages',
    modelIds: [trimmed(here?.model) ?? everywhere?.model, ...CLAUDE_MODELS.map((key) => env[key])],
    secret: trimmed(env.ANTHROPIC_API_KEY) ?? env.ANTHROPIC_AUTH_TOKEN,
    vendorKey: 'anthropic',
  });
  const isUsable = draft.modelIds.length > 0 && (draft.baseUrl || draft.hasSecret);
  return isUsable ? [draft] : [];
}

function tomlRecord(text: string): JsonRecord | undefined {
  try {
    return record(parseToml(text));
  } catch {
    return undefined;
  }
}

export function parseCodexModelConfig(text: string, env: Environment): ImportDraft[] {
  const config = tomlRecord(text);
  return recordsIn(config?.model_providers).flatMap(([id, table]) => {
    const isActive = !config?.model_provider || config.model_provider === id;
    const listed = Array.isArray(table.models)
      ? table.models
      : String(table.models ?? '').split(',');
    const draft = makeDraft({
      source: 'codex',
      externalId: id,
      name: trimmed(table.name) ?? id,
      baseUrl: table.base_url,
      apiStyle: table.wire_api === 'responses' ? 'responses' : 'chat_completions',
      modelIds: [...listed, ...(isActive ? [config?.model] : [])],
      secret:
        env[String(table.env_key ?? '')] ??
        resolveReference(table.api_key ?? table.experimental_bearer_token, env),
    });
    // Such a provider is reached with a sign-in of its vendor, which cannot be taken over.
    return table.requires_openai_auth === true && !draft.hasSecret ? [] : [draft];
  });
}

/** The style that an adapter package speaks. */
const PACKAGE_STYLES: [RegExp, ApiStyle][] = [
  [/anthropic/, 'anthropic_messages'],
  [/google/, 'google_generative_ai'],
  [/\/openai$/, 'responses'],
];

const bearerOf = (headers: unknown) => {
  const entry = Object.entries(record(headers) ?? {}).find(([name]) =>
    /^authorization$/i.test(name),
  );
  return trimmed(entry?.[1])?.replace(/^bearer\s+/i, '');
};

export function parseOpenCodeModelConfig(
  config: unknown,
  auth: unknown,
  env: Environment,
): ImportDraft[] {
  return recordsIn(record(config)?.provider).flatMap(([id, entry]) => {
    const modelIds = Object.keys(record(entry.models) ?? {});
    if (modelIds.length === 0) return [];
    const options = record(entry.options);
    const style = PACKAGE_STYLES.find(([name]) => name.test(String(entry.npm ?? '')))?.[1];
    return makeDraft({
      source: 'opencode',
      externalId: id,
      name: trimmed(entry.name) ?? id,
      baseUrl: resolveReference(options?.baseURL ?? entry.api, env),
      apiStyle: style ?? 'chat_completions',
      modelIds,
      secret:
        resolveReference(options?.apiKey, env) ??
        record(record(auth)?.[id])?.key ??
        resolveReference(bearerOf(options?.headers), env),
      vendorKey: id,
    });
  });
}

const WEXA_STYLES: Record<string, ApiStyle> = {
  'openai-completions': 'chat_completions',
  'openai-responses': 'responses',
  'anthropic-messages': 'anthropic_messages',
  'google-generative-ai': 'google_generative_ai',
};

function wexaBinding(model: JsonRecord) {
  const levels = record(model.thinkingLevelMap);
  return bindingForCatalogModel({
    modelId: String(model.id),
    contextWindow: positiveTokenCount(model.contextWindow),
    maxTokens: positiveTokenCount(model.maxTokens),
    reasoning: model.reasoning === true,
    ...(levels && {
      supportedThinkingLevels: THINKING_LEVELS.filter((level) => levels[level]),
    }),
  });
}

/** The agent runtime's own file: a map of providers, alone or below "providers". */
export function parseWexaModelConfig(document: unknown, env: Environment): ImportDraft[] {
  const file = record(document);
  return recordsIn(file?.providers ?? file).flatMap(([id, entry]) => {
    const listed: unknown[] = Array.isArray(entry.models) ? entry.models : [];
    const models = listed.flatMap((model): JsonRecord[] => {
      const fields = record(model);
      return trimmed(fields?.id) && fields ? [fields] : [];
    });
    if (models.length === 0) return [];
    return makeDraft({
      source: 'wexa',
      externalId: id,
      name: trimmed(entry.name) ?? id,
      baseUrl: resolveReference(entry.baseUrl, env),
      apiStyle: WEXA_STYLES[String(entry.api ?? '')] ?? 'chat_completions',
      modelIds: models.map((model) => model.id),
      models: models.map(wexaBinding),
      secret: resolveReference(entry.apiKey, env),
      vendorKey: id,
      supportsReasoning: models.some(({ reasoning }) => reasoning === true),
    });
  });
}
