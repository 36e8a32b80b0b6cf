// How much later the window is drawn when 20 plugins are enabled, and how long a tool of a plugin
// takes beside one of host-core. Each start is a process of its own.
import { spawnSync } from 'node:child_process';
import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import { fileURLToPath } from 'node:url';
import { compare } from '#test/compare';
import { startHostCore, temporaryFolder } from '#test/host-core';
import { startWholeApplication } from '#test/whole-application';

const PLUGINS = 20;
const ROUNDS = 9;
/**
 * The tool reads the manifest beside its own module, so it does the same small piece of work as
 * Read does with manifest.json in compareTools.
 */
const MAIN = `module.exports = {
  onLoad: () => wexa.agent.registerTool({
    name: 'read',
    execute: () => require('fs').readFileSync(__dirname + '/manifest.json', 'utf8'),
  }),
};`;

/**
 * The script starts itself again. Without arguments it prepares the stores and measures; with
 * "window" or "tools" and the path of a store it is one of the started processes, and run prints
 * what measure reads.
 */
const [, , order, store = ''] = process.argv;
if (order) {
  await run();
} else {
  await measure();
}
// Ends the process even if something is still open that would keep it alive.
process.exit();

/** Prints when the page was drawn, in milliseconds from the start of the application. */
async function run(): Promise<void> {
  // Set in the callback once the store has been copied, so the copying is not counted. Each start
  // works on a copy and leaves the prepared store as it was for the next one.
  let from = 0;
  const whole = await startWholeApplication((folder) => {
    cpSync(store, join(folder, 'data'), { recursive: true });
    from = Date.now();
    return {};
  });
  // Later entries replace earlier ones, so the last within a second counts; "buffered" also brings
  // those from before the observer existed. timeOrigin turns the page's own time into wall-clock
  // time, comparable with Date.now(): an origin 400 ms after "from" and an entry at 250 give 650.
  const drawn = await whole.page.evaluate(`new Promise((resolve) => {
    let last = 0;
    new PerformanceObserver((list) => {
      for (const { startTime } of list.getEntries()) last = startTime;
    }).observe({ type: 'largest-contentful-paint', buffered: true });
    setTimeout(() => resolve(performance.timeOrigin + last), 1000);
  })`);
  if (order === 'tools') await compareTools(whole);
  else console.log(`drawn ${Number(drawn) - from}`);
  await whole.end();
}

async function compareTools({
  application,
}: Awaited<ReturnType<typeof startWholeApplication>>): Promise<void> {
  const { host } = application.children;
  // The store is a sibling of the folder "plugins", so this path leads to the first plugin's
  // directory. Its manifest.json is what both tools read.
  const { session } = await application.invokeInternal('sessionCreate', {
    projectPath: join(store, '..', 'plugins', '0'),
    permissionMode: 'auto',
  });
  // Plugins are asked for a turn that runs.
  const content = 'be slow for 60 seconds';
  // Just the turn's id is awaited here, not its end: the calls below belong to this turn and have
  // to be made while it runs.
  const { turnId } = await application.invokeInternal('agentPrompt', {
    sessionId: session.id,
    content,
  });
  // Shared by both ways, so that no two calls have the same id.
  let calls = 0;
  const use = (toolName: string) => async () => {
    const toolCallId = `call-${calls++}`;
    const args = { path: 'manifest.json' };
    const result = await host?.call('tools.execute', {
      sessionId: session.id,
      turnId,
      toolCallId,
      toolName,
      args,
    });
    if (!result?.ok) throw new Error(JSON.stringify(result));
  };
  const ways = { "host-core's": use('Read'), "a plugin's": use('plugin_bench_p0_read') };
  await compare('a tool that reads a small file', ways, 200);
}

async function measure(): Promise<void> {
  const folder = temporaryFolder();
  const stores = { none: join(folder.path, 'none'), some: join(folder.path, 'some') };
  for (const [name, dataDir] of Object.entries(stores)) {
    // The store without plugins is opened and closed once as well, so both have been through a
    // start of host-core before they are measured.
    const host = await startHostCore(dataDir);
    for (let n = 0; n < (name === 'some' ? PLUGINS : 0); n += 1) {
      const path = join(folder.path, 'plugins', String(n));
      mkdirSync(path, { recursive: true });
      const manifest = { id: `bench.p${n}`, name: `P${n}`, version: '1.0.0', main: 'main.js' };
      const permissions = ['agent.tool.register'];
      const content = JSON.stringify({ ...manifest, schemaVersion: 1, permissions });
      writeFileSync(join(path, 'manifest.json'), content);
      writeFileSync(join(path, 'main.js'), MAIN);
      await host.call('plugins.loadDev', { path });
    }
    // The host has ended before a measured start copies its store.
    await host.end();
  }
  const self = fileURLToPath(import.meta.url);
  // spawnSync blocks until the process has ended, so two starts never compete with each other.
  const start = (what: string, dataDir: string) => () => {
    const { stdout, stderr } = spawnSync(process.execPath, [self, what, dataDir], {
      encoding: 'utf8',
    });
    if (what === 'tools') console.log(stdout || stderr);
    // A line "drawn 812" becomes 812. Without such a line, as when the start failed or tools were
    // compared, the result is NaN.
    return Number(/^drawn (.*)$/m.exec(stdout)?.[1] ?? Number.NaN);
  };
  await compare(
    'the window, until it is drawn',
    {
      'no plugin': start('window', stores.none),
      [`${PLUGINS} plugins`]: start('window', stores.some),
    },
    ROUNDS,
  );
  // Runs once, outside compare, because this process does its own comparison and its output is
  // passed on.
  start('tools', stores.some)();
  folder.remove();
}
