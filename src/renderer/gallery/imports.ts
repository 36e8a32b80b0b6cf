/*
 * Builds fixed sample answers for the import requests, keyed by request in `IMPORT_ANSWERS`. Chats
 * come from a rule instead of a long list, so any number can be made and the same count gives the
 * same result each time.
 */
import type { ImportSessionSummary, RequestAnswer, RequestKey } from '#shared/ipc';

const CHATS = [
  ['Why does the board show yesterday’s ferries?', 'harbor-times'],
  ['Move the tide tables out of the bundle', 'harbor-times'],
  ['A test for every pilot station', 'harbor-times'],
  ['Rename quays by their new numbers', 'quay-register'],
  ['Compare two ways to draw the coast', undefined],
] as const;
const SOURCES = ['claude-code', 'codex', 'claude-code', 'wexa'] as const;

/**
 * Each chat is 5e6 ms, or 83 minutes and 20 seconds, older than the one before: chat 0 is at 12:00
 * UTC, chat 1 at 10:36:40. The fixed start keeps the output independent of the clock.
 */
const time = (chat: number) => new Date(Date.UTC(2026, 2, 30, 12) - chat * 5e6).toISOString();

/** Chats of other tools by a rule, newest first. */
export const importedChats = (count: number): ImportSessionSummary[] =>
  Array.from({ length: count }, (_, index) => {
    // Five titles and four sources repeat together only after 20 chats. Index 5 has the first
    // title again, but from `codex`. Message counts run from 4 to 43, so index 2 gives 18; index 1
    // has none, and index 2 alone is marked as known.
    const [title = '', project] = CHATS[index % CHATS.length] ?? [];
    return {
      source: SOURCES[index % SOURCES.length] ?? 'codex',
      externalId: String(index),
      title,
      projectPath: project ? `/home/ada/${project}` : null,
      model: null,
      createdAt: time(index),
      updatedAt: time(index),
      messageCount: index === 1 ? null : 4 + ((index * 7) % 40),
      ...(index === 2 && { isKnown: true }),
    };
  });

/**
 * Typed here because the table below holds `unknown`, which would let a wrong shape through.
 */
const servers: RequestAnswer<'mcpImportScan'> = {
  servers: [
    {
      source: 'claude-desktop',
      externalId: 'tides',
      label: 'Tide tables',
      transport: 'stdio',
      target: 'npx -y tide-tables --station HAM',
      path: '/home/ada/.config/Claude/claude_desktop_config.json',
    },
    {
      source: 'codex',
      externalId: 'buoys',
      label: 'Buoys',
      transport: 'http',
      target: 'https://buoys.example/mcp',
      path: '/home/ada/.codex/config.toml',
    },
    {
      source: 'codex',
      externalId: 'radio',
      label: 'radio',
      transport: 'stdio',
      target: '',
      path: '/home/ada/.codex/config.toml',
    },
  ],
  problems: [{ path: '/home/ada/.cursor/mcp.json', error: 'It holds no JSON object' }],
};

export const IMPORT_ANSWERS: Partial<Record<RequestKey, unknown>> = {
  sessionImportScan: { sessions: importedChats(40), truncated: { codex: 250 } },
  sessionImportRun: {
    imported: 3,
    skipped: 0,
    failed: 1,
    failures: [{ name: 'Rename quays by their new numbers', error: 'The file is gone' }],
  },
  mcpImportScan: servers,
};
