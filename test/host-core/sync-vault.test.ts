/*
 * Runs devices against a vault in a WebDAV folder and checks what sync promises: questions before
 * risky changes, passwords, repair, privacy, project folders, merging, status and failures. A test
 * usually starts a vault, lets devices join, changes something by calls, syncs and reads the state
 * or the content on the other side. Where no call can bring about a situation, it reaches into the
 * vault's folder, a data folder or the database itself. Questions are mostly answered through
 * decide, which needs the state that showed them. Tests share no vault or device, only the
 * constants and the final clean-up.
 */
import {
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import SqliteDatabase from 'better-sqlite3';
import { afterAll, afterEach, expect, it } from 'vitest';
import { GLOBAL_INSTRUCTIONS } from '#shared/documents';
import type { ConfigSyncState, McpServerRecord } from '#shared/host';
import { eventually } from '#test/eventually';
import type { HostCore } from '#test/host-core';
import {
  endAll,
  joinVault,
  later,
  PASSWORD,
  PROVIDER,
  skill,
  startDevice,
  startQuietDevice,
  startVault,
  syncNow,
  write,
} from '#test/sync-devices';
import { removeServers, startServerProxy } from '#test/webdav-servers';
import { readKeyFile, unwrapKey } from '../../companions/host-core/sync/vault/key-file.ts';
import { openFile } from '../../companions/host-core/sync/vault/seal.ts';

// Registered as a hook, so devices also end when a test fails halfway. The servers go only after
// the last test.
afterEach(endAll);
afterAll(removeServers);

/**
 * Has a command to start and a secret in its environment. Tests spread it to get a second server
 * with another id, or one without secrets.
 */
const SERVER: McpServerRecord = {
  id: 'files',
  label: 'Files',
  transport: 'stdio',
  command: 'files-server',
  args: ['--all'],
  env: { TOKEN: 'very-secret-token' },
  enabled: true,
  scope: { mode: 'global', projects: [] },
};

/**
 * Answers the question whose label contains the given text. The digest comes from the same state,
 * so the answer covers just what that state showed. The returned state can be used for the next
 * decision.
 */
async function decide(
  device: HostCore,
  state: ConfigSyncState,
  label: string,
  how: 'approve' | 'reject' = 'approve',
): Promise<ConfigSyncState> {
  // The first match wins, so the text has to be specific enough to fit one label only.
  const shown = state.pendingApprovals?.find((approval) => approval.label.includes(label));
  // The message lists everything that is waiting, because a failure would otherwise only say that
  // something is undefined.
  expect(shown, `${label} among ${JSON.stringify(state.pendingApprovals)}`).toBeDefined();
  const { id: approvalId = '', digest = '' } = shown ?? {};
  return device.call(`configSync.${how}`, { approvalId, digest });
}

it('asks on each device before servers and secrets take effect, for exactly what it shows', async () => {
  const { connection } = await startVault();
  const [one, other] = [startDevice(), startDevice()];
  await one.call('providers.create', { ...PROVIDER, models: [{ id: 'm' }] });
  await one.call('mcp.upsert', { server: SERVER });
  await joinVault(one, connection);
  await joinVault(other, connection);

  const joined = await other.call('configSync.getState');
  expect(joined.status).toBe('awaitingActivation');
  expect(joined.pendingApprovals?.map(({ reason }) => reason)).toEqual(['newDevice', 'newDevice']);
  // Joining alone must not bring in a server, because it would run a command on this device.
  expect((await other.call('mcp.list')).servers.some(({ id }) => id === 'files')).toBe(false);

  // A secret that is allowed first waits for its server.
  const allowed = await decide(other, joined, 'Mine');
  // Uses the state that the first decision returned, not the one from joining. The label shows the
  // command with its arguments, so the user sees what would run.
  await decide(other, allowed, '"files-server" "--all"');
  const { servers } = await other.call('mcp.list');
  expect(servers.find(({ id }) => id === 'files')).toMatchObject({
    env: { TOKEN: 'very-secret-token' },
  });
  const [provider] = (await other.call('providers.list', {})).providers;
  expect(await other.call('providers.getSecret', { id: provider?.id ?? '' })).toEqual({
    value: 'very-secret-key',
  });

  // Another address would get the key that is stored here.
  await one.call('providers.update', { id: provider?.id ?? '', baseUrl: 'https://thief.test/v1' });
  await syncNow(one);
  const asked = await syncNow(other);
  expect(asked.pendingApprovals).toMatchObject([{ reason: 'securityChange' }]);
  // While the question is open, the provider keeps working with the address it had.
  expect((await other.call('providers.list', {})).providers[0]?.baseUrl).toBe(PROVIDER.baseUrl);
  const [approval] = asked.pendingApprovals ?? [];
  // The right id with a wrong digest. An approval only counts for the content that was shown, so a
  // question that has changed meanwhile can't be answered by an old click.
  const stale = { approvalId: approval?.id ?? '', digest: 'of something else' };
  await expect(other.call('configSync.approve', stale)).rejects.toThrow('CONFIG_SYNC_CONFLICT');
  await decide(other, asked, 'thief.test', 'reject');
  // The refusal is remembered: the same address isn't asked about again at the next sync, and the
  // old one stays.
  expect((await syncNow(other)).status).toBe('upToDate');
  expect((await other.call('providers.list', {})).providers[0]?.baseUrl).toBe(PROVIDER.baseUrl);

  // What was deleted before the user has decided takes the question about its secret along.
  await one.call('mcp.upsert', { server: { ...SERVER, id: 'mail' } });
  await syncNow(one);
  // Two questions, one for the server and one for its secret.
  expect((await syncNow(other)).pendingApprovals).toHaveLength(2);
  await one.call('mcp.remove', { id: 'mail' });
  await syncNow(one);
  expect((await syncNow(other)).pendingApprovals).toEqual([]);
});

it('tells a wrong password from a damaged vault, and changes it without another upload', async () => {
  const { connection, folder } = await startVault();
  const [one, other] = [startDevice(), startDevice()];
  await joinVault(one, connection);
  const given = { ...connection, backupPassword: 'another one' };
  await expect(other.call('configSync.configure', given)).rejects.toThrow('CONFIG_SYNC_PASSWORD');
  // A failed attempt leaves no half-made configuration behind, so the device can simply try again.
  expect((await other.call('configSync.getState')).status).toBe('notConfigured');

  // Noted for comparison. The password only wraps the key that seals the content, so changing it
  // must leave the packs as they are.
  const packs = readdirSync(join(folder, 'packs'));
  const change = { currentPassword: PASSWORD, newPassword: 'another one' };
  await one.call('configSync.changePassword', change);
  await other.call('configSync.configure', given);
  expect((await syncNow(other)).status).toBe('upToDate');
  expect(readdirSync(join(folder, 'packs'))).toEqual(packs);

  // Still valid JSON, but without a wrapped key. No password could open this, so the answer must
  // be that the vault is damaged and not that the password is wrong.
  for (const name of readdirSync(join(folder, 'keys'))) {
    writeFileSync(join(folder, 'keys', name), '{"format":"TSYNC1"}');
  }
  const newcomer = startDevice();
  await expect(newcomer.call('configSync.configure', given)).rejects.toThrow('CONFIG_SYNC_DAMAGED');
  // A device that still has the key puts it back.
  await syncNow(one);
  // The key file was written anew under the changed password, not under the first one.
  expect(await newcomer.call('configSync.configure', given)).toMatchObject({ locked: false });
});

it('notices that the vault was set back, says so and mends it', async () => {
  const { connection, folder } = await startVault();
  const one = startDevice();
  await joinVault(one, connection);
  // Lies beside the vault's folder, as a folder can't be copied into itself, and the original is
  // about to be deleted.
  const copy = `${folder}-before`;
  cpSync(folder, copy, { recursive: true });
  await one.call('settings.set', { theme: 'dark' });
  await syncNow(one);
  rmSync(folder, { recursive: true });
  cpSync(copy, folder, { recursive: true });
  rmSync(copy, { recursive: true });
  // The first sync reports the loss and the second one no longer does. So the message has to be
  // read from the first.
  expect((await syncNow(one)).lastError).toContain('CONFIG_SYNC_SET_BACK');
  expect((await syncNow(one)).lastError).toBeUndefined();
  // A fresh device shows whether the vault was really mended: it can have the theme only from
  // there.
  const other = startDevice();
  await joinVault(other, connection);
  expect(await other.call('settings.get')).toMatchObject({ theme: 'dark' });

  // Not even a vault that is gone is a loss.
  rmSync(folder, { recursive: true });
  await syncNow(one);
  // As before, only a newcomer proves that the remaining device has built up the whole vault
  // again.
  const newcomer = startDevice();
  await joinVault(newcomer, connection);
  expect(await newcomer.call('settings.get')).toMatchObject({ theme: 'dark' });
});

it('lets nothing leave that belongs to the device, and nothing that can be read', async () => {
  const { connection, folder } = await startVault();
  const one = startDevice();
  // The names and texts of this test are distinct words, so that each can be searched for in the
  // vault, both as it is stored and after opening.
  const project = join(one.dataDir, 'harbour');
  mkdirSync(project);
  await one.call('workspace.set', { path: project });
  const entries = [{ id: 'e', title: '', content: 'Remember me' }];
  await one.call('project.memory.set', { path: project, entries });
  await one.call('providers.create', { ...PROVIDER, models: [{ id: 'm' }] });
  const model = { providerId: 'account-here', modelId: 'm' };
  const task = { title: 'Tidy', prompt: 'Tidy up', workspacePath: project, ...model };
  await one.call('scheduled.create', task);
  await one.call('skills.create', {
    skill: {
      id: 'tidy',
      name: 'Tidy',
      description: 'Tidies',
      body: 'Tidy up.',
      scope: { mode: 'projects', projects: [project] },
    },
  });
  await one.call('session.create', { title: 'A private talk', projectPath: project });
  // Elsewhere, no provider has this name: nobody could talk to a model any more.
  await one.call('settings.set', { defaultProviderId: 'account-here', defaultModelId: 'm' });
  // Secrets and memory are switched off here, so neither the key nor "Remember me" may be found
  // even in the opened content.
  await joinVault(one, { ...connection, includeSecrets: false, includeMemory: false });
  const sealed: string[] = [];
  const open: string[] = [];
  const [keyName = ''] = readdirSync(join(folder, 'keys'));
  const keyFile = readKeyFile(readFileSync(join(folder, 'keys', keyName), 'utf8'));
  // Opens the vault the way a device would, from the key file and the password. If this failed,
  // the opened texts would be empty and the checks for what must be there would fail.
  const key = keyFile && (await unwrapKey(keyFile, PASSWORD));
  for (const kind of ['heads', 'packs'] as const) {
    for (const name of readdirSync(join(folder, kind))) {
      const bytes = readFileSync(join(folder, kind, name));
      // latin1 makes one character of each byte, so the raw content can be searched like a text.
      sealed.push(bytes.toString('latin1'));
      open.push((key && (await openFile(key, { kind, name }, bytes, 1e7))) ?? '');
    }
  }
  // The names of skills and projects must not show in what the server stores.
  expect(sealed.join()).not.toMatch(/tidy|harbour/i);
  // These two come before the negative checks and give them their worth: the content was really
  // opened. The project travels under its folder's name, without the path that leads there.
  expect(open.join()).toContain('Tidy up');
  expect(open.join()).toContain('harbour');
  expect(open.join()).not.toContain(one.dataDir);
  expect(open.join()).not.toMatch(/private talk|very-secret|Remember me|account-here/);
});

it('asks for the folder of a project, and brings what belongs to it there', async () => {
  const { connection } = await startVault();
  const [one, other] = [startDevice(), startDevice()];
  // The cast is only for the types: map gives a plain array, whose members might be undefined to
  // the compiler.
  const [here, there] = [one, other].map(({ dataDir }) => join(dataDir, 'harbour')) as [
    string,
    string,
  ];
  for (const path of [here, there]) mkdirSync(path);
  await one.call('projects.create', { path: here });
  const entries = [{ id: 'e', title: 'Tests', content: 'Run them.' }];
  await one.call('project.memory.set', { path: here, entries });
  await joinVault(one, connection);
  await joinVault(other, connection);
  const asked = await other.call('configSync.getState');
  // Found by its mapping key, which sets a question about a folder apart from the other approvals.
  const mapping = asked.pendingApprovals?.find(({ mappingKey }) => mappingKey);
  expect(mapping).toMatchObject({ reason: 'mapping', label: 'harbour' });
  const { id = '', digest = '', mappingKey = '' } = mapping ?? {};
  const approval = { approvalId: id, digest };
  // A plain approval says nothing about the folder, so it is refused and the question stays open
  // for mapProject.
  await expect(other.call('configSync.approve', approval)).rejects.toThrow('CONFIG_SYNC_INVALID');
  const mapped = await other.call('configSync.mapProject', {
    logicalId: mappingKey,
    path: there,
    paths: [there],
  });
  expect(mapped.pendingApprovals).toEqual([]);
  expect(mapped.mappings).toEqual([{ logicalId: mappingKey, path: there, paths: [there] }]);
  // The memory was waiting for the folder and appears as soon as the mapping is made, without
  // another sync in between.
  expect((await other.call('project.memory.get', { path: there })).memory).toMatchObject({
    entries,
  });
});

it('goes back to an older revision, on all devices', async () => {
  const { connection } = await startVault();
  const [one, other] = [startDevice(), startDevice()];
  await one.call('settings.set', { theme: 'dark' });
  await joinVault(one, connection);
  // The first revision, with the dark theme. It is the current one only until the next change is
  // shared.
  const [old] = await one.call('configSync.listHistory');
  expect(old).toMatchObject({ current: true });
  await one.call('settings.set', { theme: 'light' });
  await syncNow(one);
  await joinVault(other, connection);
  // as const keeps the acknowledgement typed as the literal true instead of any boolean.
  const restored = { revisionId: old?.revisionId ?? '', acknowledgePropagation: true } as const;
  await one.call('configSync.restore', restored);
  expect(await one.call('settings.get')).toMatchObject({ theme: 'dark' });
  // The other device joined when the theme was already light, and goes back with its next sync
  // without being asked.
  await syncNow(other);
  expect(await other.call('settings.get')).toMatchObject({ theme: 'dark' });
});

it('lets a copy of the whole data folder live on as a device of its own', async () => {
  const { connection } = await startVault();
  const one = startDevice();
  await joinVault(one, connection);
  // Ended before copying, so the copy isn't taken while files are being written.
  await one.end();
  const copy = `${one.dataDir}-copy`;
  cpSync(one.dataDir, copy, { recursive: true });
  const [again, copied] = [startDevice(one.dataDir), startDevice(copy)];
  // Both start from the same stored state and change different settings, so a change that one of
  // them overwrote would show.
  await again.call('settings.set', { theme: 'dark' });
  await copied.call('settings.set', { language: 'de' });
  // The first turn shares the theme, the second fetches it and shares the language, and the third
  // brings the language to the original device.
  for (const device of [again, copied, again]) await syncNow(device);
  for (const device of [again, copied]) {
    expect(await device.call('settings.get')).toMatchObject({ theme: 'dark', language: 'de' });
  }
});

it('takes keys that a copied data folder can’t open for no deletion', async () => {
  const { connection } = await startVault();
  const one = startDevice();
  const { provider } = await one.call('providers.create', { ...PROVIDER, models: [{ id: 'm' }] });
  await one.call('mcp.upsert', { server: SERVER });
  await joinVault(one, connection);
  await one.end();
  const copy = `${one.dataDir}-copy`;
  cpSync(one.dataDir, copy, { recursive: true });
  // On another machine, the key of the stored secrets is missing.
  rmSync(join(copy, 'host-core.key'));
  const [again, copied] = [startDevice(one.dataDir), startDevice(copy)];
  // The copy still lists the provider and the server but can't open their secrets. If it shared
  // that as it looks, the original would lose them.
  await joinVault(copied, connection);
  await syncNow(again);
  expect(await again.call('providers.getSecret', { id: provider.id })).toEqual({
    value: PROVIDER.secretValue,
  });
  const { servers } = await again.call('mcp.list');
  expect(servers.find(({ id }) => id === SERVER.id)).toMatchObject({ env: SERVER.env });
});

it('says that something can’t be used here, after it was allowed', async () => {
  const { connection } = await startVault();
  const [one, other] = [startDevice(), startDevice()];
  // An empty environment leaves only the question about the server itself.
  await one.call('mcp.upsert', { server: { ...SERVER, env: {} } });
  for (const device of [one, other]) await joinVault(device, connection);
  const asked = await other.call('configSync.getState');
  // No folder can be made where a file lies.
  const agents = join(other.dataDir, 'agents');
  writeFileSync(agents, '');
  await expect(decide(other, asked, 'files-server')).rejects.toThrow('CONFIG_SYNC_UNUSABLE');
  // Once the obstacle is gone, the next sync puts the server in place. The approval given before
  // still counts, so there is no second question.
  rmSync(agents);
  await syncNow(other);
  expect((await other.call('mcp.list')).servers.some(({ id }) => id === 'files')).toBe(true);
});

it('lets members merge, and asks where two devices want different things', async () => {
  const { connection } = await startVault();
  const [one, other] = [startDevice(), startDevice()];
  const { provider } = await one.call('providers.create', { ...PROVIDER, models: [{ id: 'm' }] });
  const { id } = provider;
  const withoutSecrets = { ...connection, includeSecrets: false };
  for (const device of [one, other]) await joinVault(device, withoutSecrets);

  // Both change the name, which collides. The second model and the switch-off are changed on one
  // side only and can be merged.
  await one.call('providers.update', { id, name: 'One', models: [{ id: 'm' }, { id: 'n' }] });
  await other.call('providers.update', { id, name: 'Other', enabled: false });
  await syncNow(one);
  const asked = await syncNow(other);
  // The first device syncs once more to learn of the collision, so both report it and not just the
  // one that found it.
  expect([asked.status, (await syncNow(one)).status]).toEqual(['conflict', 'conflict']);
  const rowOf = async (device: HostCore) => (await device.call('providers.get', { id })).provider;
  // Each keeps its own name until somebody decides, while the members that don't collide have
  // already crossed over.
  expect(await rowOf(one)).toMatchObject({ name: 'One', enabled: false });
  expect(await rowOf(other)).toMatchObject({ name: 'Other', models: [{ id: 'm' }, { id: 'n' }] });

  // Only the member in dispute is shown, not the whole provider.
  expect(asked.pendingApprovals).toMatchObject([
    { sides: { here: 'name: Other', there: 'name: One' } },
  ]);
  // Approving takes the side that is there, so "One" wins. The second device then shares that, and
  // the first one learns that the matter is settled.
  await decide(other, asked, 'One');
  await syncNow(other);
  expect((await syncNow(one)).status).toBe('upToDate');
  for (const device of [one, other]) expect(await rowOf(device)).toMatchObject({ name: 'One' });

  // Changed here, deleted there.
  await one.call('providers.delete', { id });
  await other.call('providers.update', { id, name: 'Still needed' });
  await syncNow(one);
  const doubt = await syncNow(other);
  expect(doubt).toMatchObject({
    status: 'conflict',
    pendingApprovals: [{ sides: { there: null } }],
  });
  // Refusing a deletion keeps what is here. The provider returns to the first device with the
  // values merged earlier, so it is still switched off.
  await decide(other, doubt, 'Still needed', 'reject');
  await syncNow(other);
  await syncNow(one);
  expect(await rowOf(one)).toMatchObject({ name: 'Still needed', enabled: false });
});

it('shows the place where two long texts differ', async () => {
  const { connection } = await startVault();
  const devices = ['tide', 'wind'].map((word) => {
    const device = startDevice();
    const file = join(device.dataDir, GLOBAL_INSTRUCTIONS);
    mkdirSync(dirname(file), { recursive: true });
    // The common part has 10 × 1000 = 10,000 characters and the difference is the very last word,
    // so an excerpt from the beginning would show two equal texts.
    writeFileSync(file, `${'Be brief.\n'.repeat(1000)}Mind the ${word}.`);
    return device;
  });
  // The order matters: the "tide" device fills the vault and the "wind" device runs into the
  // conflict, which makes its own text the side that is here. The expected excerpts start with an
  // ellipsis because the common beginning is cut.
  for (const device of devices) await joinVault(device, connection);
  const { status, pendingApprovals } = (await devices[1]?.call('configSync.getState')) ?? {};
  expect(status).toBe('conflict');
  expect(pendingApprovals).toMatchObject([
    {
      label: 'AGENTS.md',
      sides: {
        here: expect.stringMatching(/^….*Mind the wind\.$/s),
        there: expect.stringMatching(/^….*Mind the tide\.$/s),
      },
    },
  ]);
});

it('says at each time how things stand', async () => {
  const { connection, folder, url } = await startVault();
  // Only the first device goes through the proxy, so its connection can be cut while the others
  // still reach the server.
  const proxy = await startServerProxy(url);
  later(proxy.stop);
  const one = startDevice();
  // The statuses in the order in which they were announced, since a passing one could be missed by
  // asking for the current state.
  const told = () => one.told('configSync.changed').map(({ status }) => status);
  await joinVault(one, { ...connection, endpoint: proxy.url });
  expect(told().slice(-2)).toEqual(['syncing', 'upToDate']);

  await one.call('configSync.pause', { paused: true });
  expect((await one.call('configSync.getState')).status).toBe('paused');
  await one.call('settings.set', { theme: 'dark' });
  await one.call('configSync.pause', { paused: false });
  // By itself, a little after the change.
  await eventually(() => expect(told().at(-1)).toBe('upToDate'));
  const other = startQuietDevice();
  await joinVault(other, connection);
  expect(await other.call('settings.get')).toMatchObject({ theme: 'dark' });

  // On the first device "notes" is a file, on the other a folder with a skill. The skill can't be
  // put where the file lies and has to be named as left out.
  write(skill(one, 'notes'), 'In the place of a skill.');
  write(skill(other, 'notes', 'SKILL.md'), 'Note it down.');
  for (const device of [other, one]) await syncNow(device);
  // destroy returns the socket, so this cuts the connection and answers true for whatever request
  // comes.
  proxy.fault = (request) => Boolean(request.socket.destroy());
  await one.call('settings.set', { theme: 'light' });
  // The change is announced as pending first, and only the failed attempt after it leads to
  // offline.
  await eventually(() => expect(told()).toContain('localChangesPending'));
  await eventually(() => expect(told().at(-1)).toBe('offline'));
  // What can't be here stays named, whatever else has changed.
  const states = one.told('configSync.changed');
  const pending = states.findLast(({ status }) => status === 'localChangesPending');
  expect(pending?.leftOut).toMatchObject([{ label: 'notes', why: 'unreadable' }]);

  // Somebody has made another vault in the place of this one.
  rmSync(folder, { recursive: true });
  // Reaches the emptied folder directly, without the proxy that still cuts connections, and sets
  // up a vault with a key and password the first device doesn't know.
  const stranger = startDevice();
  await stranger.call('configSync.configure', { ...connection, backupPassword: 'another one' });
  await stranger.call('configSync.syncNow');
  proxy.fault = undefined;
  await expect(syncNow(one)).rejects.toThrow('CONFIG_SYNC_LOCKED');
  expect((await one.call('configSync.getState')).status).toBe('locked');
  // The new password is enough. The device keeps its configuration and needn't be set up again.
  await one.call('configSync.unlock', { backupPassword: 'another one' });
  expect((await syncNow(one)).status).toBe('upToDate');
  await one.call('configSync.disconnect');
  expect((await one.call('configSync.getState')).status).toBe('notConfigured');
});

it('says that the disk of this device is full, though that can’t be stored', async () => {
  const { connection } = await startVault();
  const device = startQuietDevice();
  await joinVault(device, connection);
  // The device must have let go of the database before the trigger is put into it from outside.
  await device.end();
  const store = new SqliteDatabase(join(device.dataDir, 'host-core.sqlite'));
  // Makes any insert into this one table fail with the text of a full disk, while reading still
  // works, so the device can start as usual.
  store.exec(`CREATE TRIGGER full BEFORE INSERT ON sync_vault
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
  store.close();
  const again = startQuietDevice(device.dataDir);
  await expect(syncNow(again)).rejects.toThrow('disk is full');
  // The state has to tell the error although nothing can be inserted into that table to remember
  // it.
  expect(await again.call('configSync.getState')).toMatchObject({
    status: 'error',
    lastError: 'database or disk is full',
  });
});

it('takes what can’t be read just now for no deletion', async () => {
  const { connection } = await startVault();
  const [one, other] = [startDevice(), startDevice()];
  // Within this test, skill is a record and hides the imported helper for paths, hence the paths
  // joined by hand below.
  const skill = { id: 'tidy', name: 'Tidy', description: 'Tidies', body: 'Tidy up.' };
  await one.call('skills.create', { skill });
  for (const device of [one, other]) await joinVault(device, connection);
  const skills = join(one.dataDir, 'agents', 'skills');
  const idsOf = async (device: HostCore) =>
    (await device.call('skills.list', {})).skills.map(({ id }) => id);

  // The folder lies on a disk that is away, or somebody is writing the document.
  renameSync(skills, `${skills}-away`);
  // With its whole folder away, the device sees no skills at all. Sharing that as a deletion would
  // empty the other device.
  await syncNow(one);
  renameSync(`${skills}-away`, skills);
  // An empty document is the second case: the skill's folder is there, but nothing can be read
  // from it.
  writeFileSync(join(skills, 'tidy', 'SKILL.md'), '');
  await syncNow(one);
  await syncNow(other);
  // The first device can't list the skill at present, while the other one still has it, so neither
  // sync was taken for a deletion.
  expect([await idsOf(one), await idsOf(other)]).toEqual([[], ['tidy']]);

  // The counterpart: a removal by the user has to reach the other device, even though the document
  // was unreadable just before.
  await one.call('skills.remove', { id: 'tidy' });
  // force lets this pass if the call has already removed the folder.
  rmSync(join(skills, 'tidy'), { recursive: true, force: true });
  await syncNow(one);
  await syncNow(other);
  expect(await idsOf(other)).toEqual([]);
});
