/*
 * Clones with the git on this machine from a small HTTP server on the loopback address, and checks
 * how git's output is read. Each test gets a temporary folder of its own through a shared
 * variable, and both the served repositories and the clone target live in it. Tests that need the
 * server start it first, then build the clone function over a fake network policy. The tables at
 * the end call the readers of output directly and start no process.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { cloneComplaint, cloneProgress, createClone } from './clone.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'clone-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

const WANTS_SIGN_IN = { 'www-authenticate': 'Basic realm="x"' };

/** Has the repositories "notes", "private", and "endless", which never answers. */
async function serveRepositories() {
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, stdio: 'ignore' });
  git('init', 'work');
  writeFileSync(join(folder, 'work/a.txt'), 'hello');
  git('-C', 'work', 'add', '.');
  git('-C', 'work', '-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '-m', 'first');
  git('clone', '--bare', 'work', 'notes.git');
  // Writes the lists of refs and packs as files. Git needs them to clone over plain HTTP from a
  // server that just hands out files, as the one below does.
  git('-C', 'notes.git', 'update-server-info');
  const asked = vi.fn();
  const server = createServer((request, response) => {
    const path = join(folder, new URL(request.url ?? '', 'http://x').pathname);
    // Counted before the branches, so that a test can tell that git has arrived even when no
    // answer follows.
    asked();
    if (path.includes('endless')) return;
    // Comes before the look on disk: no "private" exists there, and a 404 would say missing
    // instead of asking for a sign-in.
    if (path.includes('private')) response.writeHead(401, WANTS_SIGN_IN).end();
    else if (existsSync(path)) response.end(readFileSync(path));
    else response.writeHead(404).end();
  });
  // Port 0 has the system choose a free one, which the returned address then carries.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => {
    // Closing the server alone would leave the unanswered request's connection open.
    server.closeAllConnections();
    server.close();
  });
  return { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, asked };
}

/**
 * Insecure addresses are allowed unless a test says otherwise, because the server speaks plain
 * http.
 */
function setUp({ isRelaxed = true } = {}) {
  const noteInsecureUserEndpoint = vi.fn();
  const network = { allowInsecureUserEndpointsEnabled: () => isRelaxed, noteInsecureUserEndpoint };
  const target = join(folder, 'target');
  mkdirSync(target);
  return { clone: createClone({ network }), target, noteInsecureUserEndpoint };
}

it('clones into a new folder, and never over one that is there', async () => {
  const { address } = await serveRepositories();
  const { clone, target, noteInsecureUserEndpoint } = setUp();
  // The spaces are meant: a URL typed with them must still clone into "notes".
  const request = { url: ` ${address}/notes.git `, parentPath: target };
  expect(await clone(request)).toBe(join(target, 'notes'));
  expect(readFileSync(join(target, 'notes/a.txt'), 'utf8')).toBe('hello');
  expect(noteInsecureUserEndpoint).toHaveBeenCalledWith('127.0.0.1');
  // The same request again finds the folder that the first one made, so making it fails with
  // EEXIST, which becomes CONFLICT.
  await expect(clone(request)).rejects.toMatchObject({
    errorCode: 'CONFLICT',
    message: '"notes" already exists in that folder',
  });
  await expect(clone({ ...request, url: `${address}/missing` })).rejects.toMatchObject({
    errorCode: 'TOOL_FAILED',
    message: expect.stringContaining('not found'),
  });
  await expect(clone({ ...request, url: `${address}/private` })).rejects.toMatchObject({
    errorCode: 'GIT_SIGN_IN',
    data: { place: new URL(address).host },
  });
});

it('leaves nothing of a clone that is cancelled', async () => {
  const { address, asked } = await serveRepositories();
  const { clone, target } = setUp();
  const cancelling = new AbortController();
  const cloning = clone({
    url: `${address}/endless`,
    parentPath: target,
    signal: cancelling.signal,
  });
  // Aborting before git has asked would test a clone that hadn't really begun.
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  cancelling.abort();
  await expect(cloning).rejects.toMatchObject({ errorCode: 'TOOL_ABORTED' });
  expect(existsSync(join(target, 'endless'))).toBe(false);
});

// These need no server: the URL is refused before a folder is made or git is started.
it.each(['--upload-pack=touch x', 'ext::sh -c id', '/srv/notes', 'http://127.0.0.1/notes'])(
  'starts nothing for %j',
  async (url) => {
    const { clone, target } = setUp({ isRelaxed: false });
    await expect(clone({ url, parentPath: target })).rejects.toMatchObject({
      errorCode: 'INVALID_ARGUMENT',
    });
  },
);

// Receiving covers 0 to 0.8, so its latest figure, 50%, gives 0.4. Resolving begins at 0.8 and
// wins over the finished step before it. Counting is no step of its own, hence undefined.
it.each([
  ['remote: Counting objects:  90% (9/10)\r', undefined],
  ['Receiving objects:  10% (1/10)\rReceiving objects:  50% (5/10)\r', 0.4],
  ['Receiving objects: 100% (1/1), done.\nResolving deltas:   0% (0/9)\r', 0.8],
])('reads from %j how much is done', (output, share) => {
  expect(cloneProgress(output)).toBe(share);
});

const ADVICE = `fatal: Could not read from remote repository.

Please make sure you have the correct access rights
and the repository exists.
`;

it.each([
  [
    `git@host: Permission denied (publickey).\r\n${ADVICE}`,
    'git@host: Permission denied (publickey).',
  ],
  [ADVICE, 'fatal: Could not read from remote repository.'],
  [
    'Receiving objects:  50% (5/10)\rerror: RPC failed; transfer closed\nfatal: early EOF\nfatal: invalid index-pack output\n',
    'error: RPC failed; transfer closed',
  ],
])('takes from %j what has failed', (output, complaint) => {
  expect(cloneComplaint(`Cloning into 'notes'...\n${output}`)).toBe(complaint);
});
