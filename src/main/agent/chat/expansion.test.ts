/*
 * Tests how slash commands in a prompt become the text that the agent gets. The expansion is built
 * from small functions for the folder, the command list and the templates, so each test decides
 * what these return or whether they fail. The results show the sent content, the typed text kept
 * as the command, and the skills mentioned.
 */
import { expect, it } from 'vitest';
import type { ComposerCommand } from '#shared/composer';
import { createPromptExpansion } from './expansion.ts';

/**
 * One builtin, one template and two skills: the kind decides whether a leading command blocks the
 * loading of skills.
 */
const commands: ComposerCommand[] = [
  { name: 'compact', kind: 'builtin', title: '' },
  { name: 'review', kind: 'template', title: '' },
  { name: 'pdf', kind: 'skill', title: '', skillId: 'office/pdf' },
  { name: 'xls', kind: 'skill', title: '', skillId: 'office/xls' },
];
const CALL =
  'Call the `Skill` tool with each of these ids before answering this request, in order:';
const FOLLOW = 'Follow the loaded skill instructions.';

// A leading builtin or template wins over skills later in the text, so "/review it /pdf" loads
// none. The row with three mentions names two ids, since "/xls" is repeated, and cutting the
// mentions out leaves the double spaces. A comma right after the name makes "/pdf," no mention.
it.each([
  ['read /tmp and a/b', 'read /tmp and a/b', undefined, 0],
  ['/compact now', '/compact now', undefined, 0],
  ['/review it /pdf', 'Review: it /pdf', '/review it /pdf', 0],
  ['/pdf', `${CALL} "office/pdf". ${FOLLOW}`, '/pdf', 1],
  [
    'make /xls and /pdf of /xls it',
    `${CALL} "office/xls", "office/pdf". ${FOLLOW}\n\nmake  and  of  it`,
    'make /xls and /pdf of /xls it',
    3,
  ],
  ['/compact /pdf', '/compact /pdf', undefined, 0],
  ['/pdf, please', '/pdf, please', undefined, 0],
])('%s', async (typed, content, command, mentions) => {
  const expand = createPromptExpansion({
    optionalWorkspaceRoot: async () => '/root',
    buildComposerCommands: async () => commands,
    expandTemplate: async (root, text) =>
      root && text.startsWith('/review ')
        ? { expanded: text.replace('/review ', 'Review: '), command: text }
        : undefined,
    logger: { app: () => {} },
  });
  const expanded = await expand('s', typed, undefined);
  expect(expanded).toMatchObject({ content, ...(command && { command }) });
  // The field is absent when no skill is loaded, which counts as zero here.
  expect(expanded.skillMentions ?? []).toHaveLength(mentions);
});

it('sends the text as it was typed when the commands cannot be read', async () => {
  const expand = createPromptExpansion({
    optionalWorkspaceRoot: async () => null,
    // The rejection is caught and logged by the expansion, so the prompt still goes out.
    buildComposerCommands: () => Promise.reject(new Error('broken')),
    expandTemplate: async () => undefined,
    logger: { app: () => {} },
  });
  expect(await expand('s', '/pdf it', undefined)).toEqual({ content: '/pdf it' });
});

it("takes the templates of the session's own project, wherever the window is", async () => {
  const expand = createPromptExpansion({
    // Must not be used: the project path passed as the third argument comes first.
    optionalWorkspaceRoot: async () => '/elsewhere',
    buildComposerCommands: async () => commands,
    expandTemplate: async (root, command) => ({ expanded: `Review of ${root}`, command }),
    logger: { app: () => {} },
  });
  expect(await expand('s', '/review it', '/shop')).toMatchObject({ content: 'Review of /shop' });
});
