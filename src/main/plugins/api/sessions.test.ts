/*
 * Runs the session, project and usage handlers against a mocked host whose answers are fixed per
 * method. The handlers are built once and shared by all tests, so `beforeEach` clears the recorded
 * calls and the heard events. Tests compare three things: what was sent to the host, which news
 * was emitted and which permission was asked for. Refusals are matched by a part of their message.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { createMainEvents } from '#main/core';
import type { HostClient } from '#shared/host';
import type { PluginManifest } from '#shared/plugins';
import type { HostCall } from './handler.ts';
import { createSessionHandlers } from './sessions.ts';

const time = '2026-05-01T10:00:00Z';
const message = { role: 'user', content: 'Hello', createdAt: time };
/**
 * Satisfies every rule for tool messages, so that a case can break exactly one of them.
 */
const tool = { ...message, role: 'tool', toolName: 'a', toolCallId: 'b', toolStatus: 'success' };
const session = {
  source: 'mail',
  title: 'A chat',
  externalId: '7',
  createdAt: time,
  updatedAt: time,
  messages: [message],
};
const manifest = {
  contributes: { sessionSources: [{ id: 'mail', label: { en: 'Mail', 'zh-CN': '邮件' } }] },
} as PluginManifest;

/**
 * An answer decides whether news follows: the batch reports 0 imported and so must stay silent.
 * `secret` is there to show that `project.create` passes on only chosen members.
 */
const answers: Record<string, object> = {
  'plugin.session.import': { imported: true, sessionId: 's' },
  'plugin.session.importBatch': { imported: 0, sessions: [] },
  'plugin.session.delete': { deleted: true },
  'projects.create': { project: { id: 5, path: '/p', name: 'p', secret: 'x' } },
};
/**
 * The unused second parameter gives recorded calls a type with `params` in it.
 */
const call = vi.fn(async (method: string, _params?: unknown) => answers[method] ?? {});
const host = { isAvailable: () => true, call } as unknown as HostClient;
const assertPermission = vi.fn();
const run = { id: 'a.b', manifest, ended: new AbortController().signal };
const caller = { run, assertPermission } as unknown as HostCall;
const events = createMainEvents();
const heard: unknown[] = [];
events.sessions.event((news) => heard.push(news));
const handlers = createSessionHandlers({
  backends: { getHost: () => host },
  events,
  // The label has no German text, so the tests expect the English "Mail" to be sent.
  getLocale: () => 'de',
});

beforeEach(() => {
  // Forgets the calls but keeps the implementation, so the fixed answers survive from test to
  // test.
  vi.clearAllMocks();
  // Empties the array in place, because the listener above keeps pushing to this same one.
  heard.length = 0;
});

/**
 * The innermost text counts as a level: `deep(3)` is `{ in: { in: 'x' } }`.
 */
const deep = (levels: number): unknown => (levels === 1 ? 'x' : { in: deep(levels - 1) });

// Many cases lie just past a limit. The session is level 1, so `deep(8)` inside it reaches 9; in a
// message, the list and the message add two more, so there `deep(6)` is enough. 262,145 times "ä"
// makes 524,290 bytes, 2 over the limit. 262,144 times "x" is over by the 2 quotes of its JSON.
it.each([
  [[], 'session input must be an object'],
  [{ ...session, extra: deep(8) }, 'session JSON depth exceeds 8'],
  [{ ...session, messages: [{ ...tool, toolArgs: deep(6) }] }, 'session JSON depth exceeds 8'],
  [{ ...session, title: '😀'.repeat(201) }, 'title is invalid'],
  [{ ...session, externalId: '' }, 'externalId is invalid'],
  [{ ...session, createdAt: '2026-05-01 10:00:00Z' }, 'createdAt must be RFC3339'],
  [{ ...session, updatedAt: '2026-05-01T10:00:00z' }, 'updatedAt must be RFC3339'],
  [{ ...session, createdAt: '2026-05-01T10:00:01Z' }, 'createdAt is after updatedAt'],
  [{ ...session, messages: Array(2001).fill(message) }, 'messages must contain at most 2000 items'],
  [{ ...session, messages: [{ ...message, role: 'system' }] }, 'message role is invalid'],
  [
    { ...session, messages: [{ ...message, content: 'ä'.repeat(262145) }] },
    'message content exceeds 512 KiB',
  ],
  [
    { ...session, messages: [message, { ...message, createdAt: '2026-05-01T09:59:59Z' }] },
    'message timestamps must be monotonic RFC3339 values',
  ],
  [
    { ...session, messages: [{ ...tool, toolStatus: 'running' }] },
    'tool message fields are invalid',
  ],
  [
    { ...session, messages: [{ ...tool, toolResult: 'x'.repeat(262144) }] },
    'toolResult exceeds 256 KiB',
  ],
  [{ ...session, source: 'other' }, 'session source is not declared by the manifest'],
])('imports no session that is wrong (%#): %s', async (input, words) => {
  // The async wrapper turns a direct throw into a rejection, so both ways of failing are caught.
  await expect(async () => handlers['session.import'](caller, input)).rejects.toThrow(words);
  expect(call).not.toHaveBeenCalled();
});

// The accepted counterpart to the cases above: 200 emoji are 400 UTF-16 units but 200 characters,
// and `deep(5)` in a tool message ends exactly at level 8. The plugin's own `pluginId` and
// `sourceLabel` must both be overwritten.
it('imports a session in the name of its plugin alone, and tells the page', async () => {
  const input = {
    ...session,
    title: '😀'.repeat(200),
    messages: [message, { ...tool, toolArgs: deep(5) }],
    pluginId: 'other',
    sourceLabel: 'Mine',
  };
  await handlers['session.import'](caller, input);
  const sent = { ...input, pluginId: 'a.b', sourceLabel: 'Mail' };
  expect(call.mock.calls).toEqual([['plugin.session.import', sent]]);
  expect(heard).toEqual([{ reason: 'plugin.session.import', pluginId: 'a.b' }]);
  // The session names no project, so importing it needs no further permission here.
  expect(assertPermission).not.toHaveBeenCalled();
});

it('checks all sessions of a batch first, and asks for more leave for those in projects', async () => {
  const importBatch = async (sessions: unknown[]) =>
    handlers['session.importBatch'](caller, { source: ' mail ', sessions });
  // The entries are no sessions either. That the count is reported shows it is checked first.
  await expect(importBatch(Array(101).fill(5))).rejects.toThrow('session batch exceeds 100 items');
  // The valid session in front must not be sent when a later one fails.
  await expect(importBatch([session, {}])).rejects.toThrow('title is invalid');
  expect(call).not.toHaveBeenCalled();
  // One session with a `projectId` is enough to need the permission for the batch. The source "
  // mail " is matched after trimming.
  await importBatch([session, { ...session, projectId: 3 }]);
  expect(assertPermission).toHaveBeenCalledWith('project.create');
  expect(heard).toEqual([]);
});

it('deletes by host-core, which knows whose the session is', async () => {
  await handlers['session.delete'](caller, { sessionId: 's', pluginId: 'other' });
  expect(call).toHaveBeenCalledWith('plugin.session.delete', { sessionId: 's', pluginId: 'a.b' });
  expect(heard).toMatchObject([{ reason: 'plugin.session.delete' }]);
});

it('makes a project of a folder', async () => {
  const create = async (path: string) => handlers['project.create'](caller, { path });
  // A blank is a text of one character and passes the length check, so only the trimming reveals
  // that it is empty.
  await expect(create(' ')).rejects.toThrow('project path must be a non-empty string');
  expect(await create(' /p ')).toEqual({ projectId: 5, path: '/p', name: 'p' });
});

const DAY = 24 * 60 * 60 * 1000;

it.each([
  [{ fromMs: 0 }, 'usage window must span at most 365 days'],
  [{ fromMs: 2, toMs: 1 }, 'toMs must be >= fromMs'],
  [{ fromMs: -1 }, 'fromMs must be a non-negative integer'],
  [{ limit: 501 }, 'limit must be an integer between 1 and 500'],
  [{ sessionId: ' ' }, 'sessionId must be a non-empty string'],
  [{ cursor: 5 }, 'cursor must be a string'],
])('refuses to list turns for %j', async (query, words) => {
  await expect(async () => handlers['usage.listTurns'](caller, query)).rejects.toThrow(words);
});

// The empty cursor and the unknown member are dropped, and no `fromMs` is made up for the missing
// one.
it('lists turns with the bounds that were given, and no others', async () => {
  await handlers['usage.listTurns'](caller, { toMs: 40 * DAY, cursor: '', limit: 500, other: 1 });
  const [method, params] = call.mock.calls[0] ?? [];
  expect(method).toBe('plugin.usage.listTurns');
  // The trip through JSON drops members that are `undefined`, which leaves what would be written
  // as JSON.
  expect(JSON.parse(JSON.stringify(params))).toEqual({
    toMs: 40 * DAY,
    limit: 500,
    pluginId: 'a.b',
  });
});
