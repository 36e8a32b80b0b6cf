/*
 * Runs the one-shot requests against a real HTTP server on the local machine, so that request
 * bodies, headers, retries and the cleaning of answers are tested together. A test hands setUp the
 * answers in the order in which they shall be given, asks through the returned functions, and then
 * looks at what the server recorded. Only the pause between two tries is replaced, which makes
 * retries immediate and their waiting times visible.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { LaunchProvider } from '#shared/sidecar';
import { createOneShot, createOneShotRequests } from './index.ts';

/**
 * With 'silence' the request is received but never answered.
 */
type Answer = [status: number, body: object, headers?: Record<string, string>] | 'silence';

/**
 * The token counts are fixed, so that tests can expect 9 and 2 with a total of 11.
 */
const says = (content: string): Answer => [
  200,
  {
    choices: [{ message: { role: 'assistant', content } }],
    usage: { prompt_tokens: 9, completion_tokens: 2 },
  },
];

/** An endpoint that gives the answers in their order, and the provider that asks it. */
async function setUp(...answers: Answer[]) {
  const asked: { body: Record<string, unknown>; headers: IncomingMessage['headers'] }[] = [];
  const server = createServer(async (request, response) => {
    const body = (await json(request)) as Record<string, unknown>;
    asked.push({ body, headers: request.headers });
    // A request beyond the planned answers gets a 500 instead of hanging.
    const answer = answers.shift() ?? [500, {}];
    // The request has been recorded by now, so a test can wait for it although no answer comes.
    if (answer === 'silence') return;
    const [status, content, headers] = answer;
    response.writeHead(status, { 'content-type': 'application/json', ...headers });
    response.end(JSON.stringify(content));
  }).listen(0, '127.0.0.1');
  // The port 0 lets the system choose a free one, which is known only once the server listens.
  await once(server, 'listening');
  // Closing alone would wait for open connections, and one left in silence would never end.
  onTestFinished(() => void server.close().closeAllConnections());
  const provider: LaunchProvider = {
    id: 'p',
    name: 'P',
    vendorKey: 'v',
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    modelId: 'm',
    apiKey: 'sk-secret',
    authKind: 'api_key',
    apiStyle: 'chat_completions',
    headers: { 'x-team': 'blue' },
    supportsReasoning: true,
    supportsVision: false,
    supportedThinkingLevels: ['low'],
    modelConfig: {
      id: 'm',
      name: 'M',
      contextWindow: 1000,
      maxTokens: 900,
      reasoning: true,
      input: ['text'],
    },
  };
  // Resolves at once and records each wait with its signal.
  const pause = vi.fn(async () => {});
  const complete = createOneShot({ pause });
  return { asked, provider, pause, complete, ...createOneShotRequests(complete) };
}

const question = (content: string) => ({ messages: [{ role: 'user' as const, content }] });

it('asks a model once, with room for the answer', async () => {
  const { asked, provider, complete } = await setUp(says('<think>hm</think>\n Yes. '));
  // The system prompt has 9 characters and the question 591, together 600. At 3 characters per
  // token that is 200 tokens, which leaves 800 of the context window of 1000. This is below the
  // model's own limit of 900, so 800 is what max_tokens must say.
  const request = { systemPrompt: 'Be brief.', ...question('?'.repeat(591)) };
  expect(await complete(provider, request, 'low')).toEqual({
    text: 'Yes.',
    usage: { inputTokens: 9, outputTokens: 2, totalTokens: 11 },
  });
  expect(asked[0]?.headers).toMatchObject({ authorization: 'Bearer sk-secret', 'x-team': 'blue' });
  expect(asked[0]?.body).toMatchObject({ max_tokens: 800, reasoning_effort: 'low' });
  // In this format the system prompt travels as a message of its own, before the question.
  expect(asked[0]?.body.messages).toHaveLength(2);
});

// Each row holds a format, an answer in it and the members that the request must contain. The
// answers also carry a piece of reasoning, "hm", which must not reach the text.
it.each([
  [
    'responses',
    {
      output: [
        { type: 'reasoning', summary: [{ type: 'summary_text', text: 'hm' }] },
        { type: 'message', content: [{ type: 'output_text', text: 'Yes.' }] },
      ],
      usage: { input_tokens: 9, output_tokens: 2 },
    },
    { instructions: 'Be brief.', reasoning: { effort: 'low' }, store: false },
  ],
  [
    'anthropic_messages',
    {
      content: [
        { type: 'thinking', thinking: 'hm' },
        { type: 'text', text: 'Yes.' },
      ],
      usage: { input_tokens: 9, output_tokens: 2 },
    },
    { system: [{ text: 'Be brief.' }], output_config: { effort: 'low' } },
  ],
] as const)('asks in the format of %s', async (apiStyle, answer, body) => {
  const { asked, provider, complete } = await setUp([200, answer]);
  const request = { systemPrompt: 'Be brief.', ...question('?') };
  expect(await complete({ ...provider, apiStyle }, request, 'low')).toEqual({
    text: 'Yes.',
    usage: { inputTokens: 9, outputTokens: 2, totalTokens: 11 },
  });
  expect(asked[0]).toMatchObject({
    headers: { authorization: 'Bearer sk-secret', 'x-team': 'blue' },
    body,
  });
});

// The 400 names a member that the model does not take, so the next try follows without a pause and
// without max_tokens. The third request lacks it too, because the refusal is remembered. Only the
// 429 leads to a wait.
it('tries again what may pass, and leaves out what a model refuses', async () => {
  const refusal: Answer = [400, { error: { message: 'Unknown parameter: max_tokens' } }];
  const busy: Answer = [429, { error: { message: 'Slow down' } }, { 'retry-after': '9' }];
  const { asked, provider, complete, pause } = await setUp(refusal, busy, says('ok'));
  expect(await complete(provider, question('?'), 'omit')).toMatchObject({ text: 'ok' });
  expect(asked.map(({ body }) => Object.keys(body))).toEqual([
    ['model', 'max_tokens', 'messages'],
    ['model', 'messages'],
    ['model', 'messages'],
  ]);
  // The header asks for 9 seconds, which become 9000 milliseconds; undefined stands for the signal
  // that the test did not pass.
  expect(pause.mock.calls).toEqual([[9000, undefined]]);
});

// Four equal answers serve the first try and the three retries after it. The first two rows have a
// single answer, as an empty completion and a refused key end the request at once. The last value
// tells whether the same request may succeed later.
it.each([
  [[says(' ')], 'EMPTY_COMPLETION', false],
  [[[401, { error: { message: 'Bad key sk-secret' } }]], 'PROVIDER_UNAUTHORIZED', false],
  [Array<Answer>(4).fill([503, {}]), 'PROVIDER_ERROR', true],
  [Array<Answer>(4).fill([302, {}, { location: '/elsewhere' }]), 'NETWORK_ERROR', true],
] as [Answer[], string, boolean][])(
  'fails after %j with %s',
  async (answers, errorCode, retriable) => {
    const { provider, complete } = await setUp(...answers);
    const failure = await complete(provider, question('?'), 'off').catch((error) => error);
    expect(failure).toMatchObject({ errorCode, data: { errorCode, retriable } });
    // The 401 answer repeats the key in its message, which must not show up in the error.
    expect(failure.message).not.toContain('sk-secret');
  },
);

it('ends at once when it is aborted', async () => {
  const { asked, provider, complete } = await setUp('silence');
  const controller = new AbortController();
  const answer = complete(provider, question('?'), 'off', { signal: controller.signal });
  // Aborting before the request has arrived would only test the check ahead of the first try, not
  // the end of a running request.
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  controller.abort();
  await expect(answer).rejects.toMatchObject({ errorCode: 'TURN_ABORTED' });
});

// The last row begins and ends with a quotation mark, but these belong to two different words and
// must stay.
it.each([
  ['"Fix the login"', 'Fix the login'],
  ['**Enhanced prompt:** Fix "the" login', 'Fix "the" login'],
  ['优化后的提示词：修复登录', '修复登录'],
  ['"Fix" the "login"', '"Fix" the "login"'],
])('takes the wrapping off the better draft %s', async (answer, draft) => {
  const { asked, provider, enhancePromptDraft } = await setUp(says(answer));
  expect(await enhancePromptDraft(provider, 'fix $& login', 'off')).toBe(draft);
  // In a replacement string "$&" would stand for the matched text, so it shows whether the draft
  // enters the template literally.
  expect(JSON.stringify(asked[0]?.body.messages)).toContain('fix $& login');
});

// The rows cover labels, headings, code fences, bold marks and a sentence that only looks like a
// label. In the last one 90 characters are cut to 79, and the ellipsis takes the place of the
// 80th.
it.each([
  ['Title: "Broken login."\nIt is about…', 'Broken login'],
  ['# Login', 'Login'],
  ['```text\nBroken login\n```', 'Broken login'],
  ['Sure! Here is a title:\n\n**Broken login**', 'Broken login'],
  ["Here's a short title for it: Broken login", 'Broken login'],
  ['Titre : Connexion cassée', 'Connexion cassée'],
  ['Here is where the login breaks', 'Here is where the login breaks'],
  [`${'字'.repeat(90)}`, `${'字'.repeat(79)}…`],
])('makes a title of %s', async (answer, title) => {
  const { provider, summarizeSessionTitle } = await setUp(says(answer));
  expect(await summarizeSessionTitle(provider, 'p', undefined, 'off')).toBe(title);
});

// The answer is not blank when it arrives and becomes empty only by the cleaning, so the test of
// emptiness has to come after that.
it('takes an answer of nothing but wrapping for none', async () => {
  const { provider, enhancePromptDraft } = await setUp(says('""'));
  await expect(enhancePromptDraft(provider, 'x', 'off')).rejects.toMatchObject({
    errorCode: 'PROMPT_ENHANCEMENT_EMPTY',
  });
});
