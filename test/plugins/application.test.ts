import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Page } from '#platform';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';
import { createWindowUser } from '#test/window-user';

const MAIN = `
module.exports = {
  async onLoad() {
    let greeted = 0;
    await wexa.commands.register({ id: 'greet', title: 'Greet the harbour', run: () => { greeted++; } });
    await wexa.commands.register({ id: 'sink', run: () => process.kill(process.pid, 'SIGKILL') });
    await wexa.agent.registerTool({
      name: 'tide',
      description: 'Tells how high the water stands.',
      schema: { type: 'object', properties: { harbour: { type: 'string' } } },
      execute: ({ harbour }, { sessionId }) => \`3.2 m in \${harbour}, greeted \${greeted} times\`,
    });
  },
};`;

let whole: WholeApplication;
let page: Page;

beforeAll(async () => {
  whole = await startWholeApplication();
  page = whole.page;
  const folder = join(whole.folder, 'harbour');
  await mkdir(folder);
  const manifest = {
    id: 'demo.harbour',
    name: 'Harbour',
    version: '1.0.0',
    main: 'main.js',
    schemaVersion: 1,
    permissions: ['agent.tool.register'],
  };
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(manifest));
  await writeFile(join(folder, 'main.js'), MAIN);
  await whole.application.plugins.loadFromPath(folder);
});
afterAll(() => whole.end());

const composer = `document.querySelector('.composer-input')`;
const write = (text: string) =>
  page.evaluate(
    `${composer}.focus(), document.execCommand('insertText', false, ${JSON.stringify(text)})`,
  );
const expectText = (selector: string, text: string) =>
  vi.waitFor(async () =>
    expect(
      await page.evaluate(
        `[...document.querySelectorAll('${selector}')].map((found) => found.textContent).join()`,
      ),
    ).toContain(text),
  );

it("runs a plugin's command from the search, and offers it behind a slash", async () => {
  const { commands } = await whole.application.invokeInternal('commandPaletteSearch', 'harbour');
  expect(commands).toMatchObject([{ id: 'greet', title: 'Greet the harbour' }]);
  await whole.application.invokeInternal('commandPaletteExecute', 'greet');

  await vi.waitFor(() => write('/gree'));
  await expectText('[role=option]', '/greet');
  await page.evaluate(`document.execCommand('selectAll'), document.execCommand('delete')`);
});

it("lets the agent use a plugin's tool once the user has agreed", async () => {
  await write('use tide with {"harbour":"Emden"}');
  await page.evaluate(`document.querySelector('.send-btn').click()`);
  await expectText('.permission-card', 'tide');
  await createWindowUser(() => page).answer('.permission-card button', 'Allow once');
  await expectText('.thread', '3.2 m in Emden, greeted 1 times');
});

it('tells the user of a plugin that has died, and offers its commands no more', async () => {
  await expect(whole.application.invokeInternal('commandPaletteExecute', 'sink')).rejects.toThrow();
  await expectText('.toast', 'Plugin stopped unexpectedly: Harbour');
  const { commands } = await whole.application.invokeInternal('commandPaletteSearch', 'harbour');
  expect(commands).toEqual([]);
});

it('has the agent write a plugin, which works at once and follows its files', async () => {
  const projectPath = join(whole.folder, 'project');
  await mkdir(projectPath);
  const { application } = whole;
  const wanted = { projectPath, permissionMode: 'auto' } as const;
  const { session } = await application.invokeInternal('sessionCreate', wanted);
  const content = 'use PluginScaffold with {"template":"panel-basic","directory":"notes"}';
  await application.invokeInternal('agentPrompt', { sessionId: session.id, content });
  const expectCommand = (title: string) =>
    vi.waitFor(async () => {
      const { commands } = await application.invokeInternal('commandPaletteSearch', 'notes');
      expect(commands).toMatchObject([{ id: 'notes.open', title }]);
    });
  await expectCommand('Notes: Open Panel');

  const main = join(projectPath, 'notes/main.js');
  const code = await readFile(main, 'utf8');
  await writeFile(main, code.replace('Notes: Open Panel', 'Open my notes'));
  await expectCommand('Open my notes');
});
