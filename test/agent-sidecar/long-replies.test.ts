/*
 * Streams replies of different lengths and rhythms through one sidecar whose process collects
 * garbage every 20 ms, and checks that stopping, steering, silence and mere signs of life are
 * still handled. The sidecar is shared by the tests and reset before each. A test scripts the
 * model's answers first, then prompts, then waits for the turn to end. Where the sidecar has to
 * drop a connection, the test also awaits the `close` event of that response.
 */
import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { type ModelAnswer, piece, says, send } from '#test/scripted-model';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

/** Collects garbage all the time, as happens to a program over minutes of work. */
const COLLECTOR = `
  import { setFlagsFromString } from 'node:v8';
  import { runInNewContext } from 'node:vm';
  setFlagsFromString('--expose-gc');
  setInterval(runInNewContext('gc'), 20).unref();`;

let sidecar: SidecarUnderTest;
beforeAll(async () => {
  // Node splits NODE_OPTIONS at spaces, so the collector has to be URL-encoded to survive as one
  // `--import` argument.
  sidecar = await startSidecar({
    NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(COLLECTOR)}`,
    AGENT_SIDECAR_IDLE_MS: '2000',
  });
});
afterAll(() => sidecar.stop());
beforeEach(() => sidecar.reset());

/** A reply that goes on for as long as its connection; the promise ends with that. */
function endlessReply(): { answer: ModelAnswer; hungUp: Promise<unknown> } {
  // The promise runs its callback at once, so `hangUp` is already the real resolver when the
  // answer is first called.
  let hangUp = (_: unknown) => {};
  const hungUp = new Promise((resolve) => {
    hangUp = resolve;
  });
  const answer: ModelAnswer = async (response) => {
    // Resolved with another promise, `hungUp` follows that one: it settles when the response
    // closes, not when the reply begins.
    hangUp(once(response, 'close'));
    while (!response.closed) {
      send(response, piece('word '));
      await wait(20);
    }
  };
  return { answer, hungUp };
}

it('ends a reply that has run for long when the user stops it', async () => {
  const { answer, hungUp } = endlessReply();
  sidecar.model.script(answer);
  await sidecar.prompt('Go');
  await sidecar.next('message_update');
  // At one piece every 20 ms, this lets up to 25 pieces through before the user steps in.
  await wait(500);
  expect(await sidecar.call('agent.abort', { sessionId: 's' })).toEqual({ aborted: true });
  expect(await sidecar.ended()).toMatchObject({ error: { code: 'TURN_ABORTED' } });
  await hungUp;
});

it('hears the user in the middle of a reply that has run for long', async () => {
  const { answer, hungUp } = endlessReply();
  sidecar.model.script(answer, says('In short: yes.'));
  await sidecar.prompt('Explain');
  await sidecar.next('message_update');
  await wait(500);
  // The first answer never finishes by itself, so the turn can reach `agent_end` only if this
  // message cuts it off.
  await sidecar.call('agent.steer', {
    sessionId: 's',
    expectedTurnId: 'turn-1',
    message: { id: 'm', role: 'user', content: 'Shorter', createdAt: '', status: 'complete' },
    content: 'Shorter',
    attachments: [],
  });
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  await hungUp;
});

it('gives up a reply that falls silent after it has run for long', async () => {
  let hungUp: Promise<unknown> | undefined;
  sidecar.model.script(async (response) => {
    hungUp = once(response, 'close');
    // Some 400 ms of pieces, after which the function returns without ending the response: the
    // connection stays open and silent.
    for (let round = 0; round < 20; round += 1) {
      send(response, piece('word '));
      await wait(20);
    }
  }, says('Once more.'));
  await sidecar.prompt('Go');
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(sidecar.all('message_end').at(-1)?.message.content).toBe('Once more.');
  await hungUp;
});

it('waits for a model that only shows that it is alive, but not for ever', async () => {
  const hums =
    (times: number): ModelAnswer =>
    async (response) => {
      response.writeHead(200, { 'content-type': 'text/event-stream' });
      for (let round = 0; round < times && !response.closed; round += 1) {
        // In an event stream a line that begins with a colon is a comment: it shows life but
        // carries no data.
        response.write(': still here\n\n');
        await wait(100);
      }
      says('Thought through.')(response, sidecar.model.calls[0] as never);
    };
  // 25 rounds of 100 ms make 2.5 s, longer than the 2000 ms set above, yet a single request must
  // do.
  sidecar.model.script(hums(25));
  await sidecar.prompt('Think');
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(sidecar.model.calls).toHaveLength(1);

  // This would hum for 100 s, so here the sidecar has to give up and ask again.
  sidecar.model.script(hums(1_000), says('Once more.'));
  await sidecar.prompt('Think');
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(sidecar.all('message_end').at(-1)?.message.content).toBe('Once more.');
});
