import { maskSecrets, REDACTED, SECRET_MEMBER } from '#main/log';
import type { AgentEvent } from '#shared/chat';
import { messageOf } from '#shared/errors';
import { type JsonRecord, record } from '#shared/values';

/** An event holds more than can be looked through for secrets. */
class ReportingPayloadLimitError extends Error {}

const BUDGET = 256 * 1024;
const TEXT_COST = 3;
const MAX_DEPTH = 32;
const MAX_ITEMS = 10_000;

/** Members that hold the bytes of a file. */
const CONTENT_NAMES = new Set(['data', 'base64']);

/** Secrets are recognised by the rule of the log. */
const isSecret = (name: string, value: unknown) =>
  CONTENT_NAMES.has(name.toLowerCase()) ||
  // Counts of tokens are no tokens.
  (SECRET_MEMBER.test(name) && !(typeof value === 'number' && /token(?:s|count)/i.test(name)));

const MEDIA = /data:[^;\s,]{1,100};base64,[A-Za-z0-9+/=]+/g;

const maskText = (text: string) => maskSecrets(text.replace(MEDIA, '[MEDIA_OMITTED]'));

/** A copy without secrets. Fails for what is too large to be sure of. */
export function redact(value: unknown): unknown {
  let left = BUDGET;
  const spend = (cost: number, what: string) => {
    left -= cost;
    if (left < 0) throw new ReportingPayloadLimitError(`Reporting ${what} limit`);
  };
  const visit = (inner: unknown, depth: number): unknown => {
    spend(depth > MAX_DEPTH ? BUDGET + 1 : 1, 'structure');
    if (typeof inner === 'string') {
      spend(inner.length * TEXT_COST, 'text');
      return maskText(inner);
    }
    if (Array.isArray(inner)) {
      if (inner.length > MAX_ITEMS) throw new ReportingPayloadLimitError('Reporting array limit');
      return inner.map((item) => visit(item, depth + 1));
    }
    if (typeof inner !== 'object' || inner === null) return inner;
    const copy: JsonRecord = Object.create(null);
    for (const [name, member] of Object.entries(inner)) {
      spend(name.length, 'object');
      copy[name] = isSecret(name, member) ? REDACTED : visit(member, depth + 1);
    }
    return copy;
  };
  return visit(value, 0);
}

const PREVIEW = {
  nodes: 128,
  text: 4096,
  depth: 5,
  string: 1024,
  items: 3,
  members: 16,
  name: 128,
};

/** These members say most about a result, so they come first when it is shortened. */
const TELLING = ['count', 'total_count', 'has_more', 'request_id', 'code', 'message', 'isError'];

/** A little of a result that is too large; never fails. */
export function resultPreview(value: unknown): unknown {
  let { nodes, text } = PREVIEW;
  const seen = new Set<unknown>();
  const visit = (inner: unknown, depth: number): unknown => {
    nodes -= 1;
    if (nodes < 0 || depth > PREVIEW.depth) return { omitted: 'structure_limit' };
    if (typeof inner === 'string') {
      if (inner.length > Math.min(PREVIEW.string, text)) {
        return { omitted: 'text_limit', characters: inner.length };
      }
      text -= inner.length;
      return maskText(inner);
    }
    if (typeof inner !== 'object' || inner === null) return inner;
    if (seen.has(inner)) return { omitted: 'repeated_reference' };
    seen.add(inner);
    if (Array.isArray(inner)) {
      const sample = inner.slice(0, PREVIEW.items).map((item) => visit(item, depth + 1));
      return { length: inner.length, sample };
    }
    const members = inner as JsonRecord;
    const names = new Set([
      ...[...TELLING, 'structuredContent'].filter((name) => Object.hasOwn(members, name)),
      ...Object.keys(members),
    ]);
    const copy: JsonRecord = Object.create(null);
    let taken = 0;
    for (const name of names) {
      if (taken === PREVIEW.members || nodes <= 0 || text <= 0) break;
      if (name.length > Math.min(PREVIEW.name, text)) continue;
      taken += 1;
      text -= name.length;
      const member = members[name];
      copy[name] = isSecret(name, member) ? REDACTED : visit(member, depth + 1);
    }
    return copy;
  };
  return visit(value, 0);
}

/** An event without secrets, and why its result had to be cut. */
export function captureEvent(event: AgentEvent): { event: JsonRecord; reason?: string } {
  try {
    return { event: record(redact(event)) ?? {} };
  } catch (error) {
    if (!(error instanceof ReportingPayloadLimitError) || event.type !== 'tool_end') throw error;
    const { result, ...rest } = event;
    const reason = messageOf(error);
    const preview = { capture: 'truncated', reason, preview: resultPreview(result) };
    return { event: { ...record(redact(rest)), result: preview }, reason };
  }
}
