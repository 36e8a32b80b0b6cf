import { randomUUID } from 'node:crypto';
import type { ProposalKind, SessionMode, TokenUsage } from '#shared/chat';
import type { ModelCall, ModelImage, ModelMessage, Replay } from '#shared/model-requests';
import { stringOf } from '#shared/values';
import type { ConversationImage } from '../pictures/kept.ts';
import { MAX_IMAGES } from '../pictures/limits.ts';
import { summaryMessage } from '../prompts/compaction.ts';
import { modeNote, planningBegunBy } from '../prompts/planning.ts';
import { noteCutOff } from './cut-off.ts';
import { KnownInstructions } from './known-instructions.ts';

export interface ToolRequest extends ModelCall {
  /** Why the call cannot be run as the model wrote it. */
  fault?: string;
}

/** A message to the model; without an id it comes from the agent and not from the user. */
export interface UserEntry {
  role: 'user';
  id?: string;
  text: string;
  images?: ConversationImage[];
  /** Of what a turn begins with: the mode that holds from then on. */
  mode?: SessionMode;
  /** See `TranscriptMessage`. */
  interrupts?: true;
  /** Work that was approved, handed to a subagent, or sent by the agent of another session. */
  kind?: ProposalKind | 'task' | 'sent';
  /** The work on it was cut off. */
  cutOff?: true;
  /** The program itself says this to the model, so no row of the transcript has it. */
  told?: true;
  /** The images have the form in which they are sent. */
  fitted?: boolean;
  /** The service has refused the images, so they are not sent again. */
  refused?: boolean;
}

export interface ToolResult {
  role: 'tool';
  id: string;
  text: string;
}

/** One message as the model reads it. `id` is that of its row in the transcript. */
export type ContextEntry =
  | UserEntry
  | {
      role: 'assistant';
      id: string;
      text: string;
      toolCalls: ToolRequest[];
      /** It is not whole, or its calls are lost. */
      cutOff?: boolean;
      /** Parts of the reply that the model wants to see again, its thoughts above all. */
      replay?: Replay;
    }
  | ToolResult;

/** The summary that replaces the older entries. */
export interface ContextSummary {
  text: string;
  /**
   * The requests behind the running turn, word for word: every summary of the turn ends with them.
   */
  requests?: string;
  generation: number;
}

const IMAGE_TOKENS = 1_500;
const ENTRY_TOKENS = 8;

/** A rough count that holds for every script: four bytes a token. */
export function textTokens(text: string): number {
  return Math.ceil(Buffer.byteLength(text) / 4);
}

export function entryTokens(entry: ContextEntry): number {
  let tokens = ENTRY_TOKENS + textTokens(entry.text);
  if (entry.role === 'user' && !entry.refused) {
    tokens += (entry.images?.length ?? 0) * IMAGE_TOKENS;
  }
  if (entry.role === 'assistant') {
    for (const call of entry.toolCalls) tokens += textTokens(call.name + call.argumentsText);
    // Thoughts are mostly dropped by the service, but it reads the pages again that it has found.
    for (const piece of entry.replay?.pieces ?? []) {
      if (typeof piece === 'object' && /search/.test(stringOf(piece.type))) {
        tokens += textTokens(JSON.stringify(piece));
      }
    }
  }
  return tokens;
}

/**
 * Images travel with every request; the older half stays behind when there are more than services
 * take, or more letters of them in all than this.
 */
const MAX_IMAGE_CHARS = 20_000_000;

const HIDDEN_IMAGES = '[Pictures that came with this cannot be shown to you.]';

/** Results are texts for the service, so what they show comes behind them. */
export const picturesEntry = (images: ConversationImage[]): UserEntry => ({
  role: 'user',
  text: 'The pictures that your calls read, in their order:',
  images,
});

const MISSING_RESULT = 'The call was stopped before it had a result.';

/** The messages of one agent, in the order in which its model reads them. */
export class Conversation {
  /** How much the service counted, and for how many entries. */
  private counted?: { tokens: number; entries: number };
  /** The requests behind the work: the turn's first message, and the user's later ones. */
  private requests: UserEntry[];
  instructions = new KnownInstructions();
  /** Names what the model remembers: after a summary, it no longer knows the files that it had read. */
  memory = randomUUID();
  /** The mode that held where the entries begin. */
  private modeBefore: SessionMode = 'agent';

  constructor(
    public entries: ContextEntry[] = [],
    public summary?: ContextSummary,
  ) {
    const asked = (entry: ContextEntry): entry is UserEntry =>
      entry.role === 'user' && Boolean(entry.id ?? entry.kind);
    this.requests = entries.filter(asked).slice(-1);
  }

  /** Nobody works on it any more. */
  rest(next?: UserEntry): void {
    if (!noteCutOff(this.entries, next)) return;
    for (const request of this.requests) request.cutOff = true;
  }

  /** A turn begins with this. */
  begin(request: UserEntry): void {
    this.rest(request);
    if (this.summary) {
      const { text, requests = '', generation } = this.summary;
      this.summary = { text: text + requests, generation };
    }
    this.requests = [request];
    this.add(request);
  }

  /** The user has said this in the middle of a turn. */
  hear(message: UserEntry): void {
    this.requests.push(message);
    this.add(message);
  }

  /** Says something to the model on the program's own account. */
  tell(text: string): void {
    this.add({ role: 'user', text, told: true });
  }

  /** What it was told so since its last reply. The next one is stored with it. */
  get told(): string[] {
    const last = this.entries.findLastIndex(({ role }) => role === 'assistant');
    return this.entries
      .slice(last + 1)
      .flatMap((entry) => (entry.role === 'user' && entry.told ? entry.text : []));
  }

  /** The requests that would be lost if only these entries were kept. */
  requestsBeside(kept: readonly ContextEntry[]): UserEntry[] {
    return this.requests.filter((request) => !kept.includes(request));
  }

  add(...entries: ContextEntry[]): void {
    this.entries.push(...entries);
  }

  /**
   * Call it when the reply that brought the usage stands at the end of the entries; `base` as for
   * `tokens`. A count that is far from our own belongs to something else, and would compact the
   * conversation never or all the time.
   */
  count({ totalTokens }: TokenUsage, base: number): void {
    const expected = this.tokens(base);
    if (totalTokens < expected / 4 || totalTokens > expected * 4) return;
    this.counted = { tokens: totalTokens, entries: this.entries.length };
  }

  /** Tokens that the next request will take; `base` counts what travels beside the messages. */
  tokens(base = 0): number {
    const { tokens, entries } = this.counted ?? {
      tokens: base + textTokens((this.summary?.text ?? '') + (this.summary?.requests ?? '')),
      entries: 0,
    };
    return this.entries.slice(entries).reduce((sum, entry) => sum + entryTokens(entry), tokens);
  }

  /** Puts a summary in the place of the first `count` entries. */
  compact(count: number, summary: ContextSummary | undefined): void {
    this.modeBefore = this.entries.slice(0, count).reduce(modeBehind, this.modeBefore);
    this.entries = this.entries.slice(count);
    this.summary = summary;
    this.counted = undefined;
    this.instructions = new KnownInstructions();
    this.memory = randomUUID();
  }

  /** Gives the pictures that no model has seen yet the form that they keep from then on. */
  async fitPictures(fitted: (images: ConversationImage[]) => Promise<ModelImage[]>): Promise<void> {
    const fresh = this.entries.filter(
      (entry): entry is UserEntry =>
        entry.role === 'user' && !entry.fitted && Boolean(entry.images?.length),
    );
    if (fresh.length === 0) return;
    const images = await fitted(fresh.flatMap((entry) => entry.images ?? []));
    for (const entry of fresh) {
      entry.images = images.splice(0, entry.images?.length);
      entry.fitted = true;
    }
  }

  /**
   * Leaves out the pictures since the last reply, or else all that are older: one that the service
   * refuses would fail every request from now on. Answers whose pictures they are.
   */
  leaveOutPictures(): UserEntry[] {
    // What stands for a reply that never came has no id.
    const last = this.entries.findLastIndex(({ role, id }) => role === 'assistant' && id);
    const shown = (entries: ContextEntry[]) =>
      entries.filter(
        (entry): entry is UserEntry =>
          entry.role === 'user' && !entry.refused && Boolean(entry.images?.length),
      );
    const newest = shown(this.entries.slice(last + 1));
    const suspects = newest.length > 0 ? newest : shown(this.entries);
    for (const entry of suspects) entry.refused = true;
    return suspects;
  }

  /**
   * Forgets what only the model can read of its own replies: a service that cannot open it refuses
   * every request from now on. False when there is nothing of it.
   */
  dropReplays(): boolean {
    let found = false;
    for (const entry of this.entries) {
      if (entry.role !== 'assistant' || !entry.replay) continue;
      entry.replay = undefined;
      found = true;
    }
    return found;
  }

  /** Puts another text in the place of a result; nothing happens once that has left the context. */
  changeResult(id: string, text: string): void {
    const result = this.entries.findLast((entry) => entry.role === 'tool' && entry.id === id);
    if (result) result.text = text;
  }

  /**
   * As a service wants it: every call followed by its result, and no result without a call. A model
   * that cannot see refuses pictures, so it gets none.
   */
  messages(supportsVision: boolean): ModelMessage[] {
    const messages: ModelMessage[] = [];
    let mode = this.modeBefore;
    if (this.summary) {
      const text = summaryMessage(this.summary.text + (this.summary.requests ?? ''));
      messages.push({ role: 'user', text: mode === 'agent' ? text : withNote(text, mode) });
    }
    const results = new Map(
      this.entries.flatMap((entry) => (entry.role === 'tool' ? [[entry.id, entry.text]] : [])),
    );
    const seen = supportsVision ? this.seenImages() : new Set<ModelImage>();
    for (const entry of this.entries) {
      const before = mode;
      mode = modeBehind(mode, entry);
      if (entry.role === 'user') {
        const message = userMessage(entry, seen);
        messages.push(
          mode === before ? message : { ...message, text: withNote(message.text, mode) },
        );
      }
      if (entry.role !== 'assistant') continue;
      const { text, toolCalls: calls, replay } = entry;
      messages.push({ role: 'assistant', text, calls, replay });
      for (const { id } of calls) {
        messages.push({ role: 'tool', callId: id, text: results.get(id) ?? MISSING_RESULT });
      }
    }
    return messages;
  }

  /**
   * Half of the images go at once, since each that goes changes the beginning of the request: the
   * user pays for all that follows it again. What came last is seen as far as there is room at all.
   */
  private seenImages(): Set<ModelImage> {
    const seen = new Set<ModelImage>();
    let size = 0;
    const fits = (share: number) =>
      size <= MAX_IMAGE_CHARS * share && seen.size <= MAX_IMAGES * share;
    const leaveOut = (images: Iterable<ModelImage>, share: number) => {
      for (const image of images) {
        if (fits(share)) return;
        seen.delete(image);
        size -= image.data.length;
      }
    };
    for (const entry of this.entries) {
      if (entry.role !== 'user' || entry.refused || !entry.images) continue;
      const older = [...seen];
      for (const image of entry.images) {
        seen.add(image);
        size += image.data.length;
      }
      if (fits(1)) continue;
      leaveOut(older, 0.5);
      leaveOut(entry.images, 1);
    }
    return seen;
  }
}

/** The mode that the model knows of once it has read an entry. It can begin to plan by itself, too. */
function modeBehind(mode: SessionMode, entry: ContextEntry): SessionMode {
  if (entry.role === 'tool') return planningBegunBy(entry.text) ?? mode;
  return (entry.role === 'user' && entry.mode) || mode;
}

const withNote = (text: string, mode: SessionMode) => `${text}\n\n${modeNote(mode)}`;

function userMessage(
  { text, images = [] }: UserEntry,
  seen: ReadonlySet<ModelImage>,
): Extract<ModelMessage, { role: 'user' }> {
  const shown = images.filter((image) => seen.has(image));
  const content = shown.length < images.length ? `${text}\n${HIDDEN_IMAGES}` : text;
  return { role: 'user', text: content, images: shown };
}
