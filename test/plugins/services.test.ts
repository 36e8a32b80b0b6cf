/*
 * Starts plugins inside a running application and compares what their code returns with what the
 * host should grant, refuse or ask the user about. The setup lays out one project and makes it the
 * current workspace; runPlugin then writes a plugin to disk, loads it and sends its panel handler
 * one message, whose answer the test checks. The tests share the application, so plugin ids have
 * to differ, and the last test clears the spy on the message box before it counts questions.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startWebSocketServer } from '#test/web-socket-server';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';

let whole: WholeApplication;
let project: string;

beforeAll(async () => {
  whole = await startWholeApplication();
  project = join(whole.folder, 'project');
  mkdirSync(join(project, 'docs'), { recursive: true });
  // Three bytes, so a range that starts at offset 2 holds just the A.
  writeFileSync(join(project, 'docs/a.md'), '# A');
  writeFileSync(join(project, 'notes.txt'), 'mine');
  // The link lies in the project but leads out of it, so out/passwd tests where a path ends and
  // not how it is spelled.
  symlinkSync('/etc', join(project, 'out'));
  whole.application.workspace.setCurrentWorkspacePath(project);
});
afterAll(() => whole.end());

/** Starts a plugin, and answers what the code in it returns. */
async function runPlugin(id: string, manifest: object, code: string): Promise<unknown> {
  const folder = join(whole.folder, id);
  // Throws if the folder exists, so an id serves for one plugin in the whole run.
  mkdirSync(folder);
  const usual = { id, name: `The ${id}`, version: '1.0.0', main: 'main.js', schemaVersion: 1 };
  // The test's manifest is spread last and wins over the usual fields.
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify({ ...usual, ...manifest }));
  // The given code becomes the body of the panel handler, so it can use channel, and what it
  // returns is the answer. With said, a refusal becomes text made of code and message instead of
  // ending the code, and a success becomes 'done'.
  const main = `
    const said = (call) => call.then(() => 'done', ({ code, message }) => code + ' ' + message);
    module.exports = { async onPanelInvoke(channel) { ${code} } };`;
  writeFileSync(join(folder, 'main.js'), main);
  await whole.application.plugins.loadFromPath(folder);
  const run = whole.application.plugins.getLoaded(id);
  return run?.ask('panel.invoke', { channel: 'start', payload: {} });
}

it('lets a plugin work in the project, and asks the user for the rest', async () => {
  // Answer 0 is the refusal: the read of notes.txt comes back as refused by the user.
  const messageBox = vi.spyOn(whole.shell.dialogs, 'messageBox').mockResolvedValue(0);
  const manifest = {
    permissions: ['fs.read', 'fs.write', 'fs.delete'],
    fs: {
      read: { scope: ['docs/**'] },
      write: { scope: ['docs/**'] },
      delete: { own: true },
    },
  };
  const result = await runPlugin(
    'files',
    manifest,
    `
      await wexa.fs.writeText('docs/new/b.md', 'B');
      const range = await wexa.fs.readRange('docs/a.md', 2, 10);
      return [
        await wexa.fs.readText('docs/a.md'),
        Buffer.from(range.bytes).toString(),
        await wexa.fs.glob('**/*.md'),
        (await wexa.fs.list('')).map(({ name }) => name),
        await said(wexa.fs.readText('notes.txt')),
        await said(wexa.fs.readText('out/passwd')),
        await said(wexa.fs.remove('docs/new/b.md')),
      ];`,
  );
  // Up to 10 bytes from offset 2 of '# A' end with the file and give 'A'. Listing the root names
  // docs but neither notes.txt nor out, which the read scope does not cover. The removal succeeds
  // because the plugin wrote b.md itself, as own: true demands.
  expect(result).toEqual([
    '# A',
    'A',
    ['docs/a.md', 'docs/new/b.md'],
    ['docs'],
    'PERMISSION_DENIED the user refused read on notes.txt',
    "INVALID_ARGUMENT path escapes the plugin's root: out/passwd",
    'done',
  ]);
  expect(existsSync(join(project, 'docs/new/b.md'))).toBe(false);
  // The one question is for notes.txt. The path through the link is refused without asking, and
  // the plugin's own file goes without asking.
  expect(messageBox).toHaveBeenCalledOnce();
  expect(messageBox.mock.calls[0]?.[0]).toMatchObject({
    message: 'The files wants to read a file outside what it declared',
    detail: expect.stringContaining(join(project, 'notes.txt')),
  });
});

it('connects plugins with each other, and with the hosts that they name', async () => {
  // Port 0 lets the system pick a free port, which is known once the server listens.
  const server = createServer((_, response) => response.end('here')).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const sockets = await startWebSocketServer();
  // The message 'start' subscribes; one on another channel reads back what arrived. The value sits
  // on globalThis because the two calls share no local variable.
  const heard = `
    if (channel !== 'start') return globalThis.heard;
    await wexa.bus.subscribe('tide.*', (message) => { globalThis.heard = message; });`;
  const bus = { subscribe: ['tide.*'] };
  await runPlugin('listener', { permissions: ['bus.subscribe'], contributes: { bus } }, heard);
  // Listens for the message before it connects, so that an early answer is not missed.
  const result = await runPlugin(
    'speaker',
    {
      permissions: ['bus.publish', 'net.fetch', 'net.websocket'],
      contributes: { bus: { publish: ['tide.high'] } },
      net: { domains: ['localhost'] },
    },
    `
      const answer = new Promise((resolve) => wexa.events.on('net:websocket:message', resolve));
      const socket = await wexa.net.websocket.connect({ url: 'ws://localhost:${sockets.port}/' });
      await wexa.net.websocket.send({ ...socket, data: 'hello' });
      return [
        (await wexa.net.fetch({ url: 'http://localhost:${port}/' })).bodyText,
        await said(wexa.net.fetch({ url: 'http://127.0.0.1:${port}/' })),
        (await answer).data,
        await wexa.bus.publish('tide.high', { metres: 3 }),
      ];`,
  );
  server.close();
  // Both addresses reach the same server, but the manifest names localhost alone: the host is
  // judged by its name, not by where it leads. The 1 counts the listener loaded before.
  expect(result).toEqual([
    'here',
    'PERMISSION_DENIED host not in manifest.net.domains: 127.0.0.1',
    'hello',
    { ok: true, delivered: 1 },
  ]);
  const listener = whole.application.plugins.getLoaded('listener');
  // The answer to publish does not prove that the listener's callback has run, so this asks until
  // the message is there.
  await vi.waitFor(async () =>
    expect(await listener?.ask('panel.invoke', { channel: 'heard', payload: {} })).toMatchObject({
      topic: 'tide.high',
      from: 'speaker',
      payload: { metres: 3 },
    }),
  );
});

it('has the application work for a plugin, with the leave of the user where an agent would go unasked', async () => {
  // The first test spied on the same method; without the reset, its call would count among the two
  // expected below.
  const messageBox = vi.spyOn(whole.shell.dialogs, 'messageBox').mockReset();
  messageBox.mockResolvedValueOnce(0).mockResolvedValueOnce(1);
  const result = await runPlugin(
    'desk',
    { permissions: ['desktop.control'] },
    `
      const create = async (request, confirm) => {
        const operation = { operation: 'session/create', args: [request], confirm };
        return (await wexa.desktop.invoke(operation)).session.permissionMode;
      };
      const freely = { permissionMode: 'auto' };
      return [
        (await wexa.desktop.listOperations()).length,
        await create({}),
        await said(create(freely)),
        await said(create(freely, true)),
        await create(freely, true),
      ];`,
  );
  // An ordinary session needs no question. Mode auto without confirm is refused before the user is
  // asked; with confirm, the first try meets answer 0 and is declined, the second meets answer 1
  // and goes through. The 81 pins the number of operations, so it has to change with their list.
  expect(result).toEqual([
    81,
    'ask',
    'CONFIRMATION_REQUIRED confirm=true is required for session/create',
    'PERMISSION_DENIED user declined session/create',
    'auto',
  ]);
  expect(messageBox).toHaveBeenCalledTimes(2);
  expect(messageBox.mock.calls[0]?.[0].detail).toContain('"permissionMode":"auto"');
});
