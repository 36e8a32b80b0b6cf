import type { ModelPin } from '#shared/sidecar';

/** "provider/model". Further slashes belong to the model. */
export function splitModelPin(text: string): ModelPin | undefined {
  const pin = text.trim();
  const slash = pin.indexOf('/');
  if (slash <= 0 || slash === pin.length - 1) return undefined;
  return { providerId: pin.slice(0, slash), modelId: pin.slice(slash + 1) };
}

/** Two ways to write a provider's name are the same when only these characters count. */
export function normalizeProviderAlias(name: string): string {
  return name.toLowerCase().replace(/[^a-z\d]/g, '');
}
