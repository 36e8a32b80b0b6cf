/*
 * Talks to a running service through the OpenAI client, a raw socket and plain `fetch`, and checks
 * the scripted model, the failures it plays on request, the relay to another endpoint, the update
 * feed and the stored key. One service and one client are started for the whole file and shared by
 * the tests. `converse` plays the part of an agent: it sends the history, answers tool calls from
 * files held in memory, and repeats until no tool is called. The relay test starts a second
 * service of its own beside a small remote server.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text as streamText } from 'node:stream/consumers';
import OpenAI from 'openai';
import type {
  ChatCompletionMessageParam,
  ChatCompletionTool,
} from 'openai/resources/chat/completions';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type RunningService, startService } from '#test/service';

const model = 'gpt-6-luna';

const tool = (name: string, properties: Record<string, unknown>): ChatCompletionTool => ({
  type: 'function',
  function: {
    name,
    parameters: { type: 'object', properties, required: Object.keys(properties) },
  },
});

const text = { type: 'string' };
const tools = [
  tool('Read', { path: text }),
  tool('Write', { path: text, content: text }),
  tool('Edit', { path: text, ops: text }),
  tool('Bash', { command: text }),
];

let folder: string;
let service: RunningService;
let client: OpenAI;

/**
 * Retries are switched off because the client would by itself repeat a request that failed with
 * 429 or a server error, and `fail once with 429` would then look like a success.
 */
const clientOf = ({ url, key }: RunningService) =>
  new OpenAI({ baseURL: `${url}/v1`, apiKey: key, maxRetries: 0 });

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tessary-service-'));
  service = await startService(folder);
  client = clientOf(service);
});

afterAll(async () => {
  await service.stop();
  await rm(folder, { recursive: true });
});

/** A file as the reading tool shows it. */
const numbered = (content?: string) =>
  content
    ?.split('\n')
    .map((line, index) => `${index + 1}\t${line}`)
    .join('\n') ?? 'There is no file or folder of this name.';

/** Plays a conversation to its end, with tools that work on the given files. */
async function converse(prompt: string, files: Record<string, string> = {}) {
  const messages: ChatCompletionMessageParam[] = [{ role: 'user', content: prompt }];
  const calls: { name: string; args: Record<string, unknown> }[] = [];
  // Each round sends the whole history again. Ten rounds are the bound, so a model that keeps
  // calling tools ends in an error, not an endless loop.
  for (let round = 0; round < 10; round++) {
    const stream = client.chat.completions.stream({ model, messages, tools });
    const answer = (await stream.finalChatCompletion()).choices[0]?.message;
    if (!answer) throw new Error('The answer is empty.');
    // The assistant's message with its calls has to stand before their results, which refer to it
    // by `tool_call_id`. A call left without a result makes the next request fail, as a test below
    // shows.
    messages.push({ role: 'assistant', content: answer.content, tool_calls: answer.tool_calls });
    if (!answer.tool_calls?.length) return { calls, answer: answer.content ?? '' };
    for (const call of answer.tool_calls) {
      if (call.type !== 'function') continue;
      const args = JSON.parse(call.function.arguments);
      calls.push({ name: call.function.name, args });
      // Only `Read` looks at the files; a path that is not among them gives the text for a missing
      // file. The other tools change nothing and answer `Done.`, so reading a file again would
      // show its old content.
      const content = call.function.name === 'Read' ? numbered(files[args.path]) : 'Done.';
      messages.push({ role: 'tool', tool_call_id: call.id, content });
    }
  }
  throw new Error('The conversation does not end.');
}

describe('the scripted model', () => {
  it('works through several steps with the tools as they are offered', async () => {
    const { calls, answer } = await converse(
      'read package.json and replace Hello with Bye in a.txt, then write b.txt with Hi and run npm test',
      { 'package.json': '{"name":"sample","version":"1.2.3"}', 'a.txt': 'one\nHello\ntwo' },
    );
    // Comparing whole arrays also fixes the order: both files are read before the first change.
    // The requested `Hi` gets a closing newline.
    expect(calls).toEqual([
      { name: 'Read', args: { path: 'package.json' } },
      { name: 'Read', args: { path: 'a.txt' } },
      {
        name: 'Edit',
        args: { path: 'a.txt', ops: '<<<<<<< SEARCH\nHello\n=======\nBye\n>>>>>>> REPLACE' },
      },
      { name: 'Write', args: { path: 'b.txt', content: 'Hi\n' } },
      { name: 'Bash', args: { command: 'npm test' } },
    ]);
    expect(answer).toContain('`npm test` has finished');
  });

  it('tells of what failed and goes on', async () => {
    const { answer } = await converse('read missing.txt then say finished');
    expect(answer).toMatch(/could not read `missing.txt`.*no file.*finished/s);
  });

  it('shows what can be tried when it is not told anything it knows', async () => {
    expect((await converse('What is the weather like?')).answer).toContain('read package.json');
  });

  it('streams its reasoning apart from the answer, and counts tokens', async () => {
    const stream = await client.chat.completions.create({
      model,
      messages: [{ role: 'user', content: 'think about tea' }],
      reasoning_effort: 'high',
      stream: true,
      stream_options: { include_usage: true },
    });
    let reasoning = '';
    let usage: OpenAI.CompletionUsage | null | undefined;
    for await (const chunk of stream) {
      // The default gives `reasoning_content` a type and stands in for chunks without it. A chunk
      // without choices spreads `undefined`, which adds nothing.
      const delta = { reasoning_content: '', ...chunk.choices[0]?.delta };
      reasoning += delta.reasoning_content;
      // With `include_usage` the counts come in a late chunk and are null or absent in the others,
      // so the last real value is kept.
      usage = chunk.usage ?? usage;
    }
    expect(reasoning).toContain('tea');
    expect(usage?.completion_tokens_details?.reasoning_tokens).toBeGreaterThan(50);
  });

  it.each([
    [
      'You write titles for conversations.',
      'can you add a dark theme to the settings page, please',
      'Add a dark theme',
    ],
    [
      'Summarise the conversation for compaction.',
      'read a.txt',
      'The user asked for this, in order:\n- read a.txt',
    ],
  ])('does an errand: %s', async (system, content, expected) => {
    const answer = await client.chat.completions.create({
      model: 'tessary-mini',
      messages: [
        { role: 'system', content: system },
        { role: 'user', content },
      ],
    });
    expect(answer.choices[0]?.message.content).toBe(expected);
  });
});

describe('failures', () => {
  const ask = (content: string, stream = false) =>
    client.chat.completions.create({ model, messages: [{ role: 'user', content }], stream });

  it('come with status, code and the time to wait, as often as they are ordered', async () => {
    const failure = await ask('fail once with 429').catch((error) => error);
    expect(failure).toMatchObject({ status: 429, code: 'rate_limit_exceeded' });
    expect(failure.headers.get('retry-after')).toBe('1');
    await expect(ask('fail once with 429')).resolves.toBeDefined();
  });

  it('can cut off a stream', async () => {
    const messages = [{ role: 'user' as const, content: 'break the stream' }];
    const stream = client.chat.completions.stream({ model, messages });
    await expect(stream.finalChatCompletion()).rejects.toThrow();
  });

  it('name a wrong key, an unknown model and a call without a result', async () => {
    const stranger = clientOf({ ...service, key: 'sk-wrong' });
    await expect(stranger.models.list()).rejects.toMatchObject({
      status: 401,
      code: 'invalid_api_key',
    });
    await expect(
      client.chat.completions.create({
        model: 'none',
        messages: [{ role: 'user', content: 'hi' }],
      }),
    ).rejects.toMatchObject({ status: 404, code: 'model_not_found' });
    // No message with the role `tool` follows this call, so the history is incomplete and the
    // request is refused.
    const call = {
      id: 'a',
      type: 'function' as const,
      function: { name: 'Read', arguments: '{}' },
    };
    await expect(
      client.chat.completions.create({
        model,
        messages: [
          { role: 'assistant', tool_calls: [call] },
          { role: 'user', content: 'hi' },
        ],
      }),
    ).rejects.toMatchObject({ status: 400 });
  });

  it.each([
    ["Property keys should match pattern '^[a-zA-Z0-9_.-]{1,64}$'", { 'filter[status]': text }],
    ['array schema missing items', { uids: { type: 'array' } }],
    ["'None' is not valid under any of the given schemas", { since: { type: 'None' } }],
    ["reference to component '#/$defs/gone' which was not found", { a: { $ref: '#/$defs/gone' } }],
  ])('meet tools as those of real services do: %s', async (message, properties) => {
    const asked = { model, messages: [{ role: 'user' as const, content: 'hi' }] };
    // The faulty schema sits one level down, inside the property `all`, so a check of the top
    // level alone would miss it. The good tools beside it do not save the request.
    const odd = tool('Odd', { all: { type: 'object', properties } });
    await expect(
      client.chat.completions.create({ ...asked, tools: [...tools, odd] }),
    ).rejects.toMatchObject({ status: 400, message: expect.stringContaining(message) });
  });
});

it.each(['//', '//[', '*'])('has nothing at %j, and no failure of its own either', async (path) => {
  const before = service.printed();
  const { port } = new URL(service.url);
  // A raw socket puts the path into the request line exactly as written, even a bare `*`, which
  // `fetch` could not send. Resolved against a base URL, `//` and `//[` throw, as neither names a
  // valid host.
  const socket = connect(Number(port), '127.0.0.1');
  socket.end(`GET ${path} HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n`);
  expect(await streamText(socket)).toMatch(/^HTTP\/1.1 40[04]/);
  // The output may not grow at all, so an error that is caught and printed fails the test even if
  // the status is right.
  expect(service.printed()).toBe(before);
});

it('passes requests on to a configured endpoint without giving away either key', async () => {
  const remoteKey = 'sk-remote-secret';
  const seen: { authorization?: string; model: string }[] = [];
  const remote = createServer(async (request, response) => {
    let body = '';
    for await (const chunk of request) body += chunk;
    const { model, stream, messages } = JSON.parse(body);
    seen.push({ authorization: request.headers.authorization, model });
    if (messages[0].content === 'elsewhere') {
      // A client that follows this 307 would repeat the request, body and all, at this same
      // server, and `seen` would hold two entries. The test expects one, and a 502 for the caller.
      response.writeHead(307, { location: '/other' }).end();
      return;
    }
    if (!stream) {
      // The remote puts its own key into the error text, so that the test can tell whether the
      // service passes it on.
      response.writeHead(400).end(JSON.stringify({ error: { message: `No, ${remoteKey}.` } }));
      return;
    }
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    const choices = [
      { index: 0, delta: { role: 'assistant', content: 'from afar' }, finish_reason: 'stop' },
    ];
    response.end(`data: ${JSON.stringify({ choices })}\n\ndata: [DONE]\n\n`);
  });
  // Port 0 asks the system for a free port, which `address()` can tell only once the server is
  // listening.
  await new Promise<void>((resolve) => remote.listen(0, '127.0.0.1', resolve));
  const relayFolder = await mkdtemp(join(tmpdir(), 'tessary-relay-'));
  const baseUrl = `http://127.0.0.1:${(remote.address() as AddressInfo).port}/v1`;
  await writeFile(
    join(relayFolder, 'relay.json'),
    JSON.stringify({ baseUrl, apiKey: remoteKey, model: 'far-model' }),
  );
  const relayService = await startService(relayFolder);
  try {
    const relayed = clientOf(relayService);
    const messages = [{ role: 'user' as const, content: 'hello' }];
    const stream = relayed.chat.completions.stream({ model: 'relay', messages });
    expect(await stream.finalContent()).toBe('from afar');
    // The caller's own key and the name `relay` must not arrive; the remote sees the configured
    // key and `far-model` in their place.
    expect(seen).toEqual([{ authorization: `Bearer ${remoteKey}`, model: 'far-model' }]);
    const failure = await relayed.chat.completions
      .create({ model: 'relay', messages })
      .catch((error) => error);
    expect(failure.status).toBe(400);
    expect(JSON.stringify(failure.error)).not.toContain(remoteKey);

    // Two requests are in the list by now; emptying it lets the check below count only the
    // redirected one.
    seen.length = 0;
    await expect(
      relayed.chat.completions.create({
        model: 'relay',
        messages: [{ role: 'user', content: 'elsewhere' }],
      }),
    ).rejects.toMatchObject({ status: 502 });
    expect(seen).toHaveLength(1);
    expect((await relayed.models.list()).data.map(({ id }) => id)).toContain('relay');
  } finally {
    await relayService.stop();
    remote.close();
    await rm(relayFolder, { recursive: true });
  }
});

it('serves the update feed and nothing beside it', async () => {
  const feed = await fetch(`${service.url}/updates/windows-x64/latest.yml`);
  expect(await feed.json()).toMatchObject({ version: '0.26.0' });
  expect((await fetch(`${service.url}/download/macos-arm64`)).status).toBe(200);
  // With its slashes encoded, `..%2f..%2f` is not resolved by `fetch`, so the path reaches the
  // service as written and must be refused there.
  expect((await fetch(`${service.url}/updates/..%2f..%2fdevelopment-key`)).status).toBe(404);
});

it('keeps its key for the next start, readable by its owner only', async () => {
  // The first service is still running in this folder, as it stops only in `afterAll`, so both use
  // the same key file.
  const again = await startService(folder);
  expect(again.key).toBe(service.key);
  await again.stop();
  if (process.platform !== 'win32') {
    // The mask drops the file type bits and leaves the permissions: 0o600 is reading and writing
    // for the owner, nothing for others.
    expect((await stat(service.keyFile)).mode & 0o777).toBe(0o600);
  }
  expect(await readFile(service.keyFile, 'utf8')).toMatch(/^sk-\w{48}\n$/);
});
