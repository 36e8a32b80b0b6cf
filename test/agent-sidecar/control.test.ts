/*
 * Checks how a running turn is aborted, stopped, steered or answered from outside. The common
 * pattern is to script the model or a tool so that the turn gets stuck at a known point, wait for
 * the event that proves it is there, and only then interfere. Afterwards the tests look at the
 * events, at the requests made to the host and at the next model request, which shows what the
 * conversation remembers. One sidecar is shared and reset between tests, so a turn left hanging
 * has to be ended.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import type { TranscriptMessage } from '#shared/chat';
import { callsTools, type ModelAnswer, piece, refuses, says, send } from '#test/scripted-model';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

let sidecar: SidecarUnderTest;
beforeAll(async () => {
  sidecar = await startSidecar();
});
afterAll(() => sidecar.stop());
beforeEach(() => sidecar.reset());

/**
 * Stands for a host call or a tool that gives no answer, so the turn can get past it only by being
 * interrupted.
 */
const never = () => new Promise<never>(() => {});
/**
 * Takes the request and writes nothing, which keeps the turn waiting for its first word.
 */
const hangs: ModelAnswer = () => undefined;
/**
 * Sends the first words without finishing the reply, so the turn stays in the middle of it.
 */
const startsToSpeak: ModelAnswer = (response) => send(response, piece('Well, '));
const abort = () => sidecar.call('agent.abort', { sessionId: 's' });

/** Everything that a turn may be busy with when the user has had enough. */
const phases: Record<string, () => Promise<unknown>> = {
  // The prompt is accepted although the transcript never arrives, so there is no event to wait for
  // here.
  async 'reading the transcript'() {
    sidecar.host['session.context'] = never;
    await sidecar.prompt('Go');
  },
  async 'waiting for the model'() {
    // Resolves once the request has reached the model; an abort sent earlier would hit a different
    // phase.
    const asked = new Promise<void>((resolve) => sidecar.model.script(() => resolve()));
    await sidecar.prompt('Go');
    await asked;
  },
  async 'writing a reply'() {
    sidecar.model.script(startsToSpeak);
    await sidecar.prompt('Go');
    await sidecar.next('message_update');
  },
  async 'running a tool'() {
    sidecar.tools({ Bash: never });
    sidecar.model.script(callsTools({ name: 'Bash' }));
    await sidecar.prompt('Go');
    await sidecar.next('tool_start');
  },
  async 'running the tool of an extension that does not listen'() {
    const folder = mkdtempSync(join(tmpdir(), 'extension-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const entry = join(folder, 'deaf.mjs');
    // The tool's run takes no argument and its promise never settles, so the turn can end only by
    // no longer waiting for it.
    writeFileSync(
      entry,
      `export default (agent) => agent.registerTool({
        name: 'Deaf', description: '', run: () => new Promise(() => {}),
      });`,
    );
    const extension = {
      id: entry,
      pluginId: 'acme.deaf',
      entry,
      label: 'Deaf',
      source: 'plugin',
      root: folder,
    } as const;
    sidecar.model.script(callsTools({ name: 'Deaf' }));
    await sidecar.prompt('Go', { trustedExtensions: [extension] });
    await sidecar.next('tool_start');
  },
  async 'asking the user'() {
    const questions = [{ question: 'Which?', options: ['This', 'That'] }];
    sidecar.model.script(callsTools({ name: 'Ask', args: { questions } }));
    await sidecar.prompt('Go');
    await sidecar.next('asktool_request');
  },
  async 'waiting to try again'() {
    // The header asks for a pause of 600 seconds, so the turn can end in time only if the abort
    // breaks off the wait.
    sidecar.model.script(refuses(429, {}, { 'retry-after': '600' }));
    await sidecar.prompt('Go');
    await sidecar.next('status', ({ status }) => status.activity?.phase === 'retrying');
  },
  async 'running a subagent'() {
    const subagents = [{ name: 'scout', description: 'Looks', prompt: 'Look.' }];
    const args = { agent: 'scout', description: 'Look', task: 'Look around' };
    // The first answer is for the main agent and starts the subagent; the second is the subagent's
    // own, left unfinished.
    sidecar.model.script(callsTools({ name: 'Task', args }), startsToSpeak);
    await sidecar.prompt('Go', { subagents });
    // Checks the name of the agent, so that words of the main agent are not taken for those of the
    // subagent.
    await sidecar.next('message_update', (_, { agentName }) => agentName === 'scout');
  },
};

describe('an abort ends the turn at once', () => {
  it.each(Object.keys(phases))('while it is %s', async (phase) => {
    await phases[phase]?.();
    expect(await abort()).toEqual({ aborted: true });
    // The end is told before the answer, so that nothing of the turn comes after it.
    const ends = sidecar.events.filter(
      ({ event, parentToolCallId }) =>
        !parentToolCallId && (event.type === 'error' || event.type === 'agent_end'),
    );
    // There is exactly one end. Events with a parentToolCallId were left out above, because a
    // subagent may report an end of its own.
    expect(ends).toMatchObject([{ event: { error: { code: 'TURN_ABORTED' } } }]);
    // The comparison is by identity: the end is the very last event, not merely one like it.
    expect(sidecar.events.at(-1)).toBe(ends[0]);
    const { status } = await sidecar.call('agent.getStatus', { sessionId: 's' });
    expect(status).toMatchObject({ isRunning: false });

    // The first phase has put a handler here that never answers, and the next prompt would hang on
    // it.
    sidecar.host['session.context'] = () => ({ messages: [] });
    sidecar.model.script(says('Yes?'));
    await sidecar.prompt('Another thing');
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  });
});

it('stops the tool that an aborted turn was waiting for, and keeps what was said', async () => {
  sidecar.tools({ Bash: never });
  // Two calls in one message: the first hangs and the second is still waiting when the abort
  // comes.
  sidecar.model.script(callsTools({ name: 'Bash' }, { name: 'Bash' }), says('Yes?'));
  await sidecar.prompt('Go');
  const { toolCallId } = await sidecar.next('tool_start');
  await abort();
  expect(sidecar.asked).toContainEqual({
    method: 'tools.abort',
    params: { sessionId: 's', toolCallId },
  });
  // The transcript also has the call that had not begun.
  const notRun = { content: [{ text: expect.stringContaining('not run') }] };
  expect(sidecar.all('tool_end')).toMatchObject([{ toolCallId }, { result: notRun }]);
  await sidecar.prompt('Why?');
  await sidecar.ended();
  // Both calls of the assistant's message have a result, also the one that did not run, since chat
  // APIs commonly refuse a conversation with a call left unanswered.
  expect(sidecar.model.calls[1]?.body.messages.map(({ role }) => role)).toEqual([
    'system',
    'user',
    'assistant',
    'tool',
    'tool',
    'assistant',
    'user',
  ]);
});

it('keeps what a command had said by the time that it was stopped', async () => {
  sidecar.tools({
    // Writes to the sidecar what a host would report while a command runs, and then never returns,
    // so the output is known from the notification alone.
    Bash(_, { toolCallId }) {
      const params = { sessionId: 's', toolCallId, details: { stdout: 'waiting for the lock' } };
      const notification = { method: 'tools.output', params };
      const message = { jsonrpc: '2.0', method: 'host.notification', params: notification };
      sidecar.write(JSON.stringify(message));
      return never();
    },
  });
  sidecar.model.script(callsTools({ name: 'Bash' }), says('It is locked.'));
  await sidecar.prompt('Build');
  // Without this wait the abort could overtake the output, and there would be nothing to keep.
  await sidecar.next('tool_update');
  await abort();
  // The default makes a missing event fail at the expectation below instead of at the
  // destructuring.
  const [{ result } = {}] = sidecar.all('tool_end');
  expect(result).toMatchObject({
    details: { stdout: 'waiting for the lock', code: 'TOOL_ABORTED' },
  });
  await sidecar.prompt('Why does it hang?');
  await sidecar.ended();
  const read = sidecar.model.calls[1]?.body.messages.find(({ role }) => role === 'tool');
  // The model reads the output first and then the note that the command was stopped and may have
  // had effects.
  expect(read?.content).toMatch(/^waiting for the lock\n\nThe user stopped this\. It may have/);
});

it('sends nobody to look for what a stopped question has done', async () => {
  await phases['asking the user']?.();
  await abort();
  // The text has to match in full, so the warning about possible effects that a stopped command
  // gets must be absent here.
  const content = [{ text: 'The user stopped this.' }];
  expect(sidecar.all('tool_end')).toMatchObject([{ result: { content } }]);
});

it('leaves another turn alone, and refuses a second one beside it', async () => {
  sidecar.model.script(hangs);
  await sidecar.prompt('Go');
  // The turn named here is not the one that runs, so nothing is aborted; the refusal of a second
  // prompt below confirms that the first still runs.
  const answer = await sidecar.call('agent.abort', { sessionId: 's', turnId: 'older' });
  expect(answer).toEqual({ aborted: false });
  await expect(sidecar.prompt('Me too')).rejects.toMatchObject({
    data: { errorCode: 'AGENT_BUSY' },
  });
  // Ends the hanging turn, which would otherwise outlive this test in the shared sidecar.
  await abort();
});

it('stops at the next pause when asked to', async () => {
  sidecar.tools({
    async Bash() {
      // Asking from within the tool makes sure that the call is running. It may finish without an
      // error, but its result is not sent to the model, so the second answer stays unused.
      await sidecar.call('agent.stop', { sessionId: 's' });
      return 'done all the same';
    },
  });
  sidecar.model.script(callsTools({ name: 'Bash' }), says('Never asked'));
  await sidecar.prompt('Go');
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(sidecar.all('tool_end')).toMatchObject([{ isError: false }]);
  expect(sidecar.model.calls).toHaveLength(1);
  // With no turn left to stop, the request is answered with false and not with an error.
  expect(await sidecar.call('agent.stop', { sessionId: 's' })).toEqual({ requested: false });
});

describe('steering', () => {
  const message = (id: string, content: string): TranscriptMessage => ({
    id,
    role: 'user',
    content,
    createdAt: '2026-01-01T00:00:00Z',
    status: 'complete',
    steering: true,
  });
  // Names the turn that it is meant for, so these tests rely on their prompt being the first after
  // the reset. The id is derived from the text, which lets a test recognize the message in an
  // event.
  const steer = (content: string) =>
    sidecar.call('agent.steer', {
      sessionId: 's',
      expectedTurnId: 'turn-1',
      message: message(`id of ${content}`, content),
      content,
      attachments: [],
    });
  // Returns the user's texts from the latest request, in order; messages of other roles become
  // empty lists and vanish.
  const userTexts = () =>
    sidecar.model.calls
      .at(-1)
      ?.body.messages.flatMap(({ role, content }) => (role === 'user' ? content : []));

  it('cuts a text reply short, which stays in the transcript before the message', async () => {
    sidecar.model.script(startsToSpeak, says('In short: yes.'));
    await sidecar.prompt('Explain');
    await sidecar.next('message_update');
    await steer('Shorter');
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
    const ends = sidecar.all('message_end');
    // The steering message is reported before the reply that it cut short. It carries that reply
    // as precedingAssistant, which tells a reader of the events that the reply belongs in front of
    // it.
    expect(ends).toMatchObject([
      { message: { id: 'id of Shorter' }, precedingAssistant: { content: 'Well, ' } },
      { message: { role: 'assistant', status: 'complete', content: 'Well, ' } },
      { message: { content: 'In short: yes.' } },
    ]);
    expect(userTexts()).toEqual(['Explain', 'Shorter']);
  });

  // The number is how many requests the model gets: a message leads to a second one, while the
  // wish to stop ends the turn after the first.
  it.each([
    ['a message', () => steer('Another way'), 2],
    ['the wish to stop', () => sidecar.call('agent.stop', { sessionId: 's' }), 1],
  ])(
    'gives up a long call in the making for %s, since it would not be run',
    async (_, say, asked) => {
      // The arguments break off inside a JSON string, so the call is still being written and
      // cannot be run.
      const call = { index: 0, id: 'c', function: { name: 'Write', arguments: '{"content":"' } };
      const startsToCall: ModelAnswer = (response) => {
        const delta = { tool_calls: [call] };
        send(response, piece('I write it.'), {
          choices: [{ index: 0, delta, finish_reason: null }],
        });
      };
      sidecar.model.script(startsToCall, says('As you like.'));
      await sidecar.prompt('Write a book');
      await sidecar.next('message_update');
      await say();
      expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
      expect(sidecar.model.calls).toHaveLength(asked);
    },
  );

  it('waits for the call that runs, and is read before the next one', async () => {
    const ran: unknown[] = [];
    sidecar.tools({
      async Bash({ command }) {
        ran.push(command);
        // The message arrives while the first command runs. That one may finish and report
        // 'passed', but the second must not start.
        await steer("Don't delete it!");
        return 'passed';
      },
    });
    const calls = ['npm test', 'rm -r keep'].map((command) => ({
      name: 'Bash',
      args: { command },
    }));
    sidecar.model.script(callsTools(...calls), says('It stays.'));
    await sidecar.prompt('Test and tidy up');
    await sidecar.ended();
    expect(ran).toEqual(['npm test']);
    // Skips the system prompt, the prompt and the assistant's message, leaving one result for each
    // call and then the steering message.
    const read = sidecar.model.calls[1]?.body.messages.slice(3).map(({ content }) => content);
    const skipped = expect.stringContaining('not run');
    expect(read).toEqual(['passed', skipped, "Don't delete it!"]);
    // The transcript tells the same.
    const [, second] = sidecar.all('tool_end');
    expect(second).toMatchObject({ isError: true, result: { content: [{ text: skipped }] } });
  });

  it('takes the place of an answer to an open question', async () => {
    const questions = [{ question: 'Which?', options: ['This', 'That'] }];
    sidecar.model.script(callsTools({ name: 'Ask', args: { questions } }), says('Neither.'));
    await sidecar.prompt('Choose');
    await sidecar.next('asktool_request');
    // No answer is ever given to the question; the message alone closes it and lets the turn go
    // on.
    await steer('Neither of them');
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
    expect(userTexts()).toEqual(['Choose', 'Neither of them']);
  });

  it('takes the place of an answer to whether a call may run', async () => {
    // The tool returns only after the sidecar has withdrawn its call. If no withdrawal came, the
    // turn would not end and the test would run out of time.
    const withdrawn = new Promise((resolve) => {
      sidecar.host['tools.withdraw'] = resolve;
    });
    const text = 'This was not run.';
    sidecar.tools({ Bash: () => withdrawn.then(() => text) });
    sidecar.model.script(callsTools({ name: 'Bash' }), says('It stays.'));
    await sidecar.prompt('Tidy up');
    const { toolCallId } = await sidecar.next('tool_start');
    await steer("Don't!");
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
    expect(await withdrawn).toEqual({ sessionId: 's', toolCallId });
    expect(userTexts()).toEqual(['Tidy up', "Don't!"]);
  });

  it('is refused once the turn has ended', async () => {
    sidecar.model.script(says('Done.'));
    await sidecar.prompt('Go');
    await sidecar.ended();
    await expect(steer('Wait')).rejects.toMatchObject({ data: { errorCode: 'TURN_NOT_FOUND' } });
  });
});

it('hands the answers to the agent that asked', async () => {
  const questions = [
    { question: 'Which colours?', options: ['Red', 'Blue', 'Green'], multiSelect: true },
    { question: 'How large?', options: ['Small', 'Large'] },
  ];
  sidecar.model.script(callsTools({ name: 'Ask', args: { questions } }), says('Fine.'));
  await sidecar.prompt('Paint');
  const { request } = await sidecar.next('asktool_request');
  expect(request).toMatchObject({ sessionId: 's', questions });
  const { status } = await sidecar.call('agent.getStatus', { sessionId: 's' });
  expect(status).toMatchObject({ isRunning: true, pendingToolConfirmations: 1 });
  // Answers go by position: a list holds the choices for the first question, and null skips the
  // second, which the model reads as '(skipped)'.
  const answer = { sessionId: 's', requestId: request.requestId, answers: [['Red', 'Blue'], null] };
  await sidecar.call('asktool.resolve', answer);
  await sidecar.ended();
  expect(sidecar.model.calls[1]?.body.messages.at(-1)?.content).toBe(
    'Which colours?\n→ Red, Blue\n\nHow large?\n→ (skipped)',
  );
  // The first answer has closed the request, so the same one is not accepted twice.
  await expect(sidecar.call('asktool.resolve', answer)).rejects.toMatchObject({
    data: { errorCode: 'NOT_FOUND' },
  });
});

it('is gone as soon as nobody listens', async () => {
  // Has a sidecar of its own, because stopping the shared one would leave the next test without
  // any.
  const abandoned = await startSidecar();
  abandoned.model.script(startsToSpeak);
  await abandoned.prompt('Go');
  await abandoned.next('message_update');
  const began = Date.now();
  await abandoned.stop();
  // Node reports null for a process that a signal has ended, so zero means that it left by itself,
  // even with a reply still open.
  expect(abandoned.process.exitCode).toBe(0);
  expect(Date.now() - began).toBeLessThan(10_000);
});

it('remembers a prompt that was stopped before the agent had begun', async () => {
  sidecar.model.script(says('One.'), says('Three.'));
  await sidecar.prompt('First');
  await sidecar.ended();
  // Both are sent without a wait in between, so the abort arrives before the model is asked. The
  // script has no answer for 'Second', yet the next request has to contain it.
  await Promise.all([sidecar.prompt('Second'), abort()]);
  expect(await sidecar.ended()).toMatchObject({ error: { code: 'TURN_ABORTED' } });
  await sidecar.prompt('Third');
  await sidecar.ended();
  const heard = sidecar.model.calls.at(-1)?.body.messages.filter(({ role }) => role === 'user');
  expect(heard?.map(({ content }) => content)).toEqual(['First', 'Second', 'Third']);
});
