/*
 * Drives the host through tool calls and session calls, and checks when it asks for permission and
 * what becomes of edits, commands and files after a restart, an end or a fork. Most tests start a
 * tool call without awaiting it, wait for 'permissions.request', answer with 'permissions.resolve'
 * and only then await the call, which would otherwise hang on the open question. The requests told
 * by a host pile up in one list, so helpers note its length first and look only at what comes
 * after. Each test has its own folder, in which the project and the host's data lie side by side.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import process from 'node:process';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { PermissionMode } from '#shared/chat';
import { record } from '#shared/values';
import { isAlive } from '#test/alive';
import { type HostCore, message, startHostCore, temporaryFolder } from '#test/host-core';

/** The real program with a session in a project that has one file. */
async function startTools(permissionMode: PermissionMode) {
  const folder = temporaryFolder();
  const projectPath = join(folder.path, 'project');
  const file = join(projectPath, 'a.txt');
  mkdirSync(projectPath);
  writeFileSync(file, 'one\ntwo\n');
  // Holds each host that the test starts, also one started after a restart, so that all are killed
  // before their folder is removed.
  const started: HostCore[] = [];
  onTestFinished(async () => {
    for (const host of started) await host.kill();
    folder.remove();
  });
  // Uses the same data folder each time, so a second host finds what the first one stored. End the
  // first before starting the next.
  const start = async () => {
    const host = await startHostCore(join(folder.path, 'data'));
    started.push(host);
    return host;
  };
  const host = await start();
  const { session } = await host.call('session.create', { projectPath, permissionMode });
  return {
    host,
    start,
    sessionId: session.id,
    projectPath,
    text: () => readFileSync(file, 'utf8'),
  };
}

it('asks before it changes a file, and takes the change back after a restart, also from a fork', async () => {
  const { host, start, sessionId, text } = await startTools('ask');
  const edit = host.call('tools.execute', {
    sessionId,
    toolCallId: 'c1',
    toolName: 'Edit',
    args: { path: 'a.txt', ops: '<<<<<<< SEARCH\ntwo\n=======\nthree\n>>>>>>> REPLACE' },
  });
  // `expect.fail` throws as long as no request has come, which makes `waitFor` try again.
  const request = await vi.waitFor(() => host.told('permissions.request')[0] ?? expect.fail());
  expect(await host.call('permissions.pending', { sessionId })).toEqual({ requests: [request] });
  await host.call('session.beginTurn', { sessionId, providerId: 'p', modelId: 'm' });
  expect(await host.call('session.collaboration.status', { sessionId })).toMatchObject({
    status: 'waiting_permission',
  });
  // The question is still open, so nothing may have been written yet.
  expect(text()).toBe('one\ntwo\n');
  await host.call('permissions.resolve', {
    requestId: request.requestId,
    decision: 'allow-once',
  });
  const result = await edit;
  expect(result).toMatchObject({ ok: true, content: 'Changed a.txt in one place.' });
  expect(text()).toBe('one\nthree\n');

  // The result has to be stored in a message, since the forks below get their knowledge of the
  // edit from the transcript.
  await host.call('session.appendMessage', {
    sessionId,
    message: {
      id: 'c1',
      role: 'tool',
      content: '',
      createdAt: new Date().toISOString(),
      status: 'complete',
      toolName: 'Edit',
      toolStatus: 'success',
      toolResult: result,
    },
  });
  await host.end();

  const next = await start();
  const fork = await next.call('session.fork', { sessionId, throughMessageId: 'c1' });
  const other = await next.call('session.fork', { sessionId, throughMessageId: 'c1' });
  const snapshotId = result.details?.review?.snapshotId ?? '';
  // Gives both the answer of the call and the state that the session's own stored message shows
  // afterwards, as the two can differ.
  const rollback = async (id: string) => {
    const { status } = await next.call('review.rollback', { sessionId: id, snapshotId });
    const { session } = await next.call('session.get', { id });
    const details = record(record(session?.messages[0]?.toolResult)?.details);
    return [status, record(details?.review)?.state];
  };
  // Deleted before any rollback, so that the forks must manage without the session in which the
  // edit was made.
  await next.call('session.delete', { id: sessionId });
  expect(await rollback(other.session.id)).toEqual(['rolledBack', 'rolledBack']);
  expect(text()).toBe('one\ntwo\n');
  // The first rollback has already restored the file, so this one changes nothing there and says
  // so. The message of this fork still has to end up as 'rolledBack'.
  expect(await rollback(fork.session.id)).toEqual(['alreadyRolledBack', 'rolledBack']);
});

it("asks again once a mode is chosen, or in another project, and in any mode for data that is not the chat's", async () => {
  const { host, sessionId, projectPath } = await startTools('ask');
  // Tells whether a call raised a question. It answers with 'allow-session', so what one call was
  // granted decides whether the next one asks.
  const asks = async (toolName: string, args: object) => {
    const before = host.told('permissions.request').length;
    const request = () => host.told('permissions.request')[before];
    let isDone = false;
    const outcome = host
      .call('tools.execute', { sessionId, toolCallId: 'c', toolName, args })
      .finally(() => {
        isDone = true;
      });
    // Waits for whichever comes first: the end of a call that needed no permission, or the
    // question. Waiting for the question alone would fail for each call that is free.
    await vi.waitFor(() => expect(isDone || request()).toBeTruthy());
    const { requestId } = request() ?? {};
    if (requestId) await host.call('permissions.resolve', { requestId, decision: 'allow-session' });
    await outcome;
    return requestId !== undefined;
  };
  const command = () => asks('Bash', { command: 'true' });
  expect(await command()).toBe(true);
  expect(await command()).toBe(false);
  // A new title or model leaves the permission standing. Choosing a mode withdraws it, even when
  // it is the mode already set, as the next step shows.
  await host.call('session.configure', { id: sessionId, title: 'Other', modelId: 'm' });
  expect(await command()).toBe(false);
  await host.call('session.configure', { id: sessionId, permissionMode: 'ask' });
  expect(await command()).toBe(true);
  // Moving to the project it is already in changes nothing, whereas the parent folder counts as
  // another project and the permission is lost.
  await host.call('session.moveProject', { sessionId, projectPath });
  expect(await command()).toBe(false);
  await host.call('session.moveProject', { sessionId, projectPath: join(projectPath, '..') });
  expect(await command()).toBe(true);

  await host.call('session.configure', { id: sessionId, permissionMode: 'auto' });
  const data = join(projectPath, '../data');
  // The mode 'auto' does not cover the host's own data folder, so reading from there still asks.
  expect(await asks('Read', { path: join(data, 'host-core.key') })).toBe(true);
  // Both roles get a file on disk and a message whose text names it, but only the user's message
  // lists it as an attachment. A mere mention in a reply must not open the file to the chat.
  const attachment = (name: string, role: 'user' | 'assistant') => {
    const ref = `attachments/${name}`;
    mkdirSync(join(data, 'attachments'), { recursive: true });
    writeFileSync(join(data, ref), name);
    const createdAt = new Date().toISOString();
    const attachments = [{ kind: 'image', name: 'a.png', ref }] as const;
    const message = { id: name, role, createdAt, status: 'complete', content: ref } as const;
    return host.call('session.appendMessage', {
      sessionId,
      message: role === 'user' ? { ...message, attachments: [...attachments] } : message,
    });
  };
  await attachment('mine', 'user');
  await attachment('of-another-chat', 'assistant');
  expect(await asks('Read', { path: join(data, 'attachments/mine') })).toBe(false);
  expect(await asks('Read', { path: join(data, 'attachments/of-another-chat') })).toBe(true);
});

it.skipIf(process.platform === 'win32')('leaves no command behind when it ends', async () => {
  const { host, sessionId, projectPath } = await startTools('auto');
  // The shell starts a child, notes its process id and waits for it. If only the child were
  // killed, `wait` would return and the shell would create `survived`, so the missing file shows
  // that the shell ended too.
  const command = 'sleep 60 & echo $! > pid; wait; touch survived';
  const call = { sessionId, toolCallId: 'c1', toolName: 'Bash', args: { command } };
  const outcome = host.call('tools.execute', call);
  // Covers two early states: a missing file makes the read throw, and an empty one gives 0, which
  // leads to `expect.fail`. Both are tried again.
  const pid = await vi.waitFor(() => {
    const text = readFileSync(join(projectPath, 'pid'), 'utf8');
    return Number(text.trim()) || expect.fail();
  });
  // The host ends while the command still runs, and the pending call must nevertheless get its
  // answer.
  await host.end();
  expect(await outcome).toMatchObject({ errorCode: 'TOOL_ABORTED' });
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false));
  expect(existsSync(join(projectPath, 'survived'))).toBe(false);
});

it('asks again for a tool whose server or plugin was replaced, also while it asks', async () => {
  const { host, sessionId, projectPath } = await startTools('ask');
  // Carries one call through to its end and gives 'asked' or 'free'. With `meanwhile`, which runs
  // while the call is waiting, it gives the error code of the call instead.
  const uses = async (toolName: string, meanwhile?: () => Promise<unknown>) => {
    const asked = host.told('permissions.request').length;
    const run = host.told('plugins.execute').length;
    const request = () => host.told('permissions.request')[asked];
    const execution = () => host.told('plugins.execute')[run];
    const call = host.call('tools.execute', { sessionId, toolCallId: 'c', toolName, args: {} });
    await vi.waitFor(() => expect(request() ?? execution()).toBeTruthy());
    await meanwhile?.();
    const { requestId } = request() ?? {};
    // With `meanwhile` this answer comes too late: it is meant for a tool that has been replaced
    // since the question was put.
    if (requestId) await host.call('permissions.resolve', { requestId, decision: 'allow-session' });
    // Returns before the wait for an execution, because a call that fails with a conflict never
    // hands one out.
    if (meanwhile) return (await call).errorCode;
    const { executionId } = await vi.waitFor(() => execution() ?? expect.fail());
    // The test plays the part that runs the tool. Without this answer the call would stay open.
    await host.call('plugins.resolveExecution', { executionId, ok: true, content: '' });
    await call;
    return requestId ? 'asked' : 'free';
  };

  // The id stays 'docs', so each call replaces the server instead of adding one.
  const serve = (command: string, env = {}) =>
    host.call('mcp.upsert', {
      server: { id: 'docs', label: 'Docs', transport: 'stdio', command, env },
    });
  await serve('docs');
  expect(await uses('mcp_docs_find')).toBe('asked');
  // A change of the environment alone keeps the permission; a change of the command does not.
  await serve('docs', { LANG: 'de' });
  expect(await uses('mcp_docs_find')).toBe('free');
  await serve('other');
  expect(await uses('mcp_docs_find', () => serve('third'))).toBe('CONFLICT');
  // The 'allow-session' given during the conflict must not count for the command 'third', so the
  // question comes again.
  expect(await uses('mcp_docs_find')).toBe('asked');

  // Each version gets its own folder but the same plugin id. An empty main file is enough, since
  // `uses` answers the executions itself.
  const install = (version: string) => {
    const path = join(projectPath, version);
    mkdirSync(path);
    const manifest = { schemaVersion: 1, id: 'acme.tool', name: 'Tool', version, main: 'main.js' };
    writeFileSync(join(path, 'manifest.json'), JSON.stringify(manifest));
    writeFileSync(join(path, 'main.js'), '');
    return host.call('plugins.installFromPath', { path });
  };
  await install('1.0.0');
  expect(await uses('plugin_acme_tool_look')).toBe('asked');
  expect(await uses('plugin_acme_tool_look')).toBe('free');
  await install('1.0.1');
  // The permission belonged to 1.0.0, and the new version has to ask although the name of the tool
  // is the same.
  expect(await uses('plugin_acme_tool_look')).toBe('asked');
});

it('lets a fork read the files that its messages name, also once the first chat is deleted', async () => {
  const { host } = await startTools('ask');
  const { session: first } = await host.call('session.create', { permissionMode: 'ask' });
  const { path } = await host.call('session.getScratchPath', { sessionId: first.id });
  // Stands for a folder that must not be handed on: the forks are checked for its absence further
  // down.
  mkdirSync(join(path, 'platform-media'), { recursive: true });
  // Nobody can copy a pipe, and whoever reads it waits for ever.
  mkdirSync(join(path, 'server'));
  writeFileSync(join(path, 'server/log.txt'), 'Started');
  if (process.platform !== 'win32') execFileSync('mkfifo', [join(path, 'server/pipe')]);
  const notes = join(path, 'notes.txt');
  writeFileSync(notes, 'Hi');
  await host.call('session.appendMessage', { sessionId: first.id, message: message('m1') });
  const { session: fork } = await host.call('session.fork', { sessionId: first.id });
  // A fork of a fork, so that access has to reach over more than one generation.
  const { session: later } = await host.call('session.fork', { sessionId: fork.id });
  const { session: stranger } = await host.call('session.create', { permissionMode: 'ask' });

  // Gives the outcome of the read, or 'asks' when a question comes first. Such a question stays
  // unanswered, so the call must not be awaited alone. When the read wins, the wait for a question
  // fails later, which does no harm because the race already handles that rejection.
  const reads = async (sessionId: string, file: string) => {
    const args = { path: file };
    const call = { sessionId, toolCallId: 'c', toolName: 'Read', args };
    const asked = vi.waitFor(() => {
      const request = host.told('permissions.request').find((one) => one.sessionId === sessionId);
      return request ? ('asks' as const) : expect.fail();
    });
    const outcome = await Promise.race([host.call('tools.execute', call), asked]);
    return outcome === 'asks' ? outcome : outcome.ok;
  };
  expect(await reads(fork.id, notes)).toBe(true);
  // Neither begins with the message any more that they had in common.
  const inPlaceOf = { fromMessageId: 'm1' };
  await host.call('session.appendMessage', {
    sessionId: first.id,
    message: message('m2'),
    inPlaceOf,
  });
  // After this the three transcripts start with m2, m1 and m3, so comparing first messages can no
  // longer show that they are related.
  await host.call('session.replaceMessages', { sessionId: later.id, messages: [message('m3')] });
  expect(await reads(fork.id, notes)).toBe(true);
  await host.call('session.delete', { id: first.id });
  for (const { id } of [fork, later]) {
    const own = await host.call('session.getScratchPath', { sessionId: id });
    // The agent may write into this folder, whatever it has been talked into.
    writeFileSync(join(own.path, '.inherited'), '..\n../..\n', { flag: 'a' });
    expect(await reads(id, notes)).toBe(true);
    // A relative name has to work as well, for these sessions have no project and find the file in
    // their own folder.
    expect(await reads(id, 'notes.txt')).toBe(true);
    expect(await reads(id, 'server/log.txt')).toBe(true);
    expect(existsSync(join(own.path, 'platform-media'))).toBe(false);
  }
  if (process.platform !== 'win32') {
    const own = await host.call('session.getScratchPath', { sessionId: stranger.id });
    // This call fails if the folder exists, so the test also relies on the host not having created
    // it when it gave the path.
    mkdirSync(own.path);
    // Opening a pipe to read waits until somebody writes. A host that simply read this file would
    // hang and never get to the question expected below.
    execFileSync('mkfifo', [join(own.path, '.inherited')]);
  }
  expect(await reads(stranger.id, notes)).toBe('asks');
});

it('lets a fork fetch the pictures that have not arrived, save those that a running turn waits for', async () => {
  const { host, projectPath: project } = await startTools('ask');
  // Builds a session with two files in its scratch folder, forks it and lists what the fork got. A
  // folder that was never made counts as empty.
  const ordersOfFork = async (projectPath?: string, isRunning = false) => {
    const { session } = await host.call('session.create', { projectPath });
    const { id: sessionId } = session;
    const { path } = await host.call('session.getScratchPath', { sessionId });
    mkdirSync(path, { recursive: true });
    for (const name of ['notes.txt', 'generated-a.ordered']) writeFileSync(join(path, name), '{}');
    await host.call('session.appendMessage', { sessionId, message: message(`m-${sessionId}`) });
    if (isRunning)
      await host.call('session.beginTurn', { sessionId, providerId: 'p', modelId: 'm' });
    const through = { sessionId, throughMessageId: `m-${sessionId}` };
    const { session: fork } = await host.call('session.fork', through);
    const own = await host.call('session.getScratchPath', { sessionId: fork.id });
    return existsSync(own.path) ? readdirSync(own.path).toSorted() : [];
  };
  // Without a project the fork gets both files. With one it gets only the '.ordered' file, and
  // while a turn runs in the source it gets none.
  expect(await ordersOfFork()).toEqual(['generated-a.ordered', 'notes.txt']);
  expect(await ordersOfFork(project)).toEqual(['generated-a.ordered']);
  expect(await ordersOfFork(project, true)).toEqual([]);
});

it('leaves no files of a fork that came to nothing', async () => {
  const { host } = await startTools('ask');
  const { session } = await host.call('session.create', {});
  const { path } = await host.call('session.getScratchPath', { sessionId: session.id });
  mkdirSync(path, { recursive: true });
  // So many files keep the copying busy long enough for the turn to begin in the middle of it.
  for (let file = 0; file < 500; file += 1) writeFileSync(join(path, `${file}.txt`), 'Hi');
  // Not awaited, because the turn has to start while the fork is being made. The rejection is
  // caught by the expectation in the same step.
  const fork = host.call('session.fork', { sessionId: session.id });
  const turn = { sessionId: session.id, providerId: 'p', modelId: 'm' };
  await Promise.all([
    expect(fork).rejects.toMatchObject({ errorCode: 'CONFLICT' }),
    host.call('session.beginTurn', turn),
  ]);
  // The folder above holds one entry per session, so anything besides the source would be a
  // leftover of the failed fork.
  expect(readdirSync(dirname(path))).toEqual([session.id]);
});
