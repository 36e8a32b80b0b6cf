/*
 * Checks what plugins hand over as sessions before any of it is sent to the host.
 * `readSessionInput` applies the limits on size and depth that hold for every input, and the two
 * import readers then go through sessions, messages and tool fields. Each check throws a
 * `CodedError` at the first fault: `INVALID_PARAMS` for a wrong shape, `LIMIT_EXCEEDED` where a
 * limit is involved. Members that are not named here pass through unchecked.
 */
import { CodedError } from '#shared/errors';
import { isShallow, type JsonRecord, record } from '#shared/values';

const KIB = 1024;
/**
 * 32 × 1024 × 1024, so 33,554,432 bytes for the whole input, a batch included.
 */
const PLUGIN_SESSION_MAX_PAYLOAD_BYTES = 32 * KIB * KIB;
const PLUGIN_SESSION_MAX_CONTENT_BYTES = 512 * KIB;
const PLUGIN_SESSION_MAX_TOOL_VALUE_BYTES = 256 * KIB;
const PLUGIN_SESSION_MAX_JSON_DEPTH = 8;
const MAX_SESSIONS = 100;
const MAX_MESSAGES = 2000;
/** In characters, as people count them. */
const MAX_TITLE = 200;
const MAX_EXTERNAL_ID = 256;

/** RFC 3339, with capital letters only. */
const PLUGIN_SESSION_RFC3339 = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?(?:Z|[+-]\d\d:\d\d)$/;

function assert(holds: boolean, errorCode: string, message: string): asserts holds {
  if (!holds) throw new CodedError(errorCode, message);
}
/**
 * The type is written out because TypeScript narrows after an assertion only if the called name
 * has an explicit type.
 */
const assertValid: (holds: boolean, message: string) => asserts holds = (holds, message) =>
  assert(holds, 'INVALID_PARAMS', message);
const assertWithin: (holds: boolean, message: string) => asserts holds = (holds, message) =>
  assert(holds, 'LIMIT_EXCEEDED', message);

/** The size as JSON; endless for what can't be written so. */
function pluginSessionJsonBytes(value: unknown): number {
  try {
    // For `undefined` or a function `JSON.stringify` returns `undefined`, and `byteLength` throws
    // on that. Such values therefore end up in the catch, just like cycles and bigints.
    return Buffer.byteLength(JSON.stringify(value));
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

/**
 * Zero, `false` and an empty text count as given; only `null` and `undefined` do not.
 */
export const isGiven = (value: unknown) => value !== undefined && value !== null;

/** Whether it is a text of at least one and at most so many characters. */
export const isShortText = (value: unknown, most: number): value is string =>
  typeof value === 'string' &&
  value.length > 0 &&
  // No character takes more than two units, so a huge text is not taken apart.
  value.length <= 2 * most &&
  [...value].length <= most;

/**
 * NaN stands for every unreadable time. The pattern looks at digits only, so month 13 gets past it
 * and becomes NaN in `Date.parse`.
 */
const timeOf = (value: unknown) =>
  typeof value === 'string' && PLUGIN_SESSION_RFC3339.test(value) ? Date.parse(value) : Number.NaN;

const isFilled = (value: unknown) => typeof value === 'string' && value !== '';

function checkToolMessage(message: JsonRecord): void {
  const { toolName, toolCallId, toolStatus } = message;
  const isWhole = isFilled(toolName) && isFilled(toolCallId);
  // Only finished calls are taken; a status such as "running" is refused.
  const isEnded = toolStatus === 'success' || toolStatus === 'error';
  assertValid(isWhole && isEnded, 'tool message fields are invalid');
  for (const field of ['toolArgs', 'toolResult']) {
    const value = message[field];
    // An absent value has to be let through first, since its size would be endless. The size is
    // that of the JSON, so a plain ASCII text may have 262,142 characters: its two quotes fill the
    // rest.
    const fits =
      value === undefined || pluginSessionJsonBytes(value) <= PLUGIN_SESSION_MAX_TOOL_VALUE_BYTES;
    assertWithin(fits, `${field} exceeds 256 KiB`);
  }
}

function checkMessages(messages: unknown[]): void {
  // Lower than any time, so the first message needs only a readable one.
  let latest = Number.NEGATIVE_INFINITY;
  for (const entry of messages) {
    const message = record(entry);
    assertValid(message !== undefined, 'message must be an object');
    const { role, content, createdAt } = message;
    const isRole = role === 'user' || role === 'assistant' || role === 'tool';
    assertValid(isRole, 'message role is invalid');
    // Counts UTF-8 bytes, not characters: "ä" takes two, so 262,144 of them just fit.
    const fits =
      typeof content === 'string' && Buffer.byteLength(content) <= PLUGIN_SESSION_MAX_CONTENT_BYTES;
    assertWithin(fits, 'message content exceeds 512 KiB');
    const time = timeOf(createdAt);
    // One comparison does two jobs, as NaN is never `>=` anything: it refuses unreadable times and
    // those before the previous message. Equal times pass. Instants are compared, so
    // 12:00:00+02:00 may follow 10:00:00Z.
    assertValid(time >= latest, 'message timestamps must be monotonic RFC3339 values');
    latest = time;
    if (role === 'tool') checkToolMessage(message);
  }
}

function checkSession(entry: unknown): void {
  const session = record(entry);
  assertValid(session !== undefined, 'session item must be an object');
  const { title, externalId, messages } = session;
  assertWithin(isShortText(title, MAX_TITLE), 'title is invalid');
  assertWithin(isShortText(externalId, MAX_EXTERNAL_ID), 'externalId is invalid');
  const [created, updated] = [timeOf(session.createdAt), timeOf(session.updatedAt)];
  // Both NaN checks must precede the comparison, which would otherwise blame the order for a time
  // that can't be read.
  assertValid(!Number.isNaN(created), 'createdAt must be RFC3339');
  assertValid(!Number.isNaN(updated), 'updatedAt must be RFC3339');
  assertValid(created <= updated, 'createdAt is after updatedAt');
  // An empty list is accepted, as there is no lower bound.
  const isList = Array.isArray(messages) && messages.length <= MAX_MESSAGES;
  assertWithin(isList, `messages must contain at most ${MAX_MESSAGES} items`);
  checkMessages(messages);
}

/** Checks a plugin's description of sessions. Fails with the first thing that is wrong. */
export function readSessionInput(given: unknown): JsonRecord {
  const input = given === undefined ? {} : record(given);
  assertValid(input !== undefined, 'session input must be an object');
  // Size comes before depth: a cycle has endless size, so it is refused before `isShallow` walks
  // the input.
  assertWithin(
    pluginSessionJsonBytes(input) <= PLUGIN_SESSION_MAX_PAYLOAD_BYTES,
    'session payload exceeds 32 MiB',
  );
  assertWithin(
    isShallow(input, PLUGIN_SESSION_MAX_JSON_DEPTH),
    `session JSON depth exceeds ${PLUGIN_SESSION_MAX_JSON_DEPTH}`,
  );
  return input;
}

/** A chat that a plugin brings from elsewhere. */
export function readImportedSession(given: unknown): JsonRecord {
  const input = readSessionInput(given);
  checkSession(input);
  return input;
}

/** Several of them. All are checked before one is stored. */
export function readImportedSessions(given: unknown): JsonRecord & { sessions: unknown[] } {
  const input = readSessionInput(given);
  const { sessions } = input;
  assertValid(Array.isArray(sessions), 'sessions must be an array');
  // The count is checked before the items, so an overlong batch is refused without looking into
  // any session.
  assertWithin(sessions.length <= MAX_SESSIONS, `session batch exceeds ${MAX_SESSIONS} items`);
  for (const session of sessions) checkSession(session);
  // The other members go along unchanged. `sessions` is named again so that the result's type
  // carries the array proven above.
  return { ...input, sessions };
}
