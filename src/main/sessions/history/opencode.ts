/*
 * Imports sessions from OpenCode's storage folder, where sessions, messages and parts lie in
 * separate trees joined by ids. `scan` walks the session documents of each project and offers
 * those that have messages; `convert` later takes the id of one, reads its messages in order of
 * time and gathers the parts of each into transcript rows.
 */
import { join } from 'node:path';
import type { TranscriptMessage } from '#shared/chat';
import { type JsonRecord, record, trimmed } from '#shared/values';
import { namesIn, readDocuments } from './files.ts';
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

const createdTime = (message: JsonRecord) => record(message.time)?.created;

/** One JSON document for each session, each of its messages, and each part of those. */
export function createOpenCodeImporter({ home, toIso }: ImporterOptions): SessionImporter {
  const storage = join(home, '.local', 'share', 'opencode', 'storage');

  function readPart(part: JsonRecord, createdAt: string): TranscriptMessage | undefined {
    const state = record(part.state);
    // Undefined makes `convert` drop the part; text parts are gathered there separately.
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

  return {
    source: 'opencode',

    async scan() {
      const sessions: ImportCandidate[] = [];
      for (const project of await namesIn(join(storage, 'session'))) {
        for (const { path, data } of await readDocuments(join(storage, 'session', project))) {
          const externalId = safeId(data.id);
          // The id becomes a folder name below, so a session whose id `safeId` does not accept is
          // skipped.
          if (!externalId) continue;
          // Only names are listed, which keeps the scan from reading any message. The count is one
          // of files and can differ from the number of rows that `convert` makes.
          const messages = await namesIn(join(storage, 'message', externalId), '.json');
          if (messages.length === 0) continue;
          const time = record(data.time);
          const createdAt = toIso(time?.created);
          sessions.push({
            source: 'opencode',
            externalId,
            title: truncateTitle(trimmed(data.title) ?? '') || externalId,
            projectPath: trimmed(data.directory) ?? null,
            model: null,
            createdAt,
            updatedAt: toIso(time?.updated, createdAt),
            messageCount: messages.length,
            filePath: path,
          });
        }
      }
      return { sessions };
    },

    async convert({ externalId }) {
      const documents = await readDocuments(join(storage, 'message', externalId));
      // The documents arrive in the order of their file names, which need not be that of the
      // conversation. A message without a time counts as 0: times 5, none and 3 are read as none,
      // 3, 5.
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
        // A message that only called tools has no text and yields just its tool rows.
        if (text) {
          messages.push(spoken(message.role === 'user' ? 'user' : 'assistant', text, createdAt));
        }
        // Tool rows follow the text of their message wherever they stood among its parts, and
        // share its time.
        messages.push(...parts.flatMap((part) => readPart(part, createdAt) ?? []));
      }
      // Provider and model are each taken from the last reply that names one: "p1", "p2" and then
      // none gives "p2".
      const replies = inOrder.filter(({ role }) => role === 'assistant');
      return {
        messages,
        providerId: replies.map(({ providerID }) => trimmed(providerID)).findLast(Boolean),
        modelId: replies.map(({ modelID }) => trimmed(modelID)).findLast(Boolean),
      };
    },
  };
}
