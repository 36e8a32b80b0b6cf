/*
 * Checks the body that requestBody() builds in three API styles, and how RefusedMembers adapts it
 * to what a service refuses. The shared provider, ask() and replay() supply a plain question that
 * the tests alter; where a test with a replay switches the API style, it sets the format of the
 * replay to match. The refusal tests hand learn() an error with the body it answers, then let
 * leaveOut() change a newly built body in place.
 */
import { expect, it } from 'vitest';
import { record, recordsOf } from '#shared/values';
import { ModelFailure } from './failure.ts';
import {
  type ModelMessage,
  type ModelQuestion,
  RefusedMembers,
  type Replay,
  requestBody,
} from './index.ts';

const provider = {
  id: 'p',
  apiStyle: 'anthropic_messages',
  modelId: 'm',
  baseUrl: 'https://example.com',
  supportsReasoning: true,
} as const;

/**
 * Tests that need another provider spread this result first and name theirs after it, since the
 * later key wins.
 */
const ask = (...messages: ModelMessage[]): ModelQuestion => ({
  provider,
  thinkingLevel: 'high',
  messages,
});

const call = (id: string) => ({ id, name: 'Read', argumentsText: '{"path":"a"}' });
const thought = { type: 'thinking', thinking: 'hm', signature: 's' };
const search = { type: 'server_tool_use', id: 'search', name: 'web_search', input: {} };

/**
 * A string among the pieces points to a call by its id: "a" becomes the tool_use block of that
 * call, at this place between the other pieces.
 */
const replay = (...pieces: Replay['pieces']): Replay => ({
  format: 'anthropic_messages',
  providerId: 'p',
  modelId: 'm',
  pieces,
});

/**
 * Shortens a message to its role and the types of its blocks, such as "user tool_result text
 * image", so that the cases compare order and merging rather than contents.
 */
const kinds = (question: ModelQuestion) =>
  (requestBody(question).messages as { role: string; content: { type: string }[] }[]).map(
    ({ role, content }) => [role, ...content.map(({ type }) => type)].join(' '),
  );

// Blank text makes no block, and a tool result shares one user turn with what the user says next.
// Thoughts that point to a call which the message lacks drop out, here with the whole assistant
// turn. A search without a result stays only in the last message, where the reply can go on with
// it. A chat that opens with the assistant gets a user turn in front.
it.each<[string, ModelMessage[], string[]]>([
  [
    'results and what the user says next in one turn',
    [
      { role: 'user', text: 'read' },
      { role: 'assistant', text: ' ', calls: [call('a')], replay: replay(thought, 'a') },
      { role: 'tool', callId: 'a', text: 'x' },
      { role: 'user', text: 'see', images: [{ mimeType: 'image/png', data: 'x' }] },
    ],
    ['user text', 'assistant thinking tool_use', 'user tool_result text image'],
  ],
  [
    'no thoughts that led to a call without a trace',
    [
      { role: 'user', text: 'read' },
      { role: 'assistant', text: '', replay: replay(thought, 'gone') },
      { role: 'user', text: 'go on' },
    ],
    ['user text', 'user text'],
  ],
  [
    'a search that never ended only where the reply goes on with it',
    [
      { role: 'user', text: 'search' },
      { role: 'assistant', text: 'Wait.', replay: replay({ type: 'text', text: 'Wait.' }, search) },
      { role: 'user', text: 'stop' },
      { role: 'assistant', text: '', replay: replay(search) },
    ],
    ['user text', 'assistant text', 'user text', 'assistant server_tool_use'],
  ],
  [
    'a beginning of the user',
    [{ role: 'assistant', text: 'Hello.' }],
    ['user text', 'assistant text'],
  ],
  [
    'a picture of a kind that nobody takes as a text',
    [{ role: 'user', text: '', images: [{ mimeType: 'image/bmp', data: 'x' }] }],
    ['user text'],
  ],
])('"messages" has %s', (_, messages, expected) => {
  expect(kinds(ask(...messages))).toEqual(expected);
});

const FORMATS = ['chat_completions', 'responses', 'anthropic_messages'] as const;

it.each(FORMATS)(
  'asks by %s so that no service refuses what a model or a tool has said',
  (apiStyle) => {
    // Neither this id, with its dot and bar, nor the dotted tool name below may go out as it is.
    const id = 'toolu.1|x';
    // The first half of a surrogate pair, which is no valid character alone. It turns up in the
    // texts of all three roles and in the arguments, there both as an escape and raw.
    const half = '\ud83d';
    const body = requestBody({
      ...ask(
        { role: 'user', text: `cut ${half}` },
        {
          role: 'assistant',
          text: half,
          calls: [{ id, name: 'functions.Read', argumentsText: `{"path":"\\ud83d","${half}":1}` }],
          replay: { ...replay(id), format: apiStyle },
        },
        { role: 'tool', callId: id, text: `${half}😀` },
      ),
      provider: { ...provider, apiStyle },
    });
    const sent = JSON.stringify(body);
    // JSON.stringify() escapes a lone surrogate but not a whole pair, so a match means that a half
    // has slipped through.
    expect(sent).not.toMatch(/\\ud83d/);
    expect(sent).toContain('�😀');
    expect(sent).toContain('"functions_Read"');
    // The pattern looks at the end of the key only and so finds "id" as well as "call_id" or
    // "tool_use_id". The first match belongs to the call and the second to its result; unless they
    // are equal, the result answers no call.
    const [ofCall, ofResult] = sent.match(/(?<=id":")[^"]+/g) ?? [];
    expect(ofCall).toMatch(/^[a-z0-9]{9}$/);
    expect(ofResult).toBe(ofCall);
  },
);

it('gives "responses" all thoughts that led to something', () => {
  const reasoning = (id: string) => ({ type: 'reasoning', id, encrypted_content: id });
  const said = { type: 'message', role: 'assistant', content: 'Yes.' };
  const pieces = [reasoning('a'), reasoning('b'), said, reasoning('c')];
  const { input } = requestBody({
    ...ask({
      role: 'assistant',
      text: 'Yes.',
      replay: { ...replay(...pieces), format: 'responses' },
    }),
    provider: { ...provider, apiStyle: 'responses' },
  });
  // Both thoughts before the message go back with it, while "c" led to nothing and is cut off.
  expect(input).toEqual(pieces.slice(0, 3));
});

it('asks on after thoughts that are nested without end, as older chats have them', () => {
  // A walk that calls itself for each of these 5000 levels could run out of stack.
  const content = JSON.parse('['.repeat(5000) + ']'.repeat(5000));
  const pieces = [
    { type: 'reasoning', content },
    { type: 'message', content: 'Yes.' },
  ];
  const { input } = requestBody({
    ...ask({ role: 'assistant', text: '', replay: { ...replay(...pieces), format: 'responses' } }),
    provider: { ...provider, apiStyle: 'responses' },
  });
  // The message must still come second, so something has to stay in front of it; what becomes of
  // the nested content is left open.
  expect(recordsOf(input)[1]).toEqual(pieces[1]);
});

it.each(FORMATS)('offers every tool by %s so that the service takes it', (apiStyle) => {
  const place = { type: 'string' };
  // One schema without a type, one whose type and properties are both unusable, and one that names
  // its argument only within an alternative.
  const schemas = [
    { $schema: 'http://json-schema.org/draft-07/schema#' },
    { type: 'None', properties: null },
    { type: 'object', anyOf: [{ properties: { place }, required: ['place'] }], properties: {} },
  ];
  const tools = schemas.map((parameters) => ({ name: 'Find', description: '', parameters }));
  const body = requestBody({ ...ask(), tools, provider: { ...provider, apiStyle } });
  // The styles keep the schema in different places: function.parameters, parameters or
  // input_schema.
  const offered = recordsOf(body.tools).map(
    (tool) => record(tool.function)?.parameters ?? tool.parameters ?? tool.input_schema,
  );
  const none = { type: 'object', properties: {} };
  // "place" moves up from its alternative, but "required" does not, since it holds for that
  // alternative alone.
  expect(offered).toEqual([{ ...schemas[0], ...none }, none, { ...none, properties: { place } }]);
});

it.each(FORMATS)('keeps the reply by %s within the window that is left', (apiStyle) => {
  const modelConfig = {
    id: 'm',
    name: 'M',
    contextWindow: 100_000,
    maxTokens: 64_000,
    reasoning: true,
    input: ['text'],
  };
  const lengths = [10_000, 60_000, 120_000].map((tokens) => {
    const question = { ...ask({ role: 'user', text: 'x' }), tokens, maxTokens: 64_000 };
    const body = requestBody({ ...question, provider: { ...provider, apiStyle, modelConfig } });
    return body.max_tokens ?? body.max_output_tokens;
  });
  // Beside 10_000 tokens the full 64_000 fit into the window of 100_000. Beside 60_000 they do
  // not, and the reply is cut to 23_000. 120_000 exceed the window by themselves, yet the reply
  // keeps 1_024 instead of a negative number.
  expect(lengths).toEqual([64_000, 23_000, 1_024]);
});

/**
 * The status is 400 for each case, even for the one whose message speaks of 422: the cases differ
 * by their text.
 */
const refusal = (text: string) =>
  new ModelFailure('PROVIDER_ERROR', text, { retriable: false, providerStatus: 400 });

// A limit in the message is taken over, here 20_000 and not the refused 32000 or the digits in the
// model name; without a number, max_tokens falls to 8_192. Adaptive thinking gives way to a fixed
// budget. Refusing the summary leaves the effort in place, but refusing the effort removes
// "reasoning" as a whole. A message that names no member costs the cache key first, while the
// effort stays.
it.each([
  [
    'anthropic_messages',
    'adaptive thinking is not supported on this model',
    { thinking: { type: 'enabled', budget_tokens: 16_000 }, output_config: undefined },
  ],
  [
    'anthropic_messages',
    'max_tokens: 32000 > 20000, the most of m-20250101',
    { max_tokens: 20_000 },
  ],
  ['anthropic_messages', 'max_tokens is too large', { max_tokens: 8_192 }],
  [
    'anthropic_messages',
    'tools.0.custom.eager_input_streaming: Extra inputs are not permitted',
    {
      tools: [{ name: 'Read', description: '', input_schema: { type: 'object', properties: {} } }],
    },
  ],
  ['responses', "Unsupported parameter: 'reasoning.summary'", { reasoning: { effort: 'high' } }],
  [
    'responses',
    "Unsupported parameter: 'reasoning.effort' is not supported with this model.",
    { reasoning: undefined },
  ],
  ['responses', 'Unknown parameter: prompt_cache_key', { prompt_cache_key: undefined }],
  ['chat_completions', 'Unknown parameter: reasoning_effort', { reasoning_effort: undefined }],
  [
    'chat_completions',
    'The service answered with status 422',
    { prompt_cache_key: undefined, reasoning_effort: 'high' },
  ],
  ['responses', 'Bad Request', { prompt_cache_key: undefined }],
] as const)('learns from a refusal of %s: %s', (apiStyle, message, expected) => {
  const asked = { ...provider, apiStyle };
  const question = {
    ...ask({ role: 'user', text: 'x' }),
    provider: asked,
    cacheKey: 's',
    tools: [{ name: 'Read', description: '', parameters: {} }],
  };
  const refused = new RefusedMembers();
  // Text that teaches nothing yields false, and the same object must still be able to learn from
  // the next refusal.
  expect(refused.learn(refusal('Nonsense'), asked, requestBody(question))).toBe(false);
  expect(refused.learn(refusal(message), asked, requestBody(question))).toBe(true);
  const body = requestBody(question);
  refused.leaveOut(body, asked);
  // A member that was left out reads as undefined, so undefined in a case stands for "no longer
  // sent".
  for (const [member, value] of Object.entries(expected)) expect(body[member]).toEqual(value);
});

// The first message lists no levels, so the next milder one is tried; the second lists them, and
// the highest of these is taken.
it.each([
  ["'reasoning_effort' does not support 'ultra' with this model", 'max'],
  ["Invalid value: 'ultra'. Supported values are: 'low', 'medium', and 'high'.", 'high'],
])('gives up a level of thinking, and not the others: %s', (message, milder) => {
  const asked = { ...provider, apiStyle: 'chat_completions' } as const;
  const refused = new RefusedMembers();
  const effort = (thinkingLevel: 'ultra' | 'low') => {
    const body = requestBody({ provider: asked, thinkingLevel, messages: [] });
    refused.leaveOut(body, asked);
    return body.reasoning_effort;
  };
  refused.learn(refusal(message), asked, { reasoning_effort: 'ultra' });
  // The question still asks for "ultra" and leaveOut() replaces it, while "low" was never refused
  // and passes unchanged.
  expect([effort('ultra'), effort('low')]).toEqual([milder, 'low']);
});
