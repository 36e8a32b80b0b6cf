/*
 * Sends the session requests as the page would, through `registerSessionIpc`, while fakes stand in
 * for host-core and the agent and note what they are asked. `setUp` builds a fresh set for a test
 * and hands back the parts it may bend: the answers, a host that can be gone, an outbox with
 * something waiting. A test then compares the answer or the error with the calls that were noted.
 * Events, coordination and the notes on projects come from the application itself, so turns, locks
 * and deletions act on each other here too.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { createSessionCoordination } from '#main/agent';
import { createMainEvents, createMainProcessState, createSessionProjects } from '#main/core';
import type { SessionRecord } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { SessionRequests } from '#shared/ipc';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createRequests } from '#test/requests';
import { registerSessionIpc } from './index.ts';

/**
 * The id alone has to mark a session of the agent runtime: most refusals below get nothing else to
 * tell it by.
 */
const NATIVE = 'native-wexa:1';

const session = (id: string, fields: Partial<SessionRecord> = {}) =>
  ({ id, title: id, updatedAt: '2026-01-01', ...fields }) as SessionRecord;

/** The requests about sessions, over back ends that note what they are asked. */
function setUp({ hasSidecar = true } = {}) {
  const events = createMainEvents();
  const dataDir = mkdtempSync(join(tmpdir(), 'sessions-'));
  // Belongs to the running test, so `setUp` has to be called inside one and not while tests are
  // being collected.
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  const host = createFakeHost({
    'session.get': ({ id }) => (id === 'unknown' ? {} : { session: session(id) }),
    'session.delete': ({ id }) => {
      // Host-core reports the deletion itself before it answers, and the cleaning up hangs on this
      // event.
      events.sessions.emit({ reason: 'delete', sessionId: id, isAnswered: true });
      return { ok: true };
    },
    'session.configure': ({ id, ...changes }) => ({
      session: session(id, { providerId: 'p', modelId: 'm', ...changes }),
    }),
    'session.fork': () => ({ session: session('fork') }),
    'session.moveProject': ({ sessionId, projectPath }) => ({
      session: session(sessionId, { projectPath: projectPath ?? '' }),
    }),
    'session.replaceMessages': { ok: true },
    'session.activateRevision': { messages: [] },
    'session.saveRevision': () => ({}),
  });
  const told: [string, unknown][] = [];
  const sidecarAnswers: Record<string, unknown> = {};
  const sidecar = {
    async call(method: string, params: unknown) {
      told.push([method, params]);
      // Failing is the usual case for this agent: unless a test puts in an answer for the method,
      // the call is noted and then throws.
      if (sidecarAnswers[method] === undefined) throw new Error('the agent is busy');
      return sidecarAnswers[method];
    },
    setProjectInstructionRoot: (_: string, path?: string) => told.push(['root', path]),
    clearProjectInstructionRoot: () => {},
    clearVendorAuthBindings: () => {},
  };
  const coordination = createSessionCoordination({
    state: createMainProcessState(false),
    onSessionFree: () => {},
  });
  const sessionProjects = createSessionProjects({ getHost: () => null });
  sessionProjects.note('s', '/old');
  const dropSession = vi.fn(async () => {});
  const outbox = { waiting: 0 };
  const flush = async () => {
    // Noted among host-core's calls, so that one list shows whether storing came before or after a
    // request.
    host.calls.push(['flush', outbox]);
    outbox.waiting = 0;
  };
  const heardModel = vi.fn();
  events.models.event(heardModel);
  const openPath = vi.fn(async () => '');
  // Read afresh through the getter below, so a test can take host-core away after the requests are
  // registered.
  const running = { host: host as typeof host | null };
  const { registrar, invoke } = createRequests();
  registerSessionIpc({
    registrar,
    events,
    backends: fakeBackends(
      () => running.host,
      () => (hasSidecar ? (sidecar as never) : null),
    ),
    coordination,
    providers: {
      sessionCapabilityContext: async () => ({ providers: [], defaults: {} }),
      // Leaves a mark: a record that did not pass through here lacks `supportsReasoning`, as the
      // agent's own session does in the list.
      enrichSession: (record) => ({
        ...record,
        supportsReasoning: true,
        supportsVision: false,
        supportedThinkingLevels: ['off'],
      }),
    },
    sessionProjects,
    tellRunningTurn: () => {},
    persistenceOutbox: { dropSession, flush, size: () => outbox.waiting },
    system: { openPath },
    dataDir,
    logger: { app: () => {} },
  });
  return {
    invoke,
    host,
    running,
    told,
    sidecarAnswers,
    coordination,
    sessionProjects,
    dropSession,
    outbox,
    heardModel,
    openPath,
    dataDir,
  };
}

const asked = (host: { calls: [string, unknown][] }) => host.calls.map(([method]) => method);

describe('lists', () => {
  it('sorts the sessions of both histories by their last change', async () => {
    const { invoke, host, sidecarAnswers } = setUp();
    // The older one stands first, so the expected order has to come from sorting.
    host.answers['session.list'] = {
      sessions: [session('old'), session('new', { updatedAt: '2026-03-01' })],
    };
    sidecarAnswers['native.session.list'] = {
      sessions: [session(NATIVE, { updatedAt: '2026-02-01', source: 'wexa-native' })],
    };
    const { sessions } = await invoke('sessionList');
    expect(
      sessions.map(({ id, source, supportsReasoning }) => [id, source, supportsReasoning]),
    ).toEqual([
      ['new', 'desktop', true],
      [NATIVE, 'wexa-native', undefined],
      ['old', 'desktop', true],
    ]);
  });

  it.each([true, false])(
    'has the desktop sessions when the agent cannot answer',
    async (hasSidecar) => {
      // With a sidecar the call throws, as no answer is put in; without one there is nothing to
      // call. Neither may cost the list of host-core.
      const { invoke, host } = setUp({ hasSidecar });
      host.answers['session.list'] = { sessions: [session('a')] };
      expect((await invoke('sessionList')).sessions).toHaveLength(1);
    },
  );
});

it('opens a session that was asked for while host-core comes back from a crash', async () => {
  const { invoke, host, running } = setUp();
  running.host = null;
  const opened = invoke('sessionGet', { id: 's' });
  // Back before the promise is awaited, so a later try finds the host that was gone when the
  // request came in.
  running.host = host;
  expect(await opened).toMatchObject({ session: { id: 's' } });
});

// A position of 0 is kept, while -1, a limit of 0, a blank id and the fraction 1.5 are left out
// rather than refused.
it.each([
  [' s ', { id: 's' }],
  [
    { id: 's', messageBefore: 0, messageLimit: 5 },
    { id: 's', messageBefore: 0, messageLimit: 5 },
  ],
  [
    { id: 's', messageBefore: -1, messageLimit: 0, messageAround: ' ', contentLimit: 1.5 },
    { id: 's' },
  ],
])('reads the part that %j names', async (request, expected) => {
  const { invoke, host } = setUp();
  await invoke('sessionGet', request as never);
  expect(host.calls).toEqual([['session.get', expected]]);
});

it('opens what is there, also of the other history', async () => {
  const { invoke, sidecarAnswers } = setUp();
  // The fake answers `unknown` with an empty object, and such a reply has to become an error.
  await expect(invoke('sessionOpen', 'unknown')).rejects.toMatchObject({ errorCode: 'NOT_FOUND' });
  await expect(invoke('sessionOpen', ' ')).rejects.toThrow('session id required');
  sidecarAnswers['native.session.get'] = { session: session(NATIVE) };
  expect((await invoke('sessionOpen', NATIVE)).session?.id).toBe(NATIVE);
});

it.each<[keyof SessionRequests, unknown[]]>([
  ['sessionRename', [NATIVE, 'title']],
  ['sessionDelete', [NATIVE]],
  ['sessionConfigure', [NATIVE, {}]],
  ['sessionMoveProject', [{ sessionId: NATIVE, projectPath: '/p' }]],
  ['sessionCollaboration', [{ sessionId: NATIVE }]],
  ['sessionReplaceMessages', [{ sessionId: NATIVE, messages: [] }]],
  ['sessionSaveRevision', [{ sessionId: NATIVE }]],
  ['sessionListRevisions', [{ sessionId: NATIVE }]],
  ['sessionActivateRevision', [{ sessionId: NATIVE }]],
  ['sessionGetScratchPath', [{ sessionId: NATIVE }]],
  ['sessionOpenScratchPath', [{ sessionId: NATIVE }]],
])('%s leaves the history of the agent runtime alone', async (key, args) => {
  const { invoke, host } = setUp();
  await expect(invoke(key, ...(args as never))).rejects.toMatchObject({
    errorCode: 'INVALID_ARGUMENT',
    message: expect.stringContaining('Native Wexa session'),
  });
  expect(host.calls).toEqual([]);
});

describe('while a turn runs', () => {
  const running = () => {
    const sessions = setUp();
    // Just the coordination knows of this turn. The fake host would accept the changes, so a
    // refusal has to come from the desktop's side.
    sessions.coordination.beginTurn('s', 'turn');
    return sessions;
  };

  it.each<[keyof SessionRequests, object]>([
    ['sessionFork', {}],
    ['sessionMoveProject', { projectPath: '/new' }],
    ['sessionReplaceMessages', { messages: [] }],
    ['sessionActivateRevision', { rootUserId: 'u', revisionIndex: 1 }],
    ['sessionSaveRevision', { rootUserId: 'u', messages: [], makeActive: true }],
  ])('%s changes nothing', async (key, request) => {
    const { invoke, host, told, sessionProjects } = running();
    const change = invoke(key, { sessionId: 's', ...request } as never);
    await expect(change).rejects.toMatchObject({ errorCode: 'AGENT_BUSY' });
    expect([host.calls, told, await sessionProjects.of('s')]).toEqual([[], [], '/old']);
  });

  it('copies what has been said before', async () => {
    const { invoke, host } = running();
    // Up to a named message a copy is allowed during a turn; without `throughMessageId` the same
    // request is refused above. A blank title counts as none.
    await invoke('sessionFork', { sessionId: ' s ', title: ' ', throughMessageId: ' m1 ' });
    expect(host.calls).toEqual([
      ['session.fork', { sessionId: 's', title: undefined, throughMessageId: 'm1' }],
    ]);
  });

  it('waits for the operation that begins one', async () => {
    const { invoke, host, coordination } = setUp();
    const release = await coordination.acquireSessionOperation('s');
    // Queues behind the operation held above. The turn begins before `release`, so a check made
    // just on arrival would miss it: the session has to be looked at once more when the wait is
    // over.
    const replaced = invoke('sessionReplaceMessages', { sessionId: 's', messages: [] });
    coordination.beginTurn('s', 'turn');
    release();
    await expect(replaced).rejects.toMatchObject({ errorCode: 'AGENT_BUSY' });
    expect(host.calls).toEqual([]);
  });
});

it('stores what was said last before a transcript is read, copied or changed', async () => {
  const { invoke, host, outbox } = setUp();
  const prompt = { sessionId: 's', rootUserId: 'm', revisionIndex: 1 };
  const requests = {
    'session.get': () => invoke('sessionGet', { id: 's' }),
    'session.fork': () => invoke('sessionFork', { sessionId: 's' }),
    'session.replaceMessages': () =>
      invoke('sessionReplaceMessages', { sessionId: 's', messages: [] }),
    'session.activateRevision': () => invoke('sessionActivateRevision', prompt),
  };
  for (const [method, request] of Object.entries(requests)) {
    // Set in each round, because `flush` brings it back to 0.
    outbox.waiting = 1;
    host.calls.length = 0;
    await request();
    // Other calls are of no interest, only the order of these two. The other way round, host-core
    // would work on a transcript that lacks what was said last.
    expect(asked(host).filter((one) => one === 'flush' || one === method)).toEqual([
      'flush',
      method,
    ]);
  }
});

it('has the agent begin anew after a change of the transcript', async () => {
  const { invoke, told, host } = setUp();
  // The agent throws at `agent.disposeSession`, as it has no answer for it, and the request
  // succeeds all the same.
  await invoke('sessionReplaceMessages', { sessionId: 's', messages: [] });
  expect(told).toEqual([['agent.disposeSession', { sessionId: 's' }]]);
  expect(asked(host)).toEqual(['session.replaceMessages']);
});

it.each(['sessionFork', 'sessionMoveProject'] as const)(
  '%s says that the session runs when only host-core knows it',
  async (key) => {
    const { invoke, host } = setUp();
    // No turn is begun in the coordination, so the request gets through to host-core. Its
    // `CONFLICT` has to reach the page as the same `AGENT_BUSY` that a known turn gives.
    const conflict = () => {
      throw new CodedError('CONFLICT', 'the session runs a turn');
    };
    host.answers['session.fork'] = conflict;
    host.answers['session.moveProject'] = conflict;
    const change = invoke(key, { sessionId: 's', projectPath: '/new' });
    await expect(change).rejects.toMatchObject({ errorCode: 'AGENT_BUSY' });
  },
);

it.each([
  ['/new', '/new'],
  [undefined, undefined],
])('moves a session, and what the desktop knows of it, to %s', async (projectPath, expected) => {
  const { invoke, host, told, sessionProjects } = setUp();
  // Host-core's answer decides, not the request: in the second case `/new` is asked for but no
  // folder comes back, so the notes and the agent end up without one.
  host.answers['session.moveProject'] = { session: session('s', { projectPath }) };
  await invoke('sessionMoveProject', { sessionId: 's', projectPath: '/new' });
  expect(await sessionProjects.of('s')).toBe(expected);
  expect(told.at(-1)).toEqual(['root', expected]);
});

it('copies a session of the other history under a title of one line', async () => {
  const { invoke, running, told, sidecarAnswers } = setUp();
  running.host = null;
  sidecarAnswers['native.session.fork'] = { session: session('fork') };
  // Blanks and line breaks shrink to one space, and the title is cut at 200 characters: `a`, a
  // space and 198 times `b`.
  const title = ` a\n\n${'b'.repeat(300)}`;
  await invoke('sessionFork', { sessionId: NATIVE, title });
  expect(told).toEqual([['native.session.fork', { id: NATIVE, title: `a ${'b'.repeat(198)}` }]]);
  const throughMessageId = 'm'.repeat(257);
  await expect(invoke('sessionFork', { sessionId: NATIVE, throughMessageId })).rejects.toThrow(
    'throughMessageId is too long',
  );
});

it('forgets a deleted session everywhere, whatever fails on the way', async () => {
  const { invoke, told, dropSession, sessionProjects } = setUp();
  // Two steps fail here: this one rejects, and the agent throws at `agent.disposeSession`. Neither
  // may keep the project from being forgotten or spoil the answer.
  dropSession.mockRejectedValue(new Error('disk full'));
  expect(await invoke('sessionDelete', 's')).toEqual({ ok: true });
  expect(dropSession).toHaveBeenCalledWith('s');
  // Waited for, since the event starts the cleaning up and the answer does not wait for its end.
  await vi.waitFor(() => expect(told).toEqual([['agent.disposeSession', { sessionId: 's' }]]));
  expect(await sessionProjects.of('s')).toBeUndefined();
});

it.each([
  [{ title: 'x', mode: 'plan' as const }, []],
  [
    { thinkingLevel: 'high' as const },
    [[{ sessionId: 's', modelKey: 'p/m', thinkingLevel: 'high' }]],
  ],
])('tells of another model, not of %j', async (configuration, expected) => {
  const { invoke, heardModel } = setUp();
  // The key `p/m` comes from the provider and model in the fake's answer, as the request names
  // just the level. A new title or mode is no news about the model.
  await invoke('sessionConfigure', 's', configuration);
  expect(heardModel.mock.calls).toEqual(expected);
});

it.each([
  ['scratch/s', true],
  ['scratch', false],
  ['scratch/../other', false],
  ['elsewhere', false],
])('opens the folder %s: %s', async (folder, isOpened) => {
  const { invoke, host, dataDir, openPath } = setUp();
  // `join` resolves the dots, so `scratch/../other` becomes `other`, beside the scratch folder.
  // The scratch folder itself is refused too; a path has to lie inside it.
  const path = join(dataDir, folder);
  host.answers['session.getScratchPath'] = { path };
  const opened = invoke('sessionOpenScratchPath', { sessionId: 's' });
  if (isOpened) expect(await opened).toEqual({ ok: true, path });
  else await expect(opened).rejects.toThrow('invalid session id');
  // The fake names a path without making it, so a folder on disk comes from the command, and a
  // refused one must leave nothing behind.
  expect(existsSync(path)).toBe(isOpened);
  expect(openPath).toHaveBeenCalledTimes(isOpened ? 1 : 0);
});
