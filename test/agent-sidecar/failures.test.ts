/*
 * Confronts a sidecar with failing model services, a failing desktop, malformed input and runaway
 * replies, and checks whether it tries again, gives up or carries on. A test queues answers for
 * the scripted model, one for each request, then prompts, waits for the end of the turn and reads
 * the recorded events and requests. Failures that may pass show up as a status with the phase
 * retrying; lasting ones end the turn with an error code. The sidecar is shared and reset before
 * each test, and its short idle limit keeps the wait for a silent stream brief.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { SidecarParams } from '#shared/sidecar';
import {
  callsTools,
  type ModelAnswer,
  piece,
  refuses,
  says,
  send,
  startScriptedModel,
} from '#test/scripted-model';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

let sidecar: SidecarUnderTest;
beforeAll(async () => {
  sidecar = await startSidecar({ AGENT_SIDECAR_IDLE_MS: '2000' });
});
afterAll(() => sidecar.stop());
beforeEach(() => sidecar.reset());

/**
 * Returning an array of one or none filters and narrows the type in a single step, so callers can
 * read attempt and error directly.
 */
const retries = () =>
  sidecar.all('status').flatMap(({ status: { activity } }) => {
    return activity?.phase === 'retrying' ? [activity] : [];
  });

/**
 * Waits until the half sentence has come out as an event, so that there is surely something to
 * take back when the connection is cut.
 */
const breaksOff: ModelAnswer = async (response) => {
  send(response, piece('Half a sen'));
  await sidecar.next('message_update');
  response.destroy();
};
const garbled: ModelAnswer = (response) => {
  send(response, piece('Half'), '{"choices": [');
  response.end();
};
/**
 * At the level of HTTP this response closes in good order; only the unfinished reply tells that
 * something is lacking.
 */
const endsEarly: ModelAnswer = (response) => {
  send(response, piece('Half'));
  response.end();
};
const redirects: ModelAnswer = (response) => {
  response.writeHead(307, { location: '/elsewhere' }).end();
};
/**
 * The status is 200, so a check of the status alone would take this page for a reply.
 */
const answersWithPage: ModelAnswer = (response) => {
  response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end('<p>Sign in</p>');
};
/**
 * Leaves the response open, so that only the idle limit of 2000 ms can end the wait.
 */
const silent: ModelAnswer = (response) => send(response, piece('Half'));

it.each([
  ['a busy service', refuses(503, { message: 'Busy' }), 'PROVIDER_ERROR'],
  ['a limited rate', refuses(429, { message: 'Slow down' }), 'PROVIDER_RATE_LIMITED'],
  ['a connection that breaks', breaksOff, 'STREAM_FAILED'],
  ['a stream that makes no sense', garbled, 'STREAM_FAILED'],
  ['a stream that ends in the middle', endsEarly, 'STREAM_FAILED'],
  ['a stream that falls silent', silent, 'TIMEOUT'],
  ['a redirect, which it does not follow', redirects, 'NETWORK_ERROR'],
  ['the page of a network that wants a sign-in', answersWithPage, 'NETWORK_ERROR'],
])('tries again after %s', async (_, failure, code) => {
  sidecar.model.script(failure, says('A whole sentence.'));
  await sidecar.prompt('Speak');
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(retries()).toMatchObject([{ attempt: 1, infinite: false, error: { code } }]);
  // Half of a reply is taken back before the whole one comes.
  expect(sidecar.all('message_end').map(({ message }) => message.content)).toEqual([
    'A whole sentence.',
  ]);
  const updates = sidecar.all('message_update');
  // Failures without any text, such as the 503, need no reset and give -1. Math.max turns that
  // into 0, as slice(-1) would keep just the last update.
  const reset = updates.findLastIndex(({ resetText }) => resetText);
  expect(
    updates
      .slice(Math.max(0, reset))
      .map(({ deltaText }) => deltaText ?? '')
      .join(''),
  ).toBe('A whole sentence.');
});

// A 429 is tried again in the table above, but not here: the code insufficient_quota marks a limit
// that waiting does not lift.
it.each([
  [401, { message: 'Bad key: key-that-stays-secret' }, 'PROVIDER_UNAUTHORIZED'],
  [404, { message: 'No such model' }, 'MODEL_NOT_CONFIGURED'],
  [400, { message: 'Nonsense' }, 'PROVIDER_ERROR'],
  [429, { message: 'Gone', code: 'insufficient_quota' }, 'PROVIDER_RATE_LIMITED'],
])('fails at once on status %i %j, without telling the key', async (status, error, code) => {
  sidecar.model.script(refuses(status, error));
  await sidecar.prompt('Speak');
  expect(await sidecar.ended()).toMatchObject({ type: 'error', error: { code } });
  expect(sidecar.model.calls).toHaveLength(1);
  expect(sidecar.all('message_end').at(-1)?.message).toMatchObject({
    status: 'error',
    error: { code, retriable: expect.any(Boolean), details: { providerStatus: status } },
  });
  // The service's message repeats a key, so neither the events nor the error output may pass it on
  // word for word.
  expect(JSON.stringify(sidecar.events) + sidecar.errorOutput()).not.toContain('stays-secret');
});

it('names the system error when the service cannot be reached', async () => {
  const { provider } = sidecar.launch();
  // Starting a service and closing it again yields an address at which nothing listens any more.
  const gone = await startScriptedModel();
  await gone.close();
  await sidecar.prompt('Speak', { provider: { ...provider, baseUrl: gone.baseUrl } });
  await sidecar.next('status', ({ status: { activity } }) => activity?.phase === 'retrying');
  expect(retries()[0]?.error).toMatchObject({ code: 'NETWORK_ERROR', networkCode: 'ECONNREFUSED' });
  // Further tries would follow, so the test stops the turn, which then counts as ended and not as
  // failed.
  await sidecar.call('agent.stop', { sessionId: 's' });
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
});

it('does without a setting that the model refuses, now and later', async () => {
  const { provider } = sidecar.launch();
  const reasoning = (): Partial<SidecarParams> => ({
    thinkingLevel: 'high',
    provider: { ...provider, supportsReasoning: true, supportedThinkingLevels: ['high'] },
  });
  const refusal = refuses(400, { message: "Unsupported parameter: 'reasoning_effort'" });
  // Three answers for two turns: the first turn spends the refusal and its repeat, and the second
  // has to leave the setting out from the start.
  sidecar.model.script(refusal, says('One.'), says('Two.'));
  await sidecar.prompt('Speak', reasoning());
  await sidecar.ended();
  await sidecar.prompt('Speak', reasoning());
  await sidecar.ended();
  expect(sidecar.model.calls.map(({ body }) => body.reasoning_effort)).toEqual([
    'high',
    undefined,
    undefined,
  ]);
});

const busy = refuses(503, { message: 'Busy' });

it('gives up after ten more tries', async () => {
  // One more answer than needed: the first try and ten more make 11 requests, so it is the limit
  // that ends the turn and not an empty script.
  sidecar.model.script(...Array.from({ length: 12 }, () => busy));
  await sidecar.prompt('Speak');
  expect(await sidecar.ended()).toMatchObject({ error: { code: 'PROVIDER_ERROR' } });
  expect(sidecar.model.calls).toHaveLength(11);
});

it('never gives up when the user wants it so', async () => {
  // 13 failures go beyond the usual limit of 11 requests; the 14th answer succeeds.
  sidecar.model.script(...Array.from({ length: 13 }, () => busy), says('At last.'));
  await sidecar.prompt('Speak', { infiniteProviderRetry: true });
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
});

it('ends the turn when the desktop cannot say which tools there are', async () => {
  // The errorCode of the host's error has to come through as the code of the turn's error.
  sidecar.host['tools.list'] = () => {
    throw Object.assign(new Error('host unavailable'), { errorCode: 'HOST_UNAVAILABLE' });
  };
  await sidecar.prompt('Speak');
  expect(await sidecar.ended()).toMatchObject({ error: { code: 'HOST_UNAVAILABLE' } });
  expect(sidecar.all('message_end').at(-1)?.message).toMatchObject({ status: 'error' });
});

it('outlives broken lines, and answers what it does not know', async () => {
  sidecar.write('{"jsonrpc": "2.0", "id": "half');
  sidecar.write('[]');
  sidecar.write('nonsense');
  // -32601 is the JSON-RPC code for an unknown method. That this call and the next get answers
  // shows that the three bad lines did no lasting harm.
  await expect(sidecar.call('agent.fly' as never)).rejects.toMatchObject({ code: -32601 });
  expect(await sidecar.call('sidecar.health')).toEqual({ ok: true });
  // A single call of an unknown tool is no reason to end the turn: the model gets another request
  // and can still speak.
  sidecar.model.script(callsTools({ name: 'Fly' }), says('Fine.'));
  await sidecar.prompt('Speak');
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
});

it('ends a turn in which the model calls nothing but tools that there are not', async () => {
  const lost = callsTools({ name: 'multi_tool_use.parallel' }, { name: 'functions.Read' });
  // Six answers are ready but only five are used: the fifth reply in a row with nothing but
  // unknown tools ends the turn.
  sidecar.model.script(...Array.from({ length: 6 }, () => lost));
  await sidecar.prompt('Look');
  expect(await sidecar.ended()).toMatchObject({ error: { code: 'UNKNOWN_TOOLS_ONLY' } });
  expect(sidecar.model.calls).toHaveLength(5);
  // The result tells the name as it was; the call has one that services take.
  const [, , call, result] = sidecar.model.calls[1]?.body.messages ?? [];
  expect(call?.tool_calls?.[0]?.function.name).toBe('multi_tool_use_parallel');
  expect(result?.content).toContain('There is no tool "multi_tool_use.parallel"');
});

it('runs only the first calls of a reply without end', async () => {
  sidecar.tools({ Read: () => 'x' });
  const calls = Array.from({ length: 5_000 }, () => ({ name: 'Read' }));
  sidecar.model.script(callsTools(...calls), says('Enough.'));
  await sidecar.prompt('Look');
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  // Of the 5,000 calls 128 run, and the last message of the next request tells the model about the
  // cut.
  expect(sidecar.all('tool_end')).toHaveLength(128);
  expect(sidecar.model.calls[1]?.body.messages.at(-1)?.content).toContain('Only the first 128');
});
