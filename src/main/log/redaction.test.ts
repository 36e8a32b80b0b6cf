import { homedir } from 'node:os';
import process from 'node:process';
import { expect, it } from 'vitest';
import { maskSecrets, redactPath, redactString } from './redaction.ts';
import { redactValue } from './values.ts';

const roots = [
  { path: '/home/u', label: '<home>' },
  { path: '/home/u/.wexa-desktop', label: '<data-dir>' },
  { path: '/home/u/.wexa-desktop/logs', label: '<log-dir>' },
];
const X = '***REDACTED***';
const token = 'a1b2c3d4e5f6';

it.each([
  ['escapes', '\u001b[1;31mred\u001b[0m', 'red'],
  [
    'a password in an address',
    'GET https://u:p/w@host/x failed',
    'GET https://***:***@host/x failed',
  ],
  ['a proxy of another scheme', 'socks5://u:pw@host:1080', 'socks5://***:***@host:1080'],
  [
    'a token as the only user part',
    `clone https://${token}@host/x.git`,
    'clone https://***@host/x.git',
  ],
  ['an @ behind the host', 'https://host/@scope?by=a@b', 'https://host/@scope?by=a@b'],
  ['a bearer token', `sent Bearer ${token} twice`, `sent Bearer ${X} twice`],
  ['a short word after bearer', 'bearer of news', 'bearer of news'],
  ['prose is not spared', 'basic configuration', `basic ${X}`],
  ['an assignment', 'password = hunter2; retry=1', `password = ${X}; retry=1`],
  ['a variable of the environment', `MY_API_KEY=${token} node`, `MY_API_KEY=${X} node`],
  ['a quoted value', 'password="two words", user="me"', `password="${X}", user="me"`],
  ['a member of JSON', '{"password":"a\\"b","port":1}', `{"password":"${X}","port":1}`],
  [
    'JSON inside JSON',
    '{\\"token\\":\\"a b\\",\\"port\\":1}',
    `{\\"token\\":\\"${X}\\",\\"port\\":1}`,
  ],
  ['a value that was cut off', '{"secret":"two wor', `{"secret":"${X}`],
  ['every cookie', 'Cookie: a=1; b=2, c=3\nnext', `Cookie: ${X}\nnext`],
  ['any scheme of a header', `authorization: Custom id ${token}`, `authorization: ${X}`],
  [
    'a quoted header',
    `{ authorization: 'Custom ${token}', port: 1 }`,
    `{ authorization: '${X}', port: 1 }`,
  ],
  ['a token by its shape', `used ghp_${token} and sk-${token}.`, `used ${X} and ${X}.`],
  [
    'a key of a cloud',
    `AWS_SECRET_ACCESS_KEY=${token}/x AKIAIOSFODNN7EXAMPLE`,
    `AWS_SECRET_ACCESS_KEY=${X} ${X}`,
  ],
  ['another word for it', 'passwd=hunter2; passphrase: x', `passwd=${X}; passphrase: ${X}`],
  [
    'a key in a sentence',
    `Incorrect API key provided: ab-${token}.`,
    `Incorrect API key provided: ${X}`,
  ],
  ['a key of the service', `tess-${token} is unknown`, `${X} is unknown`],
  [
    'an option of a command',
    'tool --db-password hunter2 --token --x',
    `tool --db-password ${X} --token --x`,
  ],
  ['a signed token', 'id eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0In0.dozjgNryP4J.', `id ${X}.`],
  [
    'a signed address',
    'https://host/a?X-Amz-Signature=ab12&page=2',
    `https://host/a?X-Amz-Signature=${X}&page=2`,
  ],
  ['a short name of a password', 'DB_PASS=hunter2 pwd=x;', `DB_PASS=${X} pwd=${X};`],
  ['a folder that is called like one', 'PWD=~ pass: 12, bypass=1', 'PWD=~ pass: 12, bypass=1'],
  ['an element', '<db.password>two words</db.password>', `<db.password>${X}</db.password>`],
  [
    'a line of .netrc',
    'machine host login me password hunter2',
    `machine host login me password ${X}`,
  ],
  [
    'the user of a request',
    'curl -u me:hunter2 x; docker run -u 0:0',
    `curl -u me:${X} x; docker run -u 0:0`,
  ],
  [
    'the sign-in of a registry',
    '{"auths":{"host":{"auth":"bWU6cHc="}}}',
    `{"auths":{"host":{"auth":"${X}"}}}`,
  ],
  ['a session', 'X-Auth-Session: ab12', `X-Auth-Session: ${X}`],
  ['a cookie by its name', 'new_api_refresh=ab12; Secure', `new_api_refresh=${X}; Secure`],
  [
    'words that only look alike',
    'tokens: 5, task-based, monkey=banana',
    'tokens: 5, task-based, monkey=banana',
  ],
  ['the longest root', '/home/u/.wexa-desktop/logs/app', '<log-dir>/app'],
  ['a root', 'open "/home/u/src/notes.txt"', 'open "<home>/src/notes.txt"'],
  ['a neighbour of a root', '/home/u2/x', '<local-path>'],
  ['other paths', 'from=/opt/tool (C:\\x\\y) /', 'from=<local-path> (<local-path>) <local-path>'],
])('%s', (_, text, safe) => {
  expect(redactString(text, { roots })).toBe(safe);
  expect(redactString(safe, { roots })).toBe(safe);
});

it('cuts what is left, not what was there', () => {
  expect(redactString('x'.repeat(600))).toBe(`${'x'.repeat(512)}…[truncated 88 chars]`);
  expect(redactString(`${'/long'.repeat(200)} x`)).toBe('<local-path> x');
});

it.each([
  '://a:',
  'eyJaaaaaaaa-',
  '--a-',
  'api key a ',
  '-----BEGIN PRIVATE KEY-----\n',
  'machine a login ',
  ' -u a',
  '<a',
  '"auth":"',
  'refresh',
  '\\',
])('is done with a long line of %j before anyone notices', (part) => {
  const begun = process.cpuUsage();
  maskSecrets(part.repeat(100_000));
  expect(process.cpuUsage(begun).user).toBeLessThan(2_000_000);
});

it('searches no more of a text than anybody will read', () => {
  const text = '-eyJ'.repeat(5_000_000);
  const begun = process.cpuUsage();
  expect(redactString(text)).toBe(`${text.slice(0, 512)}…[truncated 19999488 chars]`);
  expect(process.cpuUsage(begun).user).toBeLessThan(1_000_000);
});

it.each([
  ['/srv/my project/x', '<local-path>'],
  ['/home/u/my project/x', '<home>/my project/x'],
  ['src/x', 'src/x'],
])('the path %s is written as %s', (path, safe) => {
  expect(redactPath(path, { roots })).toBe(safe);
});

it('masks members by name and bounds depth, length and cycles', () => {
  const shared = { ok: true };
  const value: Record<string, unknown> = {
    apiKey: 1,
    inputTokens: 5,
    cwd: '/srv/my x',
    projectPath: `${homedir()}/my x`,
    error: new Error('password=x'),
    twice: [shared, shared],
    deep: { 2: { 3: { 4: { 5: {} } } } },
    items: Array.from({ length: 40 }, (_, index) => index),
    members: Object.fromEntries(Array.from({ length: 50 }, (_, index) => [`m${index}`, index])),
  };
  value.self = value;
  const safe = redactValue(value) as { items: unknown[] };
  expect(safe).toMatchObject({
    apiKey: X,
    inputTokens: X,
    cwd: '<local-path>',
    projectPath: '<home>/my x',
    error: `password=${X}`,
    twice: [shared, shared],
    deep: { 2: { 3: { 4: { 5: '[DepthLimited]' } } } },
    self: '[Circular]',
    members: { m47: 47, _omittedFields: 2 },
  });
  expect(safe.items).toHaveLength(33);
  expect(safe.items[32]).toBe('[8 items omitted]');
});
