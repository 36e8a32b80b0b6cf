/*
 * Drives two devices that share one vault and checks what happens to skills, providers, servers,
 * tasks and project memory when one of them restores an older or a newer revision. A test puts
 * content in place, shares it with explicit syncs, picks a revision from configSync.listHistory,
 * restores it and looks at files, lists and pending approvals. The devices and the connection are
 * module variables renewed before each test, and the helpers read them when called, so they follow
 * a test that puts a restarted device into one. The history is expected newest first.
 */
import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ConfigSyncConnectionInput, ConfigSyncRevision, ConfigSyncState } from '#shared/host';
import type { HostCore } from '#test/host-core';
import {
  approveAll,
  endAll,
  joinVault,
  PROVIDER,
  read,
  skill,
  startQuietDevice,
  startVault,
  syncNow,
  syncTwice,
  write,
} from '#test/sync-devices';
import { removeServers } from '#test/webdav-servers';

// Two devices of one person, who goes back to an older state on one of them, and forward again.

let one: HostCore;
let other: HostCore;
/**
 * Tests spread this into changed copies to leave secrets or a category out, so the object itself
 * stays fit for a later join with everything.
 */
let connection: ConfigSyncConnectionInput;

// Neither device has joined yet. Each test joins them itself, because what a device already holds
// at that moment decides what it is asked.
beforeEach(async () => {
  ({ connection } = await startVault());
  [one, other] = [startQuietDevice(), startQuietDevice()];
});
afterEach(endAll);
afterAll(removeServers);

/** Longer than what travels. */
const LONG = 'All that there is to say.\n'.repeat(6000);

/**
 * One after the other, not at once: the first device fills the vault, and the second then meets
 * that content when it joins.
 */
const joinBoth = async () => {
  for (const device of [one, other]) await joinVault(device, connection);
};
/**
 * Looks the variables up at each call, so it still syncs the right pair after a test has replaced
 * one by a restarted device.
 */
const syncBoth = () => syncTwice(one, other);
/**
 * Takes what destructuring or at(-1) gives, also undefined: the defaults keep a missing revision
 * from throwing here and leave the answer to the call.
 */
const goTo = (device: HostCore, { revisionId = '' }: Partial<ConfigSyncRevision> = {}) =>
  device.call('configSync.restore', { revisionId, acknowledgePropagation: true });

/** The first device, after it was ended in the middle of taking the skill "report" away. */
async function endedBy(work: (device: HostCore) => Promise<unknown>): Promise<HostCore> {
  // The data folder must have no other user before a second core starts on it.
  await one.end();
  const stuck = startQuietDevice(one.dataDir, { keepsFolders: true });
  // Not awaited, since the process is to die while the work is running. The catch is attached at
  // once, so a call that fails because of the kill doesn't become an unhandled rejection.
  const stopped = work(stuck).catch(() => {});
  // The missing document is the sign that the removal has begun. Killing earlier would test
  // nothing, so this looks again and again for up to ten seconds.
  await vi.waitFor(() => expect(existsSync(skill(one, 'report', 'SKILL.md'))).toBe(false), 10_000);
  await stuck.kill();
  await stopped;
  // The caller has to store this device in one, because the former one has ended. The data folder
  // is the same, so paths made from either agree.
  return startQuietDevice(one.dataDir);
}

it('asks on each device before going back deletes something there', async () => {
  const own = await one.call('providers.create', { ...PROVIDER, models: [{ id: 'm' }] });
  // Without secrets in the vault, the key of the second provider lies on the second device alone,
  // and deleting it there unasked would lose it.
  const withoutSecrets = { ...connection, includeSecrets: false };
  await joinVault(one, withoutSecrets);
  // Taken before the second provider reaches the vault, so going back to this revision means that
  // the provider disappears.
  const [first] = await one.call('configSync.listHistory');
  const { provider } = await other.call('providers.create', { ...PROVIDER, models: [{ id: 'm' }] });
  await joinVault(other, withoutSecrets);
  await syncNow(one);
  const { revisionId = '' } = first ?? {};
  await one.call('configSync.restore', { revisionId, acknowledgePropagation: true });
  const idsOn = async (device: HostCore) =>
    (await device.call('providers.list', {})).providers.map(({ id }) => id);
  // The device on which somebody goes back drops the provider at once. Only the other one, which
  // made it, is asked.
  expect(await idsOn(one)).toEqual([own.provider.id]);
  const asked = await syncNow(other);
  // A side that is null stands for a deletion: there the provider is gone, here it still exists.
  expect(asked.pendingApprovals).toMatchObject([{ reason: 'conflict', sides: { there: null } }]);
  const { id } = provider;
  // While the question is open, the provider and its key must stay usable.
  expect(await other.call('providers.getSecret', { id })).toEqual({ value: 'very-secret-key' });
  const [{ id: approvalId = '', digest = '' } = {}] = asked.pendingApprovals ?? [];
  await other.call('configSync.approve', { approvalId, digest });
  expect((await syncBoth()).pendingApprovals).toEqual([]);
  expect(await idsOn(other)).toEqual([own.provider.id]);
});

it('has everything as before, with all keys, after going back and forward again', async () => {
  const saveServer = (id: string) =>
    one.call('mcp.upsert', {
      server: {
        id,
        label: id,
        transport: 'http',
        url: 'https://mcp.test/v1',
        headers: { token: 'very-secret' },
      },
    });
  const { task } = await one.call('scheduled.create', { title: 'Look', prompt: 'Look.' });
  await one.call('providers.create', { ...PROVIDER, models: [{ id: 'm' }] });
  await saveServer('files');
  await joinVault(one, { ...connection, includeSecrets: false });
  write(skill(one, 'report', 'SKILL.md'), '---\nname: Report\n---\n\nWrite.\n');
  // This makes the middle state, with the first text of the skill. The changes that follow are
  // deliberately not synced before going back.
  await syncNow(one);
  write(skill(one, 'report', 'SKILL.md'), '---\nname: Report\n---\n\nWrite well.\n');
  await one.call('providers.create', {
    ...PROVIDER,
    models: [{ id: 'm' }],
    headers: { 'x-team': 'blue' },
  });
  await saveServer('mail');
  await one.call('scheduled.update', { id: task.id, prompt: 'Look twice.' });
  // Collects all that is compared before and after. updatedAt is dropped, so a provider that was
  // written anew with the same content counts as equal, and the keys are fetched one by one in the
  // order of the providers.
  const standing = async () => {
    const { providers } = await one.call('providers.list', {});
    const keys = providers.map(({ id }) => one.call('providers.getSecret', { id }));
    return {
      skill: read(skill(one, 'report', 'SKILL.md')),
      providers: providers.map(({ updatedAt: _, ...provider }) => provider),
      keys: await Promise.all(keys),
      servers: (await one.call('mcp.list')).servers,
      tasks: (await one.call('scheduled.list')).tasks.map(({ prompt }) => prompt),
    };
  };
  const before = await standing();
  const history = () => one.call('configSync.listHistory');
  await goTo(one, (await history()).at(-1));
  // What was not shared yet when somebody went back can be had again, too.
  const [, newest, middle] = await history();
  // The skipped first entry is the state that going back has just made. After it come the changes
  // that were unshared until then, and then the state with "Write." as the skill's text. Ending on
  // newest has to give the standing from before.
  for (const revision of [middle, newest]) await goTo(one, revision);
  // Only what could do harm is asked about, and nothing about the time between.
  const { pendingApprovals = [] } = await one.call('configSync.getState');
  // The server "files" was there in all these states and raises no question. "mail" was gone for a
  // while and comes back with its address and headers, so it does.
  expect(pendingApprovals).toMatchObject([{ id: expect.stringMatching(/^server:mail#/) }]);
  await approveAll(one);
  expect(await standing()).toEqual(before);
});

describe('the memory of a project on two devices', () => {
  // The folder lies below each device's own data folder, so the two paths differ and only the
  // mapping ties them together.
  const pathAt = ({ dataDir }: HostCore) => join(dataDir, 'harbour');
  // Sets the whole list, so an id that is left out is a deletion: after "a" and "b", remembering
  // only "a" deletes "b".
  const remember = (device: HostCore, ...ids: string[]) =>
    device.call('project.memory.set', {
      path: pathAt(device),
      entries: ids.map((id) => ({ id, title: id, content: `Mind ${id}.` })),
    });

  // Runs after the outer beforeEach, which has made the devices. The first device has its memory
  // before joining, so the second one is asked for a folder as soon as it joins.
  beforeEach(async () => {
    for (const device of [one, other]) mkdirSync(pathAt(device));
    await one.call('projects.create', { path: pathAt(one) });
    await remember(one, 'a', 'b');
    await joinBoth();
    const { pendingApprovals: [asked] = [] } = await other.call('configSync.getState');
    const path = pathAt(other);
    // The first waiting question is taken to be the one about the project. Its mapping key is the
    // id that both devices use for it in place of a path.
    const logicalId = asked?.mappingKey ?? '';
    await other.call('configSync.mapProject', { logicalId, path, paths: [path] });
  });

  it.each([
    // Neither knows of the other's entry when it tells the order.
    ['each has added an entry', ['a', 'b', 'c'], ['a', 'b', 'd'], ['a', 'b', 'c', 'd', 'e']],
    ['each has deleted an entry, and none was left', ['a'], ['b'], ['c']],
  ])('is as before after going back and forward, when %s', async (...row) => {
    // The first member is only the title. In the first row the devices hold a, b, c and a, b, d,
    // which merge to a, b, c, d before "e" is added. In the second, one deletes "b" and the other
    // "a", so nothing is left until "c" comes.
    const [, here, there, all] = row;
    await remember(one, ...here);
    await remember(other, ...there);
    await syncBoth();
    await remember(one, ...all);
    await syncNow(one);
    // Read once before restoring, because going back adds entries to the history and would shift
    // these positions. The older one is the merged state, the newest the one with all.
    const [newest, older] = await one.call('configSync.listHistory');
    for (const { revisionId = '' } of [
      older ?? {},
      newest ?? {},
    ] as Partial<ConfigSyncRevision>[]) {
      await one.call('configSync.restore', { revisionId, acknowledgePropagation: true });
    }
    const { memory } = await one.call('project.memory.get', { path: pathAt(one) });
    // Sorted, because the order of merged entries isn't what is tested here. The expected ids are
    // written in that order.
    expect(memory.entries?.map(({ id }) => id).sort()).toEqual(all);
  });
});

it('takes nothing away by going back and forward that waits for a decision', async () => {
  write(skill(one, 'report', 'SKILL.md'), 'Mine.');
  write(skill(one, 'tidy', 'SKILL.md'), 'Tidy up.');
  await joinBoth();
  const withoutSkills = { ...connection.categories, skills: false };
  // With skills switched off, the second device doesn't notice the deletion that follows. Once
  // they are on again, it still has a skill that the vault lacks, and has to ask.
  await joinVault(other, { ...connection, categories: withoutSkills });
  rmSync(skill(one, 'report'), { recursive: true });
  await syncNow(one);
  await joinVault(other, connection);
  const { pendingApprovals: asked } = await syncNow(other);
  expect(asked).toMatchObject([{ reason: 'conflict', sides: { there: null } }]);
  // A fixed list from before the first restore, so the loops don't walk over the revisions they
  // create themselves.
  const revisions = await other.call('configSync.listHistory');
  for (const device of [other, one]) {
    // From the oldest to the newest. reverse works in place, so it gets a copy, or the second
    // device would go the other way.
    for (const revision of [...revisions].reverse()) {
      await goTo(device, revision);
      await syncNow(other);
      expect(read(skill(other, 'report', 'SKILL.md'))).toContain('Mine.');
    }
  }
  // Still the very same question, with the same id and digest, and no second one beside it.
  expect((await syncBoth()).pendingApprovals).toEqual(asked);
});

it('keeps for others what waits here to become an older one', async () => {
  const create = (title: string) => one.call('scheduled.create', { title, prompt: 'Look.' });
  const { task } = await create('First');
  await joinVault(one, connection);
  const [first] = await one.call('configSync.listHistory');
  await one.call('scheduled.update', { id: task.id, prompt: 'Look twice.' });
  await syncNow(one);
  // The older prompt isn't simply taken over: it waits for an approval, and the following syncs
  // happen while it is still waiting.
  expect((await goTo(one, first)).pendingApprovals).toHaveLength(1);
  // Whatever is put up meanwhile is put together with what is small.
  for (const title of ['Second', 'Third']) {
    await create(title);
    await syncNow(one);
  }
  await joinVault(other, connection);
  await approveAll(other);
  const prompts = async (device: HostCore) =>
    (await device.call('scheduled.list')).tasks.map(({ prompt }) => prompt).sort();
  const before = await prompts(other);
  // The newcomer gets "Look twice." for the first task, not the older prompt that waits on the
  // first device. A space sorts before a full stop, hence this order.
  expect(before).toEqual(['Look twice.', 'Look.', 'Look.']);
  const [newest] = await one.call('configSync.listHistory');
  // Going forward again settles the open question, since the wanted state is then the one
  // everybody has.
  expect((await goTo(one, newest)).pendingApprovals).toEqual([]);
  expect(await prompts(one)).toEqual(before);
});

it('asks nobody about what they never had when another device goes back', async () => {
  write(skill(one, 'tidy', 'SKILL.md'), 'Tidy up.');
  // A provider without a key raises no question on a device that joins, so the list of approvals
  // can be expected to be empty below.
  const withoutKey = { ...PROVIDER, models: [{ id: 'm' }], secretValue: undefined };
  await one.call('providers.create', withoutKey);
  await joinVault(one, connection);
  const newest = async () => (await one.call('configSync.listHistory'))[0];
  const without = await newest();
  write(skill(one, 'report', 'SKILL.md'), 'Mine.');
  await one.call('providers.create', { ...PROVIDER, models: [{ id: 'm' }] });
  await syncNow(one);
  const withIt = await newest();
  // The second device joins only after this, so the skill "report" is in the history but no longer
  // in the current state it receives.
  await goTo(one, without);
  await joinVault(other, connection);
  expect((await syncBoth()).pendingApprovals).toEqual([]);
  expect(read(skill(other, 'report', 'SKILL.md'))).toBeUndefined();
  // They can have it all the same.
  await goTo(other, withIt);
  await syncBoth();
  expect(read(skill(one, 'report', 'SKILL.md'))).toContain('Mine.');
});

it('has a skill again that it was just taking away when it was ended', async () => {
  // This skill stays throughout, so taking "report" away never leaves the folder of skills empty.
  write(skill(one, 'tidy', 'SKILL.md'), 'Tidy up.');
  await joinBoth();
  write(skill(one, 'report', 'SKILL.md'), 'Mine.');
  await syncBoth();
  const [withIt, without] = await one.call('configSync.listHistory');
  one = await endedBy((device) => goTo(device, without));
  await goTo(one, withIt);
  expect(read(skill(one, 'report', 'SKILL.md'))).toContain('Mine.');

  // From here on the deletion comes from the other device through a sync, not from going back.
  // What was half done must not swallow a new skill of the same name later.
  await syncBoth();
  rmSync(skill(other, 'report'), { recursive: true });
  await syncNow(other);
  one = await endedBy(syncNow);
  await syncNow(one);
  write(skill(other, 'report', 'SKILL.md'), 'A new one.');
  await syncBoth();
  // One more turn for the first device, so that it has fetched the new skill whichever of the two
  // synced last.
  await syncNow(one);
  expect(read(skill(one, 'report', 'SKILL.md'))).toContain('A new one.');
});

it('asks nobody about what was deleted long ago after a look at older states', async () => {
  const names = ['report', 'tidy'];
  for (const name of names) write(skill(one, name, 'SKILL.md'), 'Mine.');
  const { provider } = await one.call('providers.create', { ...PROVIDER, models: [{ id: 'm' }] });
  await joinBoth();
  await approveAll(other);
  // Gives "tidy" two versions in the history, so that the walk through older states also changes a
  // skill and doesn't just add and remove it.
  write(skill(one, 'tidy', 'SKILL.md'), 'Tidy up.');
  await syncBoth();
  for (const name of names) rmSync(skill(one, name), { recursive: true });
  await one.call('providers.delete', { id: provider.id });
  await syncBoth();
  const [newest, ...older] = await one.call('configSync.listHistory');
  // "report" was there before the first join and was deleted only in the newest state, so all of
  // the older ones must bring it back to the other device.
  for (const revision of older) {
    await goTo(one, revision);
    await syncNow(other);
    expect(read(skill(other, 'report', 'SKILL.md'))).toContain('Mine.');
  }
  // The way back to the present deletes everything once more and is cut off in the middle. The
  // next syncs must finish it without taking the leftovers for new content.
  one = await endedBy((device) => goTo(device, newest));
  expect((await syncBoth()).pendingApprovals).toEqual([]);
  for (const device of [one, other]) {
    expect((await device.call('providers.list', {})).providers).toEqual([]);
    for (const name of names) expect(read(skill(device, name, 'SKILL.md'))).toBeUndefined();
  }
});

it('goes back and forward with a skill that has a file beside it which is too long', async () => {
  // The handbook is either short enough to travel or LONG, which is 26 × 6000 = 156,000
  // characters.
  const writeBoth = (id: string, text: string, handbook: string) => {
    write(skill(one, id, 'SKILL.md'), text);
    write(skill(one, id, 'handbook.md'), handbook);
  };
  writeBoth('report', 'Write.', 'Short.');
  await joinVault(one, connection);
  writeBoth('report', 'Spoilt.', 'Longer.');
  await syncNow(one);
  writeBoth('report', 'Spoilt.', LONG);
  // That was not there at first, and nobody else has all of it.
  writeBoth('tidy', 'Tidy up.', LONG);
  await syncNow(one);
  const history = await one.call('configSync.listHistory');
  for (const [revision, text] of [
    [history.at(-1), 'Write.'],
    [history[0], 'Spoilt.'],
  ] as const) {
    // The oldest revision has "Short." as the handbook, yet the long text on the device must
    // survive, since no revision could give it back.
    await goTo(one, revision);
    expect(read(skill(one, 'report', 'SKILL.md'))).toContain(text);
    // The oldest revision doesn't know this skill at all. It stays nevertheless, because removing
    // it would lose the handbook for good.
    expect(read(skill(one, 'tidy', 'SKILL.md'))).toBe('Tidy up.');
    for (const id of ['report', 'tidy']) expect(read(skill(one, id, 'handbook.md'))).toBe(LONG);
  }
});

it('has a skill again in a folder where something was left', async () => {
  write(skill(one, 'report', 'SKILL.md'), 'Mine.');
  write(skill(one, 'report', 'handbook.md'), LONG);
  await joinBoth();
  // The second device deletes the skill as it knows it. On the first one, the long handbook stays
  // behind in the folder when the document goes.
  rmSync(skill(other, 'report'), { recursive: true });
  await syncBoth();
  expect(read(skill(one, 'report', 'SKILL.md'))).toBeUndefined();
  const [without, withIt] = await one.call('configSync.listHistory');
  await goTo(other, withIt);
  await syncBoth();
  // Away and back again on the device with the leftover: the document has to return beside the
  // handbook without replacing it.
  for (const revision of [without, withIt]) await goTo(one, revision);
  expect(read(skill(one, 'report', 'SKILL.md'))).toContain('Mine.');
  expect(read(skill(one, 'report', 'handbook.md'))).toBe(LONG);
});

it('replaces nothing by what is made anew after going back to a time without it', async () => {
  write(skill(one, 'tidy', 'SKILL.md'), 'Tidy up.');
  await joinVault(one, connection);
  const [first] = await one.call('configSync.listHistory');
  write(skill(other, 'report', 'SKILL.md'), 'Mine.');
  await joinVault(other, connection);
  await syncNow(one);
  const { revisionId = '' } = first ?? {};
  await one.call('configSync.restore', { revisionId, acknowledgePropagation: true });
  expect(read(skill(one, 'report', 'SKILL.md'))).toBeUndefined();
  // Written before the other device has heard of going back. It has the name of the old skill but
  // is no edit of it, so it must meet "Mine." as a conflict and not overwrite it.
  write(skill(one, 'report', 'SKILL.md'), 'Another one.');
  expect((await syncBoth()).status).toBe('conflict');
  expect(read(skill(other, 'report', 'SKILL.md'))).toBe('Mine.');
});

it('brings back no older value of a server that was not there then', async () => {
  const save = (token: string) =>
    one.call('mcp.upsert', {
      server: {
        id: 'mail',
        label: 'Mail',
        transport: 'http',
        url: 'https://mcp.test/v1',
        headers: { token },
      },
    });
  // Approves and syncs in two rounds, because what is allowed on one device may raise a question
  // on the other. Returns the id of the newest revision after that.
  async function share(): Promise<string> {
    for (const device of [one, other]) {
      await approveAll(device);
      await syncBoth();
    }
    return (await one.call('configSync.listHistory'))[0]?.revisionId ?? '';
  }
  const goBackTo = (revisionId: string) =>
    one.call('configSync.restore', { revisionId, acknowledgePropagation: true });
  await save('first');
  await joinBoth();
  const withIt = await share();
  await one.call('mcp.remove', { id: 'mail' });
  const without = await share();
  await goBackTo(withIt);
  await share();
  await save('second');
  await share();
  // The history now knows the server with "first", without it, and with "second". The last token
  // is the one that has to be left on the other device.
  await goBackTo(without);
  await share();
  const { servers } = await other.call('mcp.list');
  expect(servers.find(({ id }) => id === 'mail')).toMatchObject({ headers: { token: 'second' } });
});

it('leaves with others what was refused here, also when it is refused once more', async () => {
  await joinVault(one, connection);
  await other.call('mcp.upsert', {
    server: { id: 'files', label: 'Files', transport: 'stdio', command: 'files', enabled: true },
  });
  await joinVault(other, connection);
  // Answers exactly the questions of the state it is given, each with its own digest, and asks for
  // no newer state.
  const reject = async (state: ConfigSyncState) => {
    for (const { id, digest } of state.pendingApprovals ?? []) {
      await one.call('configSync.reject', { approvalId: id, digest });
    }
  };
  await reject(await syncNow(one));
  const [revision] = await one.call('configSync.listHistory');
  await other.call('mcp.upsert', {
    server: { id: 'files', label: 'Files', transport: 'stdio', command: 'more', enabled: true },
  });
  await syncNow(other);
  await reject(await syncNow(one));
  const { revisionId = '' } = revision ?? {};
  // Going back returns the state after it, so a question that it raises again is refused right
  // away.
  await reject(await one.call('configSync.restore', { revisionId, acknowledgePropagation: true }));
  await syncBoth();
  // A refusal concerns this device alone and must not reach the other one as a deletion.
  expect((await other.call('mcp.list')).servers.map(({ id }) => id)).toContain('files');
});
