/*
 * Turns the user's subagent documents and the built-in presets into one catalogue, and turns the
 * model pins in such definitions into provider records with their API keys. Loading is synchronous
 * and works on text already read; resolving is asynchronous, since it waits for secrets. Neither
 * step throws for a bad document or an unusable pin: the entry is left out and a line of
 * diagnostics tells why. The lookup by alias is exported on its own, with a matching function for
 * the error text.
 */
import type { ProviderRow } from '#shared/models';
import type { ModelPin, SubagentDefinition, SubagentProviderRecord } from '#shared/sidecar';
import {
  builtinPresetDefinitions,
  normalizeProviderAlias,
  parseSubagentDocument,
} from '#shared/subagents';

export interface SubagentDocument {
  /** The name that the agent delegates to. */
  id: string;
  document: string;
  filePath: string;
}

export interface SubagentCatalog {
  /** Those that a task can be given to. */
  definitions: SubagentDefinition[];
  /** All built-in ones, also those that are switched off. */
  builtins: SubagentDefinition[];
  /** Problems in the documents, for the user to read. */
  diagnostics: string[];
}

/**
 * Limits the user's subagents alone; the built-in ones are added afterwards and do not count.
 */
const MAX_SUBAGENTS = 64;

/** The user's subagents, then the built-in ones whose names are still free. */
export function loadSubagentDefinitions({
  userDocuments,
  disabledBuiltins,
}: {
  userDocuments: readonly SubagentDocument[];
  disabledBuiltins: readonly string[];
}): SubagentCatalog {
  // Keyed by the document's id. A Map keeps the order of insertion, so definitions come out in the
  // order of the documents.
  const merged = new Map<string, SubagentDefinition>();
  const diagnostics: string[] = [];
  for (const { id, document, filePath } of userDocuments) {
    const { definition, problems } = parseSubagentDocument(id, document);
    diagnostics.push(...problems.map((problem) => `${id}: ${problem} (${filePath})`));
    // The problems are recorded before this check, so an unusable or repeated document still
    // reports them. Of two usable documents with one id the first wins, and the second gets no
    // message for being a repeat.
    if (!definition || merged.has(id)) continue;
    // With 64 stored, the 65th different id is reported and left out, while later documents are
    // still parsed for their problems.
    if (merged.size < MAX_SUBAGENTS) merged.set(id, { ...definition, source: 'user' });
    else diagnostics.push(`${id}: there are more than ${MAX_SUBAGENTS} subagents (${filePath})`);
  }
  // Compares with what was stored, not with what was supplied: a user document that yields no
  // definition leaves the built-in one of that name in place.
  const builtins = builtinPresetDefinitions().filter(({ name }) => !merged.has(name));
  const enabled = builtins.filter(({ name }) => !disabledBuiltins.includes(name));
  return { definitions: [...merged.values(), ...enabled], builtins, diagnostics };
}

type Source = Pick<ProviderRow, 'id' | 'vendorKey' | 'name'>;

/**
 * Both sides are normalized before comparing. An alias that normalizes to nothing matches no row;
 * without that check it would match rows whose own field is blank.
 */
const withAlias = <Row extends Source>(
  alias: string,
  rows: readonly Row[],
  member: 'vendorKey' | 'name',
): Row[] => {
  const wanted = normalizeProviderAlias(alias);
  return wanted ? rows.filter((row) => normalizeProviderAlias(row[member] ?? '') === wanted) : [];
};

/** The provider that the first part of a pin means: by its id, vendor or name, if only one can. */
export function findSubagentProviderSource<Row extends Source>(
  alias: string,
  rows: readonly Row[],
): Row | undefined {
  // An id is compared as written and beats any vendor or name, so it remains a way to choose
  // between accounts with the same alias.
  const exact = rows.find(({ id }) => id === alias);
  if (exact) return exact;
  // Several matches by vendor do not end the search: with two rows of vendor `custom`, one of them
  // named `Custom`, the name still decides.
  for (const member of ['vendorKey', 'name'] as const) {
    const [row, ...others] = withAlias(alias, rows, member);
    if (row && others.length === 0) return row;
  }
  return undefined;
}

/**
 * Meant for an alias that findSubagentProviderSource could not resolve; it does not look at ids,
 * so for a resolvable alias its text would be misleading.
 */
export function subagentProviderLookupError(alias: string, rows: readonly Source[]): string {
  const isAmbiguous = (['vendorKey', 'name'] as const).some(
    (member) => withAlias(alias, rows, member).length > 1,
  );
  return isAmbiguous
    ? `provider alias "${alias}" matches multiple accounts; use the exact provider id`
    : `no provider matches "${alias}"`;
}

export interface SubagentProviderOptions {
  definitions: readonly SubagentDefinition[];
  providers: readonly ProviderRow[];
  getSecret(providerId: string): Promise<string | null>;
  describeProvider(provider: ProviderRow, modelId: string, apiKey: string): SubagentProviderRecord;
}

/** Finds the provider of every model that a definition names, with its secret. */
export async function resolveSubagentProviders({
  definitions,
  providers,
  getSecret,
  describeProvider,
}: SubagentProviderOptions): Promise<{
  providers: Record<string, SubagentProviderRecord>;
  diagnostics: string[];
}> {
  const resolved: Record<string, SubagentProviderRecord> = {};
  const diagnostics: string[] = [];
  // Holds promises by provider id, so an absent key is remembered as well and not asked for again.
  // A failed read counts as null and ends up as a missing API key instead of rejecting the whole
  // run.
  const secrets = new Map<string, Promise<string | null>>();
  const secretOf = (id: string) => {
    const secret = secrets.get(id) ?? getSecret(id).catch(() => null);
    secrets.set(id, secret);
    return secret;
  };
  // A string is a problem and an object is the record; the loop below tells them apart by type.
  // The secret comes last, so an unknown or switched-off provider never causes a read.
  const describe = async ({ providerId, modelId }: ModelPin) => {
    const provider = findSubagentProviderSource(providerId, providers);
    if (!provider) return subagentProviderLookupError(providerId, providers);
    if (!provider.enabled) return `provider "${provider.name}" is switched off`;
    const apiKey = await secretOf(provider.id);
    if (!apiKey) return `provider "${provider.name}" has no API key`;
    return describeProvider(provider, modelId, apiKey);
  };
  for (const { name, model, fallbackModels = [] } of definitions) {
    for (const pin of [...(model ? [model] : []), ...fallbackModels]) {
      // Only successes are stored under this key. A pin that fails in two definitions is therefore
      // reported under both names, while one that succeeded is not described again.
      const key = `${pin.providerId}/${pin.modelId}`;
      if (resolved[key]) continue;
      const outcome = await describe(pin);
      if (typeof outcome === 'string') diagnostics.push(`${name}: ${key}: ${outcome}`);
      else resolved[key] = outcome;
    }
  }
  return { providers: resolved, diagnostics };
}
