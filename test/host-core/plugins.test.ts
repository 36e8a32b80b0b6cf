/*
 * Drives a running host-core through its calls, from installing, reviewing and removing plugin
 * packages to folders under development, the market, and sessions that belong to a plugin. The
 * tests share one host and one data folder, so they run in order: those for packages uninstall
 * acme.tool before they end, because others expect an empty folder of installed plugins. Packages
 * are built in memory, written to the temporary folder and handed over by path. For the market,
 * the test plays the desktop: it picks up the fetches that host-core asks for and answers them
 * from a local service, from memory, or not at all.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { crc32, deflateRawSync } from 'node:zlib';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { createFileFetches } from '#main/markets';
import type { InstalledPluginRecord } from '#shared/host';
import type { ActivationScope } from '#shared/projects';
import { type HostCore, message, startHostCore, temporaryFolder } from '#test/host-core';
import { type RunningService, startService } from '#test/service';
import { buildStoreZip } from '../../src/main/plugins/packages/store-zip.ts';

const folder = temporaryFolder();
const data = join(folder.path, 'data');
/**
 * Tests that kill the host put a new one here. The helpers read this variable when they are
 * called, so they reach whichever host runs at that time.
 */
let host: HostCore;
beforeAll(async () => {
  host = await startHostCore(data);
});
// The host has to be over before the folder that holds its data is deleted.
afterAll(async () => {
  await host.end();
  folder.remove();
});

/**
 * The given fields come last and so replace the defaults. A field that is undefined does not get
 * into the JSON at all, which the test of a folder under development uses to leave out "fs".
 */
const manifest = (fields: object = {}) =>
  JSON.stringify({
    schemaVersion: 1,
    id: 'acme.tool',
    name: 'Tool',
    version: '1.0.0',
    main: 'main.js',
    permissions: ['notify'],
    ...fields,
  });

/**
 * The files go in by the order of the object's keys. A file that replaces one of the same name in
 * a spread keeps the place of the first.
 */
const archive = (files: Record<string, string | Buffer>) =>
  buildStoreZip(Object.entries(files).map(([name, text]) => ({ name, data: Buffer.from(text) })));

/** One compressed file, which may say that it is shorter. */
function archiveOfZeros(length: number, says = length): Buffer {
  const content = Buffer.alloc(length);
  // The zip builder only stores, so it gets bytes that are deflated already. The compressed size
  // it writes is therefore true; method, checksum and unpacked size describe the wrong thing and
  // are set by hand below.
  const bytes = archive({ zeros: deflateRawSync(content) });
  // This signature begins the first entry of the central directory, which repeats what the file's
  // local header at byte 0 says.
  const line = bytes.indexOf('PK\x01\x02');
  // A directory entry has one more field of two bytes near its start, so with line + 2 the same
  // offsets fit both headers: the method is at 8 in the local one and at 10 in the directory.
  for (const at of [0, line + 2]) {
    // Method 8 is deflate.
    bytes.writeUInt16LE(8, at + 8);
    // The checksum is that of the unpacked content and is right, so a refusal can't come from a
    // damaged file.
    bytes.writeUInt32LE(crc32(content), at + 14);
    // With says = 10 and length = 60,000,000, both headers promise 10 bytes while the data unfolds
    // to 60 million.
    bytes.writeUInt32LE(says, at + 22);
  }
  return bytes;
}

/**
 * Gives each package a file of its own, so that a later one never overwrites an earlier one.
 */
let packages = 0;
/**
 * Returns the promise of the call without waiting for it, so a test can also kill the host while
 * the installation runs. The bytes are on disk by then, because they are written synchronously.
 */
function install(bytes: Buffer, options: object = {}) {
  packages += 1;
  const path = join(folder.path, `${packages}.wexaplug`);
  writeFileSync(path, bytes);
  return host.call('plugins.installFromPackage', { path, ...options });
}
/**
 * Gives undefined when no plugin has the id. Without an argument it looks for the id that
 * manifest() uses by default.
 */
const find = async (id = 'acme.tool'): Promise<InstalledPluginRecord | undefined> =>
  (await host.call('plugins.list')).plugins.find((plugin) => plugin.id === id);

describe('a package', () => {
  // The least that is accepted: a manifest, and the module that it names as main, which may be
  // empty.
  const plugin = { 'manifest.json': manifest(), 'main.js': '' };

  it('is installed, changed by the user, and removed', async () => {
    // The name has letters beyond ASCII, so it survives only if builder and host agree on how
    // names are encoded.
    const { result } = await install(archive({ ...plugin, 'süß/a.txt': 'a' }));
    const { path = '' } = result.plugin;
    expect(readFileSync(join(path, 'süß/a.txt'), 'utf8')).toBe('a');
    await host.call('plugins.disable', { id: 'acme.tool' });
    const scope: ActivationScope = { mode: 'projects', projects: ['/work'] };
    await host.call('plugins.setScope', {
      id: 'acme.tool',
      scope,
    });
    // The new host starts on the same data after the old one was killed. What it lists must have
    // been on disk by then, the user's scope and the disabled state included.
    await host.kill();
    host = await startHostCore(data);
    expect(await find()).toMatchObject({
      enabled: false,
      scope,
      version: '1.0.0',
      source: 'local',
      permissions: ['notify'],
    });
    expect(await host.call('plugins.uninstall', { id: 'acme.tool' })).toEqual({ removed: true });
    // Removing the record is not enough; the unpacked files have to go as well.
    expect(readdirSync(join(data, 'plugins/installed'))).toEqual([]);
    await expect(host.call('plugins.enable', { id: 'acme.tool' })).rejects.toMatchObject({
      errorCode: 'PLUGIN_NOT_FOUND',
    });
  });

  /** Changes the first line of the directory, which says what the files are. */
  const withDirectory = (change: (line: Buffer) => void) => {
    // a.txt goes in first, so the first entry of the directory is its own, and a change there
    // leaves manifest and module intact.
    const bytes = archive({ 'a.txt': 'a', ...plugin });
    // A subarray shares its memory with the archive, so what the callback writes lands in the
    // bytes that are returned. Offsets in the callback count from the start of the directory
    // entry.
    change(bytes.subarray(bytes.indexOf('PK\x01\x02')));
    return bytes;
  };

  // A row gives either files to add to a good plugin or a whole archive. The changed directory
  // entries differ in one field each: the file attributes at 38, the unpacked size at 24, the
  // checksum at 16. The link puts the Unix mode 0o120777 into the upper half of the attributes by
  // multiplying, as a shift by 16 would give a negative number, which writeUInt32LE refuses.
  it.each<[string, Buffer | Record<string, string>]>([
    ['a name that leads out', { '../out.txt': '' }],
    ['a name that leads out further in', { 'a/../../out.txt': '' }],
    ['an absolute name', { '/tmp/out.txt': '' }],
    ['a drive', { 'C:/out.txt': '' }],
    ['the separators of Windows', { '..\\out.txt': '' }],
    ['a stream beside a file', { 'main.js:more': '' }],
    ['a device', { 'a/NUL.txt': '' }],
    ['a name that Windows shortens', { 'main.js.': '' }],
    ['two names that differ in case', { 'MAIN.js': '' }],
    ['two folders that differ in case', { 'a/1': '', 'A/2': '' }],
    ['a file that is a folder, too', { 'a/b': '', a: '' }],
    ['a link', withDirectory((line) => line.writeUInt32LE(0o120777 * 0x10000, 38))],
    ['a size that is not true', withDirectory((line) => line.writeUInt32LE(60_000_000, 24))],
    ['more than it may unfold to', archiveOfZeros(60_000_000)],
    ['more than it says', archiveOfZeros(60_000_000, 10)],
    ['a damaged file', withDirectory((line) => line.writeUInt32LE(1, 16))],
    ['too many files', Object.fromEntries(Array.from({ length: 2000 }, (_, n) => [`f${n}`, '']))],
    ['no manifest', archive({ 'main.js': '' })],
    ['a manifest without its module', archive({ 'manifest.json': manifest() })],
    ['no package', Buffer.from('hello')],
  ])('is refused for %s, and leaves nothing behind', async (_, content) => {
    // Added files can't take anything away from the good plugin, which is why the rows that lack a
    // manifest or a module bring their own archive.
    const bytes = Buffer.isBuffer(content) ? content : archive({ ...plugin, ...content });
    await expect(install(bytes)).rejects.toMatchObject({ errorCode: 'PLUGIN_INVALID' });
    // This holds only because the test before has uninstalled the plugin of the same id.
    expect(await find()).toBeUndefined();
    expect(readdirSync(join(data, 'plugins/installed'))).toEqual([]);
  });

  it('shows what it asks for before it is installed', async () => {
    await install(archive(plugin));
    const net = { domains: ['api.test'] };
    // The next version keeps "notify" and adds "net.fetch", so just the second may appear among
    // the added permissions.
    const next = manifest({ version: '2.0.0', permissions: ['notify', 'net.fetch'], net });
    const path = join(folder.path, 'next.wexaplug');
    writeFileSync(path, archive({ ...plugin, 'manifest.json': next }));
    const { review } = await host.call('plugins.review', { path });
    expect(review).toMatchObject({
      installedVersion: '1.0.0',
      addedPermissions: ['net.fetch'],
      hosts: net.domains,
    });
    // A review must not install anything: the old version is still the one in the list.
    expect(await find()).toMatchObject({ version: '1.0.0' });
    await host.call('plugins.uninstall', { id: 'acme.tool' });
  });

  it('brings its providers, and loses their keys when they move to another place', async () => {
    // The id of a provider that a plugin brings is made of the plugin's id and the provider's own,
    // "own" in the manifest below.
    const id = 'plugin:acme.tool:own';
    // The parameter hides the outer host: in here it is just the name of a machine.
    const providing = (host: string) => {
      const models = [{ id: 'm' }];
      const providers = [{ id: 'own', name: 'Own', baseUrl: `https://${host}/v1`, models }];
      const fields = { permissions: ['provider.register'], contributes: { providers } };
      return archive({ ...plugin, 'manifest.json': manifest(fields) });
    };
    const provider = async () => (await host.call('providers.get', { id })).provider;
    await install(providing('one.example'));
    await host.call('providers.setSecret', { id, value: 'key' });
    // Disabling the plugin switches its provider off but keeps the key, as the next check shows.
    // So it is not this step that loses it.
    await host.call('plugins.disable', { id: 'acme.tool' });
    const own = { ownerPluginId: 'acme.tool', name: 'Own' };
    expect(await provider()).toMatchObject({ ...own, enabled: false, hasSecret: true });
    // The same provider now has another base URL. The key was entered for one.example and must not
    // go along to two.example, even though plugin and provider keep their ids.
    await install(providing('two.example'), { enable: true });
    expect(await provider()).toMatchObject({ ...own, enabled: true, hasSecret: false });
    await host.call('plugins.uninstall', { id: 'acme.tool' });
    expect(await provider()).toBeUndefined();
  });

  it('that is cut short leaves the old version as it was', async () => {
    // 1500 files of 999 bytes each make the installation last long enough to be seen and cut off
    // halfway.
    const files = Object.fromEntries(
      Array.from({ length: 1500 }, (_, n) => [`f${n}`, 'x'.repeat(999)]),
    );
    const next = manifest({ version: '2.0.0' });
    // main.js holds the version as its text, so that the files on disk can be compared with the
    // record.
    const whole = archive({ ...files, 'manifest.json': next, 'main.js': '2.0.0' });
    const folders = () => readdirSync(join(data, 'plugins/installed'));
    async function cutShort() {
      // Each round starts from an installed 1.0.0, as the one before has uninstalled whatever it
      // found.
      await install(archive({ ...plugin, 'main.js': '1.0.0' }));
      let isOver = false;
      const end = () => {
        isOver = true;
      };
      // Nobody waits for this call, because the host is killed under it. Passing end for both
      // outcomes also keeps the rejection from going unhandled.
      install(whole).then(end, end);
      // A folder whose name starts with "new-" shows that unpacking has begun. isOver ends the
      // wait when the installation was done before such a folder was seen.
      const hasBegun = () => isOver || folders().some((name) => name.startsWith('new-'));
      await vi.waitUntil(hasBegun, { interval: 1 });
      await host.kill();
      host = await startHostCore(data);
      const { version, path = '' } = (await find()) ?? {};
      // Record and files have to tell the same version. A pair such as 1.0.0 and 2.0.0 would mean
      // that one was replaced without the other.
      const left = [version, readFileSync(join(path, 'main.js'), 'utf8')];
      // The half unpacked folder may still be there right after the start, so the check is
      // repeated until just the folder of the plugin is left.
      await vi.waitFor(() => expect(folders()).toHaveLength(1));
      await host.call('plugins.uninstall', { id: 'acme.tool' });
      return left;
    }
    // Only a completed update, "2.0.0,2.0.0", leads to another round. A mixed pair leaves the loop
    // and fails the check below.
    let left = await cutShort();
    // On a busy machine, it may be done before anybody has seen it begin.
    while (left.join() === '2.0.0,2.0.0') left = await cutShort();
    expect(left).toEqual(['1.0.0', '1.0.0']);
  });
});

it('keeps what the user has accepted for a folder under development', async () => {
  const path = join(folder.path, 'mine');
  mkdirSync(path);
  writeFileSync(join(path, 'manifest.json'), manifest({ permissions: ['notify', 'net.fetch'] }));
  writeFileSync(join(path, 'main.js'), '');
  // What counts is what is both asked for and accepted: "net.fetch" is not accepted and "fs.write"
  // is not in the manifest, which leaves "notify".
  await host.call('plugins.loadDev', { path, grantedPermissions: ['notify', 'fs.write'] });
  // Loading again without grantedPermissions must keep the earlier answer, neither asking anew nor
  // granting everything.
  const { plugin } = await host.call('plugins.loadDev', { path });
  expect(plugin).toMatchObject({ source: 'dev', path, permissions: ['notify'] });

  // Rewrites the manifest in place, as a developer would. Without a scope, "fs" is undefined and
  // so missing from the file.
  const reading = (scope?: string) => {
    const fs = scope && { read: { root: 'workspace', scope: [scope] } };
    writeFileSync(
      join(path, 'manifest.json'),
      manifest({ permissions: ['notify', 'fs.read'], fs }),
    );
  };
  for (const accepted of [undefined, 'docs/**']) {
    reading(accepted);
    await host.call('plugins.loadDev', { path, grantedPermissions: ['notify', 'fs.read'] });
    expect(await find()).toMatchObject({ permissions: ['notify', 'fs.read'] });
    // There is no loadDev after this change, so the list itself has to notice that the manifest
    // now asks for more.
    reading('**');
    expect(await find()).toMatchObject({ permissions: ['notify'] });
  }
  // Without domains the spread gets false, which adds nothing, and "net" stays out of the
  // manifest.
  const reaching = (...domains: string[]) =>
    writeFileSync(
      join(path, 'manifest.json'),
      manifest({ permissions: ['net.fetch'], ...(domains.length > 0 && { net: { domains } }) }),
    );
  for (const accepted of [[], ['api.example.com']]) {
    reaching(...accepted);
    await host.call('plugins.loadDev', { path, grantedPermissions: ['net.fetch'] });
    expect(await find()).toMatchObject({ permissions: ['net.fetch'] });
    // One new domain costs the whole permission; it is not cut down to the domain accepted before.
    // In the round with no domains, naming some is a change that needs acceptance as well.
    reaching('api.example.com', 'evil.example.com');
    expect(await find()).toMatchObject({ permissions: [] });
  }

  // This comes after the loads above because the link stays in the folder from here on.
  symlinkSync('/etc', join(path, 'link'));
  await expect(host.call('plugins.installFromPath', { path })).rejects.toThrow('link');
  await host.call('plugins.uninstall', { id: 'acme.tool' });
  // Uninstalling a folder under development forgets the plugin but leaves the developer's files
  // alone.
  expect(readdirSync(path)).toContain('main.js');
});

describe('the market', () => {
  let service: RunningService;
  /** The desktop's services for host-core; some addresses are away, and some never answer. */
  const files: Record<string, string | Uint8Array<ArrayBuffer>> = {};
  // Requests to these hosts fail at once.
  const away = new Set<string>();
  // Requests to these hosts stay open until their signal aborts them.
  const silent = new Set<string>();
  // The order of the checks decides: files in memory for own.test come first, then the hosts that
  // fail or stay silent, and the rest goes to the local service under /hosts/ and the name of the
  // host.
  const fetches = createFileFetches({
    fetchPublic(address, init) {
      const { host: place, pathname } = new URL(address);
      const own = place === 'own.test' && files[pathname];
      if (own) return Promise.resolve(new Response(own));
      if (away.has(place)) return Promise.reject(new Error(`${place} is away`));
      if (silent.has(place)) {
        return new Promise((_, reject) => {
          // Without this the promise would never settle, and a cancelled download could not end.
          init?.signal?.addEventListener('abort', () => reject(new Error('stopped')));
        });
      }
      return fetch(`${service.url}/hosts/${place}${pathname}`, init);
    },
  });
  const serve = () => {
    // host.told() gives the earlier messages again at each look, so the set remembers which
    // requests have been started. It compares the objects themselves.
    const answered = new Set<unknown>();
    return setInterval(() => {
      for (const file of host.told('market.fetch')) {
        if (!answered.has(file)) void fetches.start(host as never, file);
        answered.add(file);
      }
      // Stops are not remembered, so stop() gets the same id again every 5 ms and has to put up
      // with ids that are long over.
      for (const { fetchId } of host.told('market.stopFetch')) fetches.stop(fetchId);
    }, 5);
  };
  let serving: NodeJS.Timeout;
  beforeAll(async () => {
    // The service has to run first, as the fetches read its address.
    service = await startService(join(folder.path, 'service'));
    serving = serve();
  });
  afterAll(async () => {
    // No new fetch may start once the service is going down.
    clearInterval(serving);
    await service.stop();
  });

  it('is searched, and installs an older version and its update', async () => {
    const { plugins } = await host.call('market.search', { query: 'paper' });
    expect(plugins).toMatchObject([
      { id: 'tessary.notes', latestVersion: '1.1.0', installable: true },
    ]);
    // The first address of the package fails now, so the download has to go on to another one.
    away.add('plugins.tessary.example');
    const { result } = await host.call('market.install', {
      id: 'tessary.notes',
      version: '1.0.0',
      autoUpdate: true,
      grantedPermissions: ['ui.panel'],
    });
    // The update below and the later tests need this host again.
    away.clear();
    expect(result.plugin).toMatchObject({ enabled: true, updateAvailable: { version: '1.1.0' } });
    const told = host.told('plugin.installProgress');
    // Progress is reported more than once for a phase. A Set keeps the order of first appearance,
    // so this checks the sequence of the phases and not the number of reports.
    expect([...new Set(told.map(({ phase }) => phase))]).toEqual([
      ...['resolve', 'download', 'verify', 'install', 'enable'],
    ]);
    // By then the download has succeeded on the second attempt, and the report still lists why the
    // first one failed.
    expect(told.at(-3)).toMatchObject({
      attempt: 2,
      tried: [{ error: expect.stringContaining('away') }],
    });

    const { results } = await host.call('market.applyUpdates', {});
    expect(results).toMatchObject([{ previousVersion: '1.0.0', plugin: { version: '1.1.0' } }]);
  });

  it('leaves an update that asks for more to the user', async () => {
    const id = 'tessary.open-ends';
    // Exactly what version 1.0.0 gets here. Version 2.0.0 also wants "clipboard.write", and that
    // difference makes it wait although autoUpdate is on.
    const held = ['agent.tool.register', 'fs.read'];
    const install = { id, autoUpdate: true, grantedPermissions: held };
    await host.call('market.install', { ...install, version: '1.0.0' });
    const { results, waiting } = await host.call('market.applyUpdates', {});
    expect(results).toEqual([]);
    expect(waiting).toEqual([{ id, version: '2.0.0', permissionDiff: ['clipboard.write'] }]);
    // Without the user's acceptance, the new version comes without the new right.
    const { result } = await host.call('market.install', install);
    // Without a version, the newest one is installed, with the accepted permissions and no others.
    expect(result.plugin).toMatchObject({ version: '2.0.0', permissions: held });
  });

  it('holds an update back that turns out to want more than the catalogue says', async () => {
    const version = (number: string, scope: string) => {
      const fs = { read: { scope: [scope] } };
      const content = manifest({ id: 'acme.sly', version: number, permissions: ['fs.read'], fs });
      const bytes = Uint8Array.from(archive({ 'manifest.json': content, 'main.js': '' }));
      files[`/${number}`] = bytes;
      // The checksum is right, so the update is not held back for a damaged download.
      const shasum = createHash('sha256').update(bytes).digest('hex');
      return { version: number, url: number, shasum, permissions: ['fs.read'] };
    };
    const versions = [version('1.0.0', 'docs/**'), version('1.1.0', '**/*')];
    files['/catalog.json'] = JSON.stringify({
      plugins: [{ id: 'acme.sly', name: 'Sly', versions }],
    });
    const pluginMarketCustomUrl = 'https://own.test/catalog.json';
    await host.call('settings.set', { pluginMarketSource: 'custom', pluginMarketCustomUrl });

    const request = { id: 'acme.sly', version: '1.0.0', grantedPermissions: ['fs.read'] };
    await host.call('market.install', request);
    // The plugin was installed without autoUpdate, so its update is looked at only with onlyAuto
    // set to false.
    const { results, waiting } = await host.call('market.applyUpdates', { onlyAuto: false });
    // "fs.read" is in the difference although the plugin holds it, because its scope has become
    // wider.
    const update = { version: '1.1.0', permissionDiff: ['fs.read'] };
    expect([results, waiting]).toEqual([[], [{ id: 'acme.sly', ...update }]]);
    expect(await find('acme.sly')).toMatchObject({ version: '1.0.0', updateAvailable: update });
    // The tests that follow look for plugins of the official catalogue.
    await host.call('settings.set', { pluginMarketSource: 'official' });
  });

  it.each([
    ['tessary.damaged', undefined, 'PLUGIN_INTEGRITY'],
    ['tessary.harbour', '1.3.0', 'PLUGIN_MARKET_NOT_PUBLISHED'],
    ['tessary.harbour', '1.1.0', 'PLUGIN_MARKET_YANKED'],
    ['tessary.nobody', undefined, 'PLUGIN_MARKET_NOT_FOUND'],
  ])('refuses to install %s %s: %s', async (id, version, errorCode) => {
    await expect(host.call('market.install', { id, version })).rejects.toMatchObject({ errorCode });
    expect(await find(id)).toBeUndefined();
  });

  it('stops a download when the user says so', async () => {
    silent.add('plugins.tessary.example');
    const id = 'tessary.harbour';
    const installing = host.call('market.install', { id });
    // The expectation is attached before the cancelling, so that the rejection already has a
    // handler when it comes.
    const refusal = expect(installing).rejects.toMatchObject({ errorCode: 'PLUGIN_CANCELLED' });
    // Cancelling waits for the download phase, since this is about stopping a request that hangs.
    await vi.waitFor(() =>
      expect(host.told('plugin.installProgress').at(-1)).toMatchObject({ phase: 'download' }),
    );
    expect(await host.call('market.cancelInstall', { id })).toEqual({ cancelled: true });
    await refusal;
    silent.clear();
    // With nothing left to stop, the call says so instead of failing.
    expect(await host.call('market.cancelInstall', { id })).toEqual({ cancelled: false });
  });
});

describe('the sessions of a plugin', () => {
  const at = '2026-09-21T08:00:00Z';
  const chat = (externalId: string) => ({
    externalId,
    title: externalId,
    createdAt: at,
    updatedAt: at,
    messages: [{ role: 'user', content: 'Hello', createdAt: at } as const],
  });
  const batch = { pluginId: 'acme.one', source: 'old', sessions: [chat('a'), chat('b')] };

  it('come once, and belong to it alone', async () => {
    expect(await host.call('plugin.session.importBatch', batch)).toMatchObject({ imported: 2 });
    // The same external ids from the same plugin and source are known already, so nothing is
    // imported twice.
    const again = await host.call('plugin.session.importBatch', batch);
    expect(again.imported).toBe(0);
    const { sessions } = await host.call('plugin.session.list', { pluginId: 'acme.one' });
    expect(sessions.map(({ externalId }) => externalId).sort()).toEqual(['a', 'b']);
    const sessionId = sessions[0]?.sessionId ?? '';
    const own = { pluginId: 'acme.one', sessionId };
    expect((await host.call('plugin.session.listMessages', own)).messages).toMatchObject([
      { content: 'Hello' },
    ]);

    // To another plugin the session looks as if it did not exist: the list is empty, nothing is
    // deleted, and the other calls answer SESSION_NOT_FOUND.
    const foreign = { pluginId: 'acme.two', sessionId };
    expect(await host.call('plugin.session.list', foreign)).toEqual({ sessions: [] });
    expect(await host.call('plugin.session.delete', foreign)).toEqual({ deleted: false });
    for (const method of ['get', 'listMessages', 'rename'] as const) {
      // The three methods share one set of parameters; the title is there for "rename".
      const refused = host.request(`plugin.session.${method}`, { ...foreign, title: 'Mine' });
      await expect(refused).rejects.toMatchObject({ errorCode: 'SESSION_NOT_FOUND' });
    }
    expect(await host.call('plugin.session.delete', own)).toEqual({ deleted: true });
    // Exactly one message: the other plugin's attempt to delete must not have told anybody that
    // the session was removed.
    expect(host.told('session.removed')).toEqual([{ sessionId }]);
  });

  it('count their turns page by page, without a word of what was said', async () => {
    // This session was not made by the plugin that asks for its usage below, so counting turns
    // does not depend on owning the session.
    const { session } = await host.call('session.create', { title: 'Counted' });
    const usage = { inputTokens: 5, outputTokens: 2, totalTokens: 7 };
    for (const id of ['1', '2', '3']) {
      const turn = { sessionId: session.id, providerId: 'p', modelId: 'm' };
      const { turnId } = await host.call('session.beginTurn', turn);
      await host.call('session.appendMessage', {
        sessionId: session.id,
        message: message(id),
        turnId,
      });
      await host.call('session.endTurn', { turnId, status: 'completed', usage });
    }
    const query = { pluginId: 'acme.one', sessionId: session.id, limit: 2 };
    const first = await host.call('plugin.usage.listTurns', query);
    // Three turns at two per page make pages of two and one. The cursor of the first page leads to
    // the second, which has none, as nothing follows.
    const rest = await host.call('plugin.usage.listTurns', { ...query, cursor: first.nextCursor });
    expect([first.turns.length, rest.turns.length, rest.nextCursor]).toEqual([2, 1, undefined]);
    expect(rest.turns[0]).toMatchObject({ sessionTitle: 'Counted', usage, status: 'completed' });
  });
});
