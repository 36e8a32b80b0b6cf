/*
 * Checks the way from a configured command to a started process: which commands a policy lets
 * through, which program and arguments they become, and on which PATH they are looked for. Launch
 * plans and the npm search run against a described computer, whose platform, variables, home and
 * files are plain values, so Windows cases run on other systems, too. The command policy and the
 * lookup path follow the rules of the system that runs the tests.
 */
import { resolve } from 'node:path';
import { describe, expect, it } from 'vitest';
import { resolveMcpCommand } from './command.ts';
import { userLookupPath } from './environment.ts';
import { findNpm } from './npm.ts';
import type { Environment } from './programs.ts';
import { quoteWindowsCmdArg, resolveMcpStdioLaunch } from './stdio-launch.ts';

const CLI = 'node_modules\\npm\\bin\\npm-cli.js';

describe('what may run', () => {
  // The expected paths go through `resolve` as well, since on Windows it puts a drive before them.
  it.each([
    ['a name that the system knows', 'npx', 'npx'],
    ['a program of the plugin', 'bin/server', resolve('/plugins/notes/bin/server')],
    ['a whole path into the plugin', '/plugins/notes/server', resolve('/plugins/notes/server')],
  ])('of a plugin: %s', (_, command, path) => {
    expect(resolveMcpCommand('/plugins/notes', command)).toBe(path);
  });

  // `./` is the folder itself, not a program in it. `../notes-2/server` becomes
  // `/plugins/notes-2/server`, which begins with `/plugins/notes`, so only the separator at the
  // end of the compared prefix keeps it out.
  it.each(['./', '../notes-2/server', '/usr/bin/env', 'bin/../../../server'])(
    'of a plugin, not: %s',
    (command) => {
      expect(() => resolveMcpCommand('/plugins/notes', command)).toThrow(
        `mcp command escapes the plugin directory: ${command}`,
      );
    },
  );

  it('of the user is a name or a whole path', () => {
    const find = (command: string) => resolveMcpCommand('/home/me', command, 'trusted');
    expect(find('/usr/local/bin/server')).toBe('/usr/local/bin/server');
    expect(() => find('bin/server')).toThrow('must be a name or an absolute path: bin/server');
    // This path is absolute, so nothing but the check for ".." can refuse it.
    expect(() => find('/opt/../etc/server')).toThrow('must not contain ".."');
  });
});

/** Starts "one two" on a computer that has these files. */
function launch(command: string, files: string[], env: Environment, platform = 'linux') {
  return resolveMcpStdioLaunch(
    command,
    ['one', 'two'],
    { PATH: env.PATH ?? '' },
    {
      platform,
      env,
      home: platform === 'win32' ? 'C:\\Users\\me' : '/home/me',
      files: { isFile: (path) => files.includes(path), realpath: (path) => path },
    },
  );
}

describe('how it is started', () => {
  const PATH = '/usr/bin:/opt/node/bin';

  // Each row holds a title, the command, the files that exist, and the expected command with its
  // arguments. For yarn, `/usr/bin` comes first on PATH but has no node beside it.
  it.each([
    [
      'npx runs without a command shell where its script is found',
      'npx',
      ['/opt/node/bin/node', '/opt/node/lib/node_modules/npm/bin/npx-cli.js'],
      ['/opt/node/bin/node', '/opt/node/lib/node_modules/npm/bin/npx-cli.js', 'one', 'two'],
    ],
    [
      'yarn is the one beside Node.js, not the first on PATH',
      'yarn',
      ['/opt/node/bin/node', '/opt/node/bin/yarn', '/usr/bin/yarn'],
      ['/opt/node/bin/yarn', 'one', 'two'],
    ],
    [
      'Node.js is found where a version manager keeps it',
      'node',
      ['/home/me/.volta/bin/node'],
      ['/home/me/.volta/bin/node', 'one', 'two'],
    ],
    [
      'a whole path means this program',
      '/opt/old/node',
      ['/opt/old/node', '/opt/node/bin/node'],
      ['/opt/old/node', 'one', 'two'],
    ],
    [
      'uvx is a command of uv where it is missing',
      'uvx',
      ['/home/me/.local/bin/uv'],
      ['/home/me/.local/bin/uv', 'tool', 'run', 'one', 'two'],
    ],
    ['what nobody finds stays as it is', 'server', [], ['server', 'one', 'two']],
  ])('%s', (_, command, files, started) => {
    const plan = launch(command, files, { PATH });
    expect([plan.command, ...plan.args]).toEqual(started);
  });

  it('puts the folder of the program first, where the server looks for others', () => {
    const { env } = launch('node', ['/home/me/.volta/bin/node'], { PATH });
    expect(env.PATH).toBe(`/home/me/.volta/bin:${PATH}`);
    // A folder that is on PATH already is neither repeated nor moved to the front.
    expect(launch('node', ['/opt/node/bin/node'], { PATH }).env.PATH).toBe(PATH);
  });

  it('runs scripts of Windows through its interpreter', () => {
    const env = { Path: 'C:\\node', ComSpec: 'C:\\cmd.exe' };
    const files = ['C:\\node\\node.exe', 'C:\\node\\npx.cmd'];
    // With `/s`, cmd.exe strips the outermost quotes and runs the rest as it stands; verbatim
    // arguments keep Node.js from adding quotes of its own.
    expect(launch('npx', files, env, 'win32')).toMatchObject({
      command: 'C:\\cmd.exe',
      args: ['/d', '/s', '/c', '"C:\\node\\npx.cmd one two"'],
      windowsHide: true,
      windowsVerbatimArguments: true,
    });
    const plan = launch('node', files, env, 'win32');
    expect(plan).toMatchObject({ command: 'C:\\node\\node.exe', windowsHide: true });
    // The stdio transport reads this flag, too: with it, stderr that is not valid UTF-8 is decoded
    // as GBK.
    expect(plan).not.toHaveProperty('windowsVerbatimArguments');
  });

  // A backslash at the end is doubled only where a closing quote follows, which it would escape
  // otherwise. `%cd:~,%` expands to nothing, so the percent sign before it stays literal and
  // `%20b` arrives unexpanded.
  it.each([
    ['', '""'],
    ['plain\\', 'plain\\'],
    ['a&b', '"a&b"'],
    ['say "hi"', '"say ""hi"""'],
    ['C:\\My Files\\', '"C:\\My Files\\\\"'],
    ['a%20b', '"a%%cd:~,%20b"'],
  ])('quotes %s for Windows', (argument, quoted) => {
    expect(quoteWindowsCmdArg(argument)).toBe(quoted);
  });
});

// Without the script beside node.exe, npm itself must end in `.exe`; `npm.cmd` alone therefore
// gives undefined.
it.each([
  ['that of an installation, by its script', ['node.exe', 'npm.cmd', CLI], ['node.exe', CLI]],
  ['that of a version manager, by itself', ['node.exe', 'npm.exe'], ['npm.exe']],
  ['none that only a command shell could start', ['npm.cmd'], undefined],
])('finds the npm of Windows: %s', async (_, names, started) => {
  const inFolder = (name: string) => `C:\\tools\\${name}`;
  const files = names.map(inFolder);
  const npm = await findNpm(undefined, {
    platform: 'win32',
    env: { Path: 'C:\\tools' },
    home: 'C:\\Users\\me',
    files: { isFile: (path) => files.includes(path), realpath: (path) => path },
  });
  expect(npm && [npm.command, ...npm.args]).toEqual(started?.map(inFolder));
});

// On Windows the inherited path is returned unchanged, so there is no order to check.
it.skipIf(process.platform === 'win32')(
  "looks for programs in the order of the user's terminal",
  () => {
    const folders = userLookupPath('/b:/c', '/a:/b').split(':');
    // Only both ends are compared, because the usual folders that exist on this computer stand
    // between them.
    expect(folders.slice(0, 2)).toEqual(['/a', '/b']);
    expect(folders.at(-1)).toBe('/c');
    expect(folders.filter((folder) => folder === '/b')).toHaveLength(1);
  },
);
