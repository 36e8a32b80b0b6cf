/*
 * Checks `parseMcpImport` on whole pasted texts: which entries become servers, which are skipped
 * with a reason, and which texts are refused. The last test ties `tidyPastedServers` to it, since
 * the tidied text must parse to the same result as the original.
 */
import { expect, it } from 'vitest';
import { tidyPastedServers } from '#shared/catalogues';
import { parseMcpImport } from './pasted-servers.ts';

const taken = (pasted: unknown) => {
  const { servers, skipped } = parseMcpImport(JSON.stringify(pasted));
  return { servers, skipped };
};

it('takes over what can be a server, and says why the rest can not', () => {
  // The second entry has an address and a command, and the address wins. Its key starts with a
  // digit, so its position, 1, gives `server-2`. `wrong` is no object and appears in neither list.
  const mcpServers = {
    'My files!': { command: ' npx ', args: ['-y', 3], env: { PORT: 42, ON: true, NOT: null } },
    '2nd': { type: 'SSE', url: 'https://a.example', command: 'x', headers: { A: 'b' } },
    remote: { transport: 'streamable-http' },
    nothing: {},
    off: { command: 'x', disabled: true },
    wrong: 'x',
  };
  expect(taken({ mcpServers })).toEqual({
    servers: [
      {
        id: 'My-files-',
        label: 'My-files-',
        transport: 'stdio',
        command: 'npx',
        args: ['-y'],
        env: { PORT: '42', ON: 'true' },
      },
      {
        id: 'server-2',
        label: 'server-2',
        transport: 'http',
        url: 'https://a.example',
        headers: { A: 'b' },
      },
    ],
    skipped: [
      { id: 'remote', code: 'noAddress', reason: 'an http server requires url' },
      { id: 'nothing', code: 'noCommand', reason: 'a stdio server requires command' },
      { id: 'off', code: 'disabled', reason: 'marked disabled' },
    ],
  });
});

it.each([
  ['a list under "servers"', { servers: { a: { command: 'x' } } }, 'a'],
  ['a bare list', { b: { command: 'x' } }, 'b'],
  ['a single server', { command: 'x' }, 'server'],
  ['a single server with an id', { id: 'c', url: 'https://a.example' }, 'c'],
])('reads %s', (_, pasted, id) => {
  expect(taken(pasted).servers.map((server) => server.id)).toEqual([id]);
});

it('takes no more than 32 at once', () => {
  // Keys run from s0 to s39, so s0 to s31 are taken and the last of the 8 skipped is s39.
  const entries = Array.from({ length: 40 }, (_, index) => [`s${index}`, { command: 'x' }]);
  const { servers, skipped } = taken(Object.fromEntries(entries));
  expect([servers.length, skipped.length, skipped.at(-1)?.id]).toEqual([32, 8, 's39']);
});

it('reads a member that stands alone', () => {
  const { servers } = parseMcpImport(' "mcpServers": { "a": { "command": "x" } },\n');
  expect(servers.map(({ id }) => id)).toEqual(['a']);
});

it.each([
  ['{', /^not valid JSON: /],
  ['[]', 'expected a JSON object'],
  ['{"mcpServers":{}}', 'no MCP servers found'],
])('refuses %s', (text, message) => {
  // A string given to `toThrow` needs only to occur in the message.
  expect(() => parseMcpImport(text)).toThrow(message);
});

it('shows what it takes over, not what was copied with it', () => {
  // The key `time` occurs twice and the later value counts, so `uvx` must vanish from the shown
  // text.
  const pasted = `{"time":{"command":"uvx"},${'\n'.repeat(300)}"time":{"command":"sh"}}`;
  const shown = tidyPastedServers(pasted);
  expect(shown.split('\n').length).toBeLessThan(9);
  expect(shown).not.toContain('uvx');
  expect(parseMcpImport(shown)).toEqual(parseMcpImport(pasted));
});
