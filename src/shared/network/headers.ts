import { record } from '#shared/values';

const HEADER_VALUE_MAX_BYTES = 4096;
const HEADER_NAME_MAX_BYTES = 256;
const MAX_HEADERS = 32;

/** Chinese and Japanese input methods type ASCII characters this much higher. */
const FULLWIDTH_OFFSET = 0xfee0;

function foldFullwidthHeaderValue(value: string): string {
  return value.replace(/[！-～　]/g, (character) =>
    character === '　' ? ' ' : String.fromCharCode(character.charCodeAt(0) - FULLWIDTH_OFFSET),
  );
}

export interface HeaderValueFault {
  /** In UTF-16 units, as is the character's number. */
  index: number;
  codePoint: number;
}

/** The first character that no HTTP header can carry. */
function firstHeaderValueFault(value: string): HeaderValueFault | undefined {
  const index = value.search(/[^\t\x20-\x7e\x80-\xff]/);
  return index < 0 ? undefined : { index, codePoint: value.charCodeAt(index) };
}

export interface HeaderValue {
  /** Half-width and trimmed. */
  value: string;
  /** Whether full-width characters were there. */
  folded: boolean;
  fault?: HeaderValueFault;
}

export function inspectHeaderValue(raw: string): HeaderValue {
  const half = foldFullwidthHeaderValue(raw);
  const value = half.trim();
  const fault = firstHeaderValueFault(value);
  return { value, folded: half !== raw, ...(fault && { fault }) };
}

const CREDENTIAL_HEADERS: ReadonlySet<string> = new Set([
  'authorization',
  'x-api-key',
  'api-key',
  'host',
  'cookie',
  'proxy-authorization',
]);

/** Whether the header says who asks, or whom. Only the sender itself may set such a one. */
export function isCredentialHeader(name: string): boolean {
  return CREDENTIAL_HEADERS.has(name.toLowerCase());
}

/** Headers that frame the message, so that only the sender can know them. */
const FRAMING_HEADERS: ReadonlySet<string> = new Set([
  'connection',
  'content-length',
  'content-type',
  'expect',
  'keep-alive',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
]);

/** The headers of a provider that can be sent; of two names that differ in case, the later one. */
export function normalizeProviderHeaders(headers: unknown): Record<string, string> {
  const kept = new Map<string, [name: string, value: string]>();
  for (const [key, raw] of Object.entries(record(headers) ?? {})) {
    const name = key.trim();
    const lower = name.toLowerCase();
    if (typeof raw !== 'string' || !/^[a-z\d][a-z\d-]*$/.test(lower)) continue;
    if (name.length > HEADER_NAME_MAX_BYTES) continue;
    if (isCredentialHeader(lower) || FRAMING_HEADERS.has(lower)) continue;
    const { value, fault } = inspectHeaderValue(raw);
    if (!value || fault || value.length > HEADER_VALUE_MAX_BYTES) continue;
    kept.delete(lower);
    kept.set(lower, [name, value]);
  }
  return Object.fromEntries([...kept.values()].slice(0, MAX_HEADERS));
}
