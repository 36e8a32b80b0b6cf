/*
 * Drives two host cores that share one vault and checks that syncing does not lose or overwrite
 * what the other side cannot see. A new vault and two new devices go into the shared variables
 * before each test. A test puts its starting state on disk or sets it through calls, joins both
 * devices, changes something on one side or both, syncs, and compares files, lists and pending
 * questions. What is written before joining is common ground or a clash from the start; what is
 * written afterwards is a change to be merged.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  watch,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import SqliteDatabase from 'better-sqlite3';
import { afterAll, afterEach, beforeEach, expect, it } from 'vitest';
import { GLOBAL_INSTRUCTIONS } from '#shared/documents';
import type { ConfigSyncConnectionInput, ConfigSyncState } from '#shared/host';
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

// Two devices of one person. Whatever one of them lacks, hides or never shared, the other keeps.

let one: HostCore;
/**
 * Reassigned within tests as well: one test swaps in a device with another option, another
 * restarts both. Helpers therefore read the variables at the time of the call and keep no copy.
 */
let other: HostCore;
let connection: ConfigSyncConnectionInput;

beforeEach(async () => {
  // The parentheses are needed, since a statement that begins with a brace would be read as a
  // block.
  ({ connection } = await startVault());
  [one, other] = [startQuietDevice(), startQuietDevice()];
});
afterEach(endAll);
afterAll(removeServers);

/**
 * One after the other, not in parallel: `one` has finished joining before `other` starts, so the
 * vault already knows the first device when the second one meets it.
 */
const joinBoth = async () => {
  for (const device of [one, other]) await joinVault(device, connection);
};
/**
 * The state this resolves to is read as that of `other`: a test below takes an approval id and
 * digest from it and approves with them on `other`.
 */
const syncBoth = () => syncTwice(one, other);
/**
 * 26 characters times 6000 make 156,000, which is too long for a file beside a SKILL.md to be
 * shared.
 */
const LONG = 'All that there is to say.\n'.repeat(6000);

it('keeps what belongs to a project that is closed on another device, and brings it back', async () => {
  const [here, there] = [one, other].map(({ dataDir }) => join(dataDir, 'harbour')) as [
    string,
    string,
  ];
  // Both folders exist, but only `one` has a project in its folder, so `other` has to be told
  // which folder belongs to it.
  for (const path of [here, there]) mkdirSync(path);
  await one.call('projects.create', { path: here });
  const entries = ['a', 'b', 'c'].map((id) => ({ id, title: id, content: `Mind ${id}.` }));
  await one.call('project.memory.set', { path: here, entries });
  // The scope names a path that exists on `one` alone. The skill can be active on `other` only if
  // the scope follows the project to its folder there.
  const scope = { mode: 'projects' as const, projects: [here] };
  await one.call('skills.create', {
    skill: { id: 'tidy', name: 'Tidy', description: 'Tidies', body: 'Tidy up.', scope },
  });
  await joinBoth();
  const activeOn = async (device: HostCore, projectPath: string) =>
    (await device.call('skills.active', { projectPath })).skills.map(({ id }) => id);
  // It works there, too, as soon as the project has its folder.
  const { pendingApprovals = [] } = await other.call('configSync.getState');
  expect(pendingApprovals.map(({ reason }) => reason)).toEqual(['mapping']);
  // The check above has proved that there is exactly one question; the fallbacks only satisfy the
  // types.
  const logicalId = pendingApprovals[0]?.mappingKey ?? '';
  await other.call('configSync.mapProject', { logicalId, path: there, paths: [there] });
  expect(await activeOn(other, there)).toEqual(['tidy']);

  // One deletes the first entry while the other one changes the last.
  await one.call('project.memory.set', { path: here, entries: entries.slice(1) });
  // `with` returns a copy, so this list still has the entry "a" that `one` has just dropped.
  // `other` has not synced yet and writes from its older view.
  const changed = entries.with(2, { id: 'c', title: 'c', content: 'Mind the tide.' });
  await other.call('project.memory.set', { path: there, entries: changed });
  expect((await syncBoth()).status).toBe('upToDate');
  const memoryOf = async (device: HostCore, path: string) =>
    (await device.call('project.memory.get', { path })).memory.content;
  // Merged entry by entry: "a" is gone because `one` deleted it, "b" is untouched, and "c" has the
  // text from `other`. If the last list written won as a whole, either "a" would be back or the
  // tide would be missing.
  expect(await memoryOf(one, here)).toBe('b\nMind b.\n\nc\nMind the tide.');

  // Removing a project from the list of one device is no deletion for the other: no question comes
  // up, and memory and skill stay in use on `one`.
  await other.call('projects.remove', { path: there });
  expect((await syncBoth()).pendingApprovals).toEqual([]);
  expect(await memoryOf(one, here)).toContain('Mind the tide.');
  expect(await activeOn(one, here)).toEqual(['tidy']);
  // The same path again brings the memory back without a second question about the folder.
  await other.call('projects.create', { path: there });
  expect((await syncBoth()).pendingApprovals).toEqual([]);
  expect(await memoryOf(other, there)).toContain('Mind the tide.');

  // Closed, opened and written to before anybody has looked.
  await other.call('projects.remove', { path: there });
  const entry = { id: 'd', title: 'd', content: 'Mind the gap.' };
  // This list has only "d", written while the shared memory has not come back yet. It must count
  // as an addition, not as the deletion of "b" and "c".
  await other.call('project.memory.set', { path: there, entries: [entry] });
  await syncBoth();
  for (const memory of [await memoryOf(one, here), await memoryOf(other, there)]) {
    // Either order of the two entries will do. The `s` flag lets the dot run across line breaks.
    expect(memory).toMatch(/Mind the tide\..*Mind the gap\.|Mind the gap\..*Mind the tide\./s);
  }
});

it('asks for the folder of a project once, though another device has two copies of it', async () => {
  // Two projects whose folders have the same name and differ only in the parent folder.
  const copies = ['first', 'second'].map((name) => join(one.dataDir, name, 'harbour'));
  const there = join(other.dataDir, 'harbour');
  for (const path of [...copies, there]) mkdirSync(path, { recursive: true });
  for (const path of copies) await one.call('projects.create', { path });
  await joinBoth();
  // As many rounds as there are copies. Each answers the first open question with the same folder
  // and syncs, so that a further question could show up before the final check demands that none
  // is left.
  for (let asked = 0; asked < 2; asked += 1) {
    const { pendingApprovals: [approval] = [] } = await other.call('configSync.getState');
    const logicalId = approval?.mappingKey ?? '';
    await other.call('configSync.mapProject', { logicalId, path: there, paths: [there] });
    await syncBoth();
  }
  expect((await syncBoth()).pendingApprovals).toEqual([]);
});

it('changes and deletes only those files of a skill that both devices have', async () => {
  // The `user-invocable` line is there to be lost: the update further down passes a body only, and
  // this line has to survive it on both devices.
  write(
    skill(one, 'report', 'SKILL.md'),
    '---\nname: Report\nuser-invocable: false\n---\n\nWrite.',
  );
  write(skill(one, 'report', 'reference.md'), LONG);
  write(skill(one, 'report', 'notes.md'), 'Short.');
  write(skill(one, 'report', 'scripts', 'make.py'), 'print()');
  await joinBoth();
  const { leftOut } = await one.call('configSync.getState');
  // Only the file over the limit is listed. The script is not, and yet it outlives the removal
  // below, so this list is no full account of what stays on one device.
  expect(leftOut).toEqual([{ category: 'skills', label: 'report/reference.md', why: 'tooLong' }]);

  await other.call('skills.update', { id: 'report', skill: { body: 'Write well.' } });
  // The same name as the file that `one` could not share. The two have nothing in common but the
  // name, so neither may replace the other.
  write(skill(other, 'report', 'reference.md'), 'Another one.');
  // A shared file that grows too long stays as it was shared last.
  write(skill(one, 'report', 'notes.md'), LONG);
  await syncBoth();
  // With the `m` flag the first part has to be a whole line; with `s` the rest may follow any
  // number of lines later.
  expect(read(skill(one, 'report', 'SKILL.md'))).toMatch(/^user-invocable: false$.*Write well\./ms);
  expect(read(skill(one, 'report', 'reference.md'))).toBe(LONG);
  expect(read(skill(one, 'report', 'notes.md'))).toBe(LONG);
  expect(read(skill(other, 'report', 'notes.md'))).toBe('Short.');

  // Removing the skill on `other` takes SKILL.md away on `one`, as both had it. The long reference
  // and the script were never on `other` in that form, so the folder on `one` stays with them in
  // it.
  await other.call('skills.remove', { id: 'report' });
  await syncBoth();
  expect(read(skill(one, 'report', 'SKILL.md'))).toBeUndefined();
  expect(read(skill(one, 'report', 'scripts', 'make.py'))).toBe('print()');
  expect(read(skill(one, 'report', 'reference.md'))).toBe(LONG);
});

it('leaves alone on both devices what is too long to travel', async () => {
  write(skill(one, 'report', 'SKILL.md'), 'Mine.');
  // Twelve parts of 100,000 characters make 1,200,000 together. The skill is left out as a whole
  // here, which is why the label expected below is "report" and not the name of a part.
  for (let part = 0; part < 12; part += 1) {
    write(skill(one, 'report', `part-${part}.md`), LONG.slice(0, 100_000));
  }
  // A skill that `one` holds back must not look like a missing one, or this text would take its
  // place there.
  write(skill(other, 'report', 'SKILL.md'), 'Another one.');
  write(join(one.dataDir, GLOBAL_INSTRUCTIONS), LONG.repeat(5));
  write(join(other.dataDir, GLOBAL_INSTRUCTIONS), 'Be brief.');
  await joinBoth();
  await syncBoth();
  expect(read(skill(one, 'report', 'SKILL.md'))).toBe('Mine.');
  expect(read(skill(one, 'report', 'part-11.md'))).toBeDefined();
  expect(read(join(one.dataDir, GLOBAL_INSTRUCTIONS))).toBe(LONG.repeat(5));
  const { leftOut } = await one.call('configSync.getState');
  // Capitals sort before small letters, so "AGENTS.md" comes first.
  expect(leftOut?.map(({ label }) => label).sort()).toEqual(['AGENTS.md', 'report']);
});

it('breaks no text in an older encoding, and names what came and can’t be used', async () => {
  // In Latin-1, "ö" and "ß" are single bytes that are not valid UTF-8 here. Decoding them and
  // writing the text back would replace them for good.
  const old = Buffer.from('Größe, Maß.', 'latin1');
  const instructions = (device: HostCore) => join(device.dataDir, GLOBAL_INSTRUCTIONS);
  write(instructions(one), old);
  write(skill(one, 'report', 'SKILL.md'), 'Write.');
  write(skill(one, 'report', 'notes.md'), old);
  // Unlike a long file beside it, a long SKILL.md does travel: `one` does not list it as left out,
  // and `other` reports it as unusable on arrival.
  write(skill(one, 'handbook', 'SKILL.md'), LONG);
  await joinBoth();
  // Written after joining, so that a text does come in for the very file that `one` cannot read.
  write(instructions(other), 'Be brief.');
  const { leftOut: unusable } = await syncBoth();
  expect(unusable).toMatchObject([
    { label: 'handbook', why: 'unusable', reason: expect.stringContaining('longer') },
  ]);
  expect(read(skill(other, 'report', 'notes.md'))).toBeUndefined();
  // Read without an encoding, to compare bytes: a decoded comparison could hide a damaged
  // character.
  expect(readFileSync(instructions(one))).toEqual(old);
  const { leftOut = [] } = await one.call('configSync.getState');
  expect(leftOut.map(({ label, why }) => [label, why])).toEqual([
    ['report/notes.md', 'unreadable'],
    ['AGENTS.md', 'unreadable'],
  ]);
});

it('keeps what somebody saves in the very moment in which another text arrives', async () => {
  const [mine, theirs] = [one, other].map(({ dataDir }) => join(dataDir, GLOBAL_INSTRUCTIONS)) as [
    string,
    string,
  ];
  write(mine, 'Be brief.');
  write(skill(one, 'report', 'SKILL.md'), 'Write.');
  await joinBoth();
  write(theirs, 'Be kind.');
  write(skill(other, 'report', 'SKILL.md'), 'Write well.');
  // Only `other` syncs here, so its texts wait in the vault and reach `one` during the sync that
  // the watchers listen to.
  await syncNow(other);
  for (const path of [mine, skill(one, 'report', 'SKILL.md')]) {
    // A new name that ends in ".tmp" shows that a text is just being put into this folder. The
    // name can be null, hence the optional call. Closing the watcher first makes sure that the
    // save happens once and does not set off another.
    const watcher = watch(dirname(path), (_, name) => {
      if (!name?.endsWith('.tmp')) return;
      watcher.close();
      writeFileSync(path, 'A whole evening.');
    });
  }
  // On a busy machine, the other text has arrived before: then it is a change like any other.
  expect((await syncBoth()).status).toMatch(/^(?:conflict|upToDate)$/);
  expect(read(mine)).toBe('A whole evening.');
  expect(read(skill(one, 'report', 'SKILL.md'))).toBe('A whole evening.');
});

it('follows a skill whose name changes by a capital or by its way to write "ü"', async () => {
  const mac = startQuietDevice(undefined, { hasOneName: true });
  // `syncBoth` and `joinBoth` pick up the new device from here on; the one it replaces never
  // joins.
  other = mac;
  const rename = (device: HostCore, from: string, to: string) =>
    renameSync(skill(device, from), skill(device, to));
  const names = (device: HostCore) => readdirSync(skill(device)).sort();
  // The two look alike but differ as strings: NFC has "ü" as one character, NFD has "u" followed
  // by a combining mark, so the lengths are 4 and 5.
  const [whole, inParts] = ['büro'.normalize('NFC'), 'büro'.normalize('NFD')];
  for (const name of ['report', whole]) write(skill(one, name, 'SKILL.md'), `Of ${name}.`);
  write(skill(one, 'report', 'notes.md'), 'Mine.');
  await joinBoth();
  // Exists on the second device only. It has to move along when the folder gets its new name,
  // which the last check of this half looks at.
  write(skill(mac, 'report', 'make.py'), 'print()');
  rename(one, 'report', 'Report');
  rename(one, whole, inParts);
  await syncBoth();
  await syncBoth();
  for (const device of [one, mac]) {
    expect(names(device)).toEqual(['Report', inParts].sort());
    // The text still says "report" in small letters: the folder was renamed, and its content was
    // carried over unchanged.
    expect(read(skill(device, 'Report', 'SKILL.md'))).toContain('Of report.');
    expect(read(skill(device, 'Report', 'notes.md'))).toBe('Mine.');
  }
  expect(read(skill(mac, 'Report', 'make.py'))).toBe('print()');

  // Now the other way round: the change starts on the second device, and "ü" goes back from two
  // characters to one.
  rename(mac, 'Report', 'REPORT');
  rename(mac, inParts, whole);
  // A rename taken for a deletion and a new skill could raise a question here; none may come up.
  expect((await syncBoth()).pendingApprovals).toEqual([]);
  await syncBoth();
  for (const device of [one, mac]) {
    expect(names(device)).toEqual(['REPORT', whole].sort());
    expect(read(skill(device, 'REPORT', 'notes.md'))).toBe('Mine.');
  }
});

it('takes nothing for deleted whose folder is away or was made anew', async () => {
  const texts = ['harbour', 'tide', 'wind'];
  for (const name of texts) write(skill(one, name, 'SKILL.md'), name);
  const elsewhere = join(one.dataDir, 'disk');
  write(join(elsewhere, 'SKILL.md'), 'On a disk.');
  // The skill folder is a link, so moving its target leaves a link that leads nowhere, which is
  // not the same as a skill that was removed.
  symlinkSync(elsewhere, skill(one, 'linked'));
  write(join(one.dataDir, GLOBAL_INSTRUCTIONS), 'Be brief.');
  await joinBoth();
  const agents = join(one.dataDir, 'agents');
  renameSync(elsewhere, `${elsewhere}-away`);
  // Takes the whole folder of the instructions away, not just the file, so that the missing file
  // says nothing about a wish to delete it.
  renameSync(dirname(join(one.dataDir, GLOBAL_INSTRUCTIONS)), join(one.dataDir, 'wexa-away'));
  await syncBoth();
  rmSync(agents, { recursive: true });
  // Brings something new to a device whose folder has just been deleted. The first sync may create
  // the folder again with little in it; the second must not read that folder as the deletion of
  // the three others.
  write(skill(other, 'new', 'SKILL.md'), 'New.');
  await syncBoth();
  await syncBoth();
  // `one` is checked as well: the three skills have to come back to the device that lost them.
  for (const device of [one, other]) {
    for (const name of texts) expect(read(skill(device, name, 'SKILL.md'))).toContain(name);
  }
  expect(read(skill(other, 'linked', 'SKILL.md'))).toContain('On a disk.');
  expect(read(join(other.dataDir, GLOBAL_INSTRUCTIONS))).toBe('Be brief.');
});

it('adds what has the name of something whose folder is away, and replaces nothing by it', async () => {
  // Label and token both carry the value, so a mixture of the first and the second server would
  // fail the comparison.
  const server = (value: string) => ({
    id: 'mail',
    label: value,
    transport: 'http' as const,
    url: 'https://mcp.test/v1',
    headers: { token: value },
  });
  await one.call('mcp.upsert', { server: server('first') });
  write(skill(one, 'report', 'SKILL.md'), 'Mine.');
  await joinBoth();
  await approveAll(other);
  // From here on, whatever is saved under the same names lands in a new folder and is no later
  // version of what `other` has.
  renameSync(join(one.dataDir, 'agents'), join(one.dataDir, 'agents-away'));
  await one.call('mcp.upsert', { server: server('second') });
  write(skill(one, 'report', 'SKILL.md'), 'Another one.');
  await syncBoth();
  // Even with every open question approved, the first server and the first text have to stay.
  await approveAll(other);
  const { servers } = await other.call('mcp.list');
  expect(servers.find(({ id }) => id === 'mail')).toMatchObject(server('first'));
  expect(read(skill(other, 'report', 'SKILL.md'))).toContain('Mine.');
});

it('counts nothing half written in another folder as what stood in the one that is away', async () => {
  for (const name of ['report', 'tidy']) write(skill(one, name, 'SKILL.md'), 'Mine.');
  await joinBoth();
  renameSync(join(one.dataDir, 'agents'), join(one.dataDir, 'agents-away'));
  // Empty files under the old names, seen by one sync. If that sync took them for the known
  // skills, the two steps after it would count as an edit of "report" and a deletion of "tidy",
  // and `other` would lose both texts.
  for (const name of ['report', 'tidy']) write(skill(one, name, 'SKILL.md'), '');
  await syncBoth();
  write(skill(one, 'report', 'SKILL.md'), 'Another one.');
  rmSync(skill(one, 'tidy'), { recursive: true });
  await syncBoth();
  for (const name of ['report', 'tidy']) {
    expect(read(skill(other, name, 'SKILL.md'))).toContain('Mine.');
  }
});

it('leaves the other text of a conflict when somebody deletes their own', async () => {
  write(skill(one, 'report', 'SKILL.md'), 'The good one.');
  write(skill(other, 'report', 'SKILL.md'), 'The other one.');
  await joinBoth();
  rmSync(skill(other, 'report'), { recursive: true });
  // The conflict stays open: deleting one side is no decision to delete the text on the other.
  expect((await syncBoth()).status).toBe('conflict');
  expect(read(skill(one, 'report', 'SKILL.md'))).toBe('The good one.');
});

it('asks once more about what was written since the question, and deletes none of it', async () => {
  write(skill(one, 'report', 'SKILL.md'), 'Write.');
  await joinBoth();
  await one.call('skills.remove', { id: 'report' });
  write(skill(other, 'report', 'SKILL.md'), 'Write well.');
  // Deleted on `one` and changed on `other`, so `other` has to ask before anything goes. The state
  // is kept to answer later with its digest, which by then is out of date.
  const before = await syncBoth();
  write(skill(other, 'report', 'notes.md'), 'A whole evening.');
  const approve = async ({ pendingApprovals = [] }: ConfigSyncState) => {
    const [{ id: approvalId = '', digest = '' } = {}] = pendingApprovals;
    await other.call('configSync.approve', { approvalId, digest });
  };
  // The digest ties an answer to what the question showed. As notes.md came afterwards, the old
  // answer is refused and the file stays.
  await expect(approve(before)).rejects.toThrow('CONFIG_SYNC_CONFLICT');
  expect(read(skill(other, 'report', 'notes.md'))).toBe('A whole evening.');
  const asked = await other.call('configSync.getState');
  // The renewed question shows the added text, so the approval that follows covers it, and only
  // then is the skill deleted.
  expect(asked.pendingApprovals?.[0]?.sides?.here).toContain('A whole evening.');
  await approve(asked);
  expect((await syncBoth()).pendingApprovals).toEqual([]);
  expect(read(skill(other, 'report', 'SKILL.md'))).toBeUndefined();
});

it('asks before a provider that was deleted elsewhere takes a new key with it', async () => {
  const { provider } = await one.call('providers.create', { ...PROVIDER, models: [{ id: 'm' }] });
  const { id } = provider;
  await joinBoth();
  await approveAll(other);
  await other.call('providers.setSecret', { id, value: 'shown-only-once' });
  await one.call('providers.delete', { id });
  // `there: null` stands for the side on which the provider is gone. As long as the question is
  // open, the new key remains readable on `other`.
  expect((await syncBoth()).pendingApprovals).toMatchObject([
    { id: `provider:${id}#conflict`, sides: { there: null } },
  ]);
  expect(await other.call('providers.getSecret', { id })).toEqual({ value: 'shown-only-once' });
});

it('keeps typed values when a server moves, and a server that goes into a project elsewhere', async () => {
  const server = {
    id: 'mail',
    label: 'Mail',
    transport: 'http',
    url: 'https://mcp.test/v1',
    headers: { token: 'very-secret' },
    enabled: true,
  } as const;
  await one.call('mcp.upsert', { server });
  await joinBoth();
  await approveAll(other);
  // Undefined means that the device does not list the server, which the last line of this test
  // relies on.
  const valueOn = async (device: HostCore) => {
    const found = (await device.call('mcp.list')).servers.find(({ id }) => id === 'mail');
    return found?.transport === 'http' ? [found.url, found.headers?.token] : undefined;
  };
  expect(await valueOn(other)).toEqual([server.url, 'very-secret']);
  // For another program.
  const file = join(other.dataDir, 'agents', 'servers', 'mail.json');
  // Adds a field that the server calls in this test never set. It has to survive the rewrite that
  // the new address causes.
  write(file, JSON.stringify({ ...JSON.parse(read(file) ?? ''), timeout: 60 }));

  const url = 'https://mcp.test/v2';
  await one.call('mcp.upsert', { server: { ...server, url } });
  await syncBoth();
  // Two rounds of syncing and approving: the sync after the first approval may raise another
  // question, and the values are compared only once that is settled too.
  await approveAll(other);
  await syncBoth();
  await approveAll(other);
  expect(await valueOn(one)).toEqual([url, 'very-secret']);
  expect(await valueOn(other)).toEqual([url, 'very-secret']);
  expect(JSON.parse(read(file) ?? '')).toMatchObject({ url, timeout: 60 });

  const projectPath = join(other.dataDir, 'harbour');
  mkdirSync(projectPath);
  // On `other` the server leaves the general list for a project. That must not reach `one` as a
  // deletion.
  await other.call('mcp.transfer', { id: 'mail', from: {}, to: { level: 'project', projectPath } });
  await syncBoth();
  expect(await valueOn(one)).toEqual([url, 'very-secret']);
  expect(await valueOn(other)).toBeUndefined();
});

it('takes no value for emptied that was typed for another address', async () => {
  const save = (device: HostCore, version: string, token: string) =>
    device.call('mcp.upsert', {
      server: {
        id: 'mail',
        label: 'Mail',
        transport: 'http',
        url: `https://mcp.test/${version}`,
        headers: { token },
      },
    });
  await save(one, 'v1', 'first');
  await joinBoth();
  await approveAll(other);
  await save(other, 'v2', 'first');
  // The vault now has the second address with the first token, while `one` has not heard of it and
  // still has the first address.
  await syncNow(other);
  // Somebody sets it up anew while its folder is away, and gets the old one back.
  const agents = join(one.dataDir, 'agents');
  renameSync(agents, `${agents}-away`);
  await save(one, 'v2', 'second');
  renameSync(agents, `${agents}-meanwhile`);
  // The file with the first address is back in place, but "second" was typed for the second
  // address in between. Measured against the old file, that token could pass for a removed one; it
  // has to win on both devices instead.
  renameSync(`${agents}-away`, agents);
  const tokens = async () => {
    const lists = await Promise.all([one, other].map((device) => device.call('mcp.list')));
    return lists.map(({ servers }) => {
      const server = servers.find(({ id }) => id === 'mail');
      return server?.transport === 'http' ? server.headers?.token : undefined;
    });
  };
  // Both devices may ask, and an answer on one can lead to a question on the other, so several
  // rounds run before the tokens are compared.
  for (let round = 0; round < 3; round += 1) {
    await syncBoth();
    for (const device of [one, other]) await approveAll(device);
  }
  expect(await tokens()).toEqual(['second', 'second']);
});

it('leaves a task in a folder that others know nothing of', async () => {
  // No project is ever created for this path, so `other` has nothing to match it with. It changes
  // the prompt only, and `one` must get that with its own path unchanged.
  const workspacePath = join(one.dataDir, 'no-project');
  const { task } = await one.call('scheduled.create', {
    title: 'Look',
    prompt: 'Look.',
    workspacePath,
  });
  await joinBoth();
  await approveAll(other);
  await other.call('scheduled.update', { id: task.id, prompt: 'Look twice.' });
  await syncBoth();
  await approveAll(one);
  expect((await one.call('scheduled.list')).tasks).toMatchObject([
    { prompt: 'Look twice.', workspacePath },
  ]);
});

it('forgets the key of a deleted provider once nobody goes back to a time with it', async () => {
  const { provider } = await one.call('providers.create', {
    ...PROVIDER,
    models: [{ id: 'm' }],
  });
  await joinBoth();
  await approveAll(other);
  expect(await other.call('providers.getSecret', { id: provider.id })).toEqual({
    value: PROVIDER.secretValue,
  });
  await one.call('providers.delete', { id: provider.id });
  await syncBoth();
  /** The sealed keys in the records. A program keeps others out of its store until it ends. */
  async function keysAfter(days: number): Promise<unknown[]> {
    const counts: unknown[] = [];
    for (const device of [one, other]) {
      await device.end();
      const store = new SqliteDatabase(join(device.dataDir, 'host-core.sqlite'));
      // An SQL expression, not a value: it is put into the statement twice, so each record is
      // moved back from its own time. Records without that time give NULL and are passed over.
      const since = "json_extract(asked, '$.leftBehindAt')";
      const ms = days * 24 * 60 * 60_000;
      store.exec(`
        UPDATE sync_records SET asked = json_set(asked, '$.leftBehindAt', ${since} - ${ms})
        WHERE ${since} IS NOT NULL`);
      const sealed = "key LIKE 'secret:%' AND state LIKE '%value%'";
      // `pluck` returns the bare number instead of a row object.
      counts.push(store.prepare(`SELECT count(*) FROM sync_records WHERE ${sealed}`).pluck().get());
      store.close();
    }
    // The same data folders, so the devices come back with their records and connection and need
    // not join again. Assigning them here lets the next `syncBoth` use them.
    [one, other] = [startQuietDevice(one.dataDir), startQuietDevice(other.dataDir)];
    return counts;
  }
  // The days add up, and each count shows what the sync before it left. After 80 days a sync still
  // keeps the key, as the second count proves. That call moves the time to 91 days, and the sync
  // after it drops the key, so the last call, which adds no days, finds none. The limit thus lies
  // above 80 and at most at about 91 days.
  expect(await keysAfter(80)).toEqual([1, 1]);
  await syncBoth();
  expect(await keysAfter(11)).toEqual([1, 1]);
  await syncBoth();
  expect(await keysAfter(0)).toEqual([0, 0]);
});
