import { randomUUID } from 'node:crypto';
import type { CompactionRecord } from '#shared/chat';
import { type ModelCall, ModelFailure } from '#shared/model-requests';
import { COMPACTION_SUMMARY_MAX_RETRIES } from '#shared/rpc';
import { record, trimmed } from '#shared/values';
import type { ModelClient, ModelTarget } from '../model/client.ts';
import type { Patience } from '../model/patience.ts';
import { pause } from '../model/pause.ts';
import { SUMMARY_SYSTEM } from '../prompts/compaction.ts';
import { type ContextEntry, type Conversation, entryTokens, textTokens } from './conversation.ts';
import { MAX_REQUEST_CHARS, openRequests, shortened } from './requests.ts';

const DEFAULT_WINDOW = 128_000;
const DEFAULT_REPLY = 8_192;
/** How much of the room the newest entries may take beside a summary, and without one. */
const SHARE_BESIDE_SUMMARY = 0.2;
const SHARE_WITHOUT_SUMMARY = 0.5;
/** The same for what the model has not answered yet. */
const SHARE_UNANSWERED = 0.8;
/** Room that is kept for a reply, however long the model could make it. */
const MAX_RESERVE = 20_000;
/** Longest piece of one result or of one argument list that the summary is made from. */
const MAX_PIECE_CHARS = 2_000;

/** Tokens that a request may take before the conversation must get shorter. */
export function contextLimit({
  provider,
  maxTokens,
}: Pick<ModelTarget, 'provider' | 'maxTokens'>): number {
  const window = provider.modelConfig?.contextWindow || DEFAULT_WINDOW;
  const reply = maxTokens || provider.modelConfig?.maxTokens || DEFAULT_REPLY;
  return Math.floor(window * 0.95 - Math.min(reply, MAX_RESERVE, window / 4));
}

/** How many of the first entries can go so that the rest takes `tokens` at most. */
export function cutPoint(entries: readonly ContextEntry[], tokens: number): number {
  let kept = 0;
  let cut = entries.length;
  for (let index = entries.length - 1; index >= 0; index -= 1) {
    const entry = entries[index];
    if (!entry) break;
    kept += entryTokens(entry);
    if (kept > tokens) break;
    // A result stays with the reply that called for it.
    if (entry.role !== 'tool') cut = index;
  }
  return cut;
}

/**
 * The index of the first entry that the model has not answered yet: a message of the user, or the
 * results of its last calls, which stay with their reply.
 */
function unansweredFrom(entries: readonly ContextEntry[]): number {
  const last = entries.findLastIndex(({ role }) => role === 'assistant');
  return entries[last + 1]?.role === 'tool' ? last : last + 1;
}

/** `calls` names each call. */
function written(entry: ContextEntry, calls: ReadonlyMap<string, string>): string {
  if (entry.role === 'user') return `[user]\n${shortened(entry.text, MAX_REQUEST_CHARS)}`;
  if (entry.role === 'tool') {
    return `[result of ${calls.get(entry.id) ?? 'a tool'}]\n${shortened(entry.text, MAX_PIECE_CHARS)}`;
  }
  const called = entry.toolCalls.map(
    ({ name, argumentsText }) => `[calls ${name}] ${shortened(argumentsText, MAX_PIECE_CHARS)}`,
  );
  return ['[agent]', entry.text, ...called].filter(Boolean).join('\n');
}

/** Results stand in the order in which they came, so each says which file it is about. */
function nameOf({ name, argumentsText }: ModelCall): string {
  const path = trimmed(record(JSON.parse(argumentsText))?.path);
  return path ? `${name} ${path}` : name;
}

/** The entries as one text of at most `tokens`; the oldest give way. */
function writtenDown(entries: readonly ContextEntry[], tokens: number): string {
  const parts: string[] = [];
  const calls = new Map(
    entries.flatMap((entry) =>
      entry.role === 'assistant'
        ? entry.toolCalls.map((call) => [call.id, nameOf(call)] as const)
        : [],
    ),
  );
  let left = tokens;
  for (const entry of entries.toReversed()) {
    const part = written(entry, calls);
    left -= textTokens(part);
    if (left < 0) break;
    parts.unshift(part);
  }
  return parts.join('\n\n');
}

export interface SummaryServices {
  model: ModelClient;
  patience: Patience;
}

async function summarize(
  conversation: Conversation,
  entries: readonly ContextEntry[],
  target: ModelTarget,
  { model, patience }: SummaryServices,
  signal: AbortSignal,
): Promise<string> {
  const earlier = conversation.summary ? `[summary so far]\n${conversation.summary.text}\n\n` : '';
  const text = earlier + writtenDown(entries, contextLimit(target) * 0.6 - textTokens(earlier));
  for (let retry = 1; ; retry += 1) {
    try {
      const reply = await model.reply({
        target,
        system: SUMMARY_SYSTEM,
        messages: [{ role: 'user', text: `${text}\n\nWrite the summary now.` }],
        tokens: textTokens(SUMMARY_SYSTEM + text),
        signal,
        onDelta: () => undefined,
      });
      if (reply.text.trim()) return reply.text.trim();
      throw new ModelFailure('EMPTY_MODEL_RESPONSE', 'The summary came back empty', {
        retriable: true,
      });
    } catch (error) {
      signal.throwIfAborted();
      const delay =
        error instanceof ModelFailure && retry <= COMPACTION_SUMMARY_MAX_RETRIES
          ? patience.retryDelayMs(retry, error, false)
          : undefined;
      if (delay === undefined) throw error;
      await pause(delay, signal);
      signal.throwIfAborted();
    }
  }
}

/** The ids of the skills that the agent has read there. */
const skillsIn = (entries: readonly ContextEntry[]): string[] =>
  entries
    .flatMap((entry) => (entry.role === 'assistant' ? entry.toolCalls : []))
    .flatMap(({ name, argumentsText }) =>
      name === 'Skill' ? (trimmed(record(JSON.parse(argumentsText))?.id) ?? []) : [],
    );

/** Tells of the skills that leave with the entries: the agent may still work by them. */
function forgottenSkills(gone: readonly ContextEntry[], kept: readonly ContextEntry[]): string {
  const known = skillsIn(kept);
  const lost = new Set(skillsIn(gone).filter((id) => !known.includes(id)));
  return lost.size > 0
    ? `\n\nYou had read these skills: ${[...lost].join(', ')}. Read them again if the work still needs them.`
    : '';
}

export interface CompactionOptions {
  target: ModelTarget;
  signal: AbortSignal;
  /** Without a summary, keep the newest entries and go on all the same. */
  fallback: boolean;
}

/**
 * Replaces all but the newest entries by a summary, and answers the record of it. Nothing when
 * there is nothing to replace.
 */
export async function compact(
  conversation: Conversation,
  { target, signal, fallback }: CompactionOptions,
  services: SummaryServices,
): Promise<CompactionRecord | undefined> {
  const { entries } = conversation;
  const room = Math.min(contextLimit(target), conversation.tokens());
  const unanswered = unansweredFrom(entries);
  const newest = entries.slice(unanswered).reduce((sum, entry) => sum + entryTokens(entry), 0);
  const limit = newest <= room * SHARE_UNANSWERED ? unanswered : entries.length;
  let cut = Math.min(limit, cutPoint(entries, room * SHARE_BESIDE_SUMMARY));
  if (cut === 0) return undefined;

  const generation = (conversation.summary?.generation ?? 0) + 1;
  const record: CompactionRecord = {
    id: randomUUID(),
    createdAt: new Date().toISOString(),
    details: { generation, strategy: 'summary' },
  };
  let summary: string;
  try {
    summary = await summarize(conversation, entries.slice(0, cut), target, services, signal);
  } catch (error) {
    signal.throwIfAborted();
    if (!fallback) throw error;
    const last = entries.findLastIndex(({ role }) => role !== 'tool');
    cut = Math.min(limit, last, cutPoint(entries, room * SHARE_WITHOUT_SUMMARY));
    if (cut <= 0) throw error;
    record.details = { generation, strategy: 'summary', fallback: 'retained_tail' };
    summary = conversation.summary?.text ?? 'Nothing is known of the earlier messages.';
  }
  const gone = entries.slice(0, cut);
  const kept = entries.slice(cut);
  record.throughMessageId = gone.findLast(({ id }) => id)?.id;
  summary += forgottenSkills(gone, kept);
  const requests = openRequests(conversation.requestsBeside(kept), room);
  record.summary = summary + requests;
  const earlier = conversation.summary;
  conversation.compact(cut, { text: summary, requests, generation });
  const contextTokens = conversation.tokens();
  const freedTokens =
    gone.reduce((sum, entry) => sum + entryTokens(entry), 0) +
    textTokens((earlier?.text ?? '') + (earlier?.requests ?? '')) -
    textTokens(record.summary);
  record.details = { ...record.details, contextTokens, freedTokens };
  return record;
}
