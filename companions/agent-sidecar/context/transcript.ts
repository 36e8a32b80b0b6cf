import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { CompactionRecord, MessageAttachment, TranscriptMessage } from '#shared/chat';
import { record } from '#shared/values';
import { promptText } from '../prompts/origin.ts';
import type { ContextEntry, ContextImage, ContextSummary } from './conversation.ts';
import { contextText } from './results.ts';

export interface TranscriptOptions {
  /** Folder of stored images; without one the model is shown none. */
  attachmentsDir?: string;
  /** The row that the model is about to be asked: it and what follows are left out. */
  before?: string;
}

const STORED_IMAGE = /^attachments\/([0-9a-f]{64})$/;
/** How many images of older prompts the model sees again; the newest go first. */
const MAX_IMAGES = 8;

/** The text of a tool row as the model read it when the tool ran. */
function resultText({ toolResult, content }: TranscriptMessage): string {
  const parts = record(toolResult)?.content;
  if (!Array.isArray(parts)) return content;
  return parts
    .map((part) => record(part)?.text)
    .filter((text) => typeof text === 'string')
    .join('\n');
}

/** The newest images of the rows, by their references. Those that are gone are left out. */
async function storedImages(
  rows: readonly TranscriptMessage[],
  folder: string,
): Promise<Map<string, ContextImage>> {
  const stored = rows
    .toReversed()
    .flatMap(({ attachments = [] }) => attachments)
    .filter(({ kind, ref }) => kind === 'image' && STORED_IMAGE.test(ref));
  const images = new Map<string, ContextImage>();
  await Promise.all(
    stored.slice(0, MAX_IMAGES).map(async ({ ref, mimeType = 'image/png' }) => {
      const path = join(folder, STORED_IMAGE.exec(ref)?.[1] ?? '');
      const data = await readFile(path, 'base64').catch(() => undefined);
      if (data) images.set(ref, { mimeType, data });
    }),
  );
  return images;
}

function userEntry(
  { id, content, sessionMessage, attachments = [] }: TranscriptMessage,
  images: ReadonlyMap<string, ContextImage>,
): ContextEntry {
  const named = attachments.map(({ ref }: MessageAttachment) => `@${ref}`);
  return {
    role: 'user',
    id,
    text: [promptText(content, sessionMessage), ...named].filter(Boolean).join('\n'),
    images: attachments.flatMap(({ ref }) => images.get(ref) ?? []),
  };
}

/** The context after the latest compaction, rebuilt from the rows that host-core keeps. */
export async function contextFromTranscript(
  rows: readonly TranscriptMessage[],
  compaction: CompactionRecord | undefined,
  { attachmentsDir, before }: TranscriptOptions = {},
): Promise<{ entries: ContextEntry[]; summary?: ContextSummary }> {
  const end = rows.findIndex(({ id }) => id === before);
  const known = end < 0 ? rows : rows.slice(0, end);
  const covered = known.findIndex(({ id }) => id === compaction?.throughMessageId);
  const open = known.slice(covered + 1);
  const images = attachmentsDir
    ? await storedImages(open, attachmentsDir)
    : new Map<string, ContextImage>();

  const entries: ContextEntry[] = [];
  let caller: Extract<ContextEntry, { role: 'assistant' }> | undefined;
  for (const row of open) {
    if (row.role === 'user') {
      caller = undefined;
      entries.push(userEntry(row, images));
    } else if (row.role === 'assistant') {
      if (row.status === 'error') continue;
      caller = { role: 'assistant', id: row.id, text: row.content, toolCalls: [] };
      entries.push(caller);
    } else {
      if (!caller) {
        caller = { role: 'assistant', id: '', text: '', toolCalls: [] };
        entries.push(caller);
      }
      const argumentsText = JSON.stringify(record(row.toolArgs) ?? {});
      caller.toolCalls.push({ id: row.id, name: row.toolName ?? 'unknown', argumentsText });
      entries.push({ role: 'tool', id: row.id, text: contextText(resultText(row)) });
    }
  }
  const summary =
    compaction?.summary && covered >= 0
      ? { text: compaction.summary, generation: compaction.details?.generation ?? 1 }
      : undefined;
  return { entries, ...(summary ? { summary } : {}) };
}
