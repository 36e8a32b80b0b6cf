import { basename, join } from 'node:path';
import type { TranscriptMessage } from '#shared/chat';
import { type JsonRecord, record, recordsOf, trimmed } from '#shared/values';
import { filesByFolder, ofEach, readRecords } from './files.ts';
import {
  contentText,
  type ImportCandidate,
  type ImporterOptions,
  PendingCalls,
  type SessionImporter,
  safeId,
  spoken,
  toolRow,
  truncateTitle,
} from './importer.ts';

/** The tool puts texts of its own between the user's; they begin like this. */
const isSynthetic = (text: string) => text.startsWith('<');

interface ConversationLine {
  role: 'user' | 'assistant';
  message: JsonRecord;
  entry: JsonRecord;
}

function conversationLine(entry: JsonRecord): ConversationLine | undefined {
  const { type, isSidechain } = entry;
  const message = record(entry.message);
  if ((type !== 'user' && type !== 'assistant') || isSidechain === true || !message) return;
  return { role: type, message, entry };
}

/** One JSONL file a chat, in a folder for each project. */
export function createClaudeCodeImporter({ home, toIso }: ImporterOptions): SessionImporter {
  async function summarize(filePath: string): Promise<ImportCandidate | undefined> {
    const externalId = safeId(basename(filePath, '.jsonl'));
    let first: JsonRecord | undefined;
    let last: JsonRecord | undefined;
    let title: string | undefined;
    let model: string | undefined;
    let messageCount = 0;
    await readRecords(filePath, (entry) => {
      const line = conversationLine(entry);
      if (!line) return;
      first ??= entry;
      last = entry;
      messageCount += 1;
      const text = contentText(line.message.content);
      if (line.role === 'assistant') model ??= trimmed(line.message.model);
      else if (text && !isSynthetic(text)) title ||= truncateTitle(text);
    });
    if (!externalId || !first) return undefined;
    return {
      source: 'claude-code',
      externalId,
      title: title || externalId,
      projectPath: trimmed(first.cwd) ?? null,
      model: model ?? null,
      createdAt: toIso(first.timestamp),
      updatedAt: toIso(last?.timestamp),
      messageCount,
      filePath,
    };
  }

  return {
    source: 'claude-code',

    async scan() {
      const files = await filesByFolder(join(home, '.claude', 'projects'));
      return { sessions: await ofEach(files, summarize) };
    },

    async convert({ filePath, model }) {
      const messages: TranscriptMessage[] = [];
      const calls = new PendingCalls();
      await readRecords(filePath, (entry) => {
        const line = conversationLine(entry);
        if (!line) return;
        const { content } = line.message;
        const createdAt = toIso(entry.timestamp);
        const text = contentText(content);
        if (line.role === 'assistant') {
          if (text) messages.push(spoken('assistant', text, createdAt));
          for (const { type, id, name, input } of recordsOf(content)) {
            if (type === 'tool_use') calls.add(id, { name: trimmed(name), args: input });
          }
          return;
        }
        const results = recordsOf(content).filter(({ type }) => type === 'tool_result');
        for (const result of results) {
          const toolCallId = String(result.tool_use_id ?? '');
          const call = calls.take(toolCallId);
          messages.push(
            toolRow({
              toolCallId,
              toolName: call?.name ?? 'tool',
              toolArgs: call?.args,
              content: contentText(result.content),
              isError: result.is_error === true,
              createdAt,
            }),
          );
        }
        if (results.length === 0 && text && !isSynthetic(text)) {
          messages.push(spoken('user', text, createdAt));
        }
      });
      return { messages, modelId: model ?? undefined };
    },
  };
}
