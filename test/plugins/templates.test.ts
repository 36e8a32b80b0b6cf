/*
 * Runs the plugins that come out of the templates, and the example in the agent's guide, to see
 * that they work as they are. Before each test a bench is made whose stub handlers note what a
 * plugin asks for in doings, while registrations go to the real contributions. A test then runs
 * what was registered and compares the notes, the results and what is left after unloading.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createContributions } from '#main/contributions';
import { hostApiNames } from '#shared/plugins';
import { createPluginBench, type PluginBench } from '#test/plugin';
import { createPluginFiles } from '../../src/main/plugins/api/files/handlers.ts';
import type { Handler, Handlers } from '../../src/main/plugins/api/handler.ts';
import { createRegistrationHandlers } from '../../src/main/plugins/api/registrations.ts';
import { scaffold } from '../../src/main/plugins/packages/scaffold.ts';
import {
  TEMPLATE_NAMES,
  type TemplateName,
} from '../../src/main/plugins/packages/templates/features.ts';

/**
 * Shared by the tests in this file, so a plugin that left something behind would show up in the
 * next one.
 */
const contributions = createContributions();
let bench: PluginBench;
let doings: string[];

/** Notes what a plugin asks of the application, except for what it registers. */
const noting = (name: string): [string, Handler] => [
  name,
  (_, ...args) => {
    // One line per call, the name and then the arguments as JSON: openPanel with a title gives
    // 'ui.openPanel {"title":"Notes"}'.
    doings.push([name, ...args.map((arg) => JSON.stringify(arg))].join(' '));
    // The greeting comes back as the toast "Ahoy" in full-demo, which shows that the plugin uses
    // its settings.
    return name === 'plugin.getSettings' ? { greeting: 'Ahoy' } : undefined;
  },
];

beforeEach(() => {
  doings = [];
  const noted = Object.fromEntries(hostApiNames.map(noting)) as Handlers;
  // The registration handlers are spread last and replace the stubs of the same name, so
  // registering is not noted but takes effect.
  const api = { ...noted, ...createRegistrationHandlers({ contributions }) };
  bench = createPluginBench({ contributions, api });
});
afterEach(() => bench.end());

/** By template, what its plugin asks for when all that it adds was used. */
const DOINGS: Record<TemplateName, string[]> = {
  'panel-basic': ['ui.openPanel {"title":"Notes"}', 'ui.showToast "Hello from Notes"'],
  'agent-tool-basic': [],
  'skill-pack': ['ui.showToast "Notes skills are active."'],
  'full-demo': [
    'plugin.getSettings',
    'ui.openPanel {"title":"Notes"}',
    'ui.showToast "Ahoy"',
    'fs.writeText "out/notes-note.md" "# Notes\\n\\nWritten by the plugin.\\n"',
    'ui.showToast "Wrote out/notes-note.md"',
    'fs.remove "out/notes-note.md"',
    'ui.showToast "Moved out/notes-note.md to the trash"',
  ],
};

it.each(TEMPLATE_NAMES)('runs a plugin from %s as it comes, and ends it', async (template) => {
  // The modules of the project around the plugin are of another kind than its own.
  writeFileSync(join(bench.folder, 'package.json'), '{ "type": "module" }');
  const { dir, id } = await scaffold({ dir: join(bench.folder, 'notes'), template });
  await bench.runtime.loadFromPath(dir);

  for (const { run } of contributions.list('commands')) await run();
  // The order counts as well: commands run as they were registered, and full-demo writes its note
  // before it removes it.
  expect(doings).toEqual(DOINGS[template]);
  // Does nothing for a template without tools.
  for (const { execute } of contributions.list('tools')) {
    const echo = { ok: true, echo: 'hello', pluginId: 'local.notes' };
    expect(await execute({ text: 'hello' }, {})).toEqual(echo);
  }

  await bench.runtime.unload(id);
  expect([...contributions.list('commands'), ...contributions.list('tools')]).toEqual([]);
  // The end is the one piece of news, so neither the start nor the commands reported a failure.
  expect(bench.news).toEqual([`ended ${id}`]);
});

it("finds notes by the example in the agent's guide to plugins", async () => {
  // beforeEach has made a bench that does not fit this test. It is ended here, and afterEach ends
  // the one that takes its place.
  await bench.end();
  const guide = readFileSync('resources/skills/plugin-development.md', 'utf8');
  // Takes the first json block as the manifest and, since the middle of the pattern is greedy, the
  // last js block behind it as the module. A further js block at the end of the guide would be
  // taken instead.
  const [, manifest = '', module = ''] = /```json\n(.*?)```.*```js\n(.*?)```/s.exec(guide) ?? [];
  const { handlers } = createPluginFiles({
    projectOfSession: async () => undefined,
    // Read at the time of the call, so it gives the folder of the bench that is made below.
    currentProject: () => bench.folder,
    protectedFolders: [],
    writtenFilesFolder: join(bench.folder, 'written'),
  } as unknown as Parameters<typeof createPluginFiles>[0]);
  bench = createPluginBench({
    contributions,
    api: { ...handlers, ...createRegistrationHandlers({ contributions }) },
  });
  mkdirSync(join(bench.folder, 'notes'));
  writeFileSync(join(bench.folder, 'notes/plan.md'), '');
  await bench.load('acme.notes', { ...JSON.parse(manifest), module });
  const found = await bench.tool('plugin_acme_notes_find_notes', { text: 'plan' });
  expect(found).toEqual({ notes: ['notes/plan.md'] });
});
