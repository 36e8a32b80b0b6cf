import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { CompactionRecord, MessageAttachment, TranscriptMessage } from '#shared/chat';
import { record } from '#shared/values';
import type { ContextEntry, ContextImage, ContextSummary } from './conversation.ts';
import { contextText } from './results.ts';

export interface TranscriptOptions {
  /** Folder of stored images; without one the model is not shown any. */
  attachmentsDir?: string;
  /** The row that the model is about to be asked: it and what follows are left out. */
  before?: string;
}

const STORED_IMAGE = /^attachments\/([0-9a-f]{64})$/;
/** Images of older prompts that the model sees again. */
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

async function storedImage(
  attachmentsDir: string,
  { ref, mimeType = 'image/png' }: MessageAttachment,
): Promise<ContextImage | undefined> {
  const name = STORED_IMAGE.exec(ref)?.[1];
  if (!name) return undefined;
  try {
    return { mimeType, data: (await readFile(join(attachmentsDir, name))).toString('base64') };
  } catch {
    return undefined;
  }
}

/** The entries after the latest compaction, rebuilt from the rows that host-core keeps. */
export async function entriesFromTranscript(
  rows: readonly TranscriptMessage[],
  compaction: CompactionRecord | undefined,
  { attachmentsDir, before }: TranscriptOptions,
): Promise<{ entries: ContextEntry[]; summary?: ContextSummary }> {
  const end = before ? rows.findIndex(({ id }) => id === before) : -1;
  const known = end < 0 ? rows : rows.slice(0, end);
  const covered = known.findIndex(({ id }) => id === compaction?.throughMessageId);
  const summary =
    compaction?.summary && covered >= 0
      ? { text: compaction.summary, generation: compaction.details?.generation ?? 1 }
      : undefined;

  const entries: ContextEntry[] = [];
  let images = MAX_IMAGES;
  for (const row of known.slice(covered + 1).toReversed()) {
    if (row.role === 'tool') {
      entries.unshift({ role: 'tool', id: row.id, text: contextText(resultText(row)) });
    } else if (row.role === 'assistant') {
      if (row.status !== 'error') {
        entries.unshift({ role: 'assistant', id: row.id, text: row.content, toolCalls: [] });
      }
    } else {
      const shown: ContextImage[] = [];
      for (const attachment of attachmentsDir ? (row.attachments ?? []) : []) {
        if (images === 0 || attachment.kind !== 'image') continue;
        const image = await storedImage(attachmentsDir ?? '', attachment);
        if (!image) continue;
        images -= 1;
        shown.push(image);
      }
      entries.unshift({ role: 'user', id: row.id, text: row.content, images: shown });
    }
  }
  return { entries: withCalls(entries, known), summary };
}

/** Hands every result to the reply before it, which must have called for it. */
function withCalls(
  entries: readonly ContextEntry[],
  rows: readonly TranscriptMessage[],
): ContextEntry[] {
  const byId = new Map(rows.map((row) => [row.id, row]));
  const paired: ContextEntry[] = [];
  let caller: Extract<ContextEntry, { role: 'assistant' }> | undefined;
  for (const entry of entries) {
    if (entry.role === 'tool') {
      const row = byId.get(entry.id);
      if (!caller) {
        caller = { role: 'assistant', id: '', text: '', toolCalls: [] };
        paired.push(caller);
      }
      caller.toolCalls.push({
        id: entry.id,
        name: row?.toolName ?? 'unknown',
        argumentsText: JSON.stringify(record(row?.toolArgs) ?? {}),
      });
    } else {
      caller = entry.role === 'assistant' ? entry : undefined;
    }
    paired.push(entry);
  }
  return paired;
}
