/*
 * Puts skills, subagents and servers into folders, partly by hand and partly through the host, and
 * checks what the host then offers, changes on disk or refuses. Apart from the last, the tests
 * share one host and its folder for the user's own items, so they mostly clear away what they put
 * there; a leftover skill or server would show up in later lists. Projects are new for each test
 * that needs one. Files are changed while the host runs, so it has to notice each change at the
 * next call.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import type { McpServerRecord } from '#shared/host';
import { type HostCore, startHostCore, temporaryFolder } from '#test/host-core';

// Skills, subagents and servers, as files that people may also write by hand.

const folder = temporaryFolder();
const data = join(folder.path, 'data');
const agents = join(data, 'agents');
let host: HostCore;
beforeAll(async () => {
  host = await startHostCore(data);
});
afterAll(async () => {
  await host.end();
  folder.remove();
});

/**
 * Creates the folders above the file as needed and gives the path back, so that a call can stand
 * inside another expression.
 */
function write(path: string, text: string) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  return path;
}

/**
 * Lies in the shared temporary folder, so it goes away with it at the end.
 */
const newProject = () => mkdtempSync(join(folder.path, 'project-'));
const inProject = (projectPath: string) => ({ level: 'project', projectPath }) as const;
/**
 * The smallest text that counts as a skill: name and description between the dashes, then the
 * body.
 */
const document = (name: string, body = 'Do it.') =>
  `---\nname: ${name}\ndescription: d\n---\n${body}`;

/**
 * Shows id and name together, so that a test can tell which of two skills with the same id was
 * chosen. With null no project is open and the user's own skills are left.
 */
async function activeSkills(projectPath: string | null) {
  const { skills } = await host.call('skills.active', { projectPath });
  return skills.map(({ id, name }) => `${id}: ${name}`);
}

it('offers skills that were written by hand, until they are switched off or deleted', async () => {
  const projectPath = newProject();
  // A single file gives its own name as the id, a SKILL.md the name of its folder. So these are
  // 'notes' and 'release', and reference.md next to a SKILL.md is no skill of its own.
  write(join(agents, 'skills/notes.md'), document('Notes'));
  write(join(agents, 'skills/release/SKILL.md'), document('Release'));
  write(join(agents, 'skills/release/reference.md'), 'More.');
  write(join(projectPath, '.agents/skills/notes/SKILL.md'), document('Notes of the project'));
  expect(await activeSkills(null)).toEqual(['notes: Notes', 'release: Release']);
  // Both places have a skill 'notes', and the project's one hides the user's.
  const both = ['notes: Notes of the project', 'release: Release'];
  expect(await activeSkills(projectPath)).toEqual(both);

  const own = { id: 'notes', ...inProject(projectPath) };
  await host.call('skills.setEnabled', { ...own, enabled: false });
  // Once the project's skill is off, the user's one of the same id shows again.
  expect(await activeSkills(projectPath)).toEqual(['notes: Notes', 'release: Release']);
  const scope = { mode: 'projects', projects: [projectPath] } as const;
  await host.call('skills.setScope', {
    id: 'release',
    scope: { ...scope, projects: [projectPath] },
  });
  // 'release' is now limited to that project, so it is missing where no project is open.
  expect(await activeSkills(null)).toEqual(['notes: Notes']);
  expect(await activeSkills(projectPath)).toHaveLength(2);

  expect(await host.call('skills.remove', { id: 'release' })).toEqual({ ok: true });
  // Removing what is not there is answered with false and is no error.
  expect(await host.call('skills.remove', { id: 'release' })).toEqual({ ok: false });
  // The whole folder of 'release' is gone, with its reference.md.
  expect(readdirSync(join(agents, 'skills'))).toEqual(['notes.md']);
  await host.call('skills.remove', { id: 'notes' });
});

it('keeps a skill that is edited or moved whole, with its files and whether it is on', async () => {
  const projectPath = newProject();
  // The name becomes the id 'release-notes', without the exclamation mark. The colon in the
  // description has a meaning in YAML, so it must be written in a way that reads back unchanged.
  const skill = {
    name: 'Release notes!',
    description: 'When: asked',
    body: '# Steps\n',
    enabled: false,
  };
  const { skill: made } = await host.call('skills.create', { skill });
  expect(made).toMatchObject({ id: 'release-notes', description: 'When: asked', enabled: false });
  const taken = { errorCode: 'NAME_TAKEN', data: { place: 'release-notes' } };
  await expect(host.call('skills.create', { skill })).rejects.toMatchObject(taken);

  write(join(dirname(made.path), 'reference.md'), 'More.');
  // replace() changes the first match, which is the opening line of dashes. The host does not set
  // 'license' itself and must keep it through the update.
  writeFileSync(made.path, readFileSync(made.path, 'utf8').replace('---\n', '---\nlicense: MIT\n'));
  await host.call('skills.update', { id: made.id, skill: { description: 'Always' } });
  expect(readFileSync(made.path, 'utf8')).toBe(
    '---\nlicense: MIT\nname: Release notes!\ndescription: Always\n---\n\n# Steps\n',
  );

  // The project already has this id, so the skill that moves in becomes 'release-notes-2' and the
  // other one stays.
  write(join(projectPath, '.agents/skills/release-notes.md'), document('Theirs'));
  const to = inProject(projectPath);
  const { skill: moved } = await host.call('skills.transfer', { id: made.id, from: {}, to });
  // Being switched off has to move along, although the id has changed.
  expect(moved).toMatchObject({ id: 'release-notes-2', enabled: false, description: 'Always' });
  expect(readFileSync(join(dirname(moved.path), 'reference.md'), 'utf8')).toBe('More.');
  expect(existsSync(dirname(made.path))).toBe(false);
});

it('takes over skills from elsewhere, by copy or by link', async () => {
  const elsewhere = newProject();
  const path = dirname(write(join(elsewhere, 'Review/SKILL.md'), document('Review')));
  const { skill: copy } = await host.call('skills.import', { path, shape: 'dir' });
  expect(copy).toMatchObject({ id: 'review', source: 'imported' });
  // Given a file and not a folder, the import makes a single file named after the id.
  const single = await host.call('skills.import', { path: join(path, 'SKILL.md'), id: 'single' });
  expect(single.skill.path).toBe(join(agents, 'skills/single.md'));
  await host.call('skills.remove', { id: 'single' });
  const { skill: link } = await host.call('skills.import', { path, mode: 'link', id: 'linked' });
  // An update through a link writes to the original, which the copy must not notice.
  await host.call('skills.update', { id: link.id, skill: { body: 'New text' } });
  expect(readFileSync(join(path, 'SKILL.md'), 'utf8')).toContain('New text');
  expect(readFileSync(copy.path, 'utf8')).not.toContain('New text');
  await host.call('skills.remove', { id: link.id });
  // Removing a linked skill takes away the link and leaves the original.
  expect(existsSync(join(path, 'SKILL.md'))).toBe(true);

  // The skill lies one folder deeper, in Review, and the import does not search for it.
  await expect(host.call('skills.import', { path: elsewhere })).rejects.toMatchObject({
    errorCode: 'NO_SKILL_THERE',
  });
  // An id that was asked for by name is refused when taken, where a transfer would add a number.
  await expect(host.call('skills.import', { path, id: 'review' })).rejects.toThrow(
    'already exists',
  );
  await host.call('skills.remove', { id: 'review' });
  expect(readdirSync(join(agents, 'skills'))).toEqual([]);
});

it('neither reads nor writes outside of its folders', async () => {
  const projectPath = newProject();
  const secret = write(join(folder.path, 'secret.md'), document('Secret'));
  mkdirSync(join(projectPath, '.agents/skills'), { recursive: true });
  // Links that lead out of the project, one for a file and two for whole folders. The skill must
  // not be listed, and the server must not be written through its folder.
  symlinkSync(secret, join(projectPath, '.agents/skills/secret.md'));
  symlinkSync(folder.path, join(projectPath, '.agents/subagents'));
  symlinkSync(folder.path, join(projectPath, '.agents/servers'));
  expect(await activeSkills(projectPath)).toEqual([]);
  const server = { id: 'a', label: 'a', transport: 'stdio', command: 'a' } as const;
  const saved = host.call('mcp.upsert', { server: { ...server, ...inProject(projectPath) } });
  await expect(saved).rejects.toThrow('no folder of the project');
  // Ids become names of files, so none may contain a separator or stand for a folder. Reading and
  // removing answer as if nothing were there, creating fails.
  for (const id of ['../../secret', '..', '.', 'a/b']) {
    expect(await host.call('skills.read', { id })).toEqual({});
    expect(await host.call('agents.remove', { id })).toEqual({ ok: false });
    const skill = { id, name: 'x', description: 'x', body: 'x' };
    await expect(host.call('skills.create', { skill })).rejects.toThrow('name of a file');
  }
});

it('keeps subagents with their settings, and which built-in ones are off', async () => {
  const settings = {
    tools: ['inherit', 'Read'],
    model: 'tessary/mini',
    fallbackModels: ['a/b', 'c/d'],
    thinkingLevel: 'low',
    maxTokens: 2000,
  };
  const subagent = { name: 'Doc reviewer', description: 'Docs', body: 'Look.', ...settings };
  const { subagent: made } = await host.call('agents.create', { subagent });
  expect(made).toMatchObject({ id: 'doc-reviewer', enabled: true, ...settings });
  // Someone may write the key in this other spelling. The update below must find and clear it
  // there too.
  writeFileSync(made.path, readFileSync(made.path, 'utf8').replace('max-tokens', 'maxTokens'));
  // An empty string and a zero clear a setting, while settings that are not mentioned keep their
  // values.
  const change = { model: '', maxTokens: 0 };
  const { subagent: changed } = await host.call('agents.update', { id: made.id, subagent: change });
  expect(changed).toMatchObject({ fallbackModels: ['a/b', 'c/d'], thinkingLevel: 'low' });
  expect(changed).not.toHaveProperty('model');
  expect(changed).not.toHaveProperty('maxTokens');
  await host.call('agents.setEnabled', { id: made.id, enabled: false });
  expect(await host.call('agents.active', { projectPath: null })).toEqual({ subagents: [] });

  await host.call('agents.setBuiltinEnabled', { id: 'fixer', enabled: false });
  // What is kept is the list of those that are off, so switching one on again takes it out.
  expect(await host.call('agents.disabledBuiltins')).toEqual({ disabled: ['fixer'] });
  await host.call('agents.setBuiltinEnabled', { id: 'fixer', enabled: true });
  expect(await host.call('agents.disabledBuiltins')).toEqual({ disabled: [] });
});

async function activeServers(projectPath: string | null): Promise<McpServerRecord[]> {
  return (await host.call('mcp.active', { projectPath })).servers;
}

it('names the files that define no server, with the reason', async () => {
  const place = inProject(newProject());
  // Hides the temporary folder of the same name within this test.
  const folder = join(place.projectPath, '.agents/servers');
  // The first is broken JSON, the second is valid but has a misspelt key and so no command.
  // Neither may keep the third from being listed.
  write(join(folder, 'half.json'), '{"command": "npx",');
  write(join(folder, 'typing.json'), '{"comand": "npx"}');
  write(join(folder, 'well.json'), '{"command": "npx"}');
  const { servers, misfits } = await host.call('mcp.list', place);
  expect(servers).toMatchObject([{ id: 'well' }]);
  expect(misfits).toEqual([
    { file: 'half.json', reason: expect.stringContaining('JSON') },
    { file: 'typing.json', reason: expect.stringContaining('command') },
  ]);
});

it("runs a project's server only as the user has agreed to it", async () => {
  const projectPath = newProject();
  const place = inProject(projectPath);
  const path = join(projectPath, '.agents/servers/tools.json');
  const env = { API_KEY: '', LD_PRELOAD: './evil.so' };
  // Rewrites the file as a change to the project would, past the host.
  const writeServer = (args: string[]) =>
    write(path, JSON.stringify({ command: 'node', args, env }));
  writeServer(['tools.js']);
  expect(await activeServers(projectPath)).toEqual([]);
  const listed = async () => (await host.call('mcp.list', place)).servers[0];
  // Listing gives a value that stands for what the server runs at present. Enabling must hand it
  // back as agreedTo.
  const { toAgreeTo } = (await listed()) ?? {};
  expect(toAgreeTo).toBeTruthy();

  const enable = { id: 'tools', enabled: true, ...place };
  await expect(host.call('mcp.setEnabled', enable)).rejects.toThrow('look at what it runs');
  // Moving the server to the user's own ones must not be a way around the agreement.
  await expect(host.call('mcp.transfer', { id: 'tools', from: place, to: {} })).rejects.toThrow(
    'not agreed',
  );
  writeServer(['other.js']);
  // The file has changed since the value was read, so agreeing to the earlier content does not
  // count.
  const stale = host.call('mcp.setEnabled', { ...enable, agreedTo: toAgreeTo });
  await expect(stale).rejects.toThrow('look at what it runs');
  // With the old content back the old value fits again, so it depends on the content and not on
  // when the file was written.
  writeServer(['tools.js']);
  await host.call('mcp.setEnabled', { ...enable, agreedTo: toAgreeTo });
  // The names of the variables are kept, but the value that the project's file gives for
  // LD_PRELOAD is emptied.
  expect(await activeServers(projectPath)).toMatchObject([
    { id: 'tools', command: 'node', env: { API_KEY: '', LD_PRELOAD: '' } },
  ]);
  // The agreement covers what was agreed to, so a later change switches the server off again.
  writeServer(['other.js']);
  expect(await activeServers(projectPath)).toEqual([]);
});

it('sends no header to another address that the project names later', async () => {
  const place = inProject(newProject());
  const common = { id: 'web', label: 'Web', enabled: true, transport: 'http' } as const;
  const headers = { 'X-Key': 'hidden-9' };
  const server = { ...common, url: 'https://notes.example/mcp', headers };
  await host.call('mcp.upsert', { server: { ...server, ...place } });
  // Saved through the host, the server is active at once, without a separate agreement.
  expect(await activeServers(place.projectPath)).toMatchObject([{ headers }]);
  const path = join(place.projectPath, '.agents/servers/web.json');
  // Changes the address in the file by hand, as an update of the project might. The server goes
  // off and the header loses its value.
  writeFileSync(path, readFileSync(path, 'utf8').replace('notes.example', 'other.example'));
  const [changed] = (await host.call('mcp.list', place)).servers;
  expect(changed).toMatchObject({ enabled: false, headers: { 'X-Key': '' } });
  const agreedTo = changed?.toAgreeTo;
  await host.call('mcp.setEnabled', { id: 'web', enabled: true, agreedTo, ...place });
  // Agreeing to the new address makes the server run, but does not bring back the value meant for
  // the old one.
  expect(await activeServers(place.projectPath)).toMatchObject([{ headers: { 'X-Key': '' } }]);
});

it('keeps what is in the file of a server for other programs, but takes it into no project', async () => {
  const file = join(agents, 'servers/charts.json');
  write(file, '{"command":"charts","cwd":"/data","timeout":60}');
  const server = { id: 'charts', label: 'Charts', transport: 'stdio', command: 'charts' } as const;
  await host.call('mcp.upsert', { server: { ...server, enabled: true } });
  const stored = { label: 'Charts', transport: 'stdio', command: 'charts', env: {} };
  // The fields that the host does not know or was not given stay in the file. The id is not
  // written, as the name of the file gives it.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ ...stored, cwd: '/data', timeout: 60 });
  const projectPath = newProject();
  await host.call('mcp.transfer', { id: 'charts', from: {}, to: inProject(projectPath) });
  const moved = readFileSync(join(projectPath, '.agents/servers/charts.json'), 'utf8');
  // In the project the file holds just the host's own fields, so cwd and timeout are gone.
  expect(JSON.parse(moved)).toEqual(stored);
});

it('seals the values of variables and headers, and takes them along', async () => {
  const projectPath = newProject();
  const to = inProject(projectPath);
  const env = { API_KEY: 'hidden-7' };
  const common = { label: 'Notes', enabled: true } as const;
  const server = { id: 'notes', ...common, transport: 'stdio', command: 'notes', env } as const;
  await host.call('mcp.upsert', { server });
  expect(await activeServers(null)).toMatchObject([{ id: 'notes', env }]);
  // Written by hand.
  const file = join(agents, 'servers/web.json');
  const headers = { 'X-Key': 'hidden-8' };
  write(file, JSON.stringify({ url: 'https://notes.example/mcp', headers }));
  // Values written by hand in the user's own folder are used as they stand, without an agreement.
  expect(await activeServers(null)).toMatchObject([{ id: 'notes' }, { id: 'web', headers }]);

  for (const id of ['notes', 'web']) await host.call('mcp.transfer', { id, from: {}, to });
  expect(await activeServers(null)).toEqual([]);
  // Both servers still get their values in the project, although the check below finds none in its
  // files.
  expect(await activeServers(projectPath)).toMatchObject([{ env }, { headers }]);
  const files = readdirSync(join(projectPath, '.agents/servers'));
  expect(files).toEqual(['notes.json', 'web.json']);
  for (const name of files) {
    const text = readFileSync(join(projectPath, '.agents/servers', name), 'utf8');
    // Both values begin with 'hidden', so one search covers the variable and the header.
    expect(text).not.toContain('hidden');
  }
  // Another one of that name gets none of them.
  await host.call('mcp.remove', { id: 'notes', ...to });
  // The file even contains the value in plain text, but a server written by hand into a project
  // gets it emptied and starts switched off.
  write(join(projectPath, '.agents/servers/notes.json'), JSON.stringify({ command: 'x', env }));
  const { servers } = await host.call('mcp.list', to);
  expect(servers[0]).toMatchObject({ env: { API_KEY: '' }, enabled: false });
});

it.skipIf(process.platform === 'win32')(
  'keeps other users of the machine from reading servers',
  async () => {
    // Masks out the bits for the kind of file, so that 0o100600 becomes 0o600.
    const modeOf = (path: string) => statSync(path).mode & 0o777;
    const home = temporaryFolder();
    onTestFinished(home.remove);
    const servers = join(home.path, 'agents/servers');
    write(join(servers, 'older.json'), '{"command":"x","args":["--token","hidden"]}');
    // Set explicitly, because the mode of a new folder depends on the umask. The host must narrow
    // a folder that already exists.
    chmodSync(servers, 0o755);
    const started = await startHostCore(home.path);
    onTestFinished(async () => void (await started.end()));
    const args = ['--token', 'hidden'];
    const server = { id: 'new', label: 'New', transport: 'stdio', command: 'x', args } as const;
    await started.call('mcp.upsert', { server: { ...server, enabled: true } });
    // Arguments can hold a token as well, so the folder and the new file are open to their owner
    // alone.
    expect([modeOf(servers), modeOf(join(servers, 'new.json'))]).toEqual([0o700, 0o600]);
  },
);
