import { readdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { TranscriptMessage } from '#shared/chat';
import { type JsonRecord, record, trimmed } from '#shared/values';
import { ofEach, parseLine, readLastLines, readRecords } from './files.ts';
import {
  contentText,
  type ImportCandidate,
  type ImporterOptions,
  PendingCalls,
  resultText,
  type SessionImporter,
  safeId,
  spoken,
  toolRow,
  truncateTitle,
} from './importer.ts';

/** Newest first; what lies behind them is not looked at. */
const CODEX_SCAN_MAX_FILES = 250;
/** Below the root: a folder for the year, the month and the day. */
const MAX_DEPTH = 3;
/** Of longer files only the beginning and the end are looked at. */
const CODEX_SCAN_FULL_PARSE_MAX_BYTES = 5 * 1024 * 1024;
const CODEX_SCAN_HEAD_BYTES = 1024 * 1024;
const CODEX_SCAN_TAIL_BYTES = 256 * 1024;

const TEXT_TYPES = ['input_text', 'output_text', 'text'];

/** How the texts begin that the tool itself says in the user's name. */
const SYNTHETIC_USER_PREFIXES = [
  '<',
  '# AGENTS.md',
  '# Context from my IDE setup',
  '# In app browser:',
  '# Browser comments:',
  '# Files mentioned by the user:',
  '# Diff comments:',
  '# Selected text:',
  '# Review findings:',
  'You are Codex',
];
const isSynthetic = (text: string) =>
  SYNTHETIC_USER_PREFIXES.some((prefix) => text.startsWith(prefix));

/** Older files hold their items bare. */
const BARE_ITEMS = ['message', 'function_call', 'function_call_output'];

/** The item of a line; nothing for a header. */
function itemOf(entry: JsonRecord): JsonRecord | undefined {
  if (entry.type === 'response_item') return record(entry.payload);
  return BARE_ITEMS.includes(String(entry.type)) ? entry : undefined;
}

interface Summary {
  id?: string;
  cwd?: string;
  startedAt?: string;
  lastAt?: string;
  itemCount: number;
  firstUserText?: string;
}

function applyCodexLine(summary: Summary, entry: JsonRecord): void {
  const timestamp = trimmed(entry.timestamp);
  const meta = entry.type === 'session_meta' ? record(entry.payload) : undefined;
  const isOldHeader = entry.type === undefined && !summary.id && trimmed(entry.id) && timestamp;
  const header = meta ?? (isOldHeader ? entry : undefined);
  if (header) {
    summary.id = trimmed(header.id) ?? summary.id;
    summary.cwd = trimmed(header.cwd) ?? summary.cwd;
    summary.startedAt = trimmed(header.timestamp) ?? timestamp ?? summary.startedAt;
    return;
  }
  const item = itemOf(entry);
  if (!item) return;
  summary.itemCount += 1;
  summary.lastAt = timestamp ?? summary.lastAt;
  if (summary.firstUserText || item.type !== 'message' || item.role !== 'user') return;
  const text = contentText(item.content, TEXT_TYPES);
  if (text && !isSynthetic(text)) summary.firstUserText = text;
}

async function* listSessionFiles(folder: string, depth = 0): AsyncGenerator<string> {
  const names = await readdir(folder).catch(() => []);
  for (const name of names.sort().reverse()) {
    const path = join(folder, name);
    if (name.endsWith('.jsonl')) yield path;
    else if (depth < MAX_DEPTH) yield* listSessionFiles(path, depth + 1);
  }
}

const parsed = (text: unknown): unknown => {
  try {
    return JSON.parse(String(text));
  } catch {
    return text;
  }
};

/** One JSONL file a chat, in folders by day. */
export function createCodexImporter({ home, toIso }: ImporterOptions): SessionImporter {
  async function summarize(filePath: string): Promise<ImportCandidate | undefined> {
    const { size, mtime } = await stat(filePath);
    const isLong = size > CODEX_SCAN_FULL_PARSE_MAX_BYTES;
    const summary: Summary = { itemCount: 0 };
    await readRecords(filePath, (entry, bytesRead) => {
      applyCodexLine(summary, entry);
      return isLong && summary.firstUserText && bytesRead > CODEX_SCAN_HEAD_BYTES
        ? 'enough'
        : undefined;
    });
    if (isLong && summary.startedAt) {
      const times = (await readLastLines(filePath, CODEX_SCAN_TAIL_BYTES)).map((line) =>
        trimmed(parseLine(line).timestamp),
      );
      summary.lastAt = times.findLast(Boolean) ?? summary.lastAt;
    }
    const externalId = safeId(summary.id ?? basename(filePath, '.jsonl'));
    if (!externalId || !summary.firstUserText) return undefined;
    const createdAt = toIso(summary.startedAt, mtime.toISOString());
    return {
      source: 'codex',
      externalId,
      title: truncateTitle(summary.firstUserText),
      projectPath: summary.cwd ?? null,
      model: null,
      createdAt,
      updatedAt: toIso(summary.lastAt, createdAt),
      messageCount: isLong ? null : summary.itemCount,
      filePath,
    };
  }

  return {
    source: 'codex',

    async scan() {
      const files: string[] = [];
      for await (const file of listSessionFiles(join(home, '.codex', 'sessions'))) {
        files.push(file);
        if (files.length > CODEX_SCAN_MAX_FILES) break;
      }
      const sessions = await ofEach(files.slice(0, CODEX_SCAN_MAX_FILES), summarize);
      return {
        sessions,
        ...(files.length > CODEX_SCAN_MAX_FILES && { truncated: CODEX_SCAN_MAX_FILES }),
      };
    },

    async convert(candidate) {
      const messages: TranscriptMessage[] = [];
      const calls = new PendingCalls();
      await readRecords(candidate.filePath, (entry) => {
        const item = itemOf(entry);
        if (!item) return;
        const createdAt = toIso(entry.timestamp, candidate.createdAt);
        if (item.type === 'message') {
          const role = item.role === 'user' ? 'user' : 'assistant';
          const text = contentText(item.content, TEXT_TYPES);
          if (!text || (role === 'user' && isSynthetic(text))) return;
          messages.push(spoken(role, text, createdAt));
        }
        const toolCallId = trimmed(item.call_id);
        if (!toolCallId) return;
        if (item.type === 'function_call') {
          calls.add(toolCallId, { name: trimmed(item.name), args: parsed(item.arguments) });
        }
        if (item.type !== 'function_call_output') return;
        const call = calls.take(toolCallId);
        messages.push(
          toolRow({
            toolCallId,
            toolName: call?.name ?? 'tool',
            toolArgs: call?.args,
            content: resultText(item.output),
            isError: false,
            createdAt,
          }),
        );
      });
      return { messages };
    },
  };
}
