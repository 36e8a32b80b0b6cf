import { randomUUID } from 'node:crypto';
import type { TranscriptMessage } from '#shared/chat';
import type { ImportSessionSummary, ImportSource } from '#shared/ipc';
import { cutText, recordsOf } from '#shared/values';

/** A chat of another tool that can be imported. */
export interface ImportCandidate extends ImportSessionSummary {
  /** The file with the chat. Pages never learn its path. */
  filePath: string;
}

export interface ImportedSession {
  messages: TranscriptMessage[];
  /** The provider and model of the chat, as far as its tool tells. */
  providerId?: string;
  modelId?: string;
}

/** Reads the chats of one tool, and never changes its files. */
export interface SessionImporter {
  source: ImportSource;
  /** Passes over what it cannot read. */
  scan(): Promise<{ sessions: ImportCandidate[]; truncated?: number }>;
  convert(candidate: ImportCandidate): Promise<ImportedSession>;
}

/** The collaborators of every importer. */
export interface ImporterOptions {
  home: string;
  toIso: ToIso;
}

/** A time of another tool as ISO text. One that is none is the fallback, or else the present time. */
export type ToIso = (value: unknown, fallback?: string) => string;

const MAX_TITLE_LENGTH = 48;

export function truncateTitle(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > MAX_TITLE_LENGTH ? `${cutText(line, MAX_TITLE_LENGTH)}…` : line;
}

/**
 * An id from another tool's files, if it can name a file or folder here. It becomes part of the
 * session's id, and so of the path of its scratch folder.
 */
export function safeId(value: unknown): string | undefined {
  if (typeof value !== 'string' || !value || /[\\/:*?"<>|\p{Cc}]|[. ]$/u.test(value)) {
    return undefined;
  }
  return value;
}

/** The text of a message's content: a text, or the text parts among its parts. */
export function contentText(content: unknown, types: readonly string[] = ['text']): string {
  if (typeof content === 'string') return content;
  return recordsOf(content)
    .filter(({ type, text }) => types.includes(String(type)) && typeof text === 'string')
    .map(({ text }) => text)
    .join('\n')
    .trim();
}

/** A result as the transcript shows it: texts as they are, all else as JSON. */
export const resultText = (value: unknown): string =>
  typeof value === 'string' ? value : (JSON.stringify(value) ?? '');

export function spoken(
  role: 'user' | 'assistant',
  content: string,
  createdAt: string,
): TranscriptMessage {
  return { id: randomUUID(), role, content, createdAt, status: 'complete' };
}

interface ToolRow {
  toolCallId: string;
  toolName: string;
  toolArgs: unknown;
  content: string;
  isError: boolean;
  createdAt: string;
}

export function toolRow({ isError, ...row }: ToolRow): TranscriptMessage {
  return {
    id: randomUUID(),
    role: 'tool',
    ...row,
    status: 'complete',
    toolStatus: isError ? 'error' : 'success',
    toolResult: row.content,
    ...(isError && { isError }),
  };
}

interface ToolCall {
  name?: string;
  args: unknown;
}

/** The calls of a chat that wait for their results. */
export class PendingCalls {
  readonly #calls = new Map<string, ToolCall>();

  add(id: unknown, call: ToolCall): void {
    if (typeof id === 'string' && id) this.#calls.set(id, call);
  }

  /** The call that a result belongs to. A second result of the same id has none. */
  take(id: string): ToolCall | undefined {
    const call = this.#calls.get(id);
    this.#calls.delete(id);
    return call;
  }
}
