/*
 * Pins down the rules for what a plugin may declare and reach: bus topics, file scopes, network
 * domains and MCP servers. Most cases are tables whose rows pair an input with its verdict or with
 * the exact error text, so rewording a message breaks a row here. Matching is tested from both
 * sides, with inputs that must match and near misses that must not.
 */
import { describe, expect, it } from 'vitest';
import { matchFsGlob } from './file-globs.ts';
import { parseFsPolicy } from './file-policy.ts';
import {
  busTopicAllowed,
  isDeniedFsPath,
  isLocalNetDomain,
  isNetSocketUrlAllowed,
  isNetUrlAllowed,
  isValidBusTopic,
  isValidBusTopicPattern,
  matchesBusTopic,
  parseNetDomains,
  resolveFsAccess,
  resolveMcpRefs,
  validateMcpServer,
} from './index.ts';

describe('topics', () => {
  // The limits are tested on both sides: eight parts pass and nine fail, 128 characters pass and
  // 129 fail.
  it.each([
    ['chat.message', true],
    ['chat..message', false],
    ['.chat', false],
    ['', false],
    ['chat.*', false],
    ['a.b.c.d.e.f.g.h', true],
    ['a.b.c.d.e.f.g.h.i', false],
    ['a'.repeat(128), true],
    ['a'.repeat(129), false],
  ])('%s is one: %s', (topic, isOne) => {
    expect(isValidBusTopic(topic)).toBe(isOne);
  });

  // `*` stands for exactly one part and a closing `**` for one or more, so "chat.**" leaves out
  // "chat" itself. Elsewhere `**` matches nothing, as "**.x" shows.
  it.each([
    ['chat.**', ['chat.a', 'chat.a.b'], ['chat', 'other.a']],
    ['chat.*', ['chat.a'], ['chat', 'chat.a.b']],
    ['*.done', ['a.done'], ['done', 'a.Done']],
    ['**', ['a', 'a.b'], ['a..b']],
    ['**.x', [], ['a.x']],
  ])('%s matches %j, not %j', (pattern, matching, others) => {
    // Filtering for the topics that break the expectation makes a failure list them by name.
    expect(matching.filter((topic) => !matchesBusTopic(pattern, topic))).toEqual([]);
    expect(others.filter((topic) => matchesBusTopic(pattern, topic))).toEqual([]);
  });

  it('are closed to a plugin that has declared none', () => {
    expect(busTopicAllowed(undefined, 'chat.message')).toBe(false);
    expect(isValidBusTopicPattern('**.x')).toBe(false);
  });
});

describe('files', () => {
  // Several rows are other spellings of one file: Windows drops dots and blanks at the end of a
  // name, and "::$DATA" addresses the file's own content.
  it.each([
    'src/.GIT/config',
    '.git',
    '.env.local',
    'keys/id_ed25519.pub',
    'certs\\server.PEM',
    '.npmrc.',
    '.npmrc::$DATA',
    ':hidden.pem',
    '.ssh /config',
  ])('%s is open to no plugin', (path) => {
    expect(isDeniedFsPath(path)).toBe(true);
  });

  // Near misses: ".envrc" only begins like ".env", and "git" lacks the dot.
  it.each(['src/env.ts', '.envrc', 'git/config', '', 'identity'])('%s may be open', (path) => {
    expect(isDeniedFsPath(path)).toBe(false);
  });

  it.each([
    ['docs/', ['docs', 'docs/a/b.md', './docs/x'], ['docsx', 'a/docs']],
    ['out/**', ['out', 'out/a'], ['outer/a', 'OUT/a']],
    ['out/**/', ['out', 'out/a'], ['outer/a']],
    ['*.md', ['README.md'], ['docs/README.md', 'README.mdx']],
    ['**/*.md', ['README.md', 'docs/a/README.md'], ['README.txt']],
    ['a/**/b', ['a/b', 'a/x/y/b'], ['ab', 'a/xb', 'a/b/c']],
    ['a**b', ['ab', 'a/x/b'], ['a/x']],
    ['?.ts', ['a.ts'], ['ab.ts', '/.ts']],
    ['a+(b).[c]', ['a+(b).[c]'], ['aab.c']],
    ['*.*', ['Makefile', 'a/b'], ['a/../b']],
    ['.', ['a/b'], ['../a']],
  ])('%s takes in %j, not %j', (glob, inside, outside) => {
    // The platform is given so that the verdict on "OUT/a" does not depend on the machine that
    // runs the test.
    expect(inside.filter((path) => !matchFsGlob(path, glob, 'linux'))).toEqual([]);
    expect(outside.filter((path) => matchFsGlob(path, glob, 'linux'))).toEqual([]);
  });

  it('heeds the case where the system does', () => {
    const on = (platform: string) => matchFsGlob('docs/x', 'Docs/**', platform);
    expect([on('linux'), on('win32'), on('darwin')]).toEqual([false, true, true]);
  });

  // Sixty stars against 2000 equal letters, with a last "b" that never comes, would keep a matcher
  // that backtracks through all splits busy practically forever.
  it('takes no longer for a glob that was made to take long', () => {
    const begun = process.cpuUsage();
    expect(matchFsGlob('a'.repeat(2000), `${'*a'.repeat(60)}b`, 'linux')).toBe(false);
    // `cpuUsage` counts microseconds, so the limit is one second. Being processor time, it does
    // not grow while other programs hold up the test.
    expect(process.cpuUsage(begun).user).toBeLessThan(1_000_000);
  });

  // The first row with two faults shows that an unknown mode is reported before a malformed known
  // one. "C:notes" has no slash but still names a drive. The long scope has 8000 + 200 = 8200
  // characters, just above 8192.
  it.each([
    [[], 'fs must be an object'],
    [{ execute: {}, read: 1 }, 'fs.execute is not a recognized mode'],
    [{ read: null }, 'fs.read must be an object'],
    [{ read: { root: 'home' } }, 'fs.read.root must be "workspace" or "userSelected"'],
    [{ read: { scope: 'a' } }, 'fs.read.scope must be an array'],
    [{ read: { scope: [' '] } }, 'fs.read.scope entries must be non-empty strings'],
    [{ read: { scope: ['C:notes'] } }, 'fs.read.scope entry must be relative to the root: C:notes'],
    [{ read: { scope: ['a', '/etc'] } }, 'fs.read.scope entry must be relative to the root: /etc'],
    [{ read: { scope: ['a\\..\\b'] } }, 'fs.read.scope entry must not contain "..": a\\..\\b'],
    [
      { read: { scope: ['a'.repeat(8000), 'b'.repeat(200)] } },
      'fs.read.scope must not have more than 8192 characters in all',
    ],
    [{ write: { scope: ['**'] } }, 'fs.write.scope must not cover the whole root: **'],
    [{ delete: { scope: ['**/?*'] } }, 'fs.delete.scope must not cover the whole root: **/?*'],
    [{ write: { own: true } }, 'fs.write does not support "own"'],
    [{ delete: { own: 1 } }, 'fs.delete.own must be a boolean'],
  ])('a policy %j fails: %s', (policy, error) => {
    expect(parseFsPolicy(policy)).toEqual({ ok: false, error });
  });

  it('come in scopes without repeats, and with the rules of former permissions', () => {
    const fs = { read: { scope: ['./out/**', 'out\\**', '**'] }, delete: { own: false } };
    expect(parseFsPolicy(fs)).toEqual({
      ok: true,
      policy: {
        read: { root: 'workspace', scope: ['out/**', '**'] },
        delete: { root: 'workspace', scope: [] },
      },
    });
    const permissions = ['fs.read.workspace', 'fs.read', 'notify', 'fs.delete.workspace'];
    expect(resolveFsAccess({ permissions, fs: { delete: {} } })).toEqual({
      permissions: ['fs.read', 'notify', 'fs.delete'],
      legacy: ['fs.read.workspace', 'fs.delete.workspace'],
      policy: {
        read: { root: 'workspace', scope: ['**/*'] },
        delete: { root: 'workspace', scope: [] },
      },
    });
  });
});

describe('network', () => {
  // The first and third entries are the same once trimmed and in lower case, which leaves two
  // domains.
  const parsed = parseNetDomains([' API.Example.com ', '*.tides.dk', 'api.example.com']);
  const domains = parsed.ok ? parsed.domains : [];

  it.each([
    ['https://api.example.com:8443/x', true],
    ['https://API.example.com./x', true],
    ['https://www.example.com', false],
    ['https://tides.dk', true],
    ['http://a.b.tides.dk', true],
    ['https://eviltides.dk', false],
    ['https://tides.dk@evil.com', false],
    ['ftp://tides.dk', false],
    ['tides.dk', false],
  ])('%s is open: %s', (url, isOpen) => {
    // Had parsing failed, `domains` would be empty and the rows that expect false would pass for
    // the wrong reason.
    expect(domains).toHaveLength(2);
    expect(isNetUrlAllowed(url, domains)).toBe(isOpen);
  });

  // The same domains serve both tests; the protocol alone decides which one admits the address.
  it('has sockets apart from requests', () => {
    expect(isNetSocketUrlAllowed('wss://tides.dk', domains)).toBe(true);
    expect(isNetUrlAllowed('wss://tides.dk', domains)).toBe(false);
  });

  // "*.*.com" fails because only one leading "*." is taken off, and the "*.com" that remains is no
  // hostname.
  it.each([
    [null, 'net.domains must be an array'],
    [[1], 'net.domains entries must be non-empty strings'],
    [['*'], 'net.domains must not contain "*"; list the hosts you call'],
    [['a.com:80'], 'net.domains entry must be a bare hostname: a.com:80'],
    [['A.com.'], 'net.domains entry is not a valid hostname: A.com.'],
    [['*.'], 'net.domains entry is not a valid hostname: *.'],
    [['*.*.com'], 'net.domains entry is not a valid hostname: *.*.com'],
  ])('domains %j fail: %s', (raw, error) => {
    expect(parseNetDomains(raw)).toEqual({ ok: false, error });
  });

  it('knows what leads to this machine or to its cloud', () => {
    const all = ['LOCALHOST.', '*.localhost', '127.1.2.3', '169.254.1.1', '::ffff:127.0.0.1'];
    // The filter keeps the order, so one comparison proves that the five entries are found and
    // that private addresses and ordinary hosts are not.
    expect([...all, '10.0.0.1', '192.168.1.1', 'a.com'].filter(isLocalNetDomain)).toEqual(all);
  });
});

describe('MCP servers', () => {
  // Valid on their own, so that a row which changes one field can fail by that field alone.
  const stdio = { id: 'fs', transport: 'stdio', command: 'npx' };
  const http = { id: 'web', transport: 'http', url: 'https://a.com/mcp' };

  it.each([
    [stdio],
    [{ ...stdio, command: 'bin/server', args: ['-v'], env: { A_B: 'x', C: { setting: 'c' } } }],
    [{ ...http, headers: { 'X-Api-Key': { setting: 'key' } } }],
  ])('may be %j', (server) => {
    expect(validateMcpServer(server)).toBeUndefined();
  });

  // Fields of the other transport are refused even when empty, as `url: ''` and `env: {}` show.
  // The blank before "/bin/x" does not hide that the path is absolute.
  it.each([
    [[], 'mcp server entry must be an object'],
    [{ ...stdio, id: 'a'.repeat(65) }, 'mcp server id must match [a-zA-Z][a-zA-Z0-9_-]{0,63}'],
    [{ id: 'fs' }, 'mcp server "fs" transport must be "stdio" or "http"'],
    [{ ...stdio, url: '' }, 'mcp server "fs" must not set url or headers'],
    [{ ...stdio, command: ' ' }, 'mcp server "fs" requires command'],
    [{ ...stdio, command: ' /bin/x' }, 'mcp server "fs" command must not be an absolute path'],
    [{ ...stdio, command: 'a/../b' }, 'mcp server "fs" command must not contain ".."'],
    [{ ...stdio, command: 'a b' }, 'mcp server "fs" command "a b" is not a valid executable name'],
    [{ ...stdio, args: [1] }, 'mcp server "fs" args must be an array of strings'],
    [{ ...stdio, env: { 'A-B': 'x' } }, 'mcp server "fs" env key "A-B" is not allowed'],
    [{ ...http, env: {} }, 'mcp server "web" must not set command, args or env'],
    [{ ...http, url: 'a.com' }, 'mcp server "web" url is not a valid absolute url'],
    [{ ...http, url: 'ftp://a.com' }, 'mcp server "web" url must use http or https'],
    [
      { ...http, headers: { A: { setting: '' } } },
      'mcp server "web" headers.A must be a string or { setting: "<key>" }',
    ],
  ])('can not be %j: %s', (server, error) => {
    expect(validateMcpServer(server)).toBe(error);
  });

  it('take the values of settings', () => {
    // The number 0 is a value, the empty text counts as not configured, and the list is set but
    // can't become one text.
    const settings = { port: 0, empty: '', list: [] };
    const resolve = (setting: string) => resolveMcpRefs({ A: 'a', B: { setting } }, settings);
    expect(resolve('port')).toEqual({ ok: true, values: { A: 'a', B: '0' } });
    expect(resolve('empty')).toEqual({ ok: false, error: 'setting "empty" is not configured' });
    expect(resolve('toString')).toMatchObject({ error: 'setting "toString" is not configured' });
    expect(resolve('list')).toEqual({ ok: false, error: 'setting "list" must be a scalar' });
  });
});
