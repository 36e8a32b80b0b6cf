/*
 * Follows planning through the sidecar: how it begins and ends, which tools may run meanwhile, and
 * what becomes of a plan that is submitted, refused or approved. The host's side is played by
 * handlers for `plans.enter` and `plans.submit`, set again before each test; a test that needs
 * another answer replaces one before it prompts. The model's answers are scripted in the order of
 * its requests. After the end of a turn, the tests compare the events, the calls to the host and
 * the bodies of the requests.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { PlanExecution } from '#shared/chat';
import { callsTools, says } from '#test/scripted-model';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

let sidecar: SidecarUnderTest;
const artifact = { relativePath: 'plans/door.md', sha256: 'aa', sizeBytes: 3 };
const project = { projectPath: '/tmp' };
const plan = { title: 'A door', question: 'Build the door?', plan: '1. Saw' };

beforeAll(async () => {
  sidecar = await startSidecar();
});
afterAll(() => sidecar.stop());
beforeEach(async () => {
  await sidecar.reset();
  // Edit has a working handler, so when it fails in a test, the mode has kept it from running.
  sidecar.tools({ Read: () => 'x', Edit: () => 'y' });
  sidecar.host['plans.enter'] = ({ kind }) => ({ state: 'planning', kind });
  sidecar.host['plans.submit'] = (params) => ({
    proposal: { ...params, id: 'proposal', status: 'pending', version: 1, artifact },
    state: 'awaiting_approval',
  });
});

it('plans on its own account, submits, and leaves the word to the user', async () => {
  sidecar.model.script(
    callsTools({ name: 'EnterPlan' }),
    callsTools({ name: 'Read' }, { name: 'Edit' }, { name: 'GenerateImages' }),
    callsTools({ name: 'SubmitPlan', args: plan }),
    says('Never said'),
  );
  const desktopTools = ['BrowserPreview', 'GenerateImages'];
  await sidecar.prompt('Build a door', { ...project, desktopTools });
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });

  // Another list of tools or other instructions would cost the whole conversation once more.
  const [first, second] = sidecar.model.calls.map(({ body }) => body);
  expect(second?.tools).toEqual(first?.tools);
  // The first request held two messages, the instructions and the prompt; the second must begin
  // with the very same two.
  expect(second?.messages.slice(0, 2)).toEqual(first?.messages);
  // In the order of the calls: EnterPlan, Read, Edit, GenerateImages, SubmitPlan. Both tools that
  // would change or make something fail once planning has begun.
  expect(sidecar.all('tool_end').map(({ isError }) => isError)).toEqual([
    false,
    false,
    true,
    true,
    false,
  ]);
  const calls = sidecar.asked.filter(({ method }) => method === 'tools.execute');
  // The lists must be equally long to match, so this also shows that Edit never reached the host.
  expect(calls).toMatchObject([{ params: { toolName: 'Read', mode: 'plan' } }]);
  const submit = sidecar.all('tool_start').at(-1);
  expect(sidecar.asked.find(({ method }) => method === 'plans.submit')?.params).toEqual({
    sessionId: 's',
    turnId: 'turn-1',
    toolCallId: submit?.toolCallId,
    kind: 'plan',
    ...plan,
  });
  expect(sidecar.all('planning_state')).toMatchObject([
    { state: 'planning', kind: 'plan' },
    { state: 'awaiting_approval', proposalId: 'proposal', title: 'A door', artifact, version: 1 },
  ]);
  // The fourth answer is never asked for, because a submitted plan ends the turn.
  expect(sidecar.model.calls).toHaveLength(3);
});

it('says when planning begins and when it is over, and lets subagents change nothing meanwhile', async () => {
  const subagents = ['scout', 'fixer'].map((name) => ({
    name,
    description: name,
    prompt: `You are ${name}.`,
    tools: name === 'fixer' ? ['Read', 'Edit'] : ['Read'],
  }));
  const asks = (agent: string) => ({ name: 'Task', args: { agent, description: 'x', task: 'Go' } });
  // The scout draws from the same script as the agent. The fixer is refused without a request of
  // its own, so the third answer, "Looked.", goes to the scout, and `calls[2]` below is its
  // request.
  sidecar.model.script(
    callsTools(asks('fixer')),
    callsTools(asks('scout')),
    says('Looked.'),
    says('It can be done.'),
    says('Done.'),
  );
  await sidecar.prompt('Build a door', { ...project, subagents, mode: 'plan' });
  await sidecar.ended();
  expect(sidecar.all('tool_end').map(({ isError }) => isError)).toEqual([true, false]);
  expect(sidecar.model.calls[2]?.body.messages[0]?.content).toMatch(/is planning\. Change nothing/);
  // This prompt has no `mode`, and that is how the sidecar learns that the planning is over.
  await sidecar.prompt('Then do it', { ...project, subagents });
  await sidecar.ended();
  // The last request carries the whole conversation, so it also shows that the note on the first
  // prompt is still there after the mode has changed.
  const said = sidecar.model.calls.at(-1)?.body.messages.filter(({ role }) => role === 'user');
  expect(said?.map(({ content }) => content)).toEqual([
    expect.stringMatching(/^Build a door\n\n\[You are planning now\./),
    // A question can follow as well, so this must not be an order.
    expect.stringMatching(/^Then do it\n\n\[The planning is over: you may /),
  ]);
});

it('says once that planning begins, and also when it is over, where the model began it', async () => {
  // The model enters planning by its own call, so it needs no note when the second prompt comes
  // with `mode: 'plan'`. Only the third prompt, without a mode, gets one.
  sidecar.model.script(callsTools({ name: 'EnterPlan' }), says('Of which wood?'), says('A plan?'));
  await sidecar.prompt('Build a door', project);
  await sidecar.ended();
  await sidecar.prompt('Oak', { ...project, mode: 'plan' });
  await sidecar.ended();
  await sidecar.prompt('Simply do it', project);
  await sidecar.ended();
  const said = sidecar.model.calls.at(-1)?.body.messages.filter(({ role }) => role === 'user');
  expect(said?.map(({ content }) => content)).toEqual([
    'Build a door',
    'Oak',
    expect.stringMatching(/^Simply do it\n\n\[The planning is over/),
  ]);
});

it('tells the model what became of its plan', async () => {
  sidecar.model.script(callsTools({ name: 'SubmitPlan', args: plan }), says('As you like.'));
  await sidecar.prompt('Build a door', { ...project, mode: 'plan' });
  await sidecar.ended();
  const [{ toolCallId } = {}] = sidecar.all('tool_start');
  const proposal = { sessionId: 's', toolCallId, status: 'rejected', artifact };
  const params = { method: 'plans.changed', params: { sessionId: 's', proposal } };
  // A notification has no `id`, so no response can be awaited. It has to be sent before the next
  // prompt, whose request is to show the outcome.
  sidecar.write(JSON.stringify({ jsonrpc: '2.0', method: 'host.notification', params }));
  await sidecar.prompt('That is too much', project);
  await sidecar.ended();
  // The outcome is found in the result of the SubmitPlan call, not in a message of its own.
  const result = sidecar.model.calls[1]?.body.messages.find(({ role }) => role === 'tool');
  expect(result?.content).toContain('The user has rejected it.');
});

it('tells the model why a plan was not taken, and lets it go on', async () => {
  // The host's `errorCode` must come through to the result of the tool. Unlike a plan that was
  // taken, this one doesn't end the turn, so the model gets to say "Too long."
  sidecar.host['plans.submit'] = () => {
    throw Object.assign(new Error('a plan has at most 512 KiB'), {
      errorCode: 'PLAN_MARKDOWN_TOO_LARGE',
    });
  };
  sidecar.model.script(callsTools({ name: 'SubmitGoal', args: plan }), says('Too long.'));
  await sidecar.prompt('Build a door', { ...project, mode: 'goal' });
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
  expect(sidecar.all('tool_end')).toMatchObject([
    { isError: true, result: { errorCode: 'PLAN_MARKDOWN_TOO_LARGE' } },
  ]);
});

it('carries out an approved plan, and leaves it to host-core what that may do', async () => {
  const execution: PlanExecution = {
    ...plan,
    id: 'execution',
    proposalId: 'proposal',
    sessionId: 's',
    kind: 'plan',
    artifact,
    targetPermissionMode: 'accept-edits',
    state: 'running',
  };
  sidecar.model.script(callsTools({ name: 'Edit' }), says('Built.'));
  // The turn has an id of its own, and `ended` has to be given the same one.
  const launch = { ...sidecar.launch(project), turnId: 'turn-x', execution };
  expect(await sidecar.call('agent.executeApprovedPlan', launch)).toEqual({ accepted: true });
  expect(await sidecar.ended('turn-x')).toEqual({ type: 'agent_end' });
  expect(sidecar.model.calls[0]?.body.messages.at(-1)?.content).toContain('1. Saw');
  const call = sidecar.asked.find(({ method }) => method === 'tools.execute');
  expect(call?.params).toMatchObject({ mode: 'agent' });
  // The execution names `accept-edits`, but the sidecar passes no permission mode on with the
  // call.
  expect(call?.params.permissionMode).toBeUndefined();
});

it('runs only the harmless actions of a plugin while planning', async () => {
  const parameters = { type: 'object' };
  const pluginTools = [
    { name: 'plugin_db', description: 'Queries', parameters, planSafeActions: ['list'] },
    { name: 'plugin_mail', description: 'Sends', parameters },
    { name: 'mcp_docs', description: 'Finds', parameters },
  ];
  // Whether a call may run depends on its `action`: "drop" isn't among the `planSafeActions` and
  // fails, "list" is and runs. `plugin_mail` names no such actions, so it is refused altogether.
  const call = (action: string) => callsTools({ name: 'plugin_db', args: { action } });
  sidecar.tools({ plugin_db: () => 'a, b' });
  sidecar.model.script(
    call('drop'),
    callsTools({ name: 'plugin_mail' }),
    call('list'),
    says('a and b'),
  );
  await sidecar.prompt('What is there?', { ...project, mode: 'plan', pluginTools });
  await sidecar.ended();
  expect(sidecar.all('tool_end').map(({ isError }) => isError)).toEqual([true, true, false]);
  const calls = sidecar.asked.filter(({ method }) => method === 'tools.execute');
  // One call reaches the host, and it goes there with the mode `goal`, although the prompt said
  // `plan`.
  expect(calls).toMatchObject([{ params: { args: { action: 'list' }, mode: 'goal' } }]);
});
