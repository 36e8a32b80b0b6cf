import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  isTessaryProvider,
  normalizeEndpointUrl,
  TESSARY_BASE_URL,
  TESSARY_ORIGIN,
  TESSARY_VENDOR_KEY,
} from '#shared/models';
import { type CcSwitchRow, parseCcSwitchConfigJson, parseCcSwitchProviders } from './cc-switch.ts';
import {
  draftMatchesExisting,
  type ImportDraft,
  parseJsonDocument,
  providerCreateInputFromDraft,
} from './drafts.ts';
import {
  parseClaudeCodeModelConfig,
  parseCodexModelConfig,
  parseOpenCodeModelConfig,
  parseWexaModelConfig,
} from './formats.ts';

export interface ModelConfigScanOptions {
  home: string;
  env: NodeJS.ProcessEnv;
}

const readText = (path: string) => readFile(path, 'utf8').catch(() => '');

/** Loaded here: most users have no such database. */
async function readCcSwitchSqlite(path: string): Promise<CcSwitchRow[]> {
  try {
    const { default: Database } = await import('better-sqlite3');
    const database = new Database(path, { readonly: true, fileMustExist: true });
    try {
      const rows = database
        .prepare<[], Record<'id' | 'appType' | 'name' | 'settingsConfig', string | null>>(
          'SELECT id, app_type AS appType, name, settings_config AS settingsConfig FROM providers',
        )
        .all();
      return rows.map(({ id, appType, name, settingsConfig }) => ({
        id: String(id ?? ''),
        appType: String(appType),
        name: String(name ?? id ?? ''),
        settingsConfig: parseJsonDocument(settingsConfig ?? '{}'),
      }));
    } finally {
      database.close();
    }
  } catch {
    return [];
  }
}

/** The drafts that this edition works with. Some tools add the version to an address themselves. */
const ofTheService = (drafts: ImportDraft[]): ImportDraft[] =>
  drafts
    .map((draft) =>
      normalizeEndpointUrl(draft.baseUrl) === normalizeEndpointUrl(TESSARY_ORIGIN)
        ? { ...draft, baseUrl: TESSARY_BASE_URL, vendorKey: TESSARY_VENDOR_KEY }
        : draft,
    )
    .filter((draft) => isTessaryProvider(providerCreateInputFromDraft(draft)));

/**
 * The providers of other coding tools that this edition works with. One that is kept for several
 * tools in one place, and also stands in a tool's own settings, is listed once.
 */
export async function scanModelConfigs({
  home,
  env,
}: ModelConfigScanOptions): Promise<ImportDraft[]> {
  /** The first of the files that can be read as JSON. */
  async function document(...paths: string[]): Promise<unknown> {
    for (const path of paths) {
      const found = parseJsonDocument(await readText(join(home, path)));
      if (found !== null) return found;
    }
    return undefined;
  }

  async function readCcSwitch(): Promise<ImportDraft[]> {
    const rows = await readCcSwitchSqlite(join(home, '.cc-switch/cc-switch.db'));
    return parseCcSwitchProviders(
      rows.length > 0 ? rows : parseCcSwitchConfigJson(await document('.cc-switch/config.json')),
      env,
    );
  }

  const [kept, ...own] = await Promise.all([
    readCcSwitch(),
    Promise.all([document('.claude/settings.json'), document('.claude/settings.local.json')]).then(
      ([settings, local]) => parseClaudeCodeModelConfig(settings, local),
    ),
    Promise.all([
      document('.config/opencode/opencode.json', '.config/opencode/opencode.jsonc'),
      document('.local/share/opencode/auth.json', '.config/opencode/auth.json'),
    ]).then(([config, auth]) => parseOpenCodeModelConfig(config, auth, env)),
    readText(join(home, '.codex/config.toml')).then((text) => parseCodexModelConfig(text, env)),
    document('.wexa/agent/models.json', '.wexa/models.json').then((models) =>
      parseWexaModelConfig(models, env),
    ),
  ]);
  const shared = ofTheService(kept);
  const isShared = (draft: ImportDraft) =>
    shared.some((other) => draftMatchesExisting(draft, other));
  return [...shared, ...ofTheService(own.flat()).filter((draft) => !isShared(draft))];
}
