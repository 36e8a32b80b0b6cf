/*
 * Runs the plugin file handlers against real files and links in a temporary folder, since most of
 * what is checked depends on where a path really leads. `bench` builds the folder tree and the
 * handlers, and puts stubs in place of the consent dialogs, the file manager, the trash and the
 * clock. A test sets the stubs through `state`, sends calls through `ask` or `outcome`, and then
 * looks at the answer, the disk, and what `asked`, `log` and `opened` have gathered. Folders are
 * removed after each test, so no test sees the files of another.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, describe, expect, it } from 'vitest';
import type { PluginFsPolicy } from '#shared/plugins';
import { temporaryFolder } from '../../../../../test/support/host-core.ts';
import type { LoadedPlugin } from '../../process/loaded-plugin.ts';
import type { FileAnswer, FsConsentRequest } from '../consent.ts';
import type { HostCall } from '../handler.ts';
import { createPluginFiles } from './handlers.ts';

const removals: (() => void)[] = [];
afterEach(() => {
  // `splice(0)` empties the list as it hands it over, so a folder is not removed again after the
  // next test.
  for (const remove of removals.splice(0)) remove();
});

/** A project beside a folder of secrets and the application's data, and one plugin. */
function bench(policy: PluginFsPolicy = { read: { root: 'workspace', scope: ['**/*'] } }) {
  const { path: folder, remove } = temporaryFolder();
  removals.push(remove);
  const at = (...names: string[]) => join(folder, ...names);
  // Unless told otherwise, a file holds its own path as text. What a read returns thus shows which
  // file was reached, and sizes follow from names: `project/docs/a.md` has 17 bytes,
  // `outside/secret` has 14.
  const write = (path: string, text = path) => {
    mkdirSync(dirname(at(path)), { recursive: true });
    writeFileSync(at(path), text);
  };
  for (const path of ['project/docs/a.md', 'project/.env', 'project/src/b.ts', 'data/store']) {
    write(path);
  }
  write('outside/secret');

  const asked: FsConsentRequest[] = [];
  const log: Record<string, unknown>[] = [];
  const opened: string[] = [];
  // The stubs read this at the moment of the call, so a test may change it after the handlers
  // exist. Consent is denied until a test says otherwise, so a call that succeeds by default
  // needed no agreement. The clock stands still, which keeps all deletions and opened windows of a
  // test within one minute.
  const state = { answer: 'deny' as FileAnswer, now: 0, whileAsked() {}, folder: '' };
  const { handlers, registerDroppedFile } = createPluginFiles({
    projectOfSession: async (id) => (id === 'other' ? at('outside') : undefined),
    currentProject: () => at('project'),
    projectFolders: () => [at('project'), at('second')],
    protectedFolders: [at('data')],
    writtenFilesFolder: at('data/written'),
    consent: {
      async confirmFsAccess(_, question) {
        asked.push(question);
        state.whileAsked();
        return state.answer;
      },
      confirmDesktopControl: async () => false,
      pickDirectory: async () => state.folder,
    },
    // `push` returns the new length, so this notes the path and answers true; a false would count
    // as the user's refusal.
    openFile: async (path) => opened.push(path) > 0,
    showInFolder: async (path) => void opened.push(path),
    // Deletes at once and with all contents, so that the handler's own check is what has to save a
    // folder with something in it.
    trash: async (path) => rmSync(path, { recursive: true }),
    now: () => state.now,
  });
  // Returns a new object each time, under the same plugin id. Limits that are kept per run start
  // afresh with it, while what is stored for the plugin should still be found.
  const startRun = () =>
    ({
      id: 'notes',
      manifest: { name: 'Notes' },
      dataDir: at('data/plugins/data/notes'),
      fsPolicy: policy,
      ended: new AbortController().signal,
    }) as LoadedPlugin;
  const call = {
    run: startRun(),
    signal: new AbortController().signal,
    // Grants every permission, so a refusal seen here comes from the rules about paths, consent or
    // limits.
    assertPermission() {},
    audit: (entry: object) => void log.push({ ...entry }),
  } as HostCall;
  type Name = keyof typeof handlers;
  // Being async, it turns an error that a handler throws straight away into a rejection as well.
  const ask = async (name: Name, ...args: unknown[]) => handlers[name](call, ...args);
  // Gives the answer, or a failure as text made of code and message, so that one comparison covers
  // both.
  const outcome = (name: Name, ...args: unknown[]) =>
    ask(name, ...args).catch((error) => `${error.errorCode} ${error.message}`);
  return {
    at,
    write,
    asked,
    log,
    opened,
    state,
    call,
    startRun,
    ask,
    outcome,
    registerDroppedFile,
  };
}

describe('the way to a file', () => {
  it('stays in the project, whatever leads out of it', async () => {
    const { at, write, outcome, ask } = bench();
    // The links lead astray in different ways: to a folder outside, to a target that does not
    // exist, to the application's data, and to a protected file under an innocent name.
    symlinkSync(at('outside'), at('project/out'));
    symlinkSync(at('outside/new'), at('project/nowhere'));
    symlinkSync(at('data'), at('project/data'));
    symlinkSync(at('project/.env'), at('project/harmless.txt'));
    write('project/certs/a.PEM');
    // Each path stands with the text that it gives or the error that it ends in. For
    // `harmless.txt` the message names `.env`: the rules judge the file at the end of the link,
    // not the name that was asked for.
    const cases = {
      'docs/a.md': 'project/docs/a.md',
      '/docs/a.md': 'project/docs/a.md',
      'docs/none': 'NOT_FOUND path not found: docs/none',
      '../outside/secret': "INVALID_ARGUMENT path escapes the plugin's root: ../outside/secret",
      'out/secret': "INVALID_ARGUMENT path escapes the plugin's root: out/secret",
      'data/store': "INVALID_ARGUMENT path escapes the plugin's root: data/store",
      nowhere: 'NOT_FOUND path not found: nowhere',
      docs: 'INVALID_ARGUMENT only files can be read',
      'harmless.txt':
        'PERMISSION_DENIED credentials and repository internals are never readable by plugins: .env',
      'certs/a.PEM':
        'PERMISSION_DENIED credentials and repository internals are never readable by plugins: certs/a.PEM',
    };
    for (const [path, expected] of Object.entries(cases)) {
      expect(await outcome('fs.readText', path)).toBe(expected);
    }
    // Reading `nowhere` finds nothing, but writing through the dangling link would create
    // `outside/new`. Hence a write has to fail for the escape, and the folder outside must still
    // hold its one file afterwards.
    for (const path of ['nowhere', 'nowhere/deeper', 'out/new']) {
      expect(await outcome('fs.writeText', path, 'x')).toMatch(/^INVALID_ARGUMENT path escapes/);
    }
    expect(readdirSync(at('outside'))).toEqual(['secret']);
    await expect(ask('fs.readText', 5)).rejects.toThrow('path must be a string');
  });

  it("never ends in the application's own data, not even by a folder that the user chose", async () => {
    const { at, state, outcome } = bench({ read: { root: 'userSelected', scope: [] } });
    expect(await outcome('fs.readText', 'data/store')).toMatch(/^NOT_FOUND no directory has been/);
    expect(await outcome('fs.requestDirectory')).toBeNull();
    // The folder chosen here contains `data`, so the application's files now lie inside the
    // plugin's own root and have to be protected there too.
    state.folder = at();
    expect(await outcome('fs.requestDirectory')).toMatchObject({ path: at() });
    // Succeeds with an empty scope and consent set to deny: choosing the folder was the agreement.
    expect(await outcome('fs.readText', 'outside/secret')).toBe('outside/secret');
    expect(await outcome('fs.readText', 'data/store')).toBe(
      'PERMISSION_DENIED path is reserved by the app',
    );
    // A listing leaves the reserved folder out instead of failing, and a search does the same.
    expect(await outcome('fs.list', '')).toEqual(
      ['outside', 'project'].map((name) => ({ name, path: name, isDirectory: true })),
    );
    expect(await outcome('fs.glob', '**/store')).toEqual([]);
  });

  it('begins in the project of the session for which a tool runs', async () => {
    const { call, ask } = bench();
    // `projectOfSession` maps this session to `outside`, so the relative path starts there and not
    // in the project on screen.
    Object.assign(call, { tool: { sessionId: 'other' } });
    expect(await ask('fs.readText', 'secret')).toBe('outside/secret');
  });
});

describe('a file that the manifest does not name', () => {
  it('is read or written when the user agrees', async () => {
    const { state, asked, log, at, outcome } = bench({
      write: { root: 'workspace', scope: ['out/**'] },
    });
    // The scope covers this path, so nobody is asked, and the missing folder `out/new` is created
    // on the way.
    expect(await outcome('fs.writeText', 'out/new/a.txt', 'text')).toBeUndefined();
    expect(asked).toEqual([]);
    expect(await outcome('fs.readText', 'docs/a.md')).toBe(
      'PERMISSION_DENIED the user refused read on docs/a.md',
    );
    expect(log.at(-1)).toEqual({ ok: false, errorCode: 'PERMISSION_DENIED', path: 'docs/a.md' });
    state.answer = 'once';
    expect(await outcome('fs.readText', 'docs/a.md')).toBe('project/docs/a.md');
    expect(asked.at(-1)).toEqual({ mode: 'read', path: at('project/docs/a.md'), reason: 'scope' });
  });

  it('is still the one that the user was asked about', async () => {
    const { at, state, outcome } = bench({});
    state.answer = 'once';
    // Swaps the file for a link to another one while the question is open. The agreement was for
    // the old file, so the read must fail even though the answer is yes.
    state.whileAsked = () => {
      rmSync(at('project/docs/a.md'));
      symlinkSync(at('project/src/b.ts'), at('project/docs/a.md'));
    };
    expect(await outcome('fs.readText', 'docs/a.md')).toMatch(/^PERMISSION_DENIED docs\/a.md was/);
  });
});

describe('deleting', () => {
  // With an empty scope, `own` is all that can spare a deletion the question.
  const own = {
    delete: { root: 'workspace', scope: [], own: true },
    write: { root: 'workspace', scope: ['*.txt'] },
  } as const;

  it('asks for all but what the plugin wrote itself, and nobody changed', async () => {
    const { at, asked, call, startRun, ask, outcome, write } = bench(own);
    const refused = /^PERMISSION_DENIED the user refused delete/;
    for (const name of ['a.txt', 'b.txt', 'c.txt', 'd.txt']) await ask('fs.writeText', name, 'x');
    // A new run of the same plugin: the record of written files must outlast the run that wrote
    // them, or the next deletion would be refused.
    Object.assign(call, { run: startRun() });
    expect(await outcome('fs.remove', 'a.txt')).toBeUndefined();

    // The same place, but somebody else's files: newer, older, and in place of a deleted one.
    const hour = Date.now() / 1000 - 3600;
    utimesSync(at('project/b.txt'), hour + 7200, hour + 7200);
    write('old');
    utimesSync(at('old'), hour, hour);
    // Renaming keeps the old modification time. The file now at `c.txt` is therefore older than
    // the plugin's write, so a check for newer times alone would miss it.
    renameSync(at('old'), at('project/c.txt'));
    write('project/a.txt');
    for (const name of ['a.txt', 'b.txt', 'c.txt']) {
      expect(await outcome('fs.remove', name)).toMatch(refused);
    }
    // One question for each refused file, and none for the first deletion of `a.txt`.
    expect(asked).toHaveLength(3);

    // A list of its own making gets the plugin nowhere.
    write(
      'data/plugins/data/notes/fs-write-ledger.json',
      JSON.stringify({ [at('project/b.txt')]: 1 }),
    );
    // The real lists lie in `data/written`; the one in the plugin's own data folder has no say.
    expect(await outcome('fs.remove', 'b.txt')).toMatch(refused);
  });

  it('stops after fifty files in a minute', async () => {
    const { asked, state, outcome, write, at } = bench({
      delete: { root: 'workspace', scope: ['heap/*'] },
    });
    for (let file = 0; file < 53; file++) write(`project/heap/${file}`);
    for (let file = 0; file < 50; file++) await outcome('fs.remove', `heap/${file}`);
    expect(asked).toEqual([]);
    // The 51st deletion in the window brings up the question. It is counted before the user
    // answers, so the refusal does not lower the count.
    expect(await outcome('fs.remove', 'heap/50')).toMatch(/^PERMISSION_DENIED the user refused/);
    expect(asked).toMatchObject([{ reason: 'rate' }]);
    state.answer = 'once';
    // Both start together, but the brake takes them one after the other. The first asks, and the
    // agreement clears the count; the second then counts as one and passes. That makes two
    // questions in all, with the refused one, and leaves only file 52.
    await Promise.all([50, 51].map((file) => outcome('fs.remove', `heap/${file}`)));
    expect(asked).toHaveLength(2);
    expect(readdirSync(at('project/heap'))).toEqual(['52']);
  });

  it('takes neither the root nor a folder with something in it', async () => {
    const { at, outcome } = bench({
      delete: { root: 'workspace', scope: ['docs', 'src/**', '*/..'] },
    });
    // The scope names `docs`, so consent is not what stops this; the contents do.
    expect(await outcome('fs.remove', 'docs')).toMatch(/refusing to remove a non-empty directory/);
    const all = bench({ delete: { root: 'userSelected', scope: [] } });
    all.state.folder = all.at('project');
    await all.ask('fs.requestDirectory');
    // `docs/..` resolves to the chosen folder itself, which must stay even where the user has
    // opened all of it to the plugin.
    expect(await all.outcome('fs.remove', 'docs/..')).toMatch(/cannot remove the root itself/);
    expect(existsSync(at('project/docs/a.md'))).toBe(true);
  });
});

it('lets the last of several texts win that are written at once', async () => {
  const { at, ask } = bench({ write: { root: 'workspace', scope: ['*.txt'] } });
  // The first text is twenty zeros, the last just `19`. Were writes to overlap or leave a longer
  // text's tail behind, the final content would show it.
  const texts = Array.from({ length: 20 }, (_, index) => String(index).repeat(20 - index));
  await Promise.all(texts.map((text) => ask('fs.writeText', 'a.txt', text)));
  expect(readFileSync(at('project/a.txt'), 'utf8')).toBe('19');
});

it('reads ranges of files, and waits for no pipe', async () => {
  const { at, ask, outcome } = bench();
  // From offset 8, 9 of the 17 bytes are left, so a length of 100 is cut to those.
  expect(await ask('fs.readRange', 'docs/a.md', 8, 100)).toEqual({
    bytes: new Uint8Array(Buffer.from('docs/a.md')),
    totalSize: 17,
  });
  // An offset past the end is no error: the length comes out negative, is raised to 0, and the
  // answer has no bytes but the true size.
  expect(await ask('fs.readRange', 'docs/a.md', 50, 4)).toMatchObject({ totalSize: 17 });
  // One byte above the limit of 8 * 1024 * 1024.
  expect(await outcome('fs.readRange', 'docs/a.md', 0, 8388609)).toMatch(/up to 8388608 bytes$/);
  // Opening a pipe for reading normally waits for a writer, so a handler without its check for
  // regular files would hang here. Needs a system that has `mkfifo`.
  execFileSync('mkfifo', [at('project/pipe')]);
  for (const name of ['fs.readText', 'fs.stat', 'fs.readPreview', 'fs.openDefault'] as const) {
    expect(await outcome(name, 'pipe')).toMatch(/^INVALID_ARGUMENT only files can be/);
  }
  expect(await outcome('fs.readRange', 'pipe', 0, 1)).toMatch(/^INVALID_ARGUMENT only files/);
});

it('opens files of the other folders of the project, as far as the manifest names them', async () => {
  const { at, write, opened, outcome, asked } = bench({
    read: { root: 'workspace', scope: ['*.md'] },
  });
  write('second/a.md');
  write('second/b.ts');
  await outcome('fs.openDefault', at('second/a.md'));
  expect(opened).toEqual([at('second/a.md')]);
  // The pattern is matched against the path within `second`, as the message shows. Unlike a read,
  // showing a file outside the scope is refused without a question.
  expect(await outcome('fs.reveal', at('second/b.ts'))).toBe(
    'PERMISSION_DENIED outside manifest.fs.read.scope: b.ts',
  );
  expect(asked).toEqual([]);

  // Each is a window on the user's screen.
  for (let count = 0; count < 30; count++) await outcome('fs.reveal', at('second/a.md'));
  // `a.md` was opened once before, so 19 of the 30 calls get through. The refused `b.ts` took no
  // place, as the count comes after the access check.
  expect(opened).toHaveLength(20);
  // Opening and revealing draw on the same allowance.
  expect(await outcome('fs.openDefault', at('second/a.md'))).toMatch(/^RATE_LIMITED/);
});

it('looks through a project without getting lost', async () => {
  const { at, write, ask, outcome } = bench({
    read: { root: 'workspace', scope: ['docs/**', 'loop/**'] },
  });
  write('project/docs/node_modules/x.md');
  write('project/docs/deep/c.md');
  write('project/docs/id_rsa');
  mkdirSync(at('project/loop'));
  // Each way through them would be a new one, for ever.
  for (const name of ['one', 'two', 'three']) symlinkSync(at('project'), at('project/loop', name));
  symlinkSync(at('outside'), at('project/docs/out'));
  expect(await ask('fs.glob', 'docs/**/*.md')).toEqual(['docs/a.md', 'docs/deep/c.md']);
  // The project has one real `a.md`, but the links offer it under endless names; the walk must end
  // with few matches.
  expect((await ask('fs.glob', '**/a.md')) as string[]).toHaveLength(2);
  // The key file, `node_modules` and the link that leads outside are left out, and folders come
  // without size or time.
  expect(await ask('fs.list', 'docs')).toEqual([
    { name: 'a.md', path: 'docs/a.md', isDirectory: false, size: 17, mtimeMs: expect.any(Number) },
    { name: 'deep', path: 'docs/deep', isDirectory: true },
  ]);
  expect(await outcome('fs.list', 'docs/out')).toMatch(/^INVALID_ARGUMENT path must stay inside/);
  expect(await outcome('fs.list', 'none')).toBe('NOT_FOUND cannot list none');
});

describe('a file that was dropped onto a page', () => {
  it('can be read until another one stands in its place', async () => {
    const { at, call, outcome, registerDroppedFile } = bench({});
    const path = at('outside/secret');
    await expect(registerDroppedFile(call, path, undefined)).rejects.toThrow(
      'was not dropped into',
    );
    await expect(registerDroppedFile(call, at('data/store'), at('data/store'))).rejects.toThrow(
      'dropped path is reserved by the app',
    );
    // The policy is empty and consent is denied, so the grant alone opens this file, though it
    // lies outside the project.
    const { grantId } = await registerDroppedFile(call, path, path);
    expect(await outcome('fs.stat', path, grantId)).toMatchObject({ size: 14 });
    // A grant holds for the one path it was given for, not for whatever the page names with it.
    expect(await outcome('fs.stat', at('project/.env'), grantId)).toMatch(/does not match the/);
    rmSync(path);
    // The path is still the granted one, but now leads to another file, so the grant must no
    // longer open it.
    symlinkSync(at('project/.env'), path);
    expect(await outcome('fs.readRange', path, 0, 9, grantId)).toBe(
      'PERMISSION_DENIED dropped file was replaced',
    );
  });
});
