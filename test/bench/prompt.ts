// How long a prompt takes from the page's request to the agent's receipt, among 2,000 sessions and
// 100,000 messages as in an empty store.
import { join } from 'node:path';
import { compare } from '#test/compare';
import { createDesktopProgram } from '#test/desktop-process';
import { temporaryFolder } from '#test/host-core';
import { fillLargeStore } from '#test/large-store';
import { startService } from '#test/service';

const ROUNDS = 40;

const folder = temporaryFolder();
const service = await startService(join(folder.path, 'service'));
const program = await createDesktopProgram();

/** The application on a store, and a way to time prompts in one of its sessions. */
async function open(dataDir: string) {
  let end = () => {};
  const desktop = program.start({
    dataDir,
    service,
    onNews: (news) => 'event' in news && news.event.event.type === 'agent_end' && end(),
  });
  await desktop.ready;
  const promptIn = (sessionId: string) => async () => {
    const ended = new Promise<void>((resolve) => {
      end = resolve;
    });
    const started = performance.now();
    await desktop.request('agentPrompt', { sessionId, content: 'say hello' });
    const taken = performance.now() - started;
    await ended;
    return taken;
  };
  const { session } = await desktop.request('sessionCreate', {});
  return { desktop, promptIn, promptInNew: promptIn(session.id) };
}

await fillLargeStore(join(folder.path, 'large'));
const [empty, large] = [
  await open(join(folder.path, 'empty')),
  await open(join(folder.path, 'large')),
];
await compare(
  'a prompt, until the agent has it',
  {
    'an empty store': empty.promptInNew,
    'a store with 100,000 messages': large.promptInNew,
    'a session with 10,000 of them': large.promptIn('long'),
  },
  ROUNDS,
);

for (const { desktop } of [empty, large]) {
  desktop.quit();
  await desktop.exited;
}
await Promise.all([program.dispose(), service.stop()]);
folder.remove();
