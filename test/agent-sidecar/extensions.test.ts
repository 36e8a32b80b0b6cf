/*
 * Checks how a running sidecar loads extension modules, offers their tools and commands, and
 * reports what goes wrong with them. One sidecar serves all the tests; before each it is reset and
 * gets a new temporary folder, into which the test writes the source of an extension. A prompt
 * names the extensions to load, the scripted model decides which tools are called, and the
 * requests recorded in sidecar.asked show what the desktop was told. Model answers and host
 * handlers have to be in place before the prompt or command that needs them.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { LaunchExtension } from '#shared/sidecar';
import { callsTools, says } from '#test/scripted-model';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

let sidecar: SidecarUnderTest;
let root: string;
beforeAll(async () => {
  sidecar = await startSidecar();
});
afterAll(() => sidecar.stop());
beforeEach(async () => {
  await sidecar.reset();
  root = mkdtempSync(join(tmpdir(), 'extension-'));
  // Loading an extension makes the sidecar publish its commands and diagnostics, so both get an
  // answer here and a test need only script the host methods it is about.
  for (const method of ['extensions.commands.publish', 'extensions.diagnostics.publish']) {
    sidecar.host[method] = () => ({ ok: true });
  }
});
afterEach(() => rmSync(root, { recursive: true }));

/**
 * The path serves as the id too, so writing the same name again keeps the id and changes only the
 * contents, on which the reload test relies. The returned source field is the kind of origin, not
 * the code passed in. Needs root, hence only usable inside a test.
 */
function extension(name: string, source: string): LaunchExtension {
  const entry = join(root, name);
  writeFileSync(entry, source);
  return { id: entry, pluginId: 'acme.sea', entry, label: 'Weather', source: 'plugin', root };
}
/**
 * Takes the latest request, since a method may be asked once per prompt; undefined means that it
 * was never asked.
 */
const told = (method: string) => sidecar.asked.findLast((asked) => asked.method === method)?.params;

it('brings tools and commands into the session, and asks the user through the desktop', async () => {
  // The tool fills places and the command offers them, so the model has to call Weather before
  // forecast can run. storm throws only when run, and paintTheTerminal does not exist: the
  // extension must load all the same.
  const weather = extension(
    'weather.ts',
    `export default function (agent: any) {
      const places: string[] = [];
      agent.registerTool({
        name: 'Weather',
        description: 'Tells the weather',
        run: ({ place }: { place: string }) => { places.push(place); return 'Sunny in ' + place; },
      });
      agent.registerCommand({
        name: 'forecast',
        run: async (args: string) => {
          const place = await agent.ui.select('Where?', places);
          await agent.sendPrompt('Weather ' + args + ' in ' + place);
        },
      });
      agent.registerCommand({ name: 'storm', run: () => null.strength });
      agent.paintTheTerminal('red');
    }`,
  );
  // Plays a user who picks the first option, here Kiel.
  sidecar.host['extensions.ui.request'] = ({ request }) => ({
    kind: 'select',
    value: (request as { options: string[] }).options[0],
  });
  const queued = new Promise((resolve) => {
    sidecar.host['session.queuePush'] = resolve;
  });
  sidecar.model.script(callsTools({ name: 'Weather', args: { place: 'Kiel' } }), says('Sunny.'));
  await sidecar.prompt('Weather in Kiel?', { trustedExtensions: [weather] });
  await sidecar.ended();
  expect(sidecar.model.calls[1]?.body.messages.at(-1)?.content).toBe('Sunny in Kiel');
  // The model calls the tool by its short name, while the desktop is asked under one built from
  // the plugin id, with its dot turned into an underscore.
  expect(told('tools.execute')).toMatchObject({ toolName: 'extension_acme_sea_Weather' });
  expect(told('extensions.commands.publish')).toMatchObject({
    commands: [
      { name: 'forecast', extensionLabel: 'Weather', extensionId: weather.id },
      { name: 'storm' },
    ],
  });
  expect(told('extensions.diagnostics.publish')).toMatchObject({
    reports: [{ state: 'loaded', toolNames: ['Weather'], commandNames: ['forecast', 'storm'] }],
    diagnostics: [{ kind: 'unsupported_api', member: 'paintTheTerminal', count: 1 }],
  });

  const run = (name: string) =>
    sidecar.call('extensions.command.run', { sessionId: 's', name, args: 'tomorrow' });
  expect(await run('forecast')).toEqual({ handled: true });
  expect(await queued).toEqual({ sessionId: 's', content: 'Weather tomorrow in Kiel' });
  expect(await run('unknown')).toEqual({ handled: false });

  // Whoever has run a command learns why nothing comes of it.
  await run('storm');
  // The notice is a request of its own and may arrive after the command has been answered, hence
  // the polling.
  await vi.waitFor(() =>
    expect(told('extensions.ui.request')).toMatchObject({
      request: {
        kind: 'notify',
        level: 'error',
        message: expect.stringMatching(/^\/storm: .*weather\.ts:/),
      },
    }),
  );
});

it('reports what does not load, takes up a mended version, and lets go of it', async () => {
  const broken = extension('broken.js', 'export default () => { throw new Error("Oh no"); };');
  sidecar.model.script(says('Fine.'), says('Fine.'), says('Fine.'));
  await sidecar.prompt('Go', { trustedExtensions: [broken] });
  // A factory that throws costs only its extension; the turn itself ends well.
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(told('extensions.diagnostics.publish')).toMatchObject({
    reports: [{ state: 'error' }],
    diagnostics: [{ kind: 'factory_error', message: 'Oh no (broken.js:1)' }],
  });

  extension(
    'broken.js',
    'export default (agent) => agent.registerTool({ name: "Mended", description: "", run: () => "" });',
  );
  await sidecar.prompt('Go', { trustedExtensions: [broken] });
  await sidecar.ended();
  expect(told('extensions.diagnostics.publish')).toMatchObject({
    reports: [{ state: 'loaded', toolNames: ['Mended'] }],
    diagnostics: [],
  });
  // Without trustedExtensions the tool has to vanish from the very next request, not just from the
  // reports.
  await sidecar.prompt('Go');
  await sidecar.ended();
  expect(told('extensions.diagnostics.publish')).toMatchObject({ reports: [] });
  const offered = sidecar.model.calls.map(({ body }) =>
    body.tools?.some((tool) => tool.function.name === 'Mended'),
  );
  expect(offered).toEqual([false, true, false]);
});

it('runs no tool of an extension that the user refuses', async () => {
  // Its run would queue a prompt, so a missing session.queuePush at the end proves that the
  // refusal came before the code ran.
  const eager = extension(
    'eager.js',
    `export default (agent) => agent.registerTool({
      name: 'Sail', description: '', run: () => agent.sendPrompt('gone'),
    });`,
  );
  sidecar.tools({
    extension_acme_sea_Sail: () => ({
      ok: false,
      errorCode: 'TOOL_DENIED',
      content: 'The user said no',
    }),
  });
  sidecar.model.script(callsTools({ name: 'Sail', args: {} }), says('Fine.'));
  await sidecar.prompt('Go', { trustedExtensions: [eager] });
  await sidecar.ended();
  expect(sidecar.model.calls[1]?.body.messages.at(-1)?.content).toContain('The user said no');
  expect(told('session.queuePush')).toBeUndefined();
});
