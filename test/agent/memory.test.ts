/*
 * Runs the desktop program twice over one data folder and compares what the model is asked before
 * and after the restart. The program reaches the service through a small proxy, which records the
 * JSON body of requests that carry tools. The first run fills the history with a file, a picture,
 * an approved plan and its execution. The messages of its last request must then be the exact
 * beginning of those in the last request of the second run.
 */
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, request as passOn } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { expect, it, onTestFinished } from 'vitest';
import { type JsonRecord, recordsOf } from '#shared/values';
import { createDesktopProgram, type DesktopProcess } from '#test/desktop-process';
import { eventually } from '#test/eventually';
import { temporaryFolder } from '#test/host-core';
import { startService } from '#test/service';

const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/** Passes everything on to the service, and keeps what models are asked with tools. */
async function listenTo(url: string) {
  // The caller gets this array itself and not a copy, so it can look at the newest request at any
  // time.
  const asked: JsonRecord[] = [];
  const server = createServer(async (request, response) => {
    // The body is read to its end first, because it is needed twice: for the record and for the
    // request that goes on.
    const body = await buffer(request);
    if (request.method === 'POST' && body.includes('"tools"')) asked.push(JSON.parse(`${body}`));
    const { method, headers, url: path = '/' } = request;
    const onward = passOn(new URL(path, url), { method, headers }, (answer) => {
      response.writeHead(answer.statusCode ?? 500, answer.headers);
      answer.pipe(response);
    });
    // If the service cannot be reached, the connection is cut, so that the program sees a failure
    // and does not wait for an answer.
    onward.on('error', () => response.destroy()).end(body);
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose, so the real port is known only once the server listens.
  await once(server, 'listening');
  // close alone would wait for connections that are kept alive, so these are ended as well.
  onTestFinished(() => void server.close().closeAllConnections());
  return { asked, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

it('remembers after a restart word for word what was said, read, planned and approved', async () => {
  const folder = temporaryFolder();
  // Cleanups run in reverse order, so the folder goes last, after the programs that write to it.
  onTestFinished(folder.remove);
  const projectPath = join(folder.path, 'project');
  mkdirSync(projectPath);
  writeFileSync(join(projectPath, 'dot.png'), Buffer.from(PICTURE, 'base64'));
  writeFileSync(join(projectPath, 'a.txt'), 'one\ntwo\n');
  const service = await startService(join(folder.path, 'service'));
  onTestFinished(() => service.stop());
  const program = await createDesktopProgram();
  onTestFinished(program.dispose);
  const { asked, url } = await listenTo(service.url);
  // Both runs use the same data folder, which is what lets the second one remember the first.
  const start = async () => {
    const { keyFile, accountFile } = service;
    const dataDir = join(folder.path, 'data');
    const desktop = program.start({ dataDir, service: { url, keyFile, accountFile } });
    onTestFinished(() => void desktop.kill('main'));
    await desktop.ready;
    return desktop;
  };
  let sessionId = '';
  const rests = (desktop: DesktopProcess) =>
    eventually(async () => {
      const { status } = await desktop.request('agentGetStatus', sessionId);
      expect(status.isRunning).toBe(false);
    });
  const say = async (desktop: DesktopProcess, content: string, attachments: object[] = []) => {
    // The account is signed in a moment after the window stands.
    const prompt = { sessionId, content, attachments } as never;
    await eventually(() => desktop.request('agentPrompt', prompt));
    await rests(desktop);
  };

  const before = await start();
  const { session } = await before.request('sessionCreate', { title: 'Memory', projectPath });
  sessionId = session.id;
  await say(before, 'read a.txt', [{ path: 'dot.png', name: 'dot.png', kind: 'image' }]);
  await before.host('session.configure', { id: sessionId, mode: 'plan' });
  await say(before, 'make a plan for bread');
  const { plans } = await before.request('plansPending', { sessionId });
  const [{ id: proposalId, turnId, toolCallId } = { id: '', turnId: '', toolCallId: '' }] = plans;
  const decision = { action: 'approve', targetPermissionMode: 'auto' } as const;
  await before.request('plansResolve', { proposalId, sessionId, turnId, toolCallId, ...decision });
  // Approval sets off the execution by itself, so the test waits until no plan is left that has
  // not completed.
  await eventually(async () => {
    const { plans: open } = await before.request('plansPending', { sessionId });
    expect(open.filter(({ executionState }) => executionState !== 'completed')).toEqual([]);
  });
  await rests(before);
  await say(before, 'say bye');
  // This is the request for "say bye", so it holds all that went before but not the answer to it.
  const last = asked.at(-1);
  before.quit();
  // The first program must be gone before another opens the same data folder.
  await before.exited;

  const after = await start();
  await say(after, 'say hello');
  const next = asked.at(-1);
  // The list of messages is called messages or input, depending on the kind of request.
  const parts = (body: JsonRecord | undefined) => recordsOf(body?.messages ?? body?.input);
  const known = parts(last);
  // An empty list would equal an empty slice, and the comparison below would pass without proving
  // anything.
  expect(known.length).toBeGreaterThan(8);
  expect(parts(next).slice(0, known.length)).toEqual(known);
  expect(next?.tools).toEqual(last?.tools);
  after.quit();
  await after.exited;
});
