import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { SidecarParams } from '#shared/sidecar';
import { FORMATS, type Format, passesOnTo, type RunningService, startService } from '#test/service';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

// Services that refuse what others take, in words of their own.

const folder = mkdtempSync(join(tmpdir(), 'particular-'));
let service: RunningService;
let sidecar: SidecarUnderTest;
beforeAll(async () => {
  const habits = 'ids,descriptions,schemas,turns,signatures,bodies';
  service = await startService(folder, { TESSARY_MODEL_HABITS: habits });
  sidecar = await startSidecar();
});
afterAll(async () => {
  await sidecar.stop();
  await service.stop();
  rmSync(folder, { recursive: true });
});

beforeEach(async () => {
  await sidecar.reset();
  const pictures = [{ mimeType: 'image/png', data: 'cGljdHVyZQ==' }];
  sidecar.tools({ Read: () => ({ ok: true, isError: false, content: 'See.', pictures }) });
});

const ask = async (
  format: Format,
  content: string,
  { modelId = 'gpt-6-luna', ...more }: Partial<SidecarParams> & { modelId?: string } = {},
) => {
  const provider = { ...sidecar.launch().provider, apiStyle: format, apiKey: service.key, modelId };
  sidecar.model.script(...Array.from({ length: 20 }, () => passesOnTo(service, format)));
  await sidecar.prompt(content, { ...more, provider });
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  return sidecar.all('message_end').at(-1)?.message.content;
};

const signatures = () =>
  JSON.stringify(sidecar.model.calls.at(-1)?.body).match(/(?<="thought_signature":")[^"]+/g) ?? [];

it.each(FORMATS)(
  'goes on by %s after calls and pictures, with any model, also with those of older versions',
  async (format) => {
    await ask(format, 'read a.png, then say “one”');
    expect(await ask(format, 'say “two”')).toBe('two');
    expect(await ask(format, 'say “three”', { modelId: 'gpt-6-sol' })).toBe('three');

    const rows = sidecar.rows().map(({ replay: _, ...row }) => row);
    await sidecar.call('agent.disposeSession', { sessionId: 's' });
    sidecar.host['session.context'] = () => ({ messages: rows });
    expect(await ask(format, 'say “four”')).toBe('four');
  },
);

it('gives a model back what only it can read of its calls, and no other', async () => {
  await ask('chat_completions', 'read a.png, then say “one”');
  const own = signatures();
  expect(own).toEqual([expect.stringMatching(/\./)]);
  await ask('chat_completions', 'say “two”');
  expect(signatures()).toEqual(own);
  await ask('chat_completions', 'say “three”', { modelId: 'gpt-6-sol' });
  expect(signatures()).not.toContain(own[0]);
});

const tool = (name: string, more: object = {}) => ({
  name,
  description: '',
  parameters: { type: 'object', properties: {} },
  ...more,
});

it.each(FORMATS)('has %s do with shorter descriptions of tools', async (format) => {
  const names = Array.from({ length: 40 }, (_, index) => `helper-${index}`);
  const subagents = names.map((name) => ({
    name,
    description: `Helps. ${'x'.repeat(40)}`,
    prompt: '',
  }));
  const pluginTools = [tool('mcp_notes_add', { description: 'y'.repeat(3_000) })];
  await ask(format, 'say “one”', { subagents, pluginTools });
  const [, second] = sidecar.model.calls.map(({ body }) => JSON.stringify(body.tools));
  for (const name of names) expect(second).toContain(`- ${name}: Helps.`);
  expect(second).toMatch(/"y{1024}"/);
  expect(sidecar.model.calls).toHaveLength(2);
});
