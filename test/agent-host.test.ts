/*
 * Checks that prompts queued behind a running turn survive the loss of the host and of the engine
 * above it. startEngine joins a bridge to a host through one map of running turns, with a stub in
 * the agent's place that stores the prompt and answers nothing. The test kills the first host
 * halfway through the queue, opens a second one on the same folder, recovers its messages before
 * starting the new bridge, and then plays the remaining turns to their end.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { createAgentHostBridge } from '#main/agent-host';
import type { InvokeInternal } from '#main/core';
import type { AgentPromptRequest } from '#shared/chat';
import type { HostClient } from '#shared/host';
import { type HostCore, message, startHostCore, temporaryFolder } from '#test/host-core';

/** The application's turn engine as one run has it, with an agent that takes every prompt. */
function startEngine(host: HostCore) {
  // An entry marks its session as busy, which is why a prompt pushed during a turn stays in the
  // queue.
  const turns = new Map<string, string>();
  const invoke = async (_key: string, { sessionId, content }: AgentPromptRequest) => {
    const turn = { sessionId, providerId: 'p', modelId: 'm' };
    const { turnId } = await host.call('session.beginTurn', turn);
    turns.set(sessionId, turnId);
    const prompt = message(turnId, content);
    await host.call('session.appendMessage', { sessionId, message: prompt, turnId });
    return { turnId };
  };
  const bridge = createAgentHostBridge({
    invoke: invoke as unknown as InvokeInternal,
    getHost: () => host as unknown as HostClient,
    isSessionBusy: (sessionId) => turns.has(sessionId),
    log: () => {},
  });
  return {
    bridge,
    isRunning: (sessionId: string) => turns.has(sessionId),
    async endTurn(sessionId: string) {
      const turnId = turns.get(sessionId) ?? '';
      await host.call('session.endTurn', { turnId, status: 'completed' });
      // The entry has to go before the bridge hears of the end, or isSessionBusy would still hold
      // back the next prompt.
      turns.delete(sessionId);
      bridge.endTurn(sessionId, turnId, 'completed');
    },
  };
}

it('delivers each queued prompt once and in order, though everything is killed meanwhile', async () => {
  const folder = temporaryFolder();
  onTestFinished(folder.remove);
  let host = await startHostCore(folder.path);
  const { session } = await host.call('session.create', { title: 'Busy' });
  const sessionId = session.id;
  const first = startEngine(host);
  // 'one' goes straight to the agent and three prompts wait; ending its turn releases 'two', which
  // leaves two entries.
  for (const content of ['one', 'two', 'three', 'four']) {
    await first.bridge.queue.push({ sessionId, content });
  }
  await first.endTurn(sessionId);
  // The second prompt has reached the agent; its place in the queue may not outlive that.
  await vi.waitFor(async () => {
    expect((await host.call('session.queueList')).entries).toHaveLength(2);
  });
  await host.kill();

  host = await startHostCore(folder.path);
  onTestFinished(() => host.kill());
  await host.call('session.recoverInflightMessages');
  const { bridge, isRunning, endTurn } = startEngine(host);
  await bridge.agentHost.start();
  const waiting = bridge.queue.list(sessionId);
  expect(waiting.map(({ content }) => content)).toEqual(['three', 'four']);
  expect(isRunning(sessionId)).toBe(false);

  // Nothing runs after the restart until this call; it sets 'three' going, and the end of that
  // turn releases 'four'.
  await bridge.queue.prioritize(waiting[0]?.id ?? '');
  for (const _ of waiting) {
    await vi.waitUntil(() => isRunning(sessionId));
    await endTurn(sessionId);
  }
  const stored = await host.call('session.get', { id: sessionId });
  expect(stored.session?.messages.map(({ content }) => content)).toEqual([
    'one',
    'two',
    'three',
    'four',
  ]);
  expect(bridge.queue.list(sessionId)).toEqual([]);
});
