// Three devices share providers and preferences over a real server, and are paused or killed at random
// moments while they do. At the end all have the same, nothing is lost, and nothing is back that was deleted.
// node scripts/soak.mjs sync [SYNCHRONISATIONS] [SEED]
import { deepStrictEqual, ok } from 'node:assert/strict';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import type { HostCore } from '#test/host-core';
import { connectionTo, endAll, joinVault, server, startDevice } from '#test/sync-devices';
import { removeServers, type ServerName } from '#test/webdav-servers';

const [count = 200, seed = 1] = process.argv.slice(2).map(Number);
const serverName = (process.env.SYNC_SERVER ?? 'webdav-server') as ServerName;

let state = seed;
/** The same numbers for the same seed. */
function draw(below: number): number {
  state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
  return Math.floor((state / 2 ** 32) * below);
}

const mode = serverName === 'webdav-server' ? 'appendOnly' : 'strict';
const connection = { ...connectionTo(await server(serverName), mode), includeSecrets: false };
const devices = [0, 1, 2].map(() => startDevice());
for (const device of devices) await joinVault(device, connection);

const alive = new Map<string, string>();
const deleted = new Set<string>();
const fields = {
  vendorKey: 'custom',
  authKind: 'api_key',
  baseUrl: 'https://models.test/v1',
  apiStyle: 'chat_completions',
  models: [{ id: 'm' }],
} as const;

const providersOf = async (device: HostCore) =>
  (await device.call('providers.list', {})).providers
    .map(({ id, name, enabled }) => ({ id, name, enabled }))
    .sort((a, b) => (a.id < b.id ? -1 : 1));

/** Only the device that has made a provider changes its name, so that no two want different things. */
async function change(device: HostCore, place: number): Promise<void> {
  const own = [...alive].filter(([, name]) => name.startsWith(`device ${place} `));
  const [id, name] = own[draw(own.length || 1)] ?? [];
  const what = draw(4);
  if (!id || !name || what < 2) {
    const made = `device ${place} ${alive.size + deleted.size}`;
    const { provider } = await device.call('providers.create', {
      ...fields,
      models: [{ id: 'm' }],
      name: made,
    });
    alive.set(provider.id, made);
  } else if (what === 2) {
    await device.call('providers.update', { id, name: `${name}+` });
    alive.set(id, `${name}+`);
  } else {
    await device.call('providers.delete', { id });
    alive.delete(id);
    deleted.add(id);
  }
  await device.call('settings.set', { theme: draw(2) ? 'dark' : 'light' });
}

let kills = 0;
const perform = async (place: number, times: number) => {
  for (let round = 0; round < times; round += 1) {
    let device = devices[place] as HostCore;
    await change(device, place);
    const run = device.call('configSync.syncNow').catch(() => {});
    const fate = draw(4);
    if (fate === 0) {
      await wait(draw(150));
      for (const paused of [true, false]) await device.call('configSync.pause', { paused });
    } else if (fate > 1) {
      await wait(draw(150));
      await device.kill();
      kills += 1;
      device = startDevice(device.dataDir);
      devices[place] = device;
    }
    await run;
  }
};
const started = performance.now();
await Promise.all(devices.map((_, place) => perform(place, Math.ceil(count / devices.length))));

for (let round = 0; round < 3; round += 1) {
  for (const device of devices) await device.call('configSync.syncNow');
}
const newcomer = startDevice();
await joinVault(newcomer, connection);
const [first = [], ...others] = await Promise.all([...devices, newcomer].map(providersOf));
for (const other of others) deepStrictEqual(other, first, 'devices differ');
for (const [id, name] of alive) {
  ok(
    first.some((provider) => provider.id === id && provider.name === name),
    `${name} is lost`,
  );
}
for (const { id, name } of first) ok(!deleted.has(id), `${name} is back`);
const seconds = ((performance.now() - started) / 1000).toFixed(0);
console.log(
  `${count} synchronisations over ${serverName}, ${kills} kills, ${seconds} s: ` +
    `${first.length} providers on all devices, ${deleted.size} deleted, nothing lost`,
);
await endAll();
removeServers();
