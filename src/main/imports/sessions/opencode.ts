/*
 * Finds the chats kept as JSON documents below the home folder and turns a chosen one into
 * transcript messages. The scan reads the session documents of each project but only counts the
 * message files; messages and their parts are read in convert, which needs nothing but the id of
 * the candidate. Ids found in documents become folder names, so each passes safeId before it is
 * joined to a path.
 */
import { join } from 'node:path';
import type { TranscriptMessage } from '#shared/chat';
import { type JsonRecord, record, trimmed } from '#shared/values';
import { type Document, namesIn, ofEach, readDocuments } from './files.ts';
import {
  type ImportCandidate,
  type ImporterOptions,
  resultText,
  type SessionImporter,
  safeId,
  spoken,
  toolRow,
  truncateTitle,
} from './importer.ts';

/**
 * Undefined when the time is missing or no record. Sorting then takes it as 0, and toIso as the
 * present time.
 */
const createdTime = (message: JsonRecord) => record(message.time)?.created;

/** One JSON document for each session, each of its messages, and each part of those. */
export function createOpenCodeImporter({ home, toIso }: ImporterOptions): SessionImporter {
  const storage = join(home, '.local', 'share', 'opencode', 'storage');

  // A tool's call and its result share one part, so no calls have to wait for their results here.
  // Other parts give undefined, which the caller drops.
  function readPart(part: JsonRecord, createdAt: string): TranscriptMessage | undefined {
    const state = record(part.state);
    if (part.type !== 'tool') return undefined;
    return toolRow({
      toolCallId: String(part.callID ?? ''),
      toolName: trimmed(part.tool) ?? 'tool',
      toolArgs: state?.input,
      content: resultText(state?.output),
      isError: state?.status === 'error',
      createdAt,
    });
  }

  async function summarize({ path, data }: Document): Promise<ImportCandidate | undefined> {
    const externalId = safeId(data.id);
    if (!externalId) return undefined;
    // Goes by file names alone, so a message that can't be parsed is counted, too.
    const messages = await namesIn(join(storage, 'message', externalId), '.json');
    if (messages.length === 0) return undefined;
    const time = record(data.time);
    const createdAt = toIso(time?.created);
    return {
      source: 'opencode',
      externalId,
      title: truncateTitle(trimmed(data.title) ?? '') || externalId,
      projectPath: trimmed(data.directory) ?? null,
      model: null,
      createdAt,
      updatedAt: toIso(time?.updated, createdAt),
      messageCount: messages.length,
      filePath: path,
    };
  }

  return {
    source: 'opencode',

    async scan() {
      const projects = await namesIn(join(storage, 'session'));
      const documents = await ofEach(projects, (project) =>
        readDocuments(join(storage, 'session', project)),
      );
      return { sessions: await ofEach(documents.flat(), summarize) };
    },

    async convert({ externalId }) {
      const documents = await readDocuments(join(storage, 'message', externalId));
      // Documents arrive in the order of their file names, which need not be that of time.
      // Messages with equal times keep the order of their names.
      const inOrder = documents
        .map(({ data }) => data)
        .sort((left, right) => Number(createdTime(left) ?? 0) - Number(createdTime(right) ?? 0));
      const messages: TranscriptMessage[] = [];
      for (const message of inOrder) {
        const id = safeId(message.id);
        if (!id) continue;
        const createdAt = toIso(createdTime(message));
        const parts = (await readDocuments(join(storage, 'part', id))).map(({ data }) => data);
        const text = parts
          .filter(({ type, synthetic }) => type === 'text' && synthetic !== true)
          .flatMap((part) => (typeof part.text === 'string' && part.text) || [])
          .join('\n')
          .trim();
        if (text) {
          messages.push(spoken(message.role === 'user' ? 'user' : 'assistant', text, createdAt));
        }
        // Tool rows follow the whole text of their message, wherever their parts stood among the
        // text parts.
        messages.push(...parts.flatMap((part) => readPart(part, createdAt) ?? []));
      }
      // The last reply that names a provider or model decides, each looked up on its own.
      const replies = inOrder.filter(({ role }) => role === 'assistant');
      return {
        messages,
        providerId: replies.map(({ providerID }) => trimmed(providerID)).findLast(Boolean),
        modelId: replies.map(({ modelID }) => trimmed(modelID)).findLast(Boolean),
      };
    },
  };
}
