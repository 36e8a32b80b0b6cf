import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { DEFAULT_MARKET_SOURCE, type McpMarketSource } from '#shared/catalogues';
import { PublicNetworkPolicyError } from '#shared/network';
import { createReadPublic } from './read-public.ts';
import { createMcpMarketAggregator } from './server-market.ts';
import { mapRegistryServer } from './server-records.ts';
import { createSkillMarketAggregator } from './skill-market.ts';

type Answer = (url: URL, signal: AbortSignal) => unknown;

/** A small web: each host answers a value as JSON, a text, or a whole response. */
let web: Record<string, Answer>;
let asked: string[];

async function fetchPublic(address: string, { signal }: RequestInit = {}): Promise<Response> {
  const url = new URL(address);
  asked.push(address);
  const answer = web[url.host];
  if (!answer) {
    const refusal = { reason: 'resolve-failed', host: url.host } as const;
    throw new PublicNetworkPolicyError('hostname does not resolve', refusal);
  }
  const value = await answer(url, signal as AbortSignal);
  if (value instanceof Response) return value;
  return new Response(typeof value === 'string' ? value : JSON.stringify(value));
}

const parts = () => ({
  readPublic: createReadPublic({ fetchPublic }),
  network: { allowInsecureUserEndpointsEnabled: () => false },
  logger: { app: vi.fn() },
});

const never: Answer = (_, signal) =>
  new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));

const named = (name: string, more: object = {}) => ({
  server: { name, packages: [{ registryType: 'npm', identifier: name }], ...more },
});
const registry = new URL(DEFAULT_MARKET_SOURCE.url).host;
const source = (id: string, kind: McpMarketSource['kind'] = 'catalog') => ({
  id,
  name: id,
  kind,
  url: `https://${id}.example.com/list`,
});

beforeEach(() => {
  asked = [];
  web = { [registry]: () => ({ servers: [named('official')] }) };
});

/** Signals have timers of their own, which stand still for nobody. */
function stopTheClock() {
  vi.useFakeTimers();
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    const job = new AbortController();
    setTimeout(() => job.abort(), ms);
    return job.signal;
  });
  onTestFinished(() => {
    timeout.mockRestore();
    vi.useRealTimers();
  });
}

describe('a search for servers', () => {
  it('asks all sources, and loses nothing by those that fail', async () => {
    const entry = { id: 'notes', name: 'Notes', transport: 'stdio', command: 'notes' };
    Object.assign(web, {
      'good.example.com': () => ({ servers: [entry, 7, { ...entry, id: 'official' }] }),
      'page.example.com': () => '<html>',
      'other.example.com': () => ({ plugins: [] }),
      'huge.example.com': () => 'x'.repeat(5 * 1024 * 1024),
      'gone.example.com': () => new Response('', { status: 404 }),
    });
    const search = createMcpMarketAggregator(parts());
    const sources = ['good', 'page', 'other', 'huge', 'gone', 'nowhere'].map((id) => source(id));
    const found = await search({ sources });
    expect(found.entries.map(({ id, sourceId }) => [id, sourceId])).toEqual([
      ['official', 'official'],
      ['notes', 'good'],
    ]);
    expect(found.failedSources).toEqual(['page', 'other', 'huge', 'gone', 'nowhere']);
    expect(found.exhausted).toBe(true);
    const times = (host: string) => asked.filter((url) => url.includes(`//${host}.`)).length;
    expect([times('gone'), times('nowhere')]).toEqual([1, 3]);
  });

  it('holds up nobody by a source that hangs, and asks it again at the next search', async () => {
    stopTheClock();
    web['slow.example.com'] = never;
    const search = createMcpMarketAggregator(parts());
    const sources = [source('slow')];
    const first = search({ sources, quick: true });
    await vi.advanceTimersByTimeAsync(1_500);
    expect(await first).toMatchObject({ entries: [{}], pendingSources: ['slow'] });
    const second = search({ sources });
    await vi.advanceTimersByTimeAsync(6_500);
    expect(await second).toMatchObject({ failedSources: ['slow'], pendingSources: [] });
    expect(asked.filter((url) => url.includes('slow'))).toHaveLength(1);
    web['slow.example.com'] = () => ({ servers: [] });
    expect(await search({ sources, query: 'o' })).toMatchObject({ failedSources: [] });
  });

  it('reads a registry page by page, and keeps what it has when one fails', async () => {
    let isDown = false;
    web[registry] = ({ searchParams }) => {
      const page = Number(searchParams.get('cursor') ?? 0);
      if (isDown) return new Response('', { status: 403 });
      return {
        servers: [named(`server-${page}`), null, { server: { name: 5 } }, named('server-0')],
        metadata: { nextCursor: String(page + 1) },
      };
    };
    const search = createMcpMarketAggregator(parts());
    const count = async (more: boolean) => {
      const { entries, failedSources, exhausted } = await search({ more });
      return [entries.length, failedSources.length, exhausted];
    };
    expect(await Promise.all([count(false), count(false)])).toEqual([
      [2, 0, false],
      [2, 0, false],
    ]);
    expect(asked).toHaveLength(2);
    isDown = true;
    expect(await count(true)).toEqual([2, 1, false]);
    isDown = false;
    expect(await count(true)).toEqual([12, 0, false]);
  });
});

describe('a record of a registry', () => {
  const mapped = (server: object) =>
    mapRegistryServer({ server: { name: 'acme/tool', ...server } });

  it('becomes the command that runs its package', () => {
    const environmentVariables = [
      { name: 'KEY', isRequired: true },
      { name: 'MODE', default: 'fast' },
    ];
    const flags = [{ type: 'named', name: '--port', value: '1' }, { type: 'positional' }, 'x'];
    const npm = { registryType: 'NPM', identifier: 'tool', version: '1.2.3' };
    expect(
      mapped({ packages: [{ ...npm, environmentVariables, packageArguments: flags }] }),
    ).toMatchObject({
      id: 'acme-tool',
      name: 'tool',
      command: 'npx',
      args: ['tool@1.2.3', '--port', '1'],
      env: { KEY: '$' + '{KEY}' },
      requiredEnv: [{ name: 'KEY' }, { name: 'MODE', optional: true, defaultValue: 'fast' }],
    });
    expect(mapped({ packages: [{ ...npm, registryType: 'pypi' }] })).toMatchObject({
      command: 'uvx',
      args: ['tool==1.2.3'],
    });
  });

  it('asks once for each header that means something by a name', () => {
    const token = { token: { isRequired: true } };
    const headers = [
      { name: 'Authorization', value: 'Bearer {token}', variables: token },
      { name: 'X-Place', value: '{token} $' + '{REGION} {plain}', variables: token },
      { name: 'X-Kind', value: '{kind}', variables: { kind: { value: 'fixed' } } },
    ];
    const remote = { type: 'streamable-http', url: 'https://acme.example.com/mcp', headers };
    expect(mapped({ remotes: [{ type: 'sse', url: remote.url }, remote] })).toMatchObject({
      headerBindings: {
        Authorization: { '{token}': { input: 'token_1' } },
        'X-Place': { '{token}': { input: 'token_2' }, ['$' + '{REGION}']: { input: 'REGION' } },
        'X-Kind': { '{kind}': { value: 'fixed' } },
      },
      requiredEnv: [{ name: 'REGION' }, { name: 'token_1' }, { name: 'token_2' }],
    });
  });

  it.each([
    ['has no way to run it', {}],
    ['is no record', { packages: 'tool', remotes: 7 }],
    [
      'leads into the own network',
      { remotes: [{ type: 'streamable-http', url: 'https://10.0.0.1' }] },
    ],
  ])('is left out when it %s', (_, server) => {
    expect(mapped(server)).toBe(null);
  });
});

describe('the market of skills', () => {
  const repository = { id: 'r', name: 'Ours', url: 'https://github.com/ours/skills.git?tab=1' };

  beforeEach(() => {
    const files = ['maps/a.md', 'maps/SKILL.md', 'maps/deep/b c.md', 'other/c.md', 'maps/x.py'];
    web = {
      'api.github.com': ({ pathname }) =>
        pathname.endsWith('/skills')
          ? { default_branch: 'trunk' }
          : { tree: [{ path: 'maps/SKILL.md' }, { path: 'template/x/SKILL.md' }, {}] },
      'data.jsdelivr.com': () => ({ files: files.map((name) => ({ name: `/${name}` })) }),
      'cdn.jsdelivr.net': ({ pathname }) =>
        pathname.endsWith('SKILL.md') ? '---\nname: Maps\n---\nRead a.md.' : pathname,
    };
  });

  it('finds those of a repository, and reads them with the documents beside them', async () => {
    const market = createSkillMarketAggregator(parts());
    const { entries } = await market.search({ sources: [repository], query: ' MAP ' });
    expect(entries).toMatchObject([
      { id: 'maps', author: 'ours', sourceId: 'r', categories: ['workflow'] },
    ]);
    const [entry] = entries;
    if (!entry) throw new Error('nothing found');
    expect(await market.fetchEntryDocument(entry)).toEqual({
      name: 'Maps',
      body: 'Read a.md.',
      resources: [
        { path: 'a.md', body: '/gh/ours/skills@trunk/maps/a.md' },
        { path: 'deep/b c.md', body: '/gh/ours/skills@trunk/maps/deep/b%20c.md' },
      ],
    });
    const before = asked.length;
    await market.fetchEntryDocument(entry);
    expect(asked).toHaveLength(before);

    web['data.jsdelivr.com'] = () => new Response('', { status: 404 });
    const other = await market.fetchEntryDocument({
      ...entry,
      url: entry.url.replace('maps', 'other'),
    });
    expect(other).toMatchObject({ isPartial: true });
  });

  it('asks again after a time without an answer', async () => {
    stopTheClock();
    const { 'api.github.com': answer } = web;
    let calls = 0;
    web['api.github.com'] = (...request) => {
      calls += 1;
      return calls === 1 ? never(...request) : answer?.(...request);
    };
    const found = createSkillMarketAggregator(parts()).search({ sources: [repository] });
    await vi.advanceTimersByTimeAsync(8_000);
    expect(await found).toMatchObject({ entries: [{ id: 'maps' }], failedSources: [] });
  });

  it('says why a source has failed', async () => {
    const { search, fetchEntryDocument } = createSkillMarketAggregator(parts());
    const found = await search({
      sources: [
        repository,
        { id: 'a', name: 'Gone', url: 'https://gone.example.com/' },
        { id: 'b', name: 'Gone', url: 'http://plain.example.com/' },
        { id: 'c', name: '__proto__', url: 'https://gone.example.com/' },
      ],
    });
    expect(found.entries).toHaveLength(1);
    expect(found.failedSources).toEqual(['Gone', 'Gone', '__proto__']);
    expect(found.failureKinds.Gone).toBe('policy');
    expect(Object.entries(found.failureDetails)).toMatchObject([
      ['Gone', { reason: 'url-syntax', host: 'plain.example.com' }],
      ['__proto__', { kind: 'unresolved', host: 'gone.example.com' }],
    ]);
    await expect(
      fetchEntryDocument({ name: 'Here', url: 'https://127.0.0.1/SKILL.md' }),
    ).rejects.toMatchObject({
      errorCode: 'NETWORK_POLICY_BLOCKED',
    });
  });
});
