import { messageOf } from '#shared/errors';
import { type JsonRecord, record } from '#shared/values';
import {
  REDACTED,
  type RedactionOptions,
  redactPath,
  redactString,
  SECRET_MEMBER,
} from './redaction.ts';

const MAX_DATA_STRING_CHARS = 1024;
const COMPACT_STRING_CHARS = 256;
const MAX_DATA_BYTES = 8192;
const MAX_DATA_DEPTH = 5;
const MAX_DATA_KEYS = 48;
const MAX_DATA_ITEMS = 32;

const PATH_MEMBER = /(?:path|cwd|root|file|filename|directory|dir|workspace|project)$/i;

function redactAt(
  value: unknown,
  depth: number,
  options: RedactionOptions,
  ancestors: ReadonlySet<unknown> = new Set(),
): unknown {
  if (typeof value === 'string') return redactString(value, options);
  if (value instanceof Error) return redactString(messageOf(value), options);
  if (typeof value !== 'object' || value === null) return value;
  if (ancestors.has(value)) return '[Circular]';
  if (depth >= MAX_DATA_DEPTH) return '[DepthLimited]';

  const path = new Set(ancestors).add(value);
  const redact = (inner: unknown) => redactAt(inner, depth + 1, options, path);
  if (Array.isArray(value)) {
    const kept = value.slice(0, MAX_DATA_ITEMS).map(redact);
    const omitted = value.length - kept.length;
    return omitted > 0 ? [...kept, `[${omitted} items omitted]`] : kept;
  }
  const redactMember = (name: string, inner: unknown) => {
    if (SECRET_MEMBER.test(name)) return REDACTED;
    const isPath = typeof inner === 'string' && PATH_MEMBER.test(name);
    return isPath ? redactPath(inner, options) : redact(inner);
  };
  const members = Object.entries(value);
  const kept = members
    .slice(0, MAX_DATA_KEYS)
    .map(([name, inner]) => [name, redactMember(name, inner)]);
  const omitted = members.length - kept.length;
  if (omitted > 0) kept.push(['_omittedFields', omitted]);
  return Object.fromEntries(kept);
}

/** A copy that is safe to write down: no secrets, no local paths, and of limited size. */
export function redactValue(value: unknown, options: RedactionOptions = {}): unknown {
  return redactAt(value, 0, options);
}

/** The JSON text of any value; never fails. */
export function safeJson(value: unknown): string {
  try {
    return JSON.stringify(value) ?? '{}';
  } catch {
    return '{"serializationError":true}';
  }
}

function shapeOf(value: unknown) {
  if (Array.isArray(value)) return { type: 'array', itemCount: value.length };
  const fields = record(value);
  if (!fields) return { type: typeof value };
  return { type: 'object', fields: Object.keys(fields).slice(0, MAX_DATA_KEYS) };
}

/** The redacted members of a log record, apart from its data. */
export function redactFields(fields: JsonRecord, options: RedactionOptions): JsonRecord {
  return record(redactAt(fields, 0, { ...options, maxStringChars: MAX_DATA_STRING_CHARS })) ?? {};
}

/** The redacted data of a log record; of data that is too large only the shape. */
export function boundData(value: unknown, options: RedactionOptions = {}): unknown {
  for (const maxStringChars of [MAX_DATA_STRING_CHARS, COMPACT_STRING_CHARS]) {
    const bounded = redactAt(value, 1, { ...options, maxStringChars });
    if (Buffer.byteLength(safeJson(bounded)) <= MAX_DATA_BYTES) return bounded;
  }
  return { truncated: true, ...shapeOf(value) };
}

const SCALARS = ['ok', 'isError', 'exitCode', 'errorCode', 'code', 'truncated'];
const TEXTS = ['stdout', 'stderr', 'error', 'message'];

/** Describes a tool's result by shape and size only: its output never reaches the log. */
export function summarizeToolResult(result: unknown): JsonRecord {
  if (result === undefined || result === null) return { type: 'empty' };
  if (typeof result === 'string') {
    return { type: 'text', chars: result.length, bytes: Buffer.byteLength(result) };
  }
  const shape: JsonRecord = shapeOf(result);
  const fields = record(result);
  if (!fields) return shape;

  shape.fieldCount = Object.keys(fields).length;
  for (const name of SCALARS) {
    if (['string', 'number', 'boolean'].includes(typeof fields[name])) shape[name] = fields[name];
  }
  for (const name of TEXTS) {
    const text = fields[name];
    if (typeof text !== 'string') continue;
    shape[`${name}Chars`] = text.length;
    shape[`${name}Bytes`] = Buffer.byteLength(text);
  }
  if (Array.isArray(fields.content)) shape.contentBlocks = fields.content.length;
  const details = record(fields.details);
  if (details) shape.detailFields = Object.keys(details).slice(0, MAX_DATA_KEYS);
  return shape;
}
