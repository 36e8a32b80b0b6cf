import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startDesktopAgent } from '#test/desktop-agent';
import { temporaryFolder } from '#test/host-core';
import { startService } from '#test/service';

it('has another session do a task, and tells the session that asked how it went', async () => {
  const folder = temporaryFolder();
  onTestFinished(folder.remove);
  const service = await startService(join(folder.path, 'service'));
  onTestFinished(() => service.stop());
  const agent = await startDesktopAgent(join(folder.path, 'data'), service);
  onTestFinished(() => agent.stop());

  const { session } = await agent.host().call('session.create', {
    title: 'Lead',
    permissionMode: 'auto',
  });
  const sessionId = session.id;
  const prompt = { sessionId, content: 'be slow for 3 seconds', permissionMode: 'ask' } as const;
  const { turnId } = await agent.invoke('agentPrompt', prompt);
  const delivery = (await agent.collaboration.invoke({
    operation: 'session/collaboration/spawn',
    args: [{ task: 'say milk', title: 'Helper', notifyOnCompletion: true }],
    source: 'plugin',
    pluginContext: { pluginId: 'team', sessionId, turnId, invocationId: 'call' },
  })) as { sessionId: string; messageId: string };
  expect(delivery).toMatchObject({ status: 'running', turnId: expect.any(String) });
  // What a phone has begun, say, asks also where its session need not.
  const helper = await agent.host().call('session.get', { id: delivery.sessionId });
  expect(helper.session?.permissionMode).toBe('ask');

  // The helper's turn, the one that asked, and the one that takes the notice.
  await agent.until(() => agent.ended.length === 3);
  const read = async (id: string) => {
    const answer = await agent.host().call('session.get', { id });
    return answer.session?.messages ?? [];
  };
  await agent.stored();
  expect(await read(delivery.sessionId)).toMatchObject([
    { role: 'user', content: 'say milk', sessionMessage: { sourceTitle: 'Lead', kind: 'task' } },
    { role: 'assistant', content: expect.stringMatching(/^milk/) },
  ]);
  const [, , notice] = await read(sessionId);
  expect(notice?.sessionMessage).toMatchObject({ kind: 'completion', sourceTitle: 'Helper' });
  expect(notice?.content).toMatch(/completed\.\s+milk/);
});
