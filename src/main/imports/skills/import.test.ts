/*
 * Runs the skill import on a temporary home folder, with a fake host in place of the real one. The
 * host's list of taken ids answers `skills.list` and grows with each import, so a second import of
 * the same id meets a conflict. Scan and run come from one `createSkillImport`, which remembers
 * the drafts between them.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { CodedError } from '#shared/errors';
import { createFakeHost } from '#test/fake-host';
import { writeToolHome } from '#test/tool-homes';
import { writeIn } from '#test/write-in';
import { createSkillImport } from './import.ts';

function setUp(taken: string[] = []) {
  const home = mkdtempSync(join(tmpdir(), 'home-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  writeToolHome(home);
  const host = createFakeHost({
    'skills.list': () => ({ skills: taken.map((id) => ({ id })) as never }),
    'skills.import': ({ id = '' }) => {
      // `run` counts this code as skipped, not as failed.
      if (taken.includes(id)) throw new CodedError('CONFLICT', `"${id}" already exists`);
      taken.push(id);
      return {} as never;
    },
  });
  return { ...createSkillImport({ logger: { app() {} }, home }), host, home };
}

it('finds documents and folders, and names those that are too long', async () => {
  const { scan, host, home } = setUp(['knots']);
  const { skills, problems } = await scan(host);
  // The path lies in a temporary folder with a random name, so it is taken out before comparing.
  expect(skills.map(({ path: _, ...skill }) => skill)).toEqual([
    {
      source: 'claude-user',
      externalId: 'knots',
      name: 'Knots',
      description: 'Use when a rope is named.',
      shape: 'dir',
      isKnown: true,
    },
    expect.objectContaining({ externalId: 'plain', description: '', shape: 'file' }),
    expect.objectContaining({ externalId: expect.stringMatching(/^skill-\w{8}$/), name: '潮汐' }),
  ]);
  const path = join(home, '.claude/skills/long.md');
  expect(problems).toEqual([{ path, error: 'It is longer than 128 KiB' }]);
});

it('tells skills apart whose names differ only in another script', async () => {
  const { scan, run, host, home } = setUp();
  for (const name of ['天气', 'Git 提交', 'Git 分支']) {
    writeIn(home, `.claude/skills/${name}.md`, 'Do it.');
  }
  const { skills } = await scan(host);
  // Three skills come from the prepared home and three from the loop above. If both names that
  // start with "Git" got the same id, the second would conflict and count as skipped.
  expect(await run(host, skills, 'copy')).toMatchObject({ imported: 6, skipped: 0 });
});

it('takes over what was chosen, once', async () => {
  const { scan, run, host, home } = setUp();
  const chosen = [{ source: 'claude-user', externalId: 'knots' }];
  // Nothing has been scanned yet, so the selection matches no draft and fails.
  expect(await run(host, chosen, 'copy')).toMatchObject({ imported: 0, failed: 1 });
  await scan(host);
  expect(await run(host, chosen, 'link')).toEqual({ imported: 1, skipped: 0, failed: 0 });
  // The host gets the whole folder, not the path of the document in it.
  expect(host.calls.at(-1)).toMatchObject([
    'skills.import',
    { path: join(home, '.claude/skills/knots'), shape: 'dir', mode: 'link' },
  ]);
  expect(await run(host, chosen, 'copy')).toEqual({ imported: 0, skipped: 1, failed: 0 });
});

it('reads no more than 128 from a folder', async () => {
  const { scan, host, home } = setUp();
  for (let index = 0; index < 200; index += 1) {
    writeIn(home, `project/.claude/skills/${index}.md`, `Skill ${index}`);
  }
  const { skills } = await scan(host, join(home, 'project'));
  // The home folder adds skills of its own, so only those of the project are counted: 128 of the
  // 200 files.
  expect(skills.filter(({ source }) => source === 'claude-project')).toHaveLength(128);
});
