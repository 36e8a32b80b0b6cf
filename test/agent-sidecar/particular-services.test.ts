/*
 * Checks how the sidecar changes its requests until a service that refuses some of them accepts
 * one, and what it remembers of that. `ask` passes the requests on to a running service in one of
 * several formats, while later tests script the refusals themselves. In both cases the scripted
 * model records the calls, and `offered` and `signatures` read from them what was sent. Service
 * and sidecar live as long as the file; before each test the sidecar is reset and gets a Read tool
 * that returns a picture.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { SidecarParams } from '#shared/sidecar';
import { type ModelAnswer, refuses, says } from '#test/scripted-model';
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
// The sidecar stops first, so that it can't call a service that is gone; the folder goes last
// because the service was started with it.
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

/**
 * Sends one prompt through the service and returns the text of the last message. A refusal that
 * the sidecar can't get around fails here already, since the turn then doesn't end with a plain
 * `agent_end`.
 */
const ask = async (
  format: Format,
  content: string,
  { modelId = 'gpt-6-luna', ...more }: Partial<SidecarParams> & { modelId?: string } = {},
) => {
  const provider = { ...sidecar.launch().provider, apiStyle: format, apiKey: service.key, modelId };
  // Each refused request uses up an answer, so 20 leave room for several attempts within one
  // prompt.
  sidecar.model.script(...Array.from({ length: 20 }, () => passesOnTo(service, format)));
  await sidecar.prompt(content, { ...more, provider });
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  return sidecar.all('message_end').at(-1)?.message.content;
};

/**
 * Searches the last request as text, so it doesn't matter how deep a signature lies. Without any,
 * the result is an empty list.
 */
const signatures = () =>
  JSON.stringify(sidecar.model.calls.at(-1)?.body).match(/(?<="thought_signature":")[^"]+/g) ?? [];

it.each(FORMATS)(
  'goes on by %s after calls and pictures, with any model, also with those of older versions',
  async (format) => {
    await ask(format, 'read a.png, then say “one”');
    expect(await ask(format, 'say “two”')).toBe('two');
    expect(await ask(format, 'say “three”', { modelId: 'gpt-6-sol' })).toBe('three');

    // Rows without `replay` stand for a conversation from an older version. Disposing of the
    // session makes the next prompt depend on what `session.context` returns.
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
  // Unlike in the test above, the rows keep their `replay`, so the same signature can be sent
  // after the restart.
  const messages = sidecar.rows();
  await sidecar.call('agent.disposeSession', { sessionId: 's' });
  sidecar.host['session.context'] = () => ({ messages });
  await ask('chat_completions', 'say “two”, after a restart');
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
  // Each description has 47 characters, so 40 of them make 1,880 even without the names. That is
  // beyond the 1,024 to which the 3,000 of the plugin tool are cut below.
  const names = Array.from({ length: 40 }, (_, index) => `helper-${index}`);
  const subagents = names.map((name) => ({
    name,
    description: `Helps. ${'x'.repeat(40)}`,
    prompt: '',
  }));
  const pluginTools = [tool('mcp_notes_add', { description: 'y'.repeat(3_000) })];
  await ask(format, 'say “one”', { subagents, pluginTools });
  // The first request is the refused one; the second must already be short enough, as the count of
  // two confirms.
  const [, second] = sidecar.model.calls.map(({ body }) => JSON.stringify(body.tools));
  for (const name of names) expect(second).toContain(`- ${name}: Helps.`);
  expect(second).toMatch(/"y{1024}"/);
  expect(sidecar.model.calls).toHaveLength(2);
});

/**
 * This schema is what sets `mcp_clock_wait` apart from the other tools. `mcp_clock_now` has
 * nothing odd about it, but belongs to the same server and so is left out along with it.
 */
const time = { type: 'object', properties: { at: { type: 'string', format: 'time' } } };
const SERVERS = [
  tool('mcp_notes_add'),
  tool('mcp_clock_now'),
  tool('mcp_clock_wait', { parameters: time }),
  tool('plugin_notes_find'),
];
const offered = () =>
  sidecar.model.calls.map(
    ({ body }) =>
      JSON.stringify(body.tools)
        .match(/(?:mcp|plugin)_\w+/g)
        ?.join(' ') ?? '',
  );

it.each(FORMATS)(
  'does by %s without the server of which a tool is refused, whichever it is',
  async (format) => {
    const say = (text: string, pluginTools: typeof SERVERS) =>
      ask(format, `say “${text}”`, { modelId: 'gpt-6-sol', pluginTools });
    await say('one', SERVERS);
    // The last request of the first prompt has index `asked - 1` and got through without the clock
    // server. From there the list reads: end of "one", then "two" refused with all tools and
    // accepted without the clock, then "three" without it from the start.
    const asked = sidecar.model.calls.length;
    await say('two', SERVERS);
    await say('three', SERVERS);
    const others = 'mcp_notes_add plugin_notes_find';
    const all = SERVERS.map(({ name }) => name).join(' ');
    // It has to refuse them once more, since that can have been chance.
    expect(offered().slice(asked - 1)).toEqual([others, all, others, others]);

    // The same names with the plain schema: a changed definition must be offered again, although
    // the old one was found to be refused.
    const mended = SERVERS.map(({ name }) => tool(name));
    await say('four', mended);
    expect(offered().at(-1)).toBe(all);
  },
);

/** A chat and a model of its own: what is learned of one holds for no other. */
const launchOf = (name: string) => ({
  sessionId: name,
  pluginTools: SERVERS,
  provider: { ...sidecar.launch().provider, modelId: name },
});

it.each([
  "* GenerateContentRequest.tools[0].function_declarations[NUMBER].parameters.properties[at].format: only 'enum' and 'date-time' are supported for STRING type",
  'Invalid tool schema: {"message": "x"} is not valid under any of the given schemas',
  'Invalid tool parameters schema : field `anyOf`: missing field `type`',
  'JSON Schema not supported: could not understand the instance `{}`.',
  'Provider returned error: {"error":{"message":"Invalid argument"}}',
])('knows that a tool may be meant by “%s”', async (words) => {
  const refusing: ModelAnswer = (response, call) => {
    // Refuses as long as the tool is among those offered. One of the messages names it only by its
    // place in the list, so the index is filled in for each request.
    const place = call.body.tools?.findIndex(({ function: { name } }) => name === 'mcp_clock_wait');
    const message = words.replace('NUMBER', String(place));
    const answers = place === -1 ? says('Hello.') : refuses(400, { message });
    return answers(response, call);
  };
  sidecar.model.script(...Array.from({ length: 9 }, () => refusing));
  await sidecar.prompt('Hello', launchOf(words));
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(offered().at(-1)).toContain('mcp_notes_add');
});

/** How many requests a prompt takes. */
const requestsOf = async (name: string, ...answers: ModelAnswer[]) => {
  // Forgets earlier calls, so that the count and `offered` cover this prompt alone.
  sidecar.model.forget();
  sidecar.model.script(...answers);
  await sidecar.prompt('Hello', launchOf(name));
  await sidecar.ended();
  return sidecar.model.calls.length;
};
const refusals = (message: string) => Array.from({ length: 9 }, () => refuses(400, { message }));

it.each([
  'API key not valid. Please pass a valid API key.',
  'Your credit balance is too low. Go to Plans & Billing.',
  'Your prompt was flagged as potentially violating our usage policy.',
  'Image exceeds 5 MB: 5316852 bytes',
])('blames no tool for “%s”', async (message) => {
  // One request means that no search was begun: these messages name a cause that leaving out tools
  // can't cure.
  expect(await requestsOf(message, ...refusals(message))).toBe(1);
});

it('looks once for a tool to blame, until the chat goes on', async () => {
  // Six requests: the first, the same once more, one without each of the three servers
  // (`mcp_notes`, `mcp_clock`, `plugin_notes`), and one without them all.
  const odd = refusals('Something is wrong.');
  // As it was, without one source after another, and without all of them.
  expect(await requestsOf('odd', ...odd)).toBe(6);
  // The same refusal is now accepted at once. Only after the answered prompt that follows does a
  // refusal lead to a second request again.
  expect(await requestsOf('odd', ...odd)).toBe(1);
  expect(await requestsOf('odd', says('Hello.'))).toBe(1);
  expect(await requestsOf('odd', ...odd.slice(-1), says('Hello.'))).toBe(2);
  expect(offered().at(-1)).toBe(SERVERS.map(({ name }) => name).join(' '));
});

it('keeps no tool from a model whose service was only out of order for a while', async () => {
  const all = SERVERS.map(({ name }) => name).join(' ');
  // The first request and its repetition are refused, and the third gets through with a server
  // left out. That must not count as proof against the server: the next prompt offers all tools
  // again.
  expect(await requestsOf('ill', ...refusals('Out of order').slice(-2), says('Hello.'))).toBe(3);
  expect(offered().at(-1)).not.toBe(all);
  expect(await requestsOf('ill', says('Hello.'))).toBe(1);
  expect(offered()).toEqual([all]);
  expect(await requestsOf('ill', ...refusals('Out of order').slice(-1), says('Hello.'))).toBe(2);
  expect(offered()).toEqual([all, all]);
});
