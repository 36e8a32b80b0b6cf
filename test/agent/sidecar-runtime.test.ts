/*
 * Runs the part of the main process that looks after the sidecar, with a small script as the child
 * process and test doubles around it. setUp puts the script where the runtime looks for its
 * sidecar and hands back the state, the recorded steps and the log. The tests begin turns, start
 * the sidecar and let it die or refuse, then check what became of the turns, the state and the
 * restart.
 */
import { mkdirSync, renameSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createSidecarRuntime, type SidecarRuntimeOptions } from '#main/agent';
import type { ChildrenState } from '#main/children';
import { scriptedChild } from '#test/scripted-child';
import { createTurns } from '#test/turns';

/** A desktop whose sidecar is the script. */
async function setUp(script: string, overrides: Partial<SidecarRuntimeOptions> = {}) {
  const program = await scriptedChild(script);
  const resourcesPath = dirname(program);
  mkdirSync(join(resourcesPath, 'agent-runtime'));
  renameSync(program, join(resourcesPath, 'agent-runtime/agent-sidecar.mjs'));

  const turns = createTurns();
  const logged: [message: string, fields: Record<string, unknown> | undefined][] = [];
  const state: ChildrenState = { host: null, sidecar: null };
  // Looks at the state only when the test is over. By then the sidecar may be gone, and there is
  // nothing to dispose of.
  onTestFinished(async () => state.sidecar?.dispose());
  // Only records the request. No second sidecar is started, so the state stays null after a crash.
  const superviseRestart = vi.fn(async () => {});
  // The overrides come last, so a test can replace any option, as the one about quitting does with
  // isQuitting.
  const { startSidecar } = createSidecarRuntime({
    ...turns.common,
    ...turns,
    state,
    dataDir: '/data',
    folders: { resourcesPath, programPath: '/none' },
    logger: {
      app: (_category, _level, message, fields) => logged.push([message, fields]),
      child: () => {},
      flushChild: () => {},
    },
    inflightCheckpointer: { settle: () => {} },
    equipSidecar: () => {},
    noteLeftOut: () => {},
    currentNetworkProxy: () => ({ mode: 'direct' }),
    systemProxies: async () => ({}),
    superviseRestart,
    ...overrides,
  });
  return { turns, state, startSidecar, superviseRestart, logged };
}

/**
 * Answers each call, so configuring succeeds, and dies after the health check. By then one tool
 * has ended with an error and another, "c", is still open. The line on stderr and the exit code
 * 134 are what the crash is recognised by. The exit is put off with setImmediate to give the
 * messages before it a chance to get out.
 */
const CRASH = `
  const tell = (event) => send({ method: 'agent.event', params: { sessionId: 's', turnId: 't', ts: 1, event } });
  function receive({ id, method }) {
    send({ id, result: {} });
    if (method !== 'sidecar.health') return;
    tell({ type: 'tool_start', toolCallId: 'done', toolName: 'Read', args: {} });
    tell({ type: 'tool_end', toolCallId: 'done', result: { errorCode: 'NO' }, isError: true });
    tell({ type: 'tool_start', toolCallId: 'c', toolName: 'Bash', args: {} });
    console.error('FATAL ERROR: JavaScript heap out of memory');
    process.exitCode = 134;
    setImmediate(() => process.exit());
  }`;

it('ends every turn of a sidecar that ran out of memory, and asks for another', async () => {
  const { turns, state, startSidecar, superviseRestart, logged } = await setUp(CRASH);
  turns.coordination.beginTurn('s', 't');
  // This turn never sent an event, but it must end with the sidecar all the same.
  turns.coordination.beginTurn('other', 'u');
  await startSidecar();
  await state.sidecar?.call('sidecar.health');
  // The exit is noticed some time after the health check was answered, so the effects have to be
  // waited for.
  await vi.waitFor(() => expect(superviseRestart).toHaveBeenCalledExactlyOnceWith('sidecar'));
  await vi.waitFor(() => expect(turns.coordination.activeTurns.size).toBe(0));

  expect(state.sidecar).toBeNull();
  const ends = turns.steps.filter((step) => step === 'flush' || step === 'session.endTurn');
  // The steps of the two turns may mix, so they are compared sorted. The next check uses the real
  // order: a flush comes before a turn is ended.
  expect(ends.toSorted()).toEqual(['flush', 'flush', 'session.endTurn', 'session.endTurn']);
  expect(ends[0]).toBe('flush');
  expect(turns.detail('session.endTurn')).toMatchObject({
    status: 'aborted',
    errorCode: 'AGENT_SIDECAR_OOM',
    recoverInflight: true,
  });
  expect(turns.detail('event error')).toMatchObject({ error: { code: 'AGENT_SIDECAR_OOM' } });
  const status = { ok: false, component: 'sidecar', restarting: true };
  expect(turns.detail('hostStatus')).toEqual(status);
  expect(turns.detail('event message_end')).toMatchObject({
    message: { id: 'done', role: 'tool' },
  });
  // Keyed by message, so of several entries with the same text only the last one is kept.
  const log = new Map(logged);
  expect(log.get('tool execution failed')).toMatchObject({ code: 'NO', toolCallId: 'done' });
  expect(log.get('tool execution interrupted')).toMatchObject({ turnId: 't', toolCallId: 'c' });
  expect(log.get('agent sidecar exited unexpectedly')).toMatchObject({
    data: { exitCode: 134, crashKind: 'oom', crashMarker: 'heap out of memory' },
  });
});

it('lets the sidecar go when the application quits', async () => {
  const { turns, state, startSidecar, superviseRestart } = await setUp(CRASH, {
    isQuitting: () => true,
  });
  turns.coordination.beginTurn('s', 't');
  await startSidecar();
  await state.sidecar?.call('sidecar.health');
  // Once the state is null the exit has been handled. Only then do the checks for things that did
  // not happen mean anything.
  await vi.waitFor(() => expect(state.sidecar).toBeNull());
  expect(superviseRestart).not.toHaveBeenCalled();
  expect(turns.steps).not.toContain('session.endTurn');
});

it('leaves no sidecar behind that cannot be configured', async () => {
  // Answers whatever it is asked with an error, so the start fails at its first call.
  const { state, startSidecar } = await setUp(`function receive({ id }) {
    send({ id, error: { code: 1, message: 'no such proxy' } });
  }`);
  // The caller gets the child's own message, and the state must not keep a sidecar that never
  // became usable.
  await expect(startSidecar()).rejects.toThrow('no such proxy');
  expect(state.sidecar).toBeNull();
});
