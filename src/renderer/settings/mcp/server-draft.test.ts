/*
 * Checks the argument splitter and the server draft: quoting, the round trip from record to draft
 * and back, validation, suggested ids and the test for unencrypted addresses. The tables hold the
 * edge cases that a change to these rules must keep.
 */
import { expect, it } from 'vitest';
import { GLOBAL_SCOPE } from '#shared/projects';
import { joinCommandArgs, splitCommandArgs } from './command-args.ts';
import {
  emptyMcpDraft,
  isInsecureHttpUrl,
  mcpDraftFromRecord,
  mcpDraftToRecord,
  mcpIdFromName,
  validateMcpDraft,
} from './server-draft.ts';

// Quotes join what they touch, so `'a b'c` is one argument, "a bc". A lone `""` vanishes, and an
// unclosed quotation runs to the end of the line.
it.each([
  [`-y @upstash/context7-mcp`, ['-y', '@upstash/context7-mcp']],
  [`--root "harbor times" 'a b'c`, ['--root', 'harbor times', 'a bc']],
  [`--say='it "works"' "" x`, ['--say=it "works"', 'x']],
  [`--open "to the end`, ['--open', 'to the end']],
])('splits %s', (line, args) => {
  expect(splitCommandArgs(line)).toEqual(args);
});

it('keeps every argument when a server is opened and saved unchanged', () => {
  const quoted = ['-y', 'harbor times', `it's "so"`, `"`, `'`, `a\tb`, 'C:\\x\\'];
  expect(splitCommandArgs(joinCommandArgs(quoted))).toEqual(quoted);
  // The empty argument is added only now, because splitting drops empty pieces and a line cannot
  // carry it. The draft's round trip must still keep it, with the stored server passed as the
  // third argument.
  const args = [...quoted, ''];
  const server = {
    id: 'log',
    label: 'Log',
    enabled: true,
    scope: GLOBAL_SCOPE,
    transport: 'stdio' as const,
    command: 'uvx',
    args,
    env: { TOKEN: ' as typed ' },
  };
  expect(mcpDraftToRecord(mcpDraftFromRecord(server), GLOBAL_SCOPE, server)).toEqual(server);
});

it('saves nothing of the other transport', () => {
  const draft = {
    ...emptyMcpDraft,
    id: 'a',
    transport: 'http' as const,
    url: ' https://a.example ',
  };
  // The default lets `args` be read from either transport's record. It may be missing or
  // undefined, whereas `command` must not exist as a key at all.
  const { args, ...rest } = { args: undefined, ...mcpDraftToRecord(draft, GLOBAL_SCOPE) };
  expect(args).toBeUndefined();
  expect(rest).toMatchObject({ label: 'a', url: 'https://a.example', headers: {} });
  expect(rest).not.toHaveProperty('command');
});

// The rows follow the order of the checks: id, then command or address. "Tides" passes as an id,
// so its blank command is reported, and plain HTTP to a private address is no error here.
it.each([
  [{}, 'errorId'],
  [{ id: '1st' }, 'errorIdShape'],
  [{ id: 'Tide.tables' }, 'errorIdShape'],
  [{ id: 'Tides', command: ' ' }, 'errorCommand'],
  [{ id: 'tides', command: '../run' }, 'errorCommandDots'],
  [{ id: 'tides', transport: 'http' }, 'errorUrl'],
  [{ id: 'tides', transport: 'http', url: 'tides' }, 'errorUrlShape'],
  [{ id: 'tides', transport: 'http', url: 'ftp://tides.example' }, 'errorUrlScheme'],
  [{ id: 'tides', transport: 'http', url: 'http://10.0.0.2/mcp' }, undefined],
] as const)('finds the first problem of %j', (fields, problem) => {
  expect(validateMcpDraft({ ...emptyMcpDraft, ...fields })).toBe(
    problem && `extensions.mcp.${problem}`,
  );
});

// A name that would give an id starting with a digit, or that has no usable letters, yields no
// suggestion.
it.each([
  ['Tide tables!', 'tide-tables'],
  ['2 harbours', ''],
  ['潮汐', ''],
])('suggests for "%s" the id "%s"', (name, id) => {
  expect(mcpIdFromName(name)).toBe(id);
});

// "127.example.com" only looks like a loopback address; it is an ordinary host name and counts as
// open.
it.each([
  ['http://127.0.0.1:8700/mcp', false],
  ['http://[::1]/mcp', false],
  ['https://10.0.4.12/mcp', false],
  ['http://10.0.4.12/mcp', true],
  ['http://127.example.com/mcp', true],
])('%s can be read by others: %s', (address, isOpen) => {
  expect(isInsecureHttpUrl(address)).toBe(isOpen);
});
