/*
 * Lets the agent hand tasks to subagents, both while it waits and in the background, and checks
 * their context, tools, reports, failures and how they end or are taken up again. The requests of
 * the agent and of its subagents reach the same scripted model, so `play` sorts them into two
 * scripts by their system message. `details` collects what the delegation tools reported, and the
 * bodies of the requests show what the agent was told. A conversation lasts from prompt to prompt
 * within a test, until `agent.disposeSession` makes the sidecar rely on the host's
 * `session.context`.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import type { SidecarParams, SubagentDefinition } from '#shared/sidecar';
import { callsTools, type ModelAnswer, type ModelCall, refuses, says } from '#test/scripted-model';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

let sidecar: SidecarUnderTest;
beforeAll(async () => {
  sidecar = await startSidecar();
});
afterAll(() => sidecar.stop());
beforeEach(async () => {
  await sidecar.reset();
  sidecar.tools({ Read: () => 'x', Edit: () => 'y', Bash: () => 'z' });
});

const scout: SubagentDefinition = {
  name: 'scout',
  description: 'Looks around',
  prompt: 'You look around.',
  tools: ['Read'],
};
/**
 * `more` is spread last, so it can replace the agent or the task as well as add `background` or
 * `resume`.
 */
const task = (more: object = {}) => ({
  name: 'Task',
  args: { agent: 'scout', description: 'Look', task: 'Find the door', ...more },
});
/**
 * Recognises a subagent by its instructions. Definitions derived from `scout` must keep its
 * `prompt`, or their requests would be answered from the agent's script.
 */
const isScout = ({ body }: ModelCall) =>
  String(body.messages[0]?.content).startsWith('You look around.');

/** One script for the subagents and one for the agent itself, whatever the order of their requests. */
function play(main: ModelAnswer[], helpers: ModelAnswer[]) {
  const answer: ModelAnswer = (response, call) => {
    // The script is chosen when the request arrives, not when the test is set up. One that has run
    // out answers with a refusal, so that a surplus request fails instead of hanging.
    const next =
      (isScout(call) ? helpers : main).shift() ?? refuses(400, { message: 'Script ended' });
    return next(response, call);
  };
  sidecar.model.script(...Array.from({ length: main.length + helpers.length }, () => answer));
}
const details = () =>
  sidecar.all('tool_end').flatMap(({ result }) => {
    // Keeps the results that speak of one delegation, of a list of them or of stopped ones; those
    // of other tools, such as Read, drop out through the empty list.
    const { details } = result as { details?: Record<string, unknown> };
    return details?.delegationId || details?.delegations || details?.stopped ? [details] : [];
  });
const go = (more?: Partial<SidecarParams>) => sidecar.prompt('Go', { subagents: [scout], ...more });

it('lets subagents work side by side with their own context and tools, and reads their reports', async () => {
  // Both subagents draw from the same script, so it is laid out by rounds: two calls first, then
  // two reports. Working side by side, each thus comes to 2 turns.
  play(
    [callsTools(task(), task({ task: 'Find the window' })), says('Both found.')],
    [callsTools({ name: 'Read' }), callsTools({ name: 'Read' }), says('Here.'), says('Here.')],
  );
  await go();
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });

  const [request] = sidecar.model.calls.filter(isScout);
  // Apart from the instructions there is a single message, the task: the agent's own conversation
  // isn't handed on.
  expect(request?.body.messages.slice(1)).toMatchObject([{ role: 'user' }]);
  expect(request?.body.tools?.map((tool) => tool.function.name)).toEqual(['Read']);
  expect(details()).toMatchObject([
    { agent: 'scout', status: 'completed', turns: 2, modelId: 'main-model' },
    { agent: 'scout', status: 'completed', turns: 2 },
  ]);
  // What one of them has read is unknown to the other.
  const memories = sidecar.asked.flatMap(({ method, params }) =>
    method === 'tools.execute' ? params.memory : [],
  );
  expect(new Set(memories).size).toBe(2);
  // Events without `parentToolCallId` are the agent's own, so these are the ids of its two Task
  // calls. Each event of a subagent must point to one of them, and both must occur.
  const calls = sidecar.events.flatMap(({ event, parentToolCallId }) =>
    event.type === 'tool_start' && !parentToolCallId ? event.toolCallId : [],
  );
  const own = sidecar.events.filter(({ parentToolCallId }) => parentToolCallId);
  expect(new Set(own.map(({ parentToolCallId }) => parentToolCallId))).toEqual(new Set(calls));
  expect(
    own.every(({ agentName, event }) => agentName === 'scout' && event.type !== 'agent_end'),
  ).toBe(true);
  expect(sidecar.model.calls.at(-1)?.body.messages.at(-1)).toMatchObject({
    role: 'tool',
    content: expect.stringMatching(/^Report of scout-\w+:\n\nHere\.$/),
  });
  const usage = sidecar.all('turn_end').flatMap(({ subagentUsage }) => subagentUsage ?? []);
  // The list must hold exactly one entry: what the subagents used is reported with one end of a
  // turn, not with each.
  expect(usage).toMatchObject([{ totalTokens: 60 }]);
  expect(
    sidecar.all('status').find(({ status }) => status.activity?.phase === 'waiting-subagents'),
  ).toMatchObject({
    status: { activity: { subagentCount: 2, agents: [{ name: 'scout' }, { name: 'scout' }] } },
  });
});

it('works in the background until the agent waits, lists and stops', async () => {
  let finish = () => {};
  const slow: ModelAnswer = (response, call) => {
    // Holds the reply back: `finish` gets its real content only when the subagent's request
    // arrives, and the subagent keeps running until it is called.
    finish = () => void says('Found it.')(response, call);
  };
  const list: ModelAnswer = async (response, call) => {
    await callsTools({ name: 'TaskList' })(response, call);
  };
  const wait: ModelAnswer = async (response, call) => {
    await callsTools({ name: 'TaskWait' })(response, call);
    // The subagent may finish only once TaskWait has started. Otherwise its report could be there
    // before the agent waits, and the waiting itself would go untested.
    await sidecar.next('tool_start', ({ toolName }) => toolName === 'TaskWait');
    finish();
  };
  // Never answers, so the second delegation can end only by being stopped.
  const hangs: ModelAnswer = () => undefined;
  play(
    [
      callsTools(task({ background: true })),
      list,
      wait,
      callsTools(task({ background: true })),
      callsTools({ name: 'TaskStop' }),
      says('Done.'),
    ],
    [slow, hangs],
  );
  await go();
  await sidecar.ended();
  // One entry for each call: Task, TaskList, TaskWait, the second Task, TaskStop.
  expect(details()).toMatchObject([
    { status: 'running' },
    { delegations: [{ status: 'running' }] },
    { delegations: [{ status: 'completed', turns: 1 }] },
    { status: 'running' },
    { stopped: [{ status: 'stopped' }] },
  ]);
});

it.each([
  ['not at all when the agent ends it', 'TaskStop', ['npm test'], 'This was not run'],
  ['once the agent waits for it', 'TaskWait', ['npm test', 'rm -r keep'], 'Removed'],
])(
  'lets a subagent change nothing before the agent has answered the user, and %s',
  async (_, answer, expected, told) => {
    const ran: unknown[] = [];
    const content = "Don't delete it!";
    const message = { id: 'm', role: 'user', content, createdAt: '', status: 'complete' } as const;
    sidecar.tools({
      async Bash({ command }) {
        // The first command sends the user's message while it is still running, so that message is
        // there before the subagent can ask for the removal. Whether the second command runs at
        // all is what the two cases differ in.
        ran.push(command);
        if (ran.length > 1) return 'Removed';
        const turn = { sessionId: 's', expectedTurnId: 'turn-1' };
        await sidecar.call('agent.steer', { ...turn, message, content, attachments: [] });
        return undefined;
      },
    });
    const bash = (command: string) => callsTools({ name: 'Bash', args: { command } });
    const answersLate: ModelAnswer = async (response, call) => {
      // By then the subagent has called for the removal.
      const replies = () => sidecar.all('message_end').filter(({ message }) => message.agentName);
      // The subagent's two replies are its two calls of Bash. Waiting for the second makes sure
      // that the removal is pending, not merely still to come, when the agent answers.
      await sidecar.next('message_end', () => replies().length === 2);
      await callsTools({ name: answer })(response, call);
    };
    play(
      [callsTools(task()), answersLate, says('As you like.')],
      [bash('npm test'), bash('rm -r keep'), says('Tidy.')],
    );
    await go({ subagents: [{ ...scout, tools: ['Bash'] }] });
    expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
    expect(ran).toEqual(expected);
    expect(JSON.stringify(sidecar.rows())).toContain(told);
  },
);

it('does not end the turn before the reports from the background are read', async () => {
  // "Started." calls no tool and would otherwise end the turn. As a report is still due, the agent
  // is asked a third time, with that report in its last message.
  play(
    [callsTools(task({ background: true })), says('Started.'), says('It is on the left.')],
    [says('On the left.')],
  );
  await go();
  await sidecar.ended();
  expect(sidecar.model.calls.at(-1)?.body.messages.at(-1)?.content).toContain('On the left.');
});

it('goes on with another model when the first one fails, and keeps what was done', async () => {
  const provider = (modelId: string) => ({ ...sidecar.launch().provider, modelId });
  const definition: SubagentDefinition = {
    ...scout,
    model: { providerId: 'tessary', modelId: 'small' },
    fallbackModels: [{ providerId: 'tessary', modelId: 'large' }],
  };
  // The small model reads, then is refused. The large one takes over with the third answer, and
  // the roles below show that the result of the reading went along.
  play(
    [callsTools(task()), says('Thanks.')],
    [callsTools({ name: 'Read' }), refuses(401, { message: 'No' }), says('Here.')],
  );
  await go({
    subagents: [definition],
    subagentProviders: { 'tessary/small': provider('small'), 'tessary/large': provider('large') },
  });
  await sidecar.ended();
  const requests = sidecar.model.calls.filter(isScout);
  expect(requests.map(({ body }) => body.model)).toEqual(['small', 'small', 'large']);
  expect(requests[2]?.body.messages.map(({ role }) => role)).toEqual([
    'system',
    'user',
    'assistant',
    'tool',
  ]);
  expect(details()).toMatchObject([{ status: 'completed', modelId: 'large' }]);
});

it('takes up a finished delegation again, also after a restart', async () => {
  play([callsTools(task()), says('Thanks.')], [says('At the back.')]);
  await go();
  await sidecar.ended();
  const [{ delegationId } = {}] = details();
  const resumed = task({ task: 'Open it', resume: delegationId });

  // What it did is over with its turn, and read from the transcript.
  const row = { createdAt: '2026-01-01T00:00:00Z', status: 'complete' };
  const { args: toolArgs } = task();
  // Asked for the delegation, the host returns its transcript; asked for anything else, it returns
  // no messages. The task itself is not a row of its own but stands in the arguments of the Task
  // call, to which the report is tied by `parentToolCallId`.
  sidecar.host['session.context'] = (params) => {
    if (params.delegationId !== delegationId) return { messages: [] };
    return {
      messages: [
        { ...row, id: 'c1', role: 'tool', content: '', toolName: 'Task', toolArgs },
        { ...row, id: 'r', role: 'assistant', content: 'At the back.', parentToolCallId: 'c1' },
      ],
    };
  };
  play([callsTools(resumed), says('Thanks.')], [says('Open.')]);
  await go();
  await sidecar.ended();
  const told = ['Find the door', 'At the back.', 'Open it'];
  // A function, since it is read again after each round. It leaves out the instructions and takes
  // the latest request of a subagent.
  const contents = () =>
    sidecar.model.calls
      .findLast(isScout)
      ?.body.messages.slice(1)
      .map(({ content }) => content);
  expect(contents()).toEqual(told);

  // From here on the sidecar can know of the delegation only through the host, and yet the
  // subagent must see the same three messages.
  await sidecar.call('agent.disposeSession', { sessionId: 's' });
  play([callsTools(resumed), says('Thanks.')], [says('Open.')]);
  await go();
  await sidecar.ended();
  expect(contents()).toEqual(told);

  await sidecar.call('agent.disposeSession', { sessionId: 's' });
  // One id that doesn't exist and one that does: the unknown one is named in the answer, but must
  // not spoil the report of the other.
  const wait = { name: 'TaskWait', args: { ids: ['scout-0', delegationId] } };
  play([callsTools(wait, { name: 'TaskWait' }), says('I see.')], []);
  await go();
  await sidecar.ended();
  const answers = sidecar.model.calls
    .at(-1)
    ?.body.messages.slice(-2)
    .map(({ content }) => content);
  expect(answers).toEqual([
    expect.stringMatching(/: completed after .*\n\nAt the back\.\n\nThere is no .*"scout-0"/s),
    expect.stringContaining('from before an interruption'),
  ]);
});

it('says how a subagent can go on that was stopped with the turn', async () => {
  play([callsTools(task())], [() => undefined]);
  await go();
  // The abort has to wait for this sign that the delegation is under way; before it, there might
  // be nothing to stop.
  await sidecar.next('tool_update');
  await sidecar.call('agent.abort', { sessionId: 's' });
  const [{ delegationId, status } = {}] = details();
  expect(status).toBe('aborted');
  sidecar.model.script(says('Shall it go on?'));
  await go();
  await sidecar.ended();
  // The result of the interrupted Task call is what tells the agent, in the next turn, how to take
  // the work up again.
  const read = sidecar.model.calls.at(-1)?.body.messages.find(({ role }) => role === 'tool');
  expect(read?.content).toContain(
    `${delegationId} may have changed something. Task with \`resume\``,
  );
});

it('says why a subagent came to nothing', async () => {
  // The refusal ends the subagent but not the turn: the agent gets the service's words as the
  // result of its call and can still answer.
  play([callsTools(task()), says('Pity.')], [refuses(400, { message: 'Nonsense' })]);
  await go();
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(details()).toMatchObject([{ status: 'failed' }]);
  expect(sidecar.model.calls.at(-1)?.body.messages.at(-1)?.content).toContain('Nonsense');
});

describe('a subagent in the background when the next prompt is to begin', () => {
  const agent = 'my scout';
  const renames = { subagents: [{ ...scout, name: agent, tools: ['Bash'] }] };
  // Starts a subagent in the background whose command asks for the stop while it is itself
  // running; `run` then decides how the command ends. The result is the type of the event that
  // ends the turn. The subagent has a single answer in its script, so it isn't meant to ask again
  // after the command.
  const begin = async (run: () => unknown) => {
    sidecar.tools({
      async Bash() {
        await sidecar.call('agent.stop', { sessionId: 's' });
        return run();
      },
    });
    play(
      [callsTools(task({ agent, background: true })), says('The scout renames it.')],
      [callsTools({ name: 'Bash' })],
    );
    await go(renames);
    return (await sidecar.ended()).type;
  };
  const read = () => sidecar.model.calls.at(-1)?.body.messages.map(({ content }) => content) ?? [];

  it('finishes its command, and the agent knows that it has ended, also after a restart', async () => {
    const hasty = sidecar;
    // The helpers above read the shared variable whenever they are called, so replacing it makes
    // them use this sidecar. The earlier one is put back when the test is over, even if it fails,
    // because the other tests and `afterAll` need it.
    sidecar = await startSidecar({ AGENT_SIDECAR_HASTE: '1' });
    onTestFinished(async () => {
      await sidecar.stop();
      sidecar = hasty;
    });
    expect(await begin(() => 'Renamed')).toBe('agent_end');
    expect(JSON.stringify(sidecar.all('tool_end'))).toContain('Renamed');

    sidecar.model.script(says('It goes on.'), says('Bye.'));
    await sidecar.prompt('The changelog, too', { ...renames, interrupts: true });
    await sidecar.ended();
    const before = read();
    // The last message is the new prompt, so the one before it is the agent's earlier answer, with
    // the note about the subagent added.
    expect(before.at(-2)).toMatch(
      /^The scout renames it\.\n\n\(The next message came in between\..* ended, too: my scout-\w+\./,
    );

    // Leaves only the agent's own events, so that the rows made from them hold nothing of the
    // subagent. The list is changed in place, since `rows` takes no list of its own.
    const own = sidecar.events.filter(({ parentToolCallId }) => !parentToolCallId);
    sidecar.events.splice(0, Number.POSITIVE_INFINITY, ...own);
    const rows = sidecar.rows();
    // The last answer is taken off so that the second prompt can go in before it. In any other
    // order the rebuilt conversation couldn't match the earlier one.
    const answer = rows.pop();
    const prompt = { role: 'user', createdAt: '', status: 'complete' } as const;
    const second = { ...prompt, id: 'user-2', content: 'The changelog, too', interrupts: true };
    const messages = [{ ...prompt, id: 'user-1', content: 'Go' }, ...rows, second, answer];
    await sidecar.call('agent.disposeSession', { sessionId: 's' });
    sidecar.host['session.context'] = () => ({ messages });
    await sidecar.prompt('Thanks', renames);
    await sidecar.ended();
    // After the restart the request must begin with exactly the messages sent before, the note
    // about the subagent included.
    expect(read().slice(0, before.length)).toEqual(before);
  });

  it('is ended when it hangs', async () => {
    // The command never returns, so the turn ends only if the sidecar stops waiting for it. The
    // one result is that of the Task call, made when the work began.
    expect(await begin(() => new Promise(() => {}))).toBe('agent_end');
    expect(details()).toMatchObject([{ status: 'running' }]);
  });

  it('can still be stopped, and the turn with it', async () => {
    // The agent's own turns end twice, after the Task call and after its answer. From then on only
    // the subagent keeps the whole going, and an abort must still reach it.
    const isLast = () =>
      sidecar.events.filter(({ event, parentToolCallId }) => {
        return event.type === 'turn_end' && !parentToolCallId;
      }).length === 2;
    const end = await begin(async () => {
      await sidecar.next('turn_end', isLast);
      await sidecar.call('agent.abort', { sessionId: 's' });
    });
    expect(end).toBe('error');
  });
});
