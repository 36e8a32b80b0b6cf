/*
 * Checks forking, revising, searching and importing sessions through the registered request
 * handlers, with several of their collaborators replaced by small stubs. `beforeAll` starts one
 * host-core on a temporary folder and registers the handlers on one registrar; `invoke` then
 * reaches them by name. The tests share that store, so a test has to cope with sessions that
 * others left behind. `newSession` and `texts` write and read a conversation by its texts.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { createSessionCoordination } from '#main/agent';
import {
  createMainEvents,
  createMainProcessState,
  createSessionProjects,
  type InvokeInternal,
} from '#main/core';
import { registerAgentImportIpc } from '#main/imports';
import { createProviderCatalogRuntime } from '#main/providers';
import { registerSessionIpc } from '#main/sessions';
import type { HostClient } from '#shared/host';
import type { SessionSearchPage } from '#shared/ipc';
import { fakeBackends } from '#test/fake-host';
import { type HostCore, message, startHostCore, temporaryFolder } from '#test/host-core';
import { createRequests } from '#test/requests';

// The requests of a page, answered over the real host-core.

const folder = temporaryFolder();
let core: HostCore;
let invoke: InvokeInternal;

beforeAll(async () => {
  // The import scan has to look for other tools' chats below this folder, where the last test puts
  // one, not in the home of whoever runs the tests.
  vi.stubEnv('HOME', folder.path);
  core = await startHostCore(join(folder.path, 'data'));
  const host: HostClient = { isAvailable: () => true, call: core.call.bind(core) as never };
  const requests = createRequests();
  invoke = requests.invoke;
  const common = {
    registrar: requests.registrar,
    events: createMainEvents(),
    backends: fakeBackends(
      () => host,
      () => null,
    ),
  };
  registerAgentImportIpc({ ...common, logger: { app() {} }, refreshUserMcp: async () => {} });
  registerSessionIpc({
    ...common,
    coordination: createSessionCoordination({
      state: createMainProcessState(false),
      onSessionFree: () => {},
    }),
    providers: createProviderCatalogRuntime(
      fakeBackends(() => host),
      {
        ensureLoaded: async () => true,
        find: () => undefined,
      },
    ),
    sessionProjects: createSessionProjects({ getHost: () => null }),
    tellRunningTurn: () => {},
    persistenceOutbox: { dropSession: async () => {}, flush: async () => {}, size: () => 0 },
    system: { openPath: async () => '' },
    dataDir: join(folder.path, 'data'),
    logger: { app: () => {} },
  });
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await core.end();
  folder.remove();
});

async function newSession(title: string, ...texts: string[]): Promise<string> {
  const { session } = await invoke('sessionCreate', { title });
  // A text serves as id and content at once, so tests can name a message by what it says; the
  // texts of one session should therefore differ. Roles alternate from the user on: of `where`,
  // `there` and `when`, the second is the assistant's.
  const messages = texts.map((text, index) =>
    message(`${text}`, text, { role: index % 2 ? 'assistant' : 'user' }),
  );
  await invoke('sessionReplaceMessages', { sessionId: session.id, messages });
  return session.id;
}

const texts = async (id: string) =>
  (await invoke('sessionGet', { id })).session?.messages.map(({ content }) => content);

it('forks a session up to a message, and each goes its own way', async () => {
  const source = await newSession('Trip', 'where', 'there', 'when', 'then');
  const { session } = await invoke('sessionFork', {
    sessionId: source,
    throughMessageId: 'there',
  });
  const fork = session?.id ?? '';
  expect(session).toMatchObject({ title: 'Trip', supportsReasoning: false });
  await invoke('sessionRename', fork, 'Other trip');
  await invoke('sessionReplaceMessages', { sessionId: fork, messages: [message('home')] });
  expect([await texts(source), await texts(fork)]).toEqual([
    ['where', 'there', 'when', 'then'],
    ['home'],
  ]);
  expect((await invoke('sessionOpen', fork)).session?.title).toBe('Other trip');
});

it('shows one version of a prompt or the other, and loses neither', async () => {
  const sessionId = await newSession('Versions', 'hello', 'hi', 'one', 'first answer');
  const prompt = { sessionId, rootUserId: 'one' };
  await invoke('sessionSaveRevision', {
    ...prompt,
    messages: [message('two'), message('second answer', undefined, { role: 'assistant' })],
  });
  // Revisions count from 1: the original is 1 and the one just saved is 2. Activating one
  // exchanges the messages from the prompt on, so `hello` and `hi` stay in front in both cases.
  const activate = async (revisionIndex: number) => {
    const { messages } = await invoke('sessionActivateRevision', { ...prompt, revisionIndex });
    return messages.map(({ content }) => content);
  };
  expect(await activate(2)).toEqual(['hello', 'hi', 'two', 'second answer']);
  const { revisions } = await invoke('sessionListRevisions', prompt);
  // Each count is 2, prompt and answer, since the messages before the prompt are not counted.
  expect(revisions.map(({ active, messageCount }) => [active, messageCount])).toEqual([
    [false, 2],
    [true, 2],
  ]);
  expect(await activate(1)).toEqual(['hello', 'hi', 'one', 'first answer']);
  await expect(activate(3)).rejects.toMatchObject({ errorCode: 'NOT_FOUND' });
  // The failed activation must leave version 1 in place.
  expect(await texts(sessionId)).toEqual(['hello', 'hi', 'one', 'first answer']);
});

it('finds sessions page by page, newest first', async () => {
  const ids: string[] = [];
  for (let index = 0; index < 70; index += 1) {
    ids.unshift(await newSession(`Session ${index}`, `a needle in the hay of ${index}`));
  }
  const found: string[] = [];
  const sizes: number[] = [];
  // `nextOffset` is null after the last page, which ends the loop; the 70 hits come as 30, 30 and
  // 10.
  for (let offset: number | null = 0; offset !== null; ) {
    const page: SessionSearchPage = await invoke('sessionSearch', { query: 'needle', offset });
    found.push(...page.hits.map(({ session }) => session.id));
    sizes.push(page.hits.length);
    offset = page.nextOffset;
  }
  expect(sizes).toEqual([30, 30, 10]);
  // With 70 hits and 70 distinct ids, equal sets also rule out a hit that came twice.
  expect(new Set(found)).toEqual(new Set(ids));
  const { sessions } = await invoke('sessionList');
  // The list also holds sessions of the other tests, so it is cut down to the hits before the
  // order is compared.
  const order = sessions.map(({ id }) => id).filter((id) => found.includes(id));
  expect(found).toEqual(order);
});

it('imports a chat of another tool once, with all that was said', async () => {
  const day = join(folder.path, '.codex/sessions/2026/01/02');
  mkdirSync(day, { recursive: true });
  const line = (payload: object) =>
    JSON.stringify({ type: 'response_item', timestamp: '2026-01-02T03:04:05Z', payload });
  const output = { type: 'function_call_output', call_id: 'c', output: { exit: 0 } };
  const asked = { type: 'message', role: 'user', content: [{ type: 'input_text', text: 'Count' }] };
  writeFileSync(join(day, 'chat.jsonl'), [line(asked), line(output)].join('\n'));

  const { sessions } = await invoke('sessionImportScan');
  expect(await invoke('sessionImportRun', sessions)).toEqual({
    imported: 1,
    skipped: 0,
    failed: 0,
  });
  // The same scan result is run again: the session is stored by now, so it counts as skipped and
  // not as a failure.
  expect(await invoke('sessionImportRun', sessions)).toEqual({
    imported: 0,
    skipped: 1,
    failed: 0,
  });
  // The function's output was an object in the file and is stored as its JSON text.
  expect(await texts('import-codex-chat')).toEqual(['Count', '{"exit":0}']);
  // The time is that of the chat's own lines, written with milliseconds, not the time of the
  // import.
  expect((await invoke('sessionOpen', 'import-codex-chat')).session?.updatedAt).toBe(
    '2026-01-02T03:04:05.000Z',
  );
});
