import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { HostClient } from '#shared/host';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createRequests } from '#test/requests';
import { registerInstructionIpc } from './index.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tessary-instructions-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const globalFile = () => join(folder, 'home', '.wexa', 'agent', 'AGENTS.md');
const project = (...path: string[]) => join(folder, 'project', ...path);

function setUp() {
  const host = createFakeHost({
    'projects.list': () => ({ projects: [{ path: `${project()}/`, name: 'project' }] }),
  });
  const { registrar, invoke } = createRequests();
  registerInstructionIpc({
    registrar,
    backends: fakeBackends(() => host as HostClient),
    globalInstructionPath: globalFile,
  });
  return { invoke };
}

describe('the instructions for the agent', () => {
  it('are written whole, into folders that are made', async () => {
    const { invoke } = setUp();
    const absent = { scope: 'global', path: globalFile(), content: '', exists: false };
    expect(await invoke('agentInstructionsGet')).toEqual({ global: absent });
    const content = '\uFEFFBe brief.\r\n';
    await invoke('agentInstructionsSave', { scope: 'global', content });
    expect(await invoke('agentInstructionsGet', {})).toEqual({
      global: { ...absent, content, exists: true },
    });
    expect(readdirSync(join(globalFile(), '..'))).toEqual(['AGENTS.md']);
  });

  it('of a project stand in its folder, also behind a link inside it', async () => {
    const { invoke } = setUp();
    mkdirSync(project());
    writeFileSync(project('CLAUDE.md'), 'old');
    chmodSync(project('CLAUDE.md'), 0o640);
    symlinkSync('CLAUDE.md', project('AGENTS.md'));
    const { project: read } = await invoke('agentInstructionsGet', { projectPath: project() });
    expect(read).toMatchObject({ path: project('AGENTS.md'), content: 'old' });
    const request = { scope: 'project', projectPath: project(), content: 'new' } as const;
    await invoke('agentInstructionsSave', request);
    expect(readFileSync(project('CLAUDE.md'), 'utf8')).toBe('new');
  });

  it('keep what others have written since they were read', async () => {
    const { invoke } = setUp();
    const save = (content: string, known: string) =>
      invoke('agentInstructionsSave', { scope: 'global', content, known });
    await save('Be brief.', '');
    writeFileSync(globalFile(), 'Be brief.\nUse tabs.');
    await expect(save('Be kind.', 'Be brief.')).rejects.toMatchObject({ errorCode: 'CONFLICT' });
    expect(readFileSync(globalFile(), 'utf8')).toBe('Be brief.\nUse tabs.');
    await save('Be kind.', 'Be brief.\nUse tabs.');
    expect(readFileSync(globalFile(), 'utf8')).toBe('Be kind.');
  });

  it('never take the place of a file that could not be shown', async () => {
    const { invoke } = setUp();
    const latin = Buffer.from('Grüße', 'latin1');
    mkdirSync(join(globalFile(), '..'), { recursive: true });
    writeFileSync(globalFile(), latin);
    await expect(invoke('agentInstructionsGet')).rejects.toThrow('no text in UTF-8');
    const save = invoke('agentInstructionsSave', { scope: 'global', content: '' });
    await expect(save).rejects.toThrow('no text in UTF-8');
    expect(readFileSync(globalFile())).toEqual(latin);
  });

  it('are not read or written where a project leads with a link', async () => {
    const { invoke } = setUp();
    mkdirSync(project());
    writeFileSync(join(folder, 'secret'), 'key');
    symlinkSync(join(folder, 'secret'), project('AGENTS.md'));
    const request = { scope: 'project', projectPath: project(), content: '' } as const;
    await expect(invoke('agentInstructionsGet', request)).rejects.toThrow('leads out');
    await expect(invoke('agentInstructionsSave', request)).rejects.toThrow('leads out');
    expect(readFileSync(join(folder, 'secret'), 'utf8')).toBe('key');
  });

  it.each([
    [{ scope: 'all', content: '' }, 'INVALID_ARGUMENT', 'instruction scope required'],
    [{ scope: 'global' }, 'INVALID_ARGUMENT', 'instruction content required'],
    [{ scope: 'project', content: '' }, 'INVALID_ARGUMENT', 'project path required'],
    [{ scope: 'project', content: '', projectPath: '/' }, 'NOT_FOUND', 'project not found'],
  ])('are not saved for %j', async (request, errorCode, message) => {
    const { invoke } = setUp();
    const save = invoke('agentInstructionsSave', request as never);
    await expect(save).rejects.toMatchObject({ errorCode, message });
  });

  it('need the folder of their project', async () => {
    const { invoke } = setUp();
    const read = invoke('agentInstructionsGet', { projectPath: project() });
    await expect(read).rejects.toMatchObject({ message: 'project folder not found' });
  });
});
