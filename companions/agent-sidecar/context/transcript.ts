import { join } from 'node:path';
import { readRegularFile } from '#node/files';
import type { TranscriptMessage } from '#shared/chat';
import { composeFallbackPromptPaths } from '#shared/composer';
import { ErrorCodes } from '#shared/errors';
import { MAX_INLINE_IMAGE_BYTES, pictureType } from '#shared/media';
import { type ModelImage, readReplay } from '#shared/model-requests';
import type { SidecarParams } from '#shared/sidecar';
import { factsOf } from '#shared/tools';
import { listOf, record, recordsOf, trimmed } from '#shared/values';
import { keptPicturePath } from '../pictures/kept.ts';
import { MAX_IMAGES } from '../pictures/limits.ts';
import { promptText } from '../prompts/origin.ts';
import { approvedPrompt } from '../prompts/system.ts';
import {
  type ContextEntry,
  picturesEntry,
  type ToolResult,
  type UserEntry,
} from './conversation.ts';
import { noteCutOff } from './cut-off.ts';
import { contextText, fitResults } from './results.ts';

const STORED_IMAGE = /^attachments\/([0-9a-f]{64})$/;

/** The file behind an attachment's reference, as the agent's tools find it. */
function pathOf(ref: string, attachmentsDir: string): string {
  const [, stored] = STORED_IMAGE.exec(ref) ?? [];
  return stored ? join(attachmentsDir, stored) : ref;
}

/** The text of a tool row as the model read it when the tool ran. */
function resultText({ toolResult, content }: TranscriptMessage): string {
  const parts = record(toolResult)?.content;
  if (!Array.isArray(parts)) return content;
  return parts
    .map((part) => record(part)?.text)
    .filter((text) => typeof text === 'string')
    .join('\n');
}

type Folders = Pick<SidecarParams, 'attachmentsDir' | 'scratchDir'>;

/** What the tool of a row has shown the agent. */
const picturesOf = ({ toolResult }: TranscriptMessage) =>
  recordsOf(record(toolResult)?.content).filter(({ type }) => type === 'picture');

/** The files of the images that the agent saw with a row. */
function imageFiles(row: TranscriptMessage, { attachmentsDir, scratchDir }: Folders) {
  const attached = (row.attachments ?? []).flatMap(({ kind, ref, size = 0, mimeType }) => {
    const isShown = kind === 'image' && STORED_IMAGE.test(ref) && size <= MAX_INLINE_IMAGE_BYTES;
    return isShown ? { path: pathOf(ref, attachmentsDir), mimeType } : [];
  });
  const read = picturesOf(row).flatMap(({ file }) => {
    const path = keptPicturePath(scratchDir, file);
    return path ? { path, mimeType: undefined } : [];
  });
  return [...attached, ...read];
}

/** The newest images, by the ids of the rows that they came with. Those that are gone are left out. */
export async function storedImages(
  rows: readonly TranscriptMessage[],
  folders: Folders,
): Promise<Map<string, ModelImage[]>> {
  const stored = rows.flatMap((row) =>
    imageFiles(row, folders).map((image) => ({ id: row.id, ...image })),
  );
  const read = await Promise.all(
    stored.slice(-MAX_IMAGES).map(async ({ id, path, mimeType = 'image/png' }) => {
      // The agent can write to the folder of those that it has read.
      const file = await readRegularFile(path, MAX_INLINE_IMAGE_BYTES).catch(() => undefined);
      if (!file?.isWhole) return [];
      const { bytes } = file;
      const image = { mimeType: pictureType(bytes) ?? mimeType, data: bytes.toString('base64') };
      return [{ id, image }];
    }),
  );
  const images = new Map<string, ModelImage[]>();
  for (const { id, image } of read.flat()) images.set(id, [...(images.get(id) ?? []), image]);
  return images;
}

function userEntry(
  {
    id,
    content,
    sessionMessage,
    attachments = [],
    steering,
    planning,
    interrupts,
  }: TranscriptMessage,
  attachmentsDir: string,
  images: ModelImage[] | undefined,
): UserEntry {
  const files = attachments.map(({ ref, agentPath }) => ({
    path: agentPath ?? pathOf(ref, attachmentsDir),
  }));
  const text = composeFallbackPromptPaths(promptText(content, sessionMessage), files);
  const kind = sessionMessage && 'sent';
  const mode = steering ? undefined : (planning ?? 'agent');
  return { role: 'user', id, kind, text, images, mode, interrupts };
}

/**
 * The approval that set the agent to work on its plan or goal. No row has it, but a turn without a
 * prompt follows the submission.
 */
function approvalBetween(
  before: TranscriptMessage | undefined,
  row: TranscriptMessage,
): UserEntry | undefined {
  const kind = factsOf(before?.toolName ?? '').submits;
  const plan = trimmed(record(before?.toolArgs)?.plan);
  if (!kind || !plan || row.role === 'user' || row.turnId === before?.turnId) return undefined;
  return { role: 'user', kind, text: approvedPrompt(kind, plan), mode: 'agent' };
}

const PICTURES_GONE =
  'You have seen the pictures that your calls read. Read them again to see them.';
const SOME_GONE = 'Some of them are gone. Read them again to see them.';

/** What calls have shown the agent, as far as it is still there. */
function pastPicturesEntry(count: number, images: ModelImage[]): UserEntry {
  if (images.length === 0) return { role: 'user', text: PICTURES_GONE };
  const entry = picturesEntry(images);
  return images.length < count ? { ...entry, text: `${entry.text}\n${SOME_GONE}` } : entry;
}

type Reply = Extract<ContextEntry, { role: 'assistant' }>;

/** What the application said to the agent before a reply. No row has it but that of the reply. */
function toldBefore({ replay }: TranscriptMessage): UserEntry[] {
  return listOf(record(replay)?.told).map((text) => ({
    role: 'user',
    text: String(text),
    told: true,
  }));
}

/** The calls behind a reply: what they have answered, and the pictures that they have shown. */
class PastCalls {
  private readonly results: ToolResult[] = [];
  private seen = 0;
  private readonly kept: ModelImage[] = [];

  /** Puts a call into its reply, and answers its result. */
  add(row: TranscriptMessage, reply: Reply, images: readonly ModelImage[] = []): ToolResult {
    const argumentsText = JSON.stringify(record(row.toolArgs) ?? {});
    reply.toolCalls.push({ id: row.id, name: row.toolName ?? 'unknown', argumentsText });
    const result: ToolResult = { role: 'tool', id: row.id, text: contextText(resultText(row)) };
    this.results.push(result);
    this.seen += picturesOf(row).length;
    this.kept.push(...images);
    return result;
  }

  /** All of them are there: makes the results fit, and answers what follows them. */
  end(room: number): UserEntry[] {
    fitResults(this.results, room);
    return this.seen > 0 ? [pastPicturesEntry(this.seen, this.kept)] : [];
  }
}

/** Rebuilds an agent's memory from the rows that host-core keeps of it. `room` is that of its model. */
export async function contextFromTranscript(
  rows: readonly TranscriptMessage[],
  folders: Folders,
  room: number,
): Promise<ContextEntry[]> {
  const images = await storedImages(rows, folders);
  const entries: ContextEntry[] = [];
  /** The reply that the next calls belong to. */
  let reply: Reply | undefined;
  let calls = new PastCalls();
  for (const [index, row] of rows.entries()) {
    if (row.role !== 'tool') {
      entries.push(...calls.end(room));
      calls = new PastCalls();
    }
    const approval = approvalBetween(rows[index - 1], row);
    if (approval) {
      reply = undefined;
      noteCutOff(entries, approval);
      entries.push(approval);
    }
    if (row.role === 'user') {
      reply = undefined;
      const prompt = userEntry(row, folders.attachmentsDir, images.get(row.id));
      if (!row.steering) noteCutOff(entries, prompt);
      entries.push(prompt);
    } else if (row.role === 'assistant') {
      if (row.error?.code === ErrorCodes.PICTURES_REFUSED) {
        for (const entry of entries) if (entry.role === 'user') entry.refused = true;
      }
      if (row.status === 'error') continue;
      const replay = readReplay(row.replay);
      // One that has made calls is followed by them, unless they were lost.
      const cutOff = row.status === 'aborted' || record(row.replay)?.called === true;
      reply = { role: 'assistant', id: row.id, text: row.content, toolCalls: [], replay, cutOff };
      entries.push(...toldBefore(row), reply);
    } else {
      if (!reply) {
        reply = { role: 'assistant', id: '', text: '', toolCalls: [] };
        entries.push(reply);
      }
      entries.push(calls.add(row, reply, images.get(row.id)));
    }
  }
  return [...entries, ...calls.end(room)];
}
