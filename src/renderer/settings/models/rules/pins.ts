import { isReadyProvider, modelIdsEqual, type ProviderRow } from '#shared/models';
import { normalizeProviderAlias, splitModelPin } from '#shared/subagents';
import { languageModelChoices } from './choices.ts';

/**
 * A model that something can be pinned to. The pin is a text, "provider/model", whose first part is
 * the provider's vendor or name as long as that says which one is meant, else its id.
 */
export interface SubagentModelChoice {
  value: string;
  modelId: string;
  providerId: string;
  providerName: string;
  vendorKey: string;
}

export interface SubagentModelGroup {
  providerId: string;
  providerName: string;
  choices: SubagentModelChoice[];
}

/**
 * The name by which a pin means this provider. It must be unique among all, also those switched
 * off.
 */
function providerPinAlias(provider: ProviderRow, all: readonly ProviderRow[]): string {
  const namesOne = (of: (row: ProviderRow) => string) => {
    const wanted = normalizeProviderAlias(of(provider));
    return (
      wanted !== '' && all.filter((row) => normalizeProviderAlias(of(row)) === wanted).length === 1
    );
  };
  const { id, vendorKey, name } = provider;
  const isVendor = normalizeProviderAlias(vendorKey) !== 'custom';
  if (isVendor && namesOne((row) => row.vendorKey)) return vendorKey.trim();
  return namesOne((row) => row.name) ? name.trim() : id;
}

/** The models that can be used, each once for every provider. */
export function subagentModelChoices(providers: readonly ProviderRow[]): SubagentModelChoice[] {
  const usable = providers.filter((row) => row.enabled && isReadyProvider(row));
  const choices = new Map<string, SubagentModelChoice>();
  for (const { provider, modelId } of languageModelChoices(usable)) {
    const value = `${providerPinAlias(provider, providers)}/${modelId}`;
    const key = value.toLowerCase();
    if (choices.has(key)) continue;
    const { id: providerId, name: providerName, vendorKey } = provider;
    choices.set(key, { value, modelId, providerId, providerName, vendorKey });
  }
  return [...choices.values()];
}

export function groupModelChoices(choices: readonly SubagentModelChoice[]): SubagentModelGroup[] {
  const groups: SubagentModelGroup[] = [];
  for (const choice of choices) {
    const { providerId, providerName } = choice;
    const last = groups.at(-1);
    if (last?.providerId === providerId) last.choices.push(choice);
    else groups.push({ providerId, providerName, choices: [choice] });
  }
  return groups;
}

/** Whether a pin, as it may have been stored long ago or by hand, means the choice. */
export function pinMatchesChoice(pin: string, choice: SubagentModelChoice): boolean {
  const parts = splitModelPin(pin);
  if (!parts || !modelIdsEqual(choice.modelId, parts.modelId)) return false;
  if (parts.providerId === choice.providerId) return true;
  const wanted = normalizeProviderAlias(parts.providerId);
  const alias = splitModelPin(choice.value)?.providerId ?? '';
  if (wanted === '') return false;
  if (normalizeProviderAlias(alias) === wanted) return true;
  // A pin that names the provider by its id says nothing of vendor or name.
  return alias !== choice.providerId && normalizeProviderAlias(choice.providerName) === wanted;
}

const find = (pin: string, choices: readonly SubagentModelChoice[]) =>
  choices.find((choice) => pinMatchesChoice(pin, choice));

/** The value of the choice that a pin means, else the pin itself. */
export function resolvePinToChoice(pin: string, choices: readonly SubagentModelChoice[]): string {
  return find(pin, choices)?.value ?? pin.trim();
}

/** A pin to a model that is not on offer now. It stays until the user chooses another. */
export function orphanModelPin(
  pin: string,
  choices: readonly SubagentModelChoice[],
): string | undefined {
  return find(pin, choices) ? undefined : pin.trim() || undefined;
}
