/*
 * Takes conversations through each wire format that a model service may speak, and checks what the
 * sidecar sends, keeps and shows. A scripted answer either passes the request on to a local
 * development service or writes hand-made events, and the bodies of the requests are recorded for
 * the checks. The helper asking picks the format and model of a prompt. To play a restart, a test
 * reads the rows of the session, disposes of it and hands the rows back through session.context,
 * from which the next prompt has to rebuild the history. Service and sidecar are shared; the
 * sidecar is reset before each test.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { SidecarParams } from '#shared/sidecar';
import { type ModelAnswer, refuses, thought } from '#test/scripted-model';
import { FORMATS, type Format, passesOnTo, type RunningService, startService } from '#test/service';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

const folder = mkdtempSync(join(tmpdir(), 'formats-'));
let service: RunningService;
let sidecar: SidecarUnderTest;
beforeAll(async () => {
  service = await startService(folder);
  sidecar = await startSidecar({
    AGENT_SIDECAR_IDLE_MS: '2000',
    // Meant for another service.
    ANTHROPIC_CUSTOM_HEADERS: 'Authorization: Bearer of-another',
    OPENAI_CUSTOM_HEADERS: 'x-stranger: of-another',
  });
});
// The folder goes last, because the service was started on it and has to be stopped first.
afterAll(async () => {
  await sidecar.stop();
  await service.stop();
  rmSync(folder, { recursive: true });
});
beforeEach(async () => {
  await sidecar.reset();
  sidecar.tools({ Read: () => 'one\ntwo', Bash: () => 'a.txt' });
});

/** Has the development service answer, which is as strict as the formats are. */
const passesOn = (format: Format) => passesOnTo(service, format);

/**
 * Spreads more last, so that a test can replace any provider setting, such as modelId. It reads
 * the key of the running service and therefore works only once beforeAll is through, not while the
 * tests are being collected.
 */
const asking = (apiStyle: Format, more: object = {}): Partial<SidecarParams> => ({
  thinkingLevel: 'high',
  provider: {
    ...sidecar.launch().provider,
    apiStyle,
    apiKey: service.key,
    modelId: 'gpt-6-sol',
    supportsReasoning: true,
    supportedThinkingLevels: ['low', 'high'],
    webSearch: true,
    ...more,
  },
});

/**
 * Counts the sealed thoughts in one request, with -1 for the latest. A request without any gives
 * 0, but an index without a request makes match throw, so a missing request cannot pass for one
 * without thoughts.
 */
const sealed = (index: number) =>
  JSON.stringify(sidecar.model.calls.at(index)?.body).match(/"(?:encrypted_content|signature)":"/g)
    ?.length ?? 0;

describe.each(FORMATS)('%s', (format) => {
  // Queues more answers than a turn needs, as the number of requests depends on how many rounds of
  // tools the model goes through. Calling it twice in a test continues the same session.
  const ask = async (content: string, more?: object) => {
    sidecar.model.script(...Array.from({ length: 6 }, () => passesOn(format)));
    await sidecar.prompt(content, asking(format, more));
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  };

  it('thinks, calls tools and speaks over several requests and turns', async () => {
    await ask('read a.txt and b.txt, then run ls, then say “done”');
    const replies = sidecar.all('message_end').map(({ message }) => message);
    // Both files are read in the first reply, ls runs in the second and the third speaks: three
    // replies, but three tool results as well, since the first reply holds two calls.
    expect(replies).toHaveLength(3);
    expect(replies[0]?.thinking).toMatch(/^The next thing to do: read a.txt, read b.txt/);
    expect(replies[2]).toMatchObject({
      status: 'complete',
      content: expect.stringContaining('done'),
    });
    expect(replies[1]?.usage).toMatchObject({ cacheReadTokens: expect.any(Number) });
    expect(sidecar.all('tool_end').map(({ isError }) => isError)).toEqual([false, false, false]);
    await ask('say bye');
    expect(sidecar.all('message_end').at(-1)?.message.content).toBe('bye');
    // Chat completions drop the thoughts with the turn; the others keep what they can open.
    expect(sealed(-1)).toBe(format === 'chat_completions' ? 0 : 2);
  });

  it('offers tools whose servers describe them as no service takes it', async () => {
    // The handler returns what push returns, so the model gets the new length, 1, as the result of
    // its search.
    const searched: unknown[] = [];
    sidecar.tools({ mcp__search: (args) => searched.push(args) });
    // Each property is odd in its own way: a name with a dollar sign, a name with brackets on an
    // array without items, a type that JSON Schema does not have, and a reference to a definition
    // that is nowhere. Whatever is changed for the service, the call has to reach the tool under
    // the original name $query.
    const properties = {
      $query: { type: 'string' },
      'uids[]': { type: 'array' },
      since: { type: 'None' },
      until: { $ref: '#/$defs/gone' },
    };
    const odd = { type: 'object', properties, required: ['$query'] };
    // With mcp__search these make 131 plugin tools, more than the 128 that the later requests
    // offer.
    const more = Array.from({ length: 130 }, (_, index) => `mcp__more_${index}`);
    const pluginTools = ['mcp__search', ...more].map((name) => ({
      name,
      description: '',
      parameters: odd,
    }));
    sidecar.model.script(...Array.from({ length: 6 }, () => passesOn(format)));
    await sidecar.prompt('search for tides', { ...asking(format), pluginTools });
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
    expect(searched).toEqual([{ $query: 'tides' }]);
    const counts = sidecar.model.calls.map(({ body }) => body.tools?.length);
    // The first request offers everything and is followed by one cut to 128. The third, which
    // carries the search result, keeps to 128 without trying the full list again. The formats
    // other than chat completions start with one entry more.
    expect(counts).toEqual([format === 'chat_completions' ? 132 : 133, 128, 128]);
  });

  it('leaves out a tool for which the service refuses the request', async () => {
    const parameters = { type: 'object', properties: {} };
    const pluginTools = ['mcp_odd', 'mcp_sound'].map((name) => ({
      name,
      description: '',
      parameters,
    }));
    // One format names the bad tool by its place in the list, the others by its name. The place 2
    // has to be that of mcp_odd in the request, so offering more or fewer tools ahead of it calls
    // for another number here.
    const named = format === 'anthropic_messages' ? 'tools.2.custom' : "function 'mcp_odd'";
    const message = `Invalid schema for ${named}: too odd`;
    // Two turns take three requests: the refused one, its repeat without mcp_odd, and the second
    // turn, which leaves the tool out from the start.
    sidecar.model.script(refuses(400, { message }), passesOn(format), passesOn(format));
    for (const content of ['say “one”', 'say “two”']) {
      await sidecar.prompt(content, { ...asking(format), pluginTools });
      expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
    }
    const offered = sidecar.model.calls.map(({ body }) =>
      JSON.stringify(body.tools).match(/mcp_\w+/g),
    );
    expect(offered).toEqual([['mcp_odd', 'mcp_sound'], ['mcp_sound'], ['mcp_sound']]);
  });

  it('shows pictures, and goes on after a restart and with another model', async () => {
    const picture = { mimeType: 'image/png', data: 'cGljdHVyZQ==', path: 'a.png', name: 'a.png' };
    sidecar.model.script(...Array.from({ length: 6 }, () => passesOn(format)));
    // Calls agent.prompt itself to send an attachment and to set the ids. Because of its own
    // turnId the end has to be awaited under that name, and u1 returns below as the id of the
    // stored user message.
    await sidecar.call('agent.prompt', {
      ...sidecar.launch(asking(format)),
      content: 'read a.txt',
      attachments: [{ ...picture, kind: 'image', size: 7 }],
      turnId: 'pictures',
      userMessageId: 'u1',
    });
    expect(await sidecar.ended('pictures')).toEqual({ type: 'agent_end' });
    // Has to be read before the session is disposed of and further replies add to the rows.
    const said = sidecar.rows();
    expect(said[0]?.content).toContain('I have your picture.');

    // The rows hold only what the sidecar said, so the user's message is put together by hand for
    // the stored history.
    const user = {
      id: 'u1',
      role: 'user',
      content: 'read a.txt',
      createdAt: '',
      status: 'complete',
    };
    // Makes the sidecar forget the conversation, so that the next prompt has to fetch it from
    // session.context.
    await sidecar.call('agent.disposeSession', { sessionId: 's' });
    sidecar.host['session.context'] = () => ({ messages: [user, ...said] });
    await ask('say “again”');
    expect(sealed(-1)).toBe(format === 'chat_completions' ? 0 : 1);
    // Sealed thoughts go back only to the model they came from, so another model gets none.
    await ask('say “hello”', { modelId: 'gpt-6-luna' });
    expect(sealed(-1)).toBe(0);
    // Back with the first model, the thoughts held back from the other one are sent once more: the
    // request now has two, where it had one after the restart.
    await ask('run ls');
    expect(sealed(-1)).toBe(format === 'chat_completions' ? 0 : 2);
  });
});

it.each(['responses', 'anthropic_messages'] as const)(
  'shows the steps of a search by %s, and lets the model read them again',
  async (format) => {
    // One answer for each turn is enough, as the service does the searching itself within a single
    // reply and asks for no tool of the sidecar.
    sidecar.model.script(passesOn(format), passesOn(format));
    await sidecar.prompt('search the web for tides', asking(format));
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
    const [reply] = sidecar.all('message_end').map(({ message }) => message);
    expect(reply?.hostedSearch).toMatchObject({
      rounds: expect.arrayContaining([
        expect.objectContaining({
          status: 'completed',
          query: 'tides',
          sources: expect.arrayContaining([
            expect.objectContaining({ url: 'https://docs.example.org/tides' }),
          ]),
        }),
      ]),
    });
    await sidecar.prompt('say bye', asking(format));
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
    // The second turn has nothing to do with the search; its request can name the source only
    // because the earlier results are sent along.
    expect(JSON.stringify(sidecar.model.calls.at(-1)?.body)).toContain('docs.example.org');
  },
);

/**
 * Sends the headers with the first event only, so that several calls make one stream. It never
 * ends the response: whoever calls it decides whether the stream closes, breaks or stays open.
 */
const event = (response: ServerResponse, value: { type: string }) => {
  if (!response.headersSent) response.writeHead(200, { 'content-type': 'text/event-stream' });
  response.write(`event: ${value.type}\ndata: ${JSON.stringify(value)}\n\n`);
};

/** The beginning of a thought. */
const THOUGHTS: Record<Format, object> = {
  chat_completions: thought('Hm'),
  responses: { type: 'response.reasoning_text.delta', output_index: 0, delta: 'Hm' },
  anthropic_messages: {
    type: 'content_block_start',
    index: 0,
    content_block: { type: 'thinking', thinking: 'Hm' },
  },
};

it.each(FORMATS)(
  'does not take up by %s what was stopped, also after a restart',
  async (format) => {
    const said = ['run ls', 'run ls again', 'say hello', 'say bye'];
    const prompt = (index: number) => sidecar.prompt(said[index] ?? '', asking(format));
    // Runs a turn to its end and counts the notes about stopped turns in its last request. That no
    // tool has started matters, since the stopped prompts asked for ls and the model must not
    // catch up on them.
    const ask = async (index: number) => {
      sidecar.model.script(passesOn(format), passesOn(format));
      await prompt(index);
      expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
      expect(sidecar.all('tool_start')).toEqual([]);
      return JSON.stringify(sidecar.model.calls.at(-1)?.body).match(/I was stopped here/g)?.length;
    };
    sidecar.model.script((response) => event(response, THOUGHTS[format] as never));
    await prompt(0);
    // Aborting before the first update could hit the turn before any of the reply has arrived,
    // which is the case that the second prompt covers.
    await sidecar.next('message_update');
    await sidecar.call('agent.abort', { sessionId: 's' });
    // Not even a thought is left of this one.
    const asked = new Promise<void>((resolve) => sidecar.model.script(() => resolve()));
    await prompt(1);
    await asked;
    await sidecar.call('agent.abort', { sessionId: 's' });
    // One note for each of the two stopped turns, the second of which left no reply at all.
    expect(await ask(2)).toBe(2);

    // Three turns but two rows: the turn stopped before any event has left none.
    const [cutOff, answer] = sidecar.rows();
    const [first, ...others] = said.slice(0, 3).map((content, index) => {
      const id = `user-${index + 1}`;
      return { id, role: 'user', content, createdAt: '', status: 'complete' };
    });
    await sidecar.call('agent.disposeSession', { sessionId: 's' });
    // The second user message is followed directly by the third. From this gap alone the sidecar
    // has to see, after the restart, that a turn was stopped there, or it would count one note and
    // not two.
    sidecar.host['session.context'] = () => ({ messages: [first, cutOff, ...others, answer] });
    expect(await ask(3)).toBe(2);
  },
);

/** A call of a tool, up to the middle of its arguments; and what would end the reply. */
const HALF_CALLS: Record<'responses' | 'anthropic_messages', { begin: object[]; end: object[] }> = {
  responses: {
    begin: [
      { type: 'response.surprise', output_index: 'x' },
      {
        type: 'response.output_item.added',
        output_index: 0,
        item: { type: 'function_call', name: 'Bash', call_id: 'c', arguments: '' },
      },
      { type: 'response.function_call_arguments.delta', output_index: 0, delta: '{"command":' },
    ],
    end: [{ type: 'response.completed', response: { status: 'completed' } }],
  },
  anthropic_messages: {
    begin: [
      { type: 'surprise', index: null },
      { type: 'message_start', message: null },
      {
        type: 'content_block_start',
        index: 0,
        content_block: { type: 'tool_use', id: 'c', name: 'Bash', input: {} },
      },
      {
        type: 'content_block_delta',
        index: 0,
        delta: { type: 'input_json_delta', partial_json: '{"command":' },
      },
    ],
    end: [{ type: 'message_delta', delta: { stop_reason: 'tool_use' } }, { type: 'message_stop' }],
  },
};

describe.each(['responses', 'anthropic_messages'] as const)('a broken answer of %s', (format) => {
  const { begin, end } = HALF_CALLS[format];
  // Leaves the response open, as some cases need a stream that falls silent and others end it
  // themselves.
  const sends = (response: ServerResponse, events: object[]) => {
    for (const value of events) event(response, value as { type: string });
  };

  it.each<[string, ModelAnswer, string]>([
    [
      'ends in the middle',
      (response) => {
        sends(response, begin);
        response.end();
      },
      'STREAM_FAILED',
    ],
    ['falls silent', (response) => sends(response, begin), 'TIMEOUT'],
    [
      'makes no sense',
      (response) => {
        // The connection closes in good order, but the last event holds JSON that breaks off, so
        // it is the parsing that has to fail.
        sends(response, begin);
        response.end('event: x\ndata: {"type": [\n\n');
      },
      'STREAM_FAILED',
    ],
    [
      'tells of a failure',
      (response) => {
        // Half a call is already there when the service reports its failure, within a stream that
        // began with status 200. The code has to come from the event, as the status gives no hint.
        sends(response, begin);
        event(response, {
          type: 'error',
          error: { type: 'overloaded_error', message: 'Busy' },
        } as never);
        response.end();
      },
      'PROVIDER_ERROR',
    ],
    [
      'sends an event without end',
      async (response) => {
        sends(response, begin);
        response.write('event: x\ndata: "');
        // Sends up to 12 MiB without a line break, so the event never becomes complete. The pause
        // after each piece lets the socket work and a hang-up show in destroyed, which ends the
        // loop early. As the response is never ended, STREAM_FAILED in place of TIMEOUT shows that
        // the sidecar itself gave up on the event.
        for (let sent = 0; sent < 12 && !response.destroyed; sent += 1) {
          response.write('x'.repeat(1024 * 1024));
          await new Promise(setImmediate);
        }
      },
      'STREAM_FAILED',
    ],
  ])('that %s is asked for again, and calls nothing', async (_, answer, code) => {
    sidecar.model.script(answer, passesOn(format));
    await sidecar.prompt('say “whole”', asking(format));
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
    // Each of these answers had begun a call of Bash, yet a call from a broken reply must not run,
    // or the repeat might run it a second time.
    expect(sidecar.all('tool_start')).toEqual([]);
    const retries = sidecar
      .all('status')
      .flatMap(({ status: { activity } }) => (activity?.phase === 'retrying' ? [activity] : []));
    expect(retries).toMatchObject([{ attempt: 1, error: { code } }]);
  });

  it('that never ends is whole all the same', async () => {
    // Sends the closing events but keeps the connection open. The sidecar has to go by the events:
    // if it waited for the connection to close, the idle limit would strike and the reply would be
    // asked for again.
    const unended: ModelAnswer = (response) => sends(response, [...begin, ...end]);
    sidecar.model.script(unended, passesOn(format));
    await sidecar.prompt('say “whole”', asking(format));
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
    // Half of the arguments are no arguments: the model is told, and the tool left alone.
    expect(sidecar.all('tool_end')).toMatchObject([
      { isError: true, result: { errorCode: 'INVALID_ARGUMENT' } },
    ]);
  });

  it('that does not know its own thoughts any more is asked for without them', async () => {
    // Two answers serve the reading turn, its call and its closing words. The third is the request
    // with the spoilt thoughts, which the service turns down, and the fourth its repeat without
    // them.
    sidecar.model.script(passesOn(format), passesOn(format), passesOn(format), passesOn(format));
    await sidecar.prompt('read a.txt', asking(format));
    await sidecar.ended();
    // Puts an x in front of each seal, so that the service can no longer open it while the rows
    // stay well-formed. Working on the JSON text reaches the seals however deep they lie.
    const said = JSON.parse(
      JSON.stringify(sidecar.rows()).replaceAll(/("(?:signature|encrypted_content)":")/g, '$1x'),
    );
    await sidecar.call('agent.disposeSession', { sessionId: 's' });
    sidecar.host['session.context'] = () => ({ messages: said });
    await sidecar.prompt('say “so what”', asking(format));
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
    // The request before the last still carried the spoilt thought; the last one does without it.
    expect([sealed(-2), sealed(-1)]).toEqual([1, 0]);
  });
});

it.each([
  ['thoughts without a summary', { type: 'reasoning', encrypted_content: 'x' }],
  ['a search for nothing', { type: 'web_search_call', id: 'w', status: 'completed' }],
  ['a message of an unknown kind', { type: 'message', role: 'assistant', phase: 'odd' }],
  [
    'thoughts without end',
    {
      type: 'reasoning',
      summary: [],
      encrypted_content: JSON.parse('['.repeat(5000) + ']'.repeat(5000)),
    },
  ],
])('goes on after a reply with %s', async (_, odd) => {
  const content = [{ type: 'output_text', text: 'Well.' }];
  // The odd item stands ahead of an ordinary message, so a failure over it would also lose the
  // text that follows. Its own fields are spread last and win over the shared content.
  const output = [
    { content, ...odd },
    { type: 'message', role: 'assistant', content },
  ];
  const answer: ModelAnswer = (response) => {
    // The whole output comes in the closing event, with no pieces before it, so the sidecar has to
    // take the reply from there.
    event(response, { type: 'response.completed', response: { output } } as never);
    response.end();
  };
  sidecar.model.script(answer, ...Array.from({ length: 4 }, () => passesOn('responses')));
  // The first turn shows that the odd reply is survived. The second sends the history with it to
  // the service, where an item passed back in a bad shape would be refused.
  for (const prompt of ['say “one”', 'say “two”']) {
    await sidecar.prompt(prompt, asking('responses'));
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  }
  expect(sidecar.all('message_end').at(-1)?.message.content).toBe('two');
});

it.each([
  ['responses', 404],
  ['responses', 501],
  ['anthropic_messages', 405],
] as const)(
  'talks to a service without %s by chat completions, which answers %d to others',
  async (format, status) => {
    const missing = refuses(404, { message: 'Not found' });
    const answers = Array.from({ length: 3 }, () => passesOn('chat_completions'));
    // The refusal has an empty body and so names no model, which points to a missing endpoint. The
    // three answers are two for the reading and one for the goodbye: the second turn has to start
    // with chat completions straight away.
    sidecar.model.script(refuses(status, {}), ...answers);
    for (const content of ['read a.txt', 'say “bye”']) {
      await sidecar.prompt(content, asking(format, { modelId: 'gpt-6-luna' }));
      expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
    }
    expect(sidecar.all('message_end').at(-1)?.message.content).toBe('bye');
    // A model that is not there either is asked for in its own format again.
    sidecar.model.script(missing, missing);
    await sidecar.prompt('say “gone”', asking(format, { modelId: 'gpt-6-luna' }));
    expect(await sidecar.ended()).toMatchObject({ error: { code: 'MODEL_NOT_CONFIGURED' } });
  },
);

it('keeps to its format when the service misses a part of the conversation', async () => {
  // This is a 404 as well, but it speaks of an item of the conversation, so it must not be taken
  // for a sign that the whole format is missing.
  const message = "Item with id 'rs_1' not found. Items are not persisted when `store` is false.";
  const answers = Array.from({ length: 3 }, () => passesOn('responses'));
  // The first two answers serve the reading, then the refusal meets the second prompt. The repeat
  // and the third prompt take two of the rest, and one is left over. All of them expect the
  // responses format.
  sidecar.model.script(...answers.slice(0, 2), refuses(404, { message }), ...answers);
  for (const prompt of ['read a.txt', 'say “one”', 'say “two”']) {
    await sidecar.prompt(prompt, asking('responses'));
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  }
});

it('offers all tools again once there are no more than the service takes', async () => {
  const pluginTools = Array.from({ length: 50 }, (_, index) => ({
    name: `mcp_${index}`,
    description: '',
    parameters: { type: 'object', properties: {} },
  }));
  // The limit has to be read from the text: 30 is what the service takes, 54 what it was sent.
  const message = 'tools: List should have at most 30 items after validation, not 54';
  const answers = Array.from({ length: 2 }, () => passesOn('responses'));
  sidecar.model.script(refuses(400, { message }), ...answers);
  const asked = asking('responses', { modelId: 'gpt-6-luna' });
  // The second prompt has 25 plugin tools in place of 50.
  for (const some of [pluginTools, pluginTools.slice(25)]) {
    await sidecar.prompt('say “hi”', { ...asked, pluginTools: some });
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  }
  // 50 plugin tools and 4 others make 54, and the repeat is cut to 30. With 25 plugin tools the
  // sum is 29, which is within the limit, so nothing may be left out any more.
  expect(sidecar.model.calls.map(({ body }) => body.tools?.length)).toEqual([54, 30, 29]);
});

it('lets a reply go on that the service has paused', async () => {
  const block = {
    type: 'server_tool_use',
    id: 'search',
    name: 'web_search',
    input: { query: 'x' },
  };
  sidecar.model.script(
    (response) => {
      event(response, { type: 'content_block_start', index: 0, content_block: block } as never);
      // pause_turn means that the reply is not finished. The sidecar has to ask again by itself,
      // without a word from the user.
      event(response, { type: 'message_delta', delta: { stop_reason: 'pause_turn' } } as never);
      event(response, { type: 'message_stop' });
      response.end();
    },
    (response) => {
      const text = { type: 'text', text: 'Found.' };
      event(response, { type: 'content_block_start', index: 0, content_block: text } as never);
      // No message_stop follows here: the stop reason alone has to be enough for the reply to
      // count as whole.
      event(response, { type: 'message_delta', delta: { stop_reason: 'end_turn' } } as never);
      response.end();
    },
  );
  await sidecar.prompt('search', asking('anthropic_messages'));
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  // The lists must match in length, so the request ends with the paused reply and its block
  // unchanged, and no user message is added to urge the model on.
  expect(sidecar.model.calls[1]?.body.messages).toMatchObject([
    { role: 'user' },
    { role: 'assistant', content: [block] },
  ]);
  expect(sidecar.all('message_end').at(-1)?.message.content).toBe('Found.');
});
