import { afterEach, beforeEach, expect, it } from 'vitest';
import { callsTools, says } from '#test/scripted-model';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

let sidecar: SidecarUnderTest;
beforeEach(async () => {
  sidecar = await startSidecar();
});
afterEach(() => sidecar.stop());

it('streams a reply, runs the tools it calls, and ends once', async () => {
  sidecar.host['tools.list'] = () => ({
    tools: [{ name: 'Read', description: 'Reads', parameters: { type: 'object' }, risk: 'low' }],
  });
  sidecar.host['tools.execute'] = () => ({
    ok: true,
    isError: false,
    content: 'one\ntwo',
    details: { path: 'a.txt', content: 'one\ntwo' },
  });
  sidecar.model.script(
    callsTools({ name: 'Read', args: { path: 'a.txt' } }),
    says('Two', ' lines.'),
  );
  await sidecar.prompt('How many lines has a.txt?');

  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(sidecar.all('tool_end')).toMatchObject([
    { result: { content: [{ type: 'text', text: 'one\ntwo' }], details: { path: 'a.txt' } } },
  ]);
  expect(sidecar.all('message_end').at(-1)?.message).toMatchObject({
    role: 'assistant',
    status: 'complete',
    content: 'Two lines.',
    usage: { inputTokens: 10, outputTokens: 5, totalTokens: 15 },
  });
  const [, second] = sidecar.model.calls;
  expect(second?.body.messages.map(({ role }) => role)).toEqual([
    'system',
    'user',
    'assistant',
    'tool',
  ]);
});
