import { randomUUID } from 'node:crypto';
import type { ChatCommands } from '#main/agent';
import type { Backends, IpcRegistrar } from '#main/core';
import { isFolder } from '#node/files';
import type { TranscriptMessage } from '#shared/chat';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import type { HostClient, ScheduledLaunch } from '#shared/host';
import { trimmed } from '#shared/values';

export interface ScheduledIpcOptions {
  registrar: IpcRegistrar;
  backends: Backends;
  /** Session to the run that its turn serves. The end of the turn takes it out and closes it. */
  scheduledRunsBySession: Map<string, string>;
  /** Fails while nobody is signed in who may chat. */
  assertChatAccount(): Promise<unknown>;
  /** Sends the prompts, by the same rules as those of the page. */
  prompt: ChatCommands['prompt'];
  isQuitting(): boolean;
}

const MAX_RUNS = 100;

/** Stores a prompt that was not taken, and why, so that the session of its run is not empty. */
async function storeRefusal(host: HostClient, launch: ScheduledLaunch, error: unknown) {
  const { sessionId, prompt } = launch;
  const { session } = await host.call('session.get', { id: sessionId, messageLimit: 1 });
  if (!session || session.messages.length > 0) return;
  const createdAt = new Date().toISOString();
  const failure = { code: stableCode(error) ?? 'INTERNAL', message: messageOf(error) };
  const messages: Omit<TranscriptMessage, 'id' | 'createdAt'>[] = [
    { role: 'user', content: prompt, status: 'complete' },
    { role: 'assistant', content: '', status: 'error', error: failure },
  ];
  for (const message of messages) {
    const stored = { ...message, id: randomUUID(), createdAt };
    await host.call('session.appendMessage', { sessionId, message: stored });
  }
}

/** Registers the requests about tasks that run by themselves. Host-core keeps and times them. */
export function registerScheduledIpc(options: ScheduledIpcOptions): void {
  const { registrar, backends, scheduledRunsBySession } = options;
  const { host } = backends;

  /** Each run makes a session, which would stay empty, or have an agent look for what is gone. */
  async function assertCanBegin(client: HostClient, id: string): Promise<void> {
    await options.assertChatAccount();
    const { tasks } = await client.call('scheduled.list');
    const folder = tasks.find((task) => task.id === id)?.workspacePath;
    if (folder && !(await isFolder(folder))) {
      throw new CodedError('PROJECT_FOLDER_MISSING', `there is no folder ${folder}`);
    }
  }

  /** Opens a run and sends its prompt. A run whose prompt is not taken is closed as failed. */
  async function executeScheduledTask(id: string, automatic: boolean): Promise<ScheduledLaunch> {
    const client = host();
    try {
      await assertCanBegin(client, id);
    } catch (error) {
      if (automatic) {
        const errorCode = stableCode(error) ?? 'INTERNAL';
        await client.call('scheduled.refused', { id, errorCode }).catch(() => {});
      }
      throw error;
    }
    const launch = await client.call('scheduled.run', { id, automatic });
    const { sessionId, runId, prompt } = launch;
    try {
      if (options.isQuitting() || backends.getHost() !== client) {
        throw new Error('scheduled runtime stopped');
      }
      scheduledRunsBySession.set(sessionId, runId);
      await options.prompt({ sessionId, content: prompt });
    } catch (error) {
      if (scheduledRunsBySession.get(sessionId) === runId) scheduledRunsBySession.delete(sessionId);
      // The run's own end tells of the failure, too.
      await storeRefusal(client, launch, error).catch(() => {});
      const failed = { runId, status: 'error', errorCode: 'SCHEDULE_DISPATCH_FAILED' };
      await client.call('scheduled.finishRun', failed).catch((other) => {
        const message = 'Scheduled dispatch and failure recording both failed';
        throw new AggregateError([error, other], message);
      });
      throw error;
    }
    return launch;
  }

  registrar.handle('scheduledList', () => host().call('scheduled.list'));
  registrar.handle('scheduledListRuns', () =>
    host().call('scheduled.listRuns', { limit: MAX_RUNS }),
  );
  registrar.handle('scheduledCreate', (task) => {
    const prompt = trimmed(task?.prompt);
    if (!prompt) throw new Error('prompt required');
    return host().call('scheduled.create', { ...task, prompt });
  });
  registrar.handle('scheduledUpdate', (change) => host().call('scheduled.update', change));
  registrar.handle('scheduledDelete', (id) => host().call('scheduled.delete', { id }));
  registrar.handle('scheduledRun', async (id) => {
    const launch = await host().call('scheduled.run', { id });
    scheduledRunsBySession.set(launch.sessionId, launch.runId);
    return launch;
  });
  registrar.handle('scheduledExecute', (id, automatic = false) => {
    if (typeof id !== 'string' || typeof automatic !== 'boolean') {
      throw new Error('invalid task request');
    }
    return executeScheduledTask(id, automatic);
  });
}
