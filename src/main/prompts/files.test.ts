/*
 * Checks against real folders how instructions, system prompts and prompt templates are found, and
 * with plain strings how a slash command is expanded. `writeFiles` lays out a temporary tree in
 * which `home` usually plays the user's folder and `work` the project; the loaders get these paths
 * as arguments. Links and a named pipe are added by hand where a test needs them.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { createInstructions, expandSlashInvocation, loadComposerTemplates } from './index.ts';

async function writeFiles(files: Record<string, string>): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'prompts-'));
  // Registered before anything is written, so the folder goes even if a write or the test fails.
  onTestFinished(() => rm(folder, { recursive: true }));
  for (const [name, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), text);
  }
  return folder;
}

it('collects the instructions from the user down to the folder of a file', async () => {
  // The blank `work/AGENTS.md` counts as missing, so `CLAUDE.md` beside it is taken. In `src` the
  // override wins over `AGENTS.md`, and `other` does not lie on the way to the file asked for.
  const folder = await writeFiles({
    'home/.wexa/agent/AGENTS.md': 'user',
    'work/AGENTS.md': ' \n',
    'work/CLAUDE.md': 'project',
    'work/src/AGENTS.md': 'hidden by the override',
    'work/src/AGENTS.override.md': 'source',
    'work/src/deep/.claude/CLAUDE.md': 'deep',
    'work/other/AGENTS.md': 'other',
    'secret.txt': 'secret',
  });
  const root = join(folder, 'work');
  const { loadInstructionChain } = createInstructions({ home: join(folder, 'home') });
  const contents = async (file?: string) =>
    (await loadInstructionChain(root, file))?.entries.map(({ content }) => content);
  expect(await contents()).toEqual(['user', 'project']);
  // The file need not exist; its folders decide what is collected.
  expect(await contents('src/deep/new.ts')).toEqual(['user', 'project', 'source', 'deep']);
  // A file outside the root adds nothing to the root's own chain.
  expect(await contents(join(folder, 'secret.txt'))).toEqual(['user', 'project']);
  expect(await loadInstructionChain(undefined)).toMatchObject({ entries: [{ content: 'user' }] });

  await rm(join(root, 'CLAUDE.md'));
  // A link that leads out of the project is passed over, so the secret never becomes an
  // instruction.
  await symlink(join(folder, 'secret.txt'), join(root, 'CLAUDE.md'));
  expect(await contents()).toEqual(['user']);
});

it('gives all instructions 32 KiB together, and cuts between characters', async () => {
  // An `ä` takes 2 bytes, so the first file uses 32,766 of the 32,768. The 2 left hold the `ä` of
  // the second file but no part of the 3-byte `€`, which leaves a text of length 1.
  const folder = await writeFiles({ 'AGENTS.md': 'ä'.repeat(16_383), 'a/AGENTS.md': 'ä€' });
  const { loadInstructionChain } = createInstructions({ home: join(folder, 'nobody') });
  const chain = await loadInstructionChain(folder, 'a/b');
  expect(chain?.entries.map(({ content }) => content.length)).toEqual([16_383, 1]);
});

it('reads the system prompt of the project, else that of the user', async () => {
  const folder = await writeFiles({
    'home/.wexa/agent/SYSTEM.md': 'mine',
    'home/.wexa/agent/APPEND_SYSTEM.md': 'more',
    'work/.wexa/SYSTEM.md': 'ours',
  });
  const { loadCustomSystemPrompt } = createInstructions({ home: join(folder, 'home') });
  // The two parts are looked up separately: the project has a replacement but no appendix, so the
  // latter still comes from the user.
  expect(await loadCustomSystemPrompt(join(folder, 'work'))).toEqual({
    replacement: 'ours',
    appendix: 'more',
  });
  expect(await loadCustomSystemPrompt()).toEqual({ replacement: 'mine', appendix: 'more' });
});

it('finds the templates of project and user, and says what is wrong with others', async () => {
  // `fix.md` starts with a byte order mark, has brackets that must stay text, and a later `---`
  // that belongs to its content. The user's `fix.md` gives way to the project's without a
  // diagnostic, and `notes.txt` is passed over silently.
  const folder = await writeFiles({
    'work/.wexa/prompts/fix.md':
      '\uFEFF---\ndescription: "Fix it"\nargument-hint: [file] [how]\n---\nFix $1\n---\n',
    'work/.wexa/prompts/two words.md': 'x',
    'work/.wexa/prompts/empty.md': '---\ndescription: x\n---\n',
    'home/.wexa/agent/prompts/fix.md': 'hidden',
    'home/.wexa/agent/prompts/plain.md': 'First line\nSecond',
    'home/.wexa/agent/prompts/notes.txt': 'x',
  });
  const { templates, diagnostics } = await loadComposerTemplates(
    join(folder, 'work'),
    join(folder, 'home'),
  );
  expect(templates).toEqual([
    {
      name: 'fix',
      description: 'Fix it',
      content: 'Fix $1\n---',
      source: 'project',
      argumentHint: '[file] [how]',
    },
    {
      name: 'plain',
      description: 'First line',
      content: 'First line\nSecond',
      source: 'user',
    },
  ]);
  expect(diagnostics).toEqual([
    expect.stringMatching(/^project:empty: .*\(.*empty\.md\)$/),
    expect.stringMatching(/^project:name: .*\(.*two words\.md\)$/),
  ]);
});

it('reads no template that leads out of its project or would never end', async () => {
  const folder = await writeFiles({ 'secret.txt': 'secret', 'work/.wexa/prompts/good.md': 'x' });
  const prompts = join(folder, 'work/.wexa/prompts');
  await symlink(join(folder, 'secret.txt'), join(prompts, 'review.md'));
  await symlink('good.md', join(prompts, 'same.md'));
  // Opening a named pipe for reading waits for a writer, and none ever comes: a loader that tried
  // it would hang here.
  execFileSync('mkfifo', [join(prompts, 'pipe.md')]);
  const { templates, diagnostics } = await loadComposerTemplates(join(folder, 'work'), folder);
  expect(templates.map(({ name }) => name)).toEqual(['good', 'same']);
  expect(diagnostics).toHaveLength(2);
});

// In the first row the third argument is itself `$1` and must not be expanded again, while the
// absent fourth becomes empty. `${@:2:1}` takes one argument from the second on. In the last row
// the template has no placeholder, so the arguments follow it after a blank line, with their line
// break kept.
it.each([
  ['/t a "b c" $1', '$2 / $1 / $3 / $4', 'b c / a / $1 / '],
  // biome-ignore lint/suspicious/noTemplateCurlyInString: templates write their placeholders so.
  ['/t a\n b c', '$ARGUMENTS | $@ | ${@:2} | ${@:2:1}', 'a b c | a b c | b c | b'],
  ['  /t  ', 'Do $@.', 'Do .'],
  ['/t', 'Do it.', 'Do it.'],
  ['/t this\nand that', 'Do it.', 'Do it.\n\nthis\nand that'],
])('expands %j with the template %j', (content, template, expanded) => {
  const templates = [{ name: 't', content: template }];
  expect(expandSlashInvocation(content, templates)).toEqual({ expanded, command: content.trim() });
});

it('leaves other prompts alone', () => {
  // The whole name has to match, and the command has to come first in the prompt.
  const templates = [{ name: 't', content: 'x' }];
  expect(expandSlashInvocation('/tt a', templates)).toBeUndefined();
  expect(expandSlashInvocation('say /t', templates)).toBeUndefined();
});
