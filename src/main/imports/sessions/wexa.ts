/*
 * Reads chats from JSONL files under `.wexa/agent/sessions` in the home folder. A scan reads each
 * file for a summary, and converting a chosen candidate reads its file again from `filePath`, so
 * only the candidate passes from one step to the other. During conversion, tool calls found in
 * assistant messages wait in a `PendingCalls` until a result with the same id takes them. Rows are
 * pushed in the order of the file.
 */
import { join } from 'node:path';
import type { TranscriptMessage } from '#shared/chat';
import { type JsonRecord, record, recordsOf, trimmed } from '#shared/values';
import { filesByFolder, ofEach, readRecords } from './files.ts';
import {
  contentText,
  type ImportCandidate,
  type ImportedSession,
  type ImporterOptions,
  PendingCalls,
  type SessionImporter,
  safeId,
  spoken,
  toolRow,
  truncateTitle,
} from './importer.ts';

/** One JSONL file a chat: a header, then entries of which only some are messages. */
export function createWexaImporter({ home, toIso }: ImporterOptions): SessionImporter {
  async function summarize(filePath: string): Promise<ImportCandidate | undefined> {
    let header: JsonRecord | undefined;
    let externalId: string | undefined;
    let name: string | undefined;
    let firstText: string | undefined;
    let model: string | undefined;
    let lastAt: unknown;
    let messageCount = 0;
    await readRecords(filePath, (entry) => {
      // The first record has to be a header of type `session` with an id that `safeId` accepts.
      // Otherwise no `externalId` is set, and the check after the reading drops the file.
      if (!header) {
        header = entry;
        externalId = entry.type === 'session' ? safeId(entry.id) : undefined;
        return externalId ? undefined : 'enough';
      }
      if (entry.type === 'session_info') name = trimmed(entry.name) ?? name;
      if (entry.type !== 'message') return undefined;
      const message = record(entry.message);
      messageCount += 1;
      lastAt = entry.timestamp;
      if (message?.role === 'user') firstText ??= contentText(message.content);
      // The summary keeps the first model named, while `convert` ends up with the last one.
      if (message?.role === 'assistant') model ??= trimmed(message.model);
      return undefined;
    });
    if (!header || !externalId || messageCount === 0) return undefined;
    const createdAt = toIso(header.timestamp);
    // The title uses `||` for its last step, so that an empty string also gives way to the id.
    return {
      source: 'wexa',
      externalId,
      title: truncateTitle(name ?? firstText ?? '') || externalId,
      projectPath: trimmed(header.cwd) ?? null,
      model: model ?? null,
      createdAt,
      updatedAt: toIso(lastAt ?? header.timestamp, createdAt),
      messageCount,
      filePath,
    };
  }

  return {
    source: 'wexa',

    async scan() {
      const files = await filesByFolder(join(home, '.wexa', 'agent', 'sessions'));
      return { sessions: await ofEach(files, summarize) };
    },

    async convert(candidate) {
      const messages: TranscriptMessage[] = [];
      const session: ImportedSession = { messages };
      const calls = new PendingCalls();
      await readRecords(candidate.filePath, (entry) => {
        const message = entry.type === 'message' ? record(entry.message) : undefined;
        if (!message) return;
        const { role, content } = message;
        const createdAt = toIso(message.timestamp ?? entry.timestamp, candidate.createdAt);
        const text = contentText(content);
        // An assistant message may hold tool calls and no text. It gives no spoken row then, but
        // its calls are still collected below.
        if ((role === 'user' || role === 'assistant') && text) {
          messages.push(spoken(role, text, createdAt));
        }
        if (role === 'assistant') {
          session.providerId = trimmed(message.provider) ?? session.providerId;
          session.modelId = trimmed(message.model) ?? session.modelId;
          for (const block of recordsOf(content)) {
            const { type, id, name } = block;
            if (type === 'toolCall') calls.add(id, { name: trimmed(name), args: block.arguments });
          }
        }
        const toolCallId = trimmed(message.toolCallId);
        // A result without an id can't be matched to a call and is left out.
        if (role !== 'toolResult' || !toolCallId) return;
        // A result whose call was not seen still gets a row: its own tool name or `tool` stands
        // in, and the arguments stay undefined.
        const call = calls.take(toolCallId);
        messages.push(
          toolRow({
            toolCallId,
            toolName: trimmed(message.toolName) ?? call?.name ?? 'tool',
            toolArgs: call?.args,
            content: text,
            isError: message.isError === true,
            createdAt,
          }),
        );
      });
      return session;
    },
  };
}
