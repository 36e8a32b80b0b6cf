import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';
import { createWindowUser } from '#test/window-user';
import { writeIn } from '#test/write-in';

let whole: WholeApplication;
let invoke: WholeApplication['application']['invokeInternal'];
let sessionId: string;

beforeAll(async () => {
  whole = await startWholeApplication();
  invoke = whole.application.invokeInternal;
  sessionId = (await invoke('sessionCreate', { permissionMode: 'ask' })).session.id;
});
afterAll(() => whole.end());

/** Writes an extension, and imports it as if the user had picked it. */
async function importExtension(name: string, files: Record<string, string | object>) {
  for (const [path, content] of Object.entries(files)) {
    writeIn(whole.folder, join(name, path), content);
  }
  whole.shell.dialogs.open = async () => ({ paths: [join(whole.folder, name)] });
  return invoke('pluginImportExtension');
}
/** The turn before may not quite have ended. */
const prompt = (content: string) => vi.waitFor(() => invoke('agentPrompt', { sessionId, content }));
const seen = (text: string) =>
  vi.waitFor(async () =>
    expect(await whole.page.evaluate('document.body.textContent')).toContain(text),
  );
const pluginOf = async (id: string) =>
  (await invoke('pluginList')).plugins.find((plugin) => plugin.id === id);

it('runs the commands and tools of an imported package, and says who asks', async () => {
  const files = {
    'package.json': { name: 'harbour', devDependencies: { a: '1' } },
    'index.ts': `
      import { gates } from './gates.ts';
      export default (agent: any) => {
        agent.registerCommand({
          name: 'flood',
          run: async () => {
            const gate: string | undefined = await agent.ui.select('Which gate?', gates);
            await agent.ui.notify(gate + ' is open');
          },
        });
        agent.registerTool({ name: 'Depth', description: '', run: () => 'Seven fathoms' });
      };`,
    'gates.ts': `export const gates = ['North', 'South'];`,
  };
  const dependencies = { state: 'skipped' };
  const first = await importExtension('harbour', files);
  expect(first).toEqual({ canceled: false, id: 'imported.harbour', dependencies });
  // What takes its place answers in its stead, and what the user did with the first one is kept.
  expect(await importExtension('harbour', files)).toMatchObject({ id: 'imported.harbour-3' });
  expect(await pluginOf('imported.harbour')).toMatchObject({ enabled: false });

  await prompt('use Depth with {}');
  const request = await vi.waitFor(async () => {
    const { waiting } = await invoke('agentGetStatus', sessionId);
    expect(waiting.permissions).toMatchObject([{ toolName: 'extension_imported_harbour_3_Depth' }]);
    return waiting.permissions[0];
  });
  const requestId = request?.requestId ?? '';
  await invoke('toolResolvePermission', { requestId, decision: 'allow-once' });
  await vi.waitFor(async () => {
    const { session } = await invoke('sessionGet', { id: sessionId });
    expect(JSON.stringify(session?.messages)).toContain('Seven fathoms');
  });

  await invoke('extensionsCommandRun', { sessionId, name: '/flood', args: '' });
  await seen('Which gate?');
  await seen('Asked by trusted extension harbour');
  await createWindowUser(() => whole.page).answer('dialog [type=submit]');
  await seen('North is open');
});

it('names file and line of what is wrong in an extension', async () => {
  await importExtension('broken', {
    'syntax.ts': 'export default () => {\n  const a = ;\n};',
    'setup.ts': 'interface A {\n  b: string;\n}\n\nexport default () => {\n  missing();\n};',
  });
  await prompt('hello');
  await vi.waitFor(async () => {
    const { agentExtension } = (await pluginOf('imported.broken')) ?? {};
    expect(agentExtension?.diagnostics.map(({ message }) => message)).toEqual([
      'missing is not defined (src/setup.ts:6)',
      'ParseError: Unexpected token src/syntax.ts:2:12',
    ]);
  });
});
