import { record } from '#shared/values';

/** Bytes in any form in which they may have travelled; empty for what are none. */
export function normalizeBytes(value: unknown): Uint8Array {
  if (value instanceof Uint8Array) return value;
  if (Array.isArray(value)) return Uint8Array.from(value, Number);
  const fields = record(value);
  if (!fields) return new Uint8Array();
  if (fields.type === 'Buffer' && Array.isArray(fields.data)) return normalizeBytes(fields.data);
  // Of the keys of an object, whole numbers come first and in their order.
  return normalizeBytes(
    Object.keys(fields).flatMap((key) => (/^\d+$/.test(key) ? [fields[key]] : [])),
  );
}
