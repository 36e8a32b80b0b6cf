import type { KeyValuePair } from '#renderer/kit';
import { APP_VERSION } from '#shared/app';
import { inspectHeaderValue } from '#shared/network';
import { record } from '#shared/values';

/** Headers by which many services tell their clients apart. */
export const COMMON_HEADERS: readonly KeyValuePair[] = [
  { key: 'User-Agent', value: `wexa-desktop/${APP_VERSION}` },
  { key: 'X-Client-Name', value: 'Wexa-Desktop' },
  { key: 'X-Title', value: 'Wexa-Desktop' },
];

export const sameName = (left: string, right: string) =>
  left.trim().toLowerCase() === right.trim().toLowerCase();

/** The headers of a JSON document: its object itself, or the one that it has as "headers". */
export function parseHeadersJson(value: unknown): KeyValuePair[] {
  const headers = record(record(value)?.headers) ?? record(value);
  if (!headers) throw new Error('invalid headers');
  return Object.entries(headers).map(([key, text]) => {
    if (typeof text !== 'string') throw new Error('invalid header value');
    return { key, value: text };
  });
}

/** Existing headers stay, except where their value is blank. */
export function mergeImportedHeaders(
  pairs: readonly KeyValuePair[],
  imported: readonly KeyValuePair[],
): KeyValuePair[] {
  const merged = [...pairs];
  for (const pair of imported) {
    const at = merged.findIndex(({ key }) => sameName(key, pair.key));
    if (at < 0) merged.push(pair);
    else if (merged[at]?.value.trim() === '') merged[at] = pair;
  }
  return merged;
}

/**
 * Whether values are folded into one line when they are sent, and whether one can't be sent at all.
 */
export function headerNotes(pairs: readonly KeyValuePair[]) {
  const values = pairs.map(({ key, value }) => ({ key, ...inspectHeaderValue(value) }));
  return {
    isFolded: values.some(
      ({ key, value, folded, fault }) => folded && !fault && value !== '' && key.trim() !== '',
    ),
    hasFault: values.some(({ fault }) => fault),
  };
}
