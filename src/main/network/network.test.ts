import type { lookup } from 'node:dns';
import { once } from 'node:events';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { fetch as fetchWith, getGlobalDispatcher, ProxyAgent, setGlobalDispatcher } from 'undici';
import { expect, it, onTestFinished, vi } from 'vitest';
import { networkRefusalBehind } from '#shared/network';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { startProxy, startSocksProxy } from '#test/proxy';
import { createNetwork, standInsAt } from './index.ts';
import { createProxyPassword } from './proxy-password.ts';
import { createProxyScript } from './proxy-script.ts';
import { createProxyTest } from './proxy-test.ts';
import type { StandInFor } from './stand-ins.ts';
import { readSystemProxy, type SystemProxyOptions } from './system-proxy.ts';

/** The names of a small world of its own. */
const NAMES: Record<string, string> = {
  'here.test': '127.0.0.1',
  'here.lan': '127.0.0.1',
  'metadata.test': '169.254.169.254',
  'sample.test': '192.0.2.1',
  'fake.test': '198.18.0.7',
};

const lookupHere = ((name: string, _: object, callback: (...answer: unknown[]) => void) => {
  const address = NAMES[name];
  if (address) callback(null, [{ address, family: 4 }]);
  else callback(Object.assign(new Error('no'), { code: 'ENOTFOUND' }), []);
}) as unknown as typeof lookup;

function setUp(
  env: NodeJS.ProcessEnv = {},
  systemProxy?: SystemProxyOptions,
  standInFor?: StandInFor,
) {
  const usual = getGlobalDispatcher();
  onTestFinished(() => setGlobalDispatcher(usual));
  const sendToRenderer = vi.fn();
  const host = createFakeHost({ 'tools.setProxy': { ok: true } });
  const network = createNetwork({
    backends: fakeBackends(() => host),
    sendToRenderer,
    env,
    lookup: lookupHere,
    systemProxy,
    standInFor,
  });
  return { sendToRenderer, host, env, ...network };
}

/** Answers with its path, or sends on to where the query says. */
async function startServer(): Promise<number> {
  const server = createServer(({ url = '' }, response) => {
    const target = new URL(url, 'http://x').searchParams.get('to');
    if (target) response.writeHead(302, { location: target }).end();
    else response.end(url);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close().closeAllConnections());
  return (server.address() as AddressInfo).port;
}

const outcome = (answer: Promise<Response>) =>
  answer.then(
    (response) => response.text(),
    (error) => networkRefusalBehind(error)?.reason ?? 'failed',
  );

it('lets no request reach what the policy forbids, by address, name or redirect', async () => {
  setUp();
  const port = await startServer();
  const ask = (url: string) => outcome(fetch(url));
  const redirected = (url: string) =>
    ask(`http://here.test:${port}/?to=${encodeURIComponent(url)}`);
  expect(await ask(`http://here.test:${port}/a`)).toBe('/a');
  expect(await ask(`http://127.0.0.1:${port}/b`)).toBe('/b');
  expect(await ask('http://169.254.169.254/latest')).toBe('url-syntax');
  expect(await ask('http://metadata.test/')).toBe('non-public-address');
  expect(await ask('http://sample.test/')).toBe('non-public-address');
  expect(await ask('http://nowhere.test/')).toBe('failed');
  expect(await redirected(`http://here.test:${port}/c`)).toBe('/c');
  expect(await redirected('http://metadata.test/')).toBe('non-public-address');
  expect(await redirected('http://[::ffff:169.254.169.254]/')).toBe('url-syntax');
});

it('holds what others have written to public, encrypted addresses at every redirect', async () => {
  const { fetchPublic, applyNetworkProxyFromAppSettings } = setUp();
  const ask = (url: string) => outcome(fetchPublic(url));
  expect(await ask('http://example.com/')).toBe('url-syntax');
  expect(await ask('https://here.test/')).toBe('non-public-address');
  await applyNetworkProxyFromAppSettings({ networkPolicy: { mode: 'strict' } });
  expect(await ask('https://fake.test/')).toBe('non-public-address');

  const answers = (...targets: string[]) => {
    const sent = vi.fn(async (_: URL) => {
      const location = targets.shift();
      return location
        ? new Response(null, { status: 307, headers: { location } })
        : new Response('');
    });
    vi.stubGlobal('fetch', sent);
    onTestFinished(() => void vi.unstubAllGlobals());
    return sent;
  };
  const sent = answers('/next?a=1', 'https://10.0.0.1/');
  expect(await ask('https://example.com/first')).toBe('url-syntax');
  expect(sent.mock.calls.map(([url]) => url.href)).toEqual([
    'https://example.com/first',
    'https://example.com/next?a=1',
  ]);
  answers(...Array<string>(6).fill('/again'));
  expect(await ask('https://example.com/')).toBe('redirect-limit');
});

it('lets a source of the user lie in their own network, and lead to public places only', async () => {
  const { fetchPublic, sendToRenderer, applyNetworkProxyFromAppSettings } = setUp();
  const port = await startServer();
  const ask = (url: string) => outcome(fetchPublic(url, {}, 'user'));
  expect(await ask(`http://here.test:${port}/a`)).toBe('/a');
  expect(sendToRenderer).toHaveBeenCalledWith('insecureEndpointNotice', { host: 'here.test' });
  expect(await ask(`http://here.test:${port}/?to=/b`)).toBe('url-syntax');
  expect(await ask(`http://here.test:${port}/?to=https://here.lan/`)).toBe('non-public-address');
  expect(await ask('https://metadata.test/')).toBe('non-public-address');
  expect(await ask('https://nowhere.test/')).toBe('resolve-failed');
  await applyNetworkProxyFromAppSettings({ networkPolicy: { mode: 'strict' } });
  expect(await ask(`http://here.test:${port}/a`)).toBe('url-syntax');
});

it('finds the market on this machine in a development build, whatever the proxy', async () => {
  const standInFor = standInsAt(`http://127.0.0.1:${await startServer()}`);
  const { fetchPublic, applyNetworkProxy } = setUp({}, undefined, standInFor);
  await applyNetworkProxy({ mode: 'custom', url: 'http://127.0.0.1:9' });
  const ask = (protocol: string) =>
    outcome(fetchPublic(`${protocol}://plugins.tessary.example/catalog.json?a=1`));
  expect(await ask('https')).toBe('/hosts/plugins.tessary.example/catalog.json?a=1');
  expect(await ask('http')).toBe('url-syntax');
});

it('lets plugins into the own network only by names that say so, also through a proxy', async () => {
  const { pluginDispatcher, applyNetworkProxy } = setUp();
  const port = await startServer();
  const { proxyUrl, seen } = await startProxy();
  const ask = (host: string) => {
    const init: object = { dispatcher: pluginDispatcher };
    return outcome(fetch(`http://${host}:${port}/a`, init));
  };
  for (const settings of [{ mode: 'direct' }, { mode: 'custom', url: proxyUrl, bypass: 'none' }]) {
    await applyNetworkProxy(settings);
    expect(await ask('here.test')).toBe('non-public-address');
    expect(await ask('metadata.test')).toBe('non-public-address');
    expect(await ask('169.254.169.254')).toBe('url-syntax');
  }
  expect(seen).toEqual([]);
  await applyNetworkProxy({ mode: 'direct' });
  expect(await ask('here.lan')).toBe('/a');
  expect(await ask('127.0.0.1')).toBe('/a');
});

it('takes the proxy of the settings, and names it to the programs that are started', async () => {
  const { seen, targetUrl, proxyUrl } = await startProxy();
  const given = { HTTP_PROXY: 'http://system.test:1', NO_PROXY: '127.0.0.1', HOME: '/home/u' };
  const { env, host, applyNetworkProxy, currentNetworkProxy } = setUp({ ...given });
  const ask = async () => {
    seen.length = 0;
    expect(await (await fetch(targetUrl)).text()).toBe('target');
    return seen.length;
  };
  expect(await ask()).toBe(0);
  const custom = { mode: 'custom', url: proxyUrl, bypass: 'elsewhere' };
  await applyNetworkProxy(custom);
  expect(await ask()).toBe(1);
  expect(currentNetworkProxy()).toEqual(custom);
  expect(env).toMatchObject({ https_proxy: proxyUrl, NO_PROXY: 'elsewhere', HOME: '/home/u' });
  expect(host.calls.at(-1)).toMatchObject([
    'tools.setProxy',
    { variables: { https_proxy: proxyUrl, NO_PROXY: 'elsewhere' } },
  ]);
  expect(JSON.parse(env.WEXA_DESKTOP_PROXY_JSON ?? '')).toEqual(custom);
  await applyNetworkProxy({ networkProxy: { mode: 'direct' } });
  expect(await ask()).toBe(0);
  expect(env).toEqual({ HOME: '/home/u' });
  await expect(applyNetworkProxy({ mode: 'custom', url: 'nonsense' })).rejects.toMatchObject({
    errorCode: 'INVALID_ARGUMENT',
  });
  await applyNetworkProxy({ mode: 'system' });
  expect(env).toEqual(given);
});

const MAC = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : example.com
  }
  HTTPEnable : 1
  HTTPPort : 3128
  HTTPProxy : mac.test
  HTTPSEnable : 0
  SOCKSEnable : 1
  SOCKSPort : 1080
  SOCKSProxy : socks.test
}`;
const windows = (enabled: number, server: string) => `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x${enabled}
    ProxyOverride    REG_SZ    *.corp;<local>
    ProxyServer    REG_SZ    ${server}
`;

const linux = (mode: string) => `org.gnome.system.proxy autoconfig-url ''
org.gnome.system.proxy ignore-hosts ['localhost', '*.corp']
org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.http host 'gnome.test'
org.gnome.system.proxy.http port 3128
org.gnome.system.proxy.https host ''
org.gnome.system.proxy.https port 0
`;

it.each<[NodeJS.Platform, string, object]>([
  [
    'darwin',
    MAC,
    {
      HTTP_PROXY: 'http://mac.test:3128',
      ALL_PROXY: 'socks5h://socks.test:1080',
      NO_PROXY: '*.local,example.com',
    },
  ],
  [
    'win32',
    windows(1, 'win.test:8080'),
    { HTTP_PROXY: 'win.test:8080', HTTPS_PROXY: 'win.test:8080', NO_PROXY: '*.corp,<local>' },
  ],
  [
    'win32',
    windows(1, 'https=s.test:1;socks=k.test:2'),
    { HTTPS_PROXY: 's.test:1', ALL_PROXY: 'socks5h://k.test:2', NO_PROXY: '*.corp,<local>' },
  ],
  ['win32', windows(0, 'win.test:8080'), {}],
  [
    'linux',
    linux('manual'),
    { HTTP_PROXY: 'http://gnome.test:3128', NO_PROXY: 'localhost,*.corp' },
  ],
  ['linux', linux('none'), {}],
  ['linux', 'No such schema', {}],
])('reads the proxy that %s is set to', async (platform, output, variables) => {
  expect(await readSystemProxy({ platform, run: async () => output })).toEqual({ variables });
});

const SCRIPT = 'http://wpad.test/proxy.pac';

it.each<[NodeJS.Platform, string]>([
  ['darwin', `ProxyAutoConfigEnable : 1\n  ProxyAutoConfigURLString : ${SCRIPT}`],
  ['win32', `    AutoConfigURL    REG_SZ    ${SCRIPT}\n    ProxyEnable    REG_DWORD    0x0`],
  [
    'linux',
    `org.gnome.system.proxy autoconfig-url '${SCRIPT}'\norg.gnome.system.proxy mode 'auto'`,
  ],
])('finds the proxy script that %s is set to', async (platform, output) => {
  expect(await readSystemProxy({ platform, run: async () => output })).toMatchObject({
    script: SCRIPT,
  });
});

it('asks the script of the system for each address, whatever the script does', async () => {
  const { seen, targetUrl, proxyUrl } = await startProxy();
  const { host } = new URL(proxyUrl);
  const script = `function FindProxyForURL(url, host) {
    if (host === 'hang.test') for (;;) {}
    return isPlainHostName(host) ? 'DIRECT' : 'SOCKS4 old:1; PROXY ${host}; DIRECT';
  }`;
  const server = createServer((_, response) => response.end(script)).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/proxy.pac`;
  const run = async () =>
    `org.gnome.system.proxy mode 'auto'\norg.gnome.system.proxy autoconfig-url '${address}'`;
  const {
    host: core,
    applyNetworkProxy,
    proxyFor,
    systemProxies,
  } = setUp({}, { platform: 'linux', run });
  await applyNetworkProxy({ mode: 'system' });
  expect(core.calls.at(-1)).toMatchObject(['tools.setProxy', { isScripted: true }]);
  expect([await proxyFor('http://plain/'), await proxyFor('http://dav.test/')]).toEqual([
    undefined,
    proxyUrl,
  ]);
  expect(await (await fetch(targetUrl)).text()).toBe('target');
  expect(seen).toHaveLength(1);
  expect(await systemProxies()).toEqual({ HTTP_PROXY: proxyUrl, HTTPS_PROXY: proxyUrl });
  await expect(fetch('http://hang.test/')).rejects.toThrow();
  await applyNetworkProxy({ mode: 'direct' });
  expect(await (await fetch(targetUrl)).text()).toBe('target');
  expect(seen).toHaveLength(1);
});

it('goes on when the script of the system takes one endless step', async () => {
  const script = `function FindProxyForURL(url, host) {
    if (host === 'plain.test') return 'PROXY proxy.test:1';
    const text = 'a'.repeat(8e6);
    for (;;) text.indexOf('a'.repeat(4e6) + 'b');
  }`;
  const server = createServer((_, response) => response.end(script)).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const { proxyFor, end } = createProxyScript(`http://127.0.0.1:${port}/proxy.pac`);
  onTestFinished(end);
  expect(await proxyFor(new URL('http://plain.test/'))).toBe('http://proxy.test:1');
  let ticks = 0;
  const clock = setInterval(() => {
    ticks += 1;
  }, 10);
  expect(await proxyFor(new URL('http://endless.test/'))).toBeUndefined();
  clearInterval(clock);
  expect(ticks).toBeGreaterThan(10);
});

it('tries a proxy by a request of its own', async () => {
  const { seen, targetUrl, proxyUrl } = await startProxy();
  const test = createProxyTest(() => ({}), targetUrl);
  expect(await test({ mode: 'custom', url: proxyUrl })).toEqual({ ok: true });
  expect(seen).toHaveLength(1);
  expect(await test({ mode: 'direct' })).toEqual({ ok: true });
  expect(await test({ mode: 'custom' })).toEqual({ ok: false, error: 'proxy URL is required' });
  expect(await test({ mode: 'custom', url: 'http://127.0.0.1:1' })).toEqual({
    ok: false,
    error: expect.stringContaining('ECONNREFUSED'),
  });
  const refusing = createServer().on('connect', (_, socket) =>
    socket.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n'),
  );
  await once(refusing.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void refusing.close());
  const { port } = refusing.address() as AddressInfo;
  expect(await test({ mode: 'custom', url: `http://me:wrong@127.0.0.1:${port}` })).toEqual({
    ok: false,
    error: 'The proxy refuses its user name or password',
  });
});

it('shows the password of a proxy to those who connect, and to no other host', async () => {
  const secrets = new Map<string, string>();
  const host = createFakeHost({
    'secrets.set': ({ secretRef, value }) => ({ ok: Boolean(secrets.set(secretRef, value)) }),
    'secrets.getForRuntime': ({ secretRef }) => ({ value: secrets.get(secretRef) ?? null }),
    'secrets.delete': ({ secretRef }) => ({ ok: secrets.delete(secretRef) }),
  });
  const { conceal, mask, reveal } = createProxyPassword(fakeBackends(() => host));
  const at = (url: string) => ({ mode: 'custom' as const, url });
  const stored = await conceal(at('http://me:s%3Acret@proxy.test:1'));
  expect(stored).toEqual(at('http://me@proxy.test:1'));
  const shown = await mask(stored);
  expect(shown).toEqual(at('http://me:********@proxy.test:1'));
  expect(await conceal(shown)).toEqual(stored);
  expect(await reveal(stored)).toEqual(at('http://me:s%3Acret@proxy.test:1'));
  expect(await reveal(at('http://me:********@proxy.test:2'))).toEqual(
    at('http://me:s%3Acret@proxy.test:2'),
  );
  expect(await reveal(at('http://me:********@other.test:1'))).toEqual(at('http://me@other.test:1'));
  expect(await conceal({ mode: 'direct' })).toEqual({ mode: 'direct' });
  expect(secrets.size).toBe(0);
});

it('tells once of an unencrypted endpoint, and never against the policy', async () => {
  const network = setUp();
  const { sendToRenderer, noteInsecureUserEndpoint: note } = network;
  const apply = (networkPolicy: object) =>
    network.applyNetworkProxyFromAppSettings({ networkPolicy });
  await apply({ mode: 'strict' });
  note('a');
  expect(network.relaxedNetworkPolicyEnabled()).toBe(false);
  await apply({ mode: 'relaxed', insecureNoticeAcknowledged: true });
  note('b');
  expect(sendToRenderer).not.toHaveBeenCalled();
  await apply({});
  note('c');
  note('d');
  expect(sendToRenderer.mock.calls).toEqual([['insecureEndpointNotice', { host: 'c' }]]);
});

/** Asks in the two ways in which programs use an HTTP proxy. */
async function askThrough(proxyUrl: string, url: string): Promise<unknown[]> {
  const { host, username, password } = new URL(proxyUrl);
  const token = `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`;
  const plain = request(`http://${host}`, { path: url, headers: { 'proxy-authorization': token } });
  const [answer] = await once(plain.end(), 'response');
  const dispatcher = new ProxyAgent({ uri: `http://${host}`, token, proxyTunnel: true });
  const tunnelled = await fetchWith(url, { dispatcher }).then(
    (response) => response.text(),
    () => 'refused',
  );
  await dispatcher.destroy();
  return [answer.statusCode === 200 ? await text(answer) : answer.statusCode, tunnelled];
}

it.each(['SOCKS', 'HTTP'])(
  'lets programs that know HTTP proxies only use a %s proxy',
  async (kind) => {
    const { targetUrl, proxyUrl: http, seen: seenByHttp } = await startProxy();
    const { proxyUrl: socks, seen: seenBySocks } = await startSocksProxy();
    const { env, applyNetworkProxy, withHttpProxy, withOwnProxy } = setUp();
    const isSocks = kind === 'SOCKS';
    await applyNetworkProxy({ mode: 'custom', url: isSocks ? socks : http, bypass: 'elsewhere' });
    const target = targetUrl.replace('127.0.0.1', 'localhost');
    const seen = isSocks ? seenBySocks : seenByHttp;
    if (isSocks) {
      expect(env.HTTPS_PROXY).toBe(socks.replace('socks5:', 'socks5h:'));
      const answers = withHttpProxy(({ HTTPS_PROXY = '' }) => askThrough(HTTPS_PROXY, target));
      expect(await answers).toEqual(['target', 'target']);
      expect(seen).toEqual(['localhost', 'localhost']);
    } else {
      expect(await withHttpProxy(async ({ HTTPS_PROXY }) => HTTPS_PROXY)).toBe(http);
    }

    seen.length = 0;
    const allows = ({ hostname }: URL) => hostname === 'localhost';
    const ended = await withOwnProxy(allows, async (proxyUrl) => {
      expect(await askThrough(proxyUrl, target)).toEqual(['target', 'target']);
      expect(await askThrough(proxyUrl, targetUrl)).toEqual([403, 'refused']);
      const stranger = proxyUrl.replace(/:[^:]+@/, ':guessed@');
      expect(await askThrough(stranger, target)).toEqual([403, 'refused']);
      return proxyUrl;
    });
    expect(seen).toHaveLength(2);
    await expect(askThrough(ended, target)).rejects.toThrow();
  },
);

it('follows the system to another proxy, but not where it does not answer for a moment', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const windows = (server: string) => `ProxyEnable REG_DWORD 0x1\nProxyServer REG_SZ ${server}`;
  const run = vi.fn(async () => windows('office.test:1'));
  const { env, applyNetworkProxy, onSystemProxiesChanged } = setUp({}, { platform: 'win32', run });
  const changed = vi.fn();
  onSystemProxiesChanged(changed);
  await applyNetworkProxy({ mode: 'system' });
  run.mockRejectedValueOnce(new Error('busy'));
  await vi.advanceTimersByTimeAsync(120_000);
  expect([env.HTTPS_PROXY, changed.mock.calls.length]).toEqual(['office.test:1', 0]);
  run.mockResolvedValue(windows('home.test:1'));
  await vi.advanceTimersByTimeAsync(60_000);
  expect([env.HTTPS_PROXY, changed.mock.calls.length]).toEqual(['home.test:1', 1]);

  await applyNetworkProxy({ mode: 'direct' });
  const asked = run.mock.calls.length;
  await vi.advanceTimersByTimeAsync(300_000);
  expect(run.mock.calls.length).toBe(asked);
});
