import { record, trimmed } from '#shared/values';
import {
  type Environment,
  type ImportDraft,
  MAX_NAME_CHARS,
  makeDraft,
  recordsIn,
} from './drafts.ts';
import {
  parseClaudeCodeModelConfig,
  parseCodexModelConfig,
  parseOpenCodeModelConfig,
} from './formats.ts';

/** A provider as that program keeps it, for one of the tools that it switches. */
export interface CcSwitchRow {
  id: string;
  appType: string;
  name: string;
  /** In the form of that tool. */
  settingsConfig: unknown;
}

type Parser = (config: unknown, env: Environment, name: string) => ImportDraft[];

const claude: Parser = (config) => parseClaudeCodeModelConfig(config);

const codex: Parser = (config, env) => {
  const fields = record(config);
  const key = trimmed(record(fields?.auth)?.OPENAI_API_KEY);
  return parseCodexModelConfig(String(fields?.config ?? ''), env).map((draft) =>
    draft.secretValue || !key ? draft : { ...draft, hasSecret: true, secretValue: key },
  );
};

const openCode: Parser = (config, env, name) => {
  // One entry of the tool's provider map, or a whole file.
  const provider = record(config)?.provider ?? { [name]: config };
  return parseOpenCodeModelConfig({ provider }, undefined, env);
};

const gemini: Parser = (config) => {
  const env = record(record(config)?.env);
  const draft = makeDraft({
    source: 'cc-switch',
    externalId: 'default',
    name: 'Gemini',
    baseUrl: env?.GOOGLE_GEMINI_BASE_URL,
    apiStyle: 'google_generative_ai',
    modelIds: [env?.GEMINI_MODEL],
    secret: env?.GEMINI_API_KEY,
    vendorKey: 'google',
  });
  return draft.modelIds.length > 0 ? [draft] : [];
};

const APPS: Record<string, Parser> = {
  claude,
  'claude-desktop': claude,
  codex,
  gemini,
  opencode: openCode,
  openclaw: openCode,
};

export function parseCcSwitchProviders(
  rows: readonly CcSwitchRow[],
  env: Environment,
): ImportDraft[] {
  return rows.flatMap(({ id, appType, name, settingsConfig }) => {
    const drafts = APPS[appType]?.(settingsConfig, env, name) ?? [];
    return drafts.map((draft) => ({
      ...draft,
      source: 'cc-switch' as const,
      name: trimmed(name)?.slice(0, MAX_NAME_CHARS) ?? draft.name,
      externalId: [appType, id, ...(drafts.length > 1 ? [draft.externalId] : [])].join(':'),
    }));
  });
}

/** The rows of the file that older versions of that program write. */
export function parseCcSwitchConfigJson(document: unknown): CcSwitchRow[] {
  const file = record(document);
  return Object.keys(APPS).flatMap((appType) =>
    recordsIn(record(file?.[appType])?.providers).map(([id, provider]) => ({
      id,
      appType,
      name: trimmed(provider.name) ?? id,
      settingsConfig: provider.settingsConfig,
    })),
  );
}
