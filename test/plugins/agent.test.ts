import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';
import { createWindowUser } from '#test/window-user';

const PNG = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1').toString('base64');

const FILES = {
  'main.js': `
    let cancelled = false;
    module.exports = {
      async onLoad() {
        const tool = (name, execute, more) =>
          wexa.agent.registerTool({ name, description: name, execute, ...more });
        await tool('paint', () => ({ content: [{ type: 'image', mimeType: 'image/png', data: '${PNG}' }] }));
        await tool('wait', async (args, { signal }) => {
          signal.addEventListener('abort', () => (cancelled = true));
          await wexa.commands.register({ id: 'waits', run() {} });
          await new Promise(() => {});
        });
        await tool('state', ({ action }) => action + ': ' + cancelled, {
          planSafeActions: ['look'],
          schema: { type: 'object', properties: { action: { enum: ['look', 'change'] } } },
        });
        await tool('study', async () => {
          const time = '2026-05-01T10:00:00Z';
          const chat = { title: 'From the mail', createdAt: time, updatedAt: time };
          const messages = [{ role: 'user', content: 'Ahoy', createdAt: time }];
          await wexa.session.import({ source: 'mail', externalId: '7', ...chat, messages });
          const { sessions } = await wexa.session.list();
          const [model] = await wexa.models.list();
          const question = { role: 'user', content: 'say fair winds' };
          const { text } = await wexa.agent.complete({ modelKey: model.key, messages: [question] });
          const { turns } = await wexa.usage.listTurns();
          return [sessions.map(({ title }) => title), text, turns.length > 0].join(' | ');
        });
        await tool('context', async () => (await wexa.session.getLlmContext()).messages.length);
      },
    };`,
  'guide.md': '---\ndescription: How tides work\n---\nLook at the moon.',
  'extension.js': `
    export default (agent) => agent.registerCommand({
      name: 'flood',
      run: async () => {
        const isSure = await agent.ui.confirm('Open the gates?', 'The water stands high.');
        await agent.ui.setStatus('gates', isSure ? 'The gates are open' : 'The gates stay shut');
      },
    });`,
  // One line is one message.
  'server.js': `
    require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const { id, method, params } = JSON.parse(line);
      const results = {
        initialize: { protocolVersion: '2025-06-18', capabilities: {}, serverInfo: { name: 'a', version: '1' } },
        'tools/list': { tools: [{ name: 'depth', inputSchema: { type: 'object' } }] },
        'tools/call': { content: [{ type: 'text', text: 'Seven fathoms' }] },
      };
      if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: results[method] ?? {} }));
    });`,
  'manifest.json': JSON.stringify({
    id: 'demo.harbour',
    name: 'Harbour',
    version: '1.0.0',
    main: 'main.js',
    schemaVersion: 1,
    permissions: [
      'agent.tool.register',
      'agent.prompt.inject',
      'agent.extension',
      'mcp.server.local',
      'session.read',
      'session.read.own',
      'session.import',
      'models.list',
      'agent.complete',
      'usage.read',
    ],
    contributes: {
      skills: ['guide.md'],
      sessionSources: [{ id: 'mail' }],
      agentExtensions: ['extension.js'],
      mcpServers: [{ id: 'sounding', transport: 'stdio', command: 'node', args: ['server.js'] }],
    },
  }),
};

let whole: WholeApplication;
let sessionId: string;

beforeAll(async () => {
  whole = await startWholeApplication();
  const folder = join(whole.folder, 'harbour');
  await mkdir(folder);
  for (const [name, content] of Object.entries(FILES)) await writeFile(join(folder, name), content);
  await whole.application.plugins.loadFromPath(folder);
  const { session } = await whole.application.invokeInternal('sessionCreate', {
    permissionMode: 'auto',
  });
  sessionId = session.id;
});
afterAll(() => whole.end());

/** The turn before may not quite have ended. */
const prompt = (content: string) =>
  vi.waitFor(() => whole.application.invokeInternal('agentPrompt', { sessionId, content }));
const lastTool = async () => {
  const { session } = await whole.application.invokeInternal('sessionGet', { id: sessionId });
  return session?.messages.findLast(({ role }) => role === 'tool');
};
const expectResult = (text: string) =>
  vi.waitFor(async () => expect(JSON.stringify(await lastTool())).toContain(text));

it('gives the agent what a plugin declares and registers', async () => {
  await prompt('use paint with {}');
  await expectResult('You see the result');
  await prompt('use sounding_depth with {}');
  await expectResult('Seven fathoms');
  await prompt('Call the `Skill` tool with the id: "demo.harbour/guide"');
  await expectResult('Look at the moon.');
  await prompt('use context with {}');
  await expectResult('plugin_demo_harbour_context');
});

it("lets a plugin bring chats, ask the user's models and count turns", async () => {
  await prompt('use study with {}');
  await expectResult('From the mail | fair winds | true');
  const { sessions } = await whole.application.invokeInternal('sessionList');
  expect(sessions.map(({ title }) => title)).toContain('From the mail');
});

it('tells a tool when the user stops the turn', async () => {
  await prompt('use wait with {}');
  const { invokeInternal } = whole.application;
  const commands = async () => (await invokeInternal('commandPaletteSearch', 'waits')).commands;
  await vi.waitFor(async () => expect(await commands()).toHaveLength(1));
  await invokeInternal('agentAbort', { sessionId });
  await prompt('use state with {"action":"look"}');
  await expectResult('look: true');
});

it("asks the user what an extension's command wants to know, and shows what it says", async () => {
  const { page, application } = whole;
  const { commands } = await application.invokeInternal('commandPaletteSearch', 'flood');
  expect(commands).toMatchObject([{ id: 'extension:flood' }]);
  // In its first moment, the dialog takes no press that was meant for something else.
  await page.evaluate('performance.now = () => 0; 0');
  await application.invokeInternal('extensionsCommandRun', { sessionId, name: '/flood', args: '' });
  const dialog = (what: string) =>
    page.evaluate(`(() => { const dialog = document.querySelector('dialog'); return ${what}; })()`);
  await vi.waitFor(async () =>
    expect(await dialog('dialog?.innerText')).toContain('Open the gates?'),
  );
  await dialog(`dialog.querySelector('[type=submit]').click()`);
  expect(await dialog('dialog?.innerText')).toContain('The water stands high.');
  await page.evaluate('delete performance.now; 0');
  await createWindowUser(() => page).answer('dialog [type=submit]');
  await vi.waitFor(async () => expect(await dialog('dialog')).toBeNull());
});
