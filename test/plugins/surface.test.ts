/*
 * Calls the host API as a plugin would and checks which calls get through, judged by permission,
 * by support and by the state of the tool that makes them. A plugin bench runs the plugin with
 * handlers that the test supplies; where these are stubs that answer anything, a refusal must come
 * from the gate in front. Two tests run one script over the list of API names and get its findings
 * back through a registered command; the other two look at tools and at a plugin's page.
 */
import { afterEach, expect, it } from 'vitest';
import { createContributions } from '#main/contributions';
import type { Page } from '#platform';
import { type HostApiName, hostApiFacts, hostApiNames, PLUGIN_PERMISSIONS } from '#shared/plugins';
import { record } from '#shared/values';
import { createPluginBench, type PluginBench } from '#test/plugin';
import {
  type ApplicationHandlerOptions,
  createApplicationHandlers,
} from '../../src/main/plugins/api/application.ts';
import type { Handler, Handlers } from '../../src/main/plugins/api/handler.ts';
import { createRegistrationHandlers } from '../../src/main/plugins/api/registrations.ts';

/** Answered by the plugin's own process: no device can be reached, and only a subscription can end itself. */
const LOCAL = new Set(['audio.onInputFrame', 'audio.offInputFrame', 'bus.unsubscribe']);
/**
 * The script and the expected results are both built from this list, so a name left out here is
 * missing from both.
 */
const names = hostApiNames.filter((name) => !LOCAL.has(name));

/** Calls every name, and tells what came of each: the answer, or code and message of the refusal. */
const CALL_ALL = `
  const work = { id: 'x', name: 'x', protocol: 'x', run() {}, execute() {}, handle() {} };
  const outcomes = {};
  for (const name of ${JSON.stringify(names)}) {
    const member = name.split('.').reduce((place, part) => place[part], wexa);
    const args = /\\.register(?:Tool|Adapter)?$/.test(name) ? [work] : ['x', () => {}];
    if (name !== 'bus.subscribe' && args[0] === 'x') args.length = 0;
    outcomes[name] = await member(...args).then(
      () => 'answered',
      ({ code, message }) => code + ': ' + message,
    );
  }
  await wexa.commands.register({ id: JSON.stringify(outcomes), run() {} });`;

let bench: PluginBench;
afterEach(() => bench.end());

/** The gate alone decides: behind it, everything is answered. */
async function callAll(permissions: string[]): Promise<Record<string, string>> {
  // Stays an empty object if the plugin never reports, so that the comparison fails and not the
  // parsing.
  let outcomes = '{}';
  const handlers = hostApiNames.map((name): [string, Handler] => [name, () => ({ ok: true })]);
  // The loop in the script may reach this handler with the id 'x' before the final call brings the
  // outcomes as JSON. The last call wins, so the report is what stays.
  const report: Handler = (_, command) => {
    outcomes = String(record(command)?.id);
    return { ok: true };
  };
  // For a name that occurs twice, fromEntries keeps the later entry, so report has to follow the
  // stubs.
  const api = Object.fromEntries([...handlers, ['commands.register', report]]) as Handlers;
  bench = createPluginBench({ api });
  await bench.load('a.caller', { permissions, onLoad: CALL_ALL });
  // Relies on load having waited for onLoad, whose last step is the report.
  return JSON.parse(outcomes);
}

it('refuses every call whose permission a plugin has not, whatever its arguments', async () => {
  const refusal = (name: HostApiName) => {
    const { permission } = hostApiFacts(name);
    return permission ? `PERMISSION_DENIED: missing permission: ${permission}` : 'answered';
  };
  // The script passes a dummy object to registering calls, a topic and a callback to
  // bus.subscribe, and nothing to the rest. Missing arguments must therefore not be noticed before
  // a missing permission.
  expect(await callAll([])).toEqual(Object.fromEntries(names.map((name) => [name, refusal(name)])));
});

it('lets every call pass with its permission', async () => {
  const outcomes = await callAll(Object.keys(PLUGIN_PERMISSIONS));
  expect(outcomes).toEqual(Object.fromEntries(names.map((name) => [name, 'answered'])));
});

it('refuses what no permission opens, and what is called for a tool that is done', async () => {
  const contributions = createContributions();
  // The options are an empty object, so this test can use just those handlers that get by without
  // them.
  const application = createApplicationHandlers({} as ApplicationHandlerOptions);
  const api = { ...application, ...createRegistrationHandlers({ contributions }) };
  bench = createPluginBench({ contributions, api });
  // The first tool sets up a promise that waits for end and then calls unregister, but it returns
  // without waiting for that. The second tool calls end and returns the promise. So unregister is
  // called while the second tool runs, though it was set off by the first, which is over by then.
  await bench.load('a.caller', {
    permissions: ['agent.tool.register', 'audio.capture.background'],
    onLoad: `
      const outcome = (work) => work.then(() => 'answered', ({ code }) => code);
      let end;
      let late;
      await wexa.agent.registerTool({ name: 'try', async execute() {
        late = new Promise((over) => (end = over)).then(() => outcome(wexa.commands.unregister('x')));
        return outcome(wexa.audio.getInputDevices());
      } });
      await wexa.agent.registerTool({ name: 'late', execute: () => (end(), late) });`,
  });
  // This tool has to run first, since it sets end and late for the other one.
  expect(await bench.tool('plugin_a_caller_try')).toBe('UNSUPPORTED');
  // The call counts for the tool that set it off, not for the one that is running, and so it is
  // aborted.
  expect(await bench.tool('plugin_a_caller_late')).toBe('PLUGIN_TOOL_ABORTED');
});

it("answers a plugin's page as far as pages may ask, and has its code do the rest", async () => {
  // Gives back the arguments behind the first, which shows what a page's payload was turned into.
  const answers = hostApiNames.map((name): [string, Handler] => [name, (_, ...args) => args]);
  bench = createPluginBench({ api: Object.fromEntries(answers) as Handlers });
  await bench.load('a.paged', {
    permissions: ['fs.delete'],
    module: `module.exports = { onPanelInvoke: (channel) => 'own ' + channel };`,
  });
  const run = bench.runtime.getLoaded('a.paged') ?? expect.fail();
  const page = {} as Page;
  const ask = (channel: string) =>
    bench.runtime.invokePanelBridge({ run, page, channel, payload: { message: 'Hi' } });
  // The message in the payload becomes the first argument; the second, which the payload lacks, is
  // undefined.
  expect(await ask('ui.showToast')).toEqual(['Hi', undefined]);
  await expect(ask('fs.readText')).rejects.toThrow('missing permission: fs.read');
  // The plugin has the permission, yet the host does not remove anything for a page: the call
  // lands in the plugin's own onPanelInvoke, which puts 'own' before the channel.
  expect(await ask('fs.remove')).toBe('own fs.remove');
});
