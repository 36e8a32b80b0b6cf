/*
 * Drives a running host-core through the records it keeps: settings, providers, plans, tasks
 * handed between sessions, queued prompts, project groups, scheduled tasks and the search. One
 * host and one data folder serve all the tests, so some checks of whole lists rely on no earlier
 * test having left something behind. Two tests end the host and start another on the same data, to
 * see what it makes of work that was cut off. Most steps go through host.call and are judged by
 * its answer; host.told shows what the host reported on its own.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { submissionText } from '#shared/chat';
import { record } from '#shared/values';
import { type HostCore, message, startHostCore, temporaryFolder } from '#test/host-core';

const folder = temporaryFolder();
/**
 * A real folder, because submitted plans are written into it as files.
 */
const project = join(folder.path, 'project');
/**
 * Replaced by the tests that restart the host; helpers read it when they are called.
 */
let host: HostCore;
beforeAll(async () => {
  mkdirSync(project);
  host = await startHostCore(join(folder.path, 'data'));
});
afterAll(async () => {
  await host.end();
  folder.remove();
});

/**
 * The given fields come last, so a test can replace the title or the project as well as add a
 * mode.
 */
const newSession = async (fields: object = {}) =>
  (await host.call('session.create', { title: 'Session', projectPath: project, ...fields }))
    .session;

// Each row has the method, its parameters, the error code and a piece of the message. An unknown
// method under "session." is UNSUPPORTED, while a wholly unknown name is METHOD_NOT_FOUND.
// "constructor" is a name that every plain object inherits, so a careless lookup would find
// something there. The id "../.." would lead out of the folder for scratch files if it became part
// of a path.
it.each([
  ['app.handshake', { protocolVersion: 10 }, 'PROTOCOL_MISMATCH', '11'],
  ['session.create', { mode: 'fast' }, 'INVALID_PARAMS', 'mode'],
  [
    'session.appendMessage',
    { sessionId: 's', message: { id: 'm' } },
    'INVALID_PARAMS',
    'message.role',
  ],
  ['session.vanish', {}, 'UNSUPPORTED', 'not available yet'],
  ['session.getScratchPath', { sessionId: '../..' }, 'INVALID_ARGUMENT', 'invalid session id'],
  ['nonsense.do', {}, 'METHOD_NOT_FOUND', 'nonsense.do'],
  ['constructor', {}, 'METHOD_NOT_FOUND', 'constructor'],
])('refuses %s %j with %s', async (method, params, errorCode, text) => {
  const refusal = host.request(method, params);
  // One promise is checked twice, for its code and for its text. That works because a rejected
  // promise stays rejected, and the request is sent only once.
  await expect(refusal).rejects.toMatchObject({ errorCode });
  await expect(refusal).rejects.toThrow(text);
});

it('goes on after a line that is no request', async () => {
  // Three lines arrive: broken JSON, valid JSON that is no request, and an empty one. None of them
  // may stop the reading, or the next call would get no answer.
  host.write('{"id": \n[]\n\n');
  expect(await host.call('app.health')).toEqual({ ok: true });
});

it('changes only the settings that are given, and keeps those it does not know', async () => {
  const speech = { transcribe: { providerId: 'p', modelId: 'm', protocol: 'x' } };
  // "ofAPlugin" is no setting that host-core knows. It has to survive the later changes all the
  // same.
  await host.request('settings.set', { theme: 'dark', ofAPlugin: { deep: [1] }, speech });
  expect(await host.call('settings.get')).toMatchObject({ speech });
  // Null takes a setting away, whereas one that is merely not given stays as it is.
  await host.call('settings.set', { speech: null });
  // The answer holds all settings and not just the changed one. The comparison is exact, so it
  // would fail if an earlier test had stored any.
  expect(await host.call('settings.set', { language: 'de' })).toEqual({
    theme: 'dark',
    language: 'de',
    ofAPlugin: { deep: [1] },
  });
});

it('keeps a provider with its image models until it is deleted, in the order of the user', async () => {
  const create = async (name: string) => {
    const input = { name, vendorKey: 'v', baseUrl: 'https://x.invalid', authKind: 'api_key' };
    const { provider } = await host.call('providers.create', {
      ...input,
      apiStyle: 'responses',
      models: [{ id: 'm', alias: 'M' }],
      secretValue: 'key',
    });
    return provider;
  };
  // The elements are awaited one after the other, so "First" is created before "Second". The
  // reordering below would prove nothing if that order were left to chance.
  const [first, second] = [await create('First'), await create('Second')];
  const { provider } = await host.call('providers.update', {
    id: first.id,
    enabled: false,
    secretValue: '',
  });
  // Apart from the two changed fields, the provider has to be just as it was when created, models
  // included.
  expect(provider).toEqual({ ...first, enabled: false, updatedAt: expect.any(String) });
  // The times are compared as text.
  expect(provider.updatedAt > first.updatedAt).toBe(true);
  // Only the second provider is named. It moves to the front, and the one not named follows
  // instead of being lost.
  const { providers } = await host.call('providers.reorder', { ids: [second.id] });
  expect(providers.map(({ name }) => name)).toEqual(['Second', 'First']);
  // The first provider was disabled above and is left out here.
  expect((await host.call('providers.list', { includeDisabled: false })).providers).toEqual([
    second,
  ]);

  // One image model for each provider, so that deleting the first provider concerns the first
  // entry alone.
  const images = [first, second].map(({ id: providerId }) => ({ providerId, modelId: 'image' }));
  const [imageGeneration] = images;
  await host.call('settings.set', { imageGeneration, imageGenerationModels: images });
  await host.call('providers.delete', { id: first.id });
  // Deleting a provider also clears what the settings say about it: the chosen image model becomes
  // null, and the list keeps only the second provider's entry.
  expect(await host.call('settings.get')).toMatchObject({
    imageGeneration: null,
    imageGenerationModels: images.slice(1),
  });
});

it('takes a plan from planning through its approval to its end', async () => {
  const { id: sessionId } = await newSession({ mode: 'plan' });
  // Turn and tool call are the same in each submission, so the proposals differ just by their ids.
  const submit = (title: string) =>
    host.call('plans.submit', {
      sessionId,
      turnId: 't',
      toolCallId: 'c',
      kind: 'plan',
      title,
      question: 'Go on?',
      plan: '# Steps',
    });
  // A decision has to name the proposal together with the session, turn and tool call it came
  // from.
  const answer = (proposalId: string) => ({ proposalId, sessionId, turnId: 't', toolCallId: 'c' });

  const elsewhere = join(project, '..', 'elsewhere');
  mkdirSync(elsewhere);
  // The folder for plans is a link that leads out of the project. The submission must be refused
  // before anything is written at the other end.
  symlinkSync(elsewhere, join(project, '.wexa'));
  await expect(submit('Away')).rejects.toMatchObject({ errorCode: 'PLAN_ARTIFACT_PATH_UNSAFE' });
  expect(readdirSync(elsewhere)).toEqual([]);
  // Removes the link itself and not the folder it leads to.
  rmSync(join(project, '.wexa'));

  const first = await submit('Tidy up!');
  const file = join(project, first.proposal.artifact.relativePath);
  expect(readFileSync(file, 'utf8')).toBe('# Steps');
  // While a proposal waits for its decision, neither a second one nor another mode for the session
  // is accepted.
  await expect(submit('Another')).rejects.toMatchObject({ errorCode: 'PLAN_ALREADY_PENDING' });
  await expect(
    host.call('session.configure', { id: sessionId, mode: 'agent' }),
  ).rejects.toMatchObject({ errorCode: 'PLAN_CONFIGURATION_BLOCKED' });
  // The file no longer holds what was submitted. Approving it would let a text run that is not the
  // one proposed.
  writeFileSync(file, '# Other steps');
  const approve = { action: 'approve', targetPermissionMode: 'auto' } as const;
  await expect(
    host.call('plans.resolve', { ...answer(first.proposal.id), ...approve }),
  ).rejects.toMatchObject({ errorCode: 'PLAN_ARTIFACT_HASH_MISMATCH' });
  // Everybody would wait for whoever writes to a pipe.
  rmSync(file);
  // A pipe has the expected path but is no ordinary file, so the host has to look at its kind
  // before it opens it.
  execFileSync('mkfifo', [file]);
  await expect(
    host.call('plans.resolve', { ...answer(first.proposal.id), ...approve }),
  ).rejects.toMatchObject({ errorCode: 'PLAN_ARTIFACT_NOT_READY' });
  // Rejecting works even though the file can't be read, so a spoiled plan does not block its
  // session for good.
  expect(
    await host.call('plans.resolve', { ...answer(first.proposal.id), action: 'reject' }),
  ).toMatchObject({ state: 'inactive', proposal: { status: 'rejected' } });

  // The rejection has ended the planning, so it has to be entered again before the next
  // submission.
  await host.call('plans.enter', { sessionId, kind: 'plan' });
  // The user chooses what comes after the plan while the agent still writes it.
  await host.call('session.configure', { id: sessionId, mode: 'agent' });
  // Choosing the mode "agent" during planning does not prevent the submission. The same title
  // gives version 2 and not a new plan.
  const second = await submit('Tidy up!');
  expect(second.proposal).toMatchObject({ version: 2, status: 'pending' });
  const { execution } = await host.call('plans.resolve', {
    ...answer(second.proposal.id),
    ...approve,
  });
  const executionId = execution?.id ?? '';
  // The approval does not start anything; it puts one execution into the queue for someone to
  // claim.
  expect(await host.call('plans.queuedExecutions')).toEqual({ executions: [execution] });
  await host.call('plans.claimExecution', { executionId });
  // An execution can be claimed once. A second claim must fail, or the plan might run twice.
  await expect(host.call('plans.claimExecution', { executionId })).rejects.toMatchObject({
    errorCode: 'PLAN_EXECUTION_ALREADY_CLAIMED',
  });
  // An approved plan runs without asking, in its own turn only.
  const run = (toolCallId: string) =>
    host.call('tools.execute', {
      sessionId,
      toolCallId,
      toolName: 'Bash',
      args: { command: 'echo done' },
    });
  // This turn begins after the claim and so runs under the "auto" of the approval, although the
  // session itself was never set to it.
  const { turnId } = await host.call('session.beginTurn', {
    sessionId,
    providerId: 'p',
    modelId: 'm',
  });
  expect(await run('approved')).toMatchObject({ isError: false });
  // Runs a tool that must wait for the user. It counts the requests made before, starts the tool
  // without awaiting it, waits for one request more, and then aborts, as nobody would ever answer.
  // The tool ends with an error for that reason.
  const asks = async (toolCallId: string) => {
    const before = host.told('permissions.request').length;
    const outcome = run(toolCallId);
    await vi.waitFor(() => expect(host.told('permissions.request')).toHaveLength(before + 1));
    await host.call('tools.abort', { sessionId });
    expect(await outcome).toMatchObject({ isError: true });
  };
  // The session says "ask" all along, and now the user wants it.
  await host.call('session.configure', { id: sessionId, permissionMode: 'ask' });
  // What the user sets during the turn outweighs the approval: the tool that just ran freely has
  // to ask now.
  await asks('held');
  await host.call('session.configure', { id: sessionId, permissionMode: 'auto' });
  // And the other way round, still in the same turn: "auto" from the user lets the tool run again.
  expect(await run('let go')).toMatchObject({ isError: false });
  await host.call('session.configure', { id: sessionId, permissionMode: 'ask' });
  await host.call('session.endTurn', { turnId, status: 'completed' });
  // With the turn over and the session at "ask", nothing is left of the approval.
  await asks('later');

  await host.call('plans.finishExecution', { executionId, status: 'completed' });
  // The first end counts. The state checked below stays "completed" although "interrupted" is
  // reported afterwards.
  await host.call('plans.finishExecution', { executionId, status: 'interrupted' });
  expect(await host.call('plans.pending', { sessionId })).toMatchObject({
    state: 'inactive',
    plans: [{ action: 'approve', executionState: 'completed' }],
  });
  // The whole story in order: submitted, rejected, planning again, submitted, approved, claimed,
  // finished. The refused calls and the second finish have told nothing. For an execution its own
  // state is taken, otherwise that of the planning.
  expect(
    host.told('plans.changed').map(({ state, executionState }) => executionState ?? state),
  ).toEqual([
    'awaiting_approval',
    'inactive',
    'planning',
    'awaiting_approval',
    'queued',
    'running',
    'completed',
  ]);
});

it('tells the agent in the result of its submission how the user decided', async () => {
  const { id: sessionId } = await newSession({ mode: 'plan' });
  const identity = { sessionId, turnId: 't', toolCallId: 'submission' };
  const { proposal } = await host.call('plans.submit', {
    ...identity,
    kind: 'plan',
    title: 'Too much',
    question: 'Go on?',
    plan: '# Steps',
  });
  // Stores the result of the submission as the agent's tool would. The text is made from the
  // proposal as it was first returned, still undecided, and so is out of date once the user has
  // decided.
  const store = () => {
    const toolResult = {
      content: [{ type: 'text', text: submissionText(proposal) }],
      details: { proposalId: proposal.id },
    };
    const row = message('submission', JSON.stringify(toolResult), { role: 'tool', toolResult });
    // With replace, the second call overwrites the row of the same id.
    return host.call('session.appendMessage', { sessionId, message: row, replace: true });
  };
  // Reads what the agent would be given as its context, which may differ from what was stored.
  const known = async () => {
    const { messages } = await host.call('session.context', { sessionId });
    return record(messages[0]?.toolResult)?.content;
  };
  const rejected = [{ type: 'text', text: expect.stringContaining('rejected') }];
  await store();
  expect(await known()).toMatchObject([{ text: expect.stringContaining('decides now') }]);
  await host.call('plans.resolve', { ...identity, proposalId: proposal.id, action: 'reject' });
  // Nobody has stored the row again since the decision, so the host itself has brought the text up
  // to date.
  expect(await known()).toEqual(rejected);
  // One that was held up on its way still says what was true when it was sent.
  await store();
  // The late row carries the undecided text again, but the decision has to win.
  expect(await known()).toEqual(rejected);
});

it('carries a task to another session, and its result back', async () => {
  // The session may do more than the task is allowed below, "accept-edits" against "ask". That
  // makes it visible which of the two the notice takes over.
  const source = await newSession({ permissionMode: 'accept-edits' });
  const request = {
    pluginId: 'plugin',
    sourceSessionId: source.id,
    content: 'Count the files',
    idempotencyKey: 'once',
    notifyOnCompletion: true,
    permissionMode: 'ask' as const,
  };
  const { message: task } = await host.call('session.collaboration.spawn', request);
  // The same request with the same key gives the task that exists already, so a repeated call does
  // not spawn a second session.
  expect((await host.call('session.collaboration.spawn', request)).message.id).toBe(task.id);
  // The key is taken for another content, and answering with the old task would hide that.
  await expect(
    host.call('session.collaboration.spawn', { ...request, content: 'Other' }),
  ).rejects.toMatchObject({ errorCode: 'IDEMPOTENCY_CONFLICT' });

  const sessionId = task.targetSessionId;
  // sessionMessageId ties the turn to the task, which is how the end of the turn can become the
  // task's result.
  const begin = () =>
    host.call('session.beginTurn', {
      sessionId,
      providerId: 'p',
      modelId: 'm',
      sessionMessageId: task.id,
    });
  const { turnId } = await begin();
  const reply = message('a1', 'There are 7.', { role: 'assistant' });
  await host.call('session.appendMessage', { sessionId, turnId, message: reply });
  await host.call('session.endTurn', { turnId, status: 'completed' });
  // The task has been worked on, so no second turn may begin for it.
  await expect(begin()).rejects.toMatchObject({ errorCode: 'CONFLICT' });
  // A desktop that ends here never says what came of the task; its turn tells.
  await host.end();
  host = await startHostCore(join(folder.path, 'data'));
  // The recovery finds a task without a reported outcome and takes it from the finished turn.
  await host.call('session.recoverInflightMessages');
  // Nothing is left to settle, which shows that the recovery has done it and that the notice won't
  // come twice.
  expect(await host.call('session.collaboration.settle', { turnId })).toEqual({ settled: 0 });

  expect(await host.call('session.collaboration.status', { sessionId })).toMatchObject({
    status: 'completed',
    createdBySession: { sessionId: source.id, available: true },
    result: { text: 'There are 7.' },
  });
  const { messages } = await host.call('session.collaboration.pending');
  expect(messages).toMatchObject([
    {
      kind: 'completion',
      targetSessionId: source.id,
      replyToMessageId: task.id,
      // Whoever asked for the task may not have its notice do more.
      permissionMode: 'ask',
    },
  ]);
  expect(messages[0]?.content).toContain('There are 7.');
  // Taking the notice back also clears the way for the next test, which compares the pending
  // notices of the whole host.
  expect(
    await host.call('session.collaboration.cancel', {
      sessionId: source.id,
      messageId: messages[0]?.id,
    }),
  ).toMatchObject({ messageIds: [messages[0]?.id], runningTurnIds: [] });
});

it('tells once how a task has ended that was cut off, deleted or refused', async () => {
  const source = await newSession();
  // Spawns a task for the same source each time. The content serves as the key, so different
  // contents give different tasks, and it appears in the notice by which the task is recognised.
  const send = async (content: string) => {
    const { message: task } = await host.call('session.collaboration.spawn', {
      pluginId: 'plugin',
      sourceSessionId: source.id,
      content,
      idempotencyKey: content,
      notifyOnCompletion: true,
    });
    const { id: sessionMessageId, targetSessionId: sessionId } = task;
    const turn = { sessionId, providerId: 'p', modelId: 'm', sessionMessageId };
    return { ...task, begin: async () => (await host.call('session.beginTurn', turn)).turnId };
  };
  // Pending messages can be of other kinds; those yield an empty list, which flatMap drops.
  const notices = async () => {
    const { messages } = await host.call('session.collaboration.pending');
    return messages.flatMap(({ kind, content }) => (kind === 'completion' ? content : []));
  };

  // Two turns are running when the host ends, and only one of them will be named as still going
  // on.
  const turnId = await (await send('Cut off')).begin();
  const goingOn = await (await send('Going on')).begin();
  await host.end();
  host = await startHostCore(join(folder.path, 'data'));
  // The turn in runningTurns is spared. The other counts as interrupted, so there is a notice for
  // "Cut off" and none for "Going on".
  await host.call('session.recoverInflightMessages', { runningTurns: [goingOn] });
  expect(await notices()).toEqual([expect.stringMatching(/"Cut off".*: interrupted\.$/)]);
  // A desktop that outlived host-core knows better.
  await host.call('session.endTurn', { turnId, status: 'completed' });
  await host.call('session.collaboration.settle', { turnId });
  // The better knowledge replaces the notice that says "interrupted"; it does not add a second
  // one.
  expect(await notices()).toEqual([expect.stringMatching(/"Cut off".*: completed\.$/)]);

  // The task goes with its session before it has begun, and whoever asked for it still has to hear
  // of that.
  await host.call('session.delete', { id: (await send('Deleted')).targetSessionId });
  expect(await notices()).toEqual([
    expect.stringContaining('"Cut off"'),
    expect.stringMatching(/"Deleted".*: interrupted\.\s+The session was deleted\.$/),
  ]);

  const { id: removed, targetSessionId: sessionId } = await send('Removed');
  // This task never began a turn either. Its notice says "cancelled" and not "interrupted".
  await host.call('session.collaboration.cancel', { sessionId, messageId: removed });
  expect((await notices()).at(-1)).toMatch(/"Removed".*: cancelled\.\s+The user took it back\.$/);

  const failing = await send('Failed');
  const failed = { sessionId: failing.targetSessionId, turnId: await failing.begin() };
  const overload = { code: 'PROVIDER_ERROR', message: 'The model is overloaded' };
  // The reply has no text, so the notice has to take its reason from the error of the message.
  const reply = message('a1', '', { role: 'assistant', status: 'error', error: overload });
  await host.call('session.appendMessage', { ...failed, message: reply });
  await host.call('session.endTurn', { ...failed, status: 'error', errorCode: overload.code });
  await host.call('session.collaboration.settle', failed);
  expect((await notices()).at(-1)).toMatch(/"Failed".*: failed\.\s+The model is overloaded$/);

  // A session must not begin anew what the user has stopped.
  const stopping = await send('Stopped');
  const stopped = { sessionId: stopping.targetSessionId, turnId: await stopping.begin() };
  const begun = message('a2', 'I begin.', { role: 'assistant', status: 'aborted' });
  await host.call('session.appendMessage', { ...stopped, message: begun });
  await host.call('session.endTurn', { ...stopped, status: 'aborted', errorCode: 'TURN_ABORTED' });
  await host.call('session.collaboration.settle', stopped);
  // The notice says who stopped the task, and then adds what the agent had written by then.
  expect((await notices()).at(-1)).toMatch(/: interrupted\.\s+The user stopped it\.\s+I begin\.$/);

  // The part before the colon is a code. The notice is expected to give only the words after it.
  const error = 'AGENT_BUSY: The queue is full';
  await host.call('session.collaboration.fail', { messageId: (await send('Late')).id, error });
  expect((await notices()).at(-1)).toMatch(/"Late".*: failed\.\s+The queue is full$/);

  const { id: messageId } = await send('Refused');
  // isKnown marks a failure that the source has heard of already, so no notice is made for it.
  const refusal = { messageId, error, isKnown: true };
  expect(await host.call('session.collaboration.fail', refusal)).toEqual({ ok: true });
  // Six are left: Cut off, Deleted, Removed, Failed, Stopped and Late. "Refused" adds none, and
  // "Going on" has not ended.
  expect(await notices()).toHaveLength(6);
  await host.call('session.delete', { id: source.id });
});

it('delivers promoted prompts first, sorts the others on request, and lets go what is said', async () => {
  const { id: sessionId } = await newSession();
  const entry = { sessionId, principal: { subject: 'desktop' }, inputHash: 'h' };
  for (const id of ['a', 'b', 'c', 'd']) {
    await host.call('session.queuePush', { ...entry, id, content: id });
  }
  // Promoted entries line up in the order of their promotion: d before c, both ahead of a and b.
  await host.call('session.queuePrioritize', { id: 'd' });
  await host.call('session.queuePrioritize', { id: 'c' });
  // Only entries that were not promoted are sorted here. The first step takes b past a; the second
  // would take it past the promoted c, so nothing moves.
  expect(await host.call('session.queueReorder', { id: 'b', direction: 'up' })).toEqual({
    moved: true,
  });
  expect(await host.call('session.queueReorder', { id: 'b', direction: 'up' })).toEqual({
    moved: false,
  });
  const { entries } = await host.call('session.queueList', { sessionId });
  expect(entries.map(({ id }) => id)).toEqual(['d', 'c', 'b', 'a']);
  expect(entries[0]).toMatchObject({ ...entry, priority: 1 });

  // The prompt has become a message of the session, and in the same call its entry leaves the
  // queue.
  await host.call('session.appendMessage', { sessionId, message: message('m'), queuedId: 'd' });
  const { entries: left } = await host.call('session.queueList', { sessionId });
  expect(left.map(({ id }) => id)).toEqual(['c', 'b', 'a']);
  // c loses its promotion but stays in front, giving c, b, a. Moving a up by one then makes it c,
  // a, b.
  await host.call('session.queueDemote', { id: 'c' });
  await host.call('session.queueReorder', { id: 'a', direction: 'up' });
  const { entries: sorted } = await host.call('session.queueList', { sessionId });
  expect(sorted.map(({ id }) => id)).toEqual(['c', 'a', 'b']);
  expect(sorted[0]).not.toHaveProperty('priority');
});

it('lets a folder belong to one group, and removes a project only while it rests', async () => {
  // One path ends with a slash and one does not; both are stored without it.
  const folders = ['/work/app', '/work/lib/'];
  const { group } = await host.call('project.group.create', { name: 'App', folders });
  expect(group).toMatchObject({
    primaryPath: '/work/app',
    roots: [{ name: 'app' }, { path: '/work/lib', position: 1 }],
  });
  // The folder is the same one without its slash, so it has to be recognised as taken.
  await expect(
    host.call('project.group.create', { name: 'Other', folders: ['/work/lib'] }),
  ).rejects.toThrow(/^folder already belongs to a project group: /);
  // The second entry holds nothing but a space and must not get into the context below.
  await host.call('project.group.memory.set', {
    groupId: group.id,
    entries: [
      { id: '1', title: 'Style', content: 'Two spaces' },
      { id: '2', title: 'Empty', content: ' ' },
    ],
  });
  // Asked for by its second folder, the group still gives all its roots and the shared memory. An
  // entry becomes its title and its content on separate lines.
  expect(await host.call('project.group.context', { path: '/work/lib' })).toEqual({
    context: {
      roots: [{ path: '/work/app' }, { path: '/work/lib' }],
      memory: {
        content: 'Style\nTwo spaces',
        entries: [{ id: '1', title: 'Style', content: 'Two spaces' }],
      },
    },
  });

  const { id: sessionId } = await newSession({ projectPath: '/work/app' });
  const { turnId } = await host.call('session.beginTurn', {
    sessionId,
    providerId: 'p',
    modelId: 'm',
  });
  // The slash at the end must not keep the project from being found.
  const remove = () => host.call('projects.remove', { path: '/work/app/' });
  // A turn is running in one of the project's sessions. Once it has ended, the same call succeeds.
  await expect(remove()).rejects.toMatchObject({ errorCode: 'CONFLICT' });
  await host.call('session.endTurn', { turnId, status: 'completed' });
  expect(await remove()).toEqual({ removed: true, sessionsRemoved: 1 });
  expect(await host.call('session.get', { id: sessionId })).toEqual({});
  // The group goes with the project, although it had a second folder.
  expect(await host.call('project.groups.list')).toEqual({ groups: [] });
});

it('goes on remembering what it knows of folders that become a group', async () => {
  const entry = (id: string, content: string) => ({ id, title: '', content });
  // Stores the memory as entries, while the first folder below gets it as plain content. The group
  // has to take in both forms.
  const remember = (path: string, content: string) =>
    host.call('project.memory.set', { path, entries: [entry(path, content)] });
  await host.call('project.memory.set', { path: '/work/tides', content: 'High at noon' });
  await remember('/work/charts', 'In metres');
  await remember('/work/boats', 'Two masts');

  const name = 'Tides';
  const folders = ['/work/tides/', '/work/harbour'];
  const { group } = await host.call('project.group.create', { name, folders });
  const groupId = group.id;
  const read = async () =>
    (await host.call('project.group.memory.get', { groupId })).memory.content;
  expect(await read()).toBe('High at noon');
  const all = [...folders, '/work/charts', '/work/boats'];
  // Folders join, leave and join again. Their memory comes in with the first round, stays when
  // they leave, and is not added a second time when they return. So the content is the same after
  // each round.
  for (const paths of [all, folders, all]) {
    await host.call('project.group.update', { groupId, name, folders: paths });
    expect(await read()).toBe('High at noon\n\nIn metres\n\nTwo masts');
  }
});

it('lets the tasks of a deleted project rest', async () => {
  const task = { title: 'Look', prompt: 'Look', cadence: 'hourly' } as const;
  const create = (workspacePath: string) =>
    host.call('scheduled.create', { ...task, workspacePath });
  // The task names the folder with a slash, the project is created without one, and they still
  // belong together.
  const { task: gone } = await create('/work/gone/');
  const { task: other } = await create('/work/other');
  await host.call('projects.create', { path: '/work/gone' });
  await host.call('projects.remove', { path: '/work/gone' });
  const { tasks } = await host.call('scheduled.list');
  // A task without nextRunAt is not going to run by itself.
  const planned = tasks.filter(({ nextRunAt }) => nextRunAt !== undefined).map(({ id }) => id);
  // The other task shows that removing a project leaves the tasks of other folders on their
  // schedule.
  expect(planned).toContain(other.id);
  expect(planned).not.toContain(gone.id);
  for (const { id } of [gone, other]) await host.call('scheduled.delete', { id });
});

it('lists sessions by their ids, those that there are', async () => {
  const [first, second] = [await newSession(), await newSession()];
  // The id that nobody has is left out and does not make the call fail.
  const { sessions } = await host.call('session.list', { ids: [first.id, 'gone', second.id] });
  // Both sides are sorted, as the order of the answer is not what is checked here.
  expect(sessions.map(({ id }) => id).toSorted()).toEqual([first.id, second.id].toSorted());
});

it('finds the sessions of a project by the name that its user has given it', async () => {
  const { id } = await newSession({ projectPath: '/work/recipes' });
  const hits = async (query: string) => (await host.call('search.sessions', { query })).hits;
  // From now on the sessions of the folder appear under the name of the group.
  const { group } = await host.call('project.group.create', {
    name: 'Kitchen wall',
    folders: ['/work/recipes'],
  });
  const found = { session: { id }, projectName: 'Kitchen wall' };
  expect(await hits('kitchen')).toMatchObject([found]);
  // The search has to follow a new name at once: the old one finds nothing any more.
  await host.call('project.group.rename', { groupId: group.id, name: 'Pantry' });
  expect(await hits('kitchen')).toEqual([]);
  expect(await hits('pantry')).toMatchObject([{ projectName: 'Pantry' }]);

  // The folder leaves the group. Its session is then found by the name of the folder again, and no
  // longer by the group's.
  const rest = { groupId: group.id, name: 'Pantry', folders: ['/work/shelves'] };
  await host.call('project.group.update', rest);
  expect(await hits('pantry')).toEqual([]);
  expect(await hits('recipes')).toMatchObject([{ session: { id }, projectName: 'recipes' }]);
});

it('finds words in titles and messages, newest session first, page by page', async () => {
  // The sessions 0, 2 and 4 have the Chinese text, 1 and 3 the English one, and 4 has "Quokka" in
  // its title. Searching for "quokk" therefore finds 4, 3 and 1, in this order.
  for (let index = 0; index < 5; index += 1) {
    const { id: sessionId } = await newSession({ title: index === 4 ? 'Quokka notes' : 'Plain' });
    const content = index % 2 ? 'Where do quokkas live?' : '短尾矮袋鼠在哪里生活';
    await host.call('session.appendMessage', { sessionId, message: message('u1', content) });
  }
  const search = (query: string, offset = 0) =>
    host.call('search.sessions', { query, offset, limit: 2 });

  // Capitals and a piece of a word have to do. The newest session matches by its title alone,
  // hence no message is counted for it.
  const first = await search('QUOKK');
  expect(first.hits).toMatchObject([
    { metadataMatch: true, messageCount: 0, projectName: 'project' },
    { messageCount: 1, matches: [{ messageId: 'u1', snippet: 'Where do quokkas live?' }] },
  ]);
  expect(first.nextOffset).toBe(2);
  // The third and last hit. Null says that no further page follows.
  expect(await search('quokk', 2)).toMatchObject({ hits: [{}], nextOffset: null });
  // Chinese has no spaces between words, so a piece from the middle of the text has to be found.
  // Three sessions contain it, and the page holds two.
  expect((await search('矮袋鼠')).hits).toHaveLength(2);
  // The same characters in another order are a different text and must not match.
  expect((await search('鼠袋')).hits).toHaveLength(0);
  // A quotation mark, OR and an asterisk have a meaning in many query languages. Here they must
  // not make the search fail.
  expect(await search('" OR *')).toMatchObject({ nextOffset: null });

  const found = first.hits[1]?.session.id ?? '';
  // The second hit matched by its message. Once the messages are replaced by none, the search must
  // forget their words, too.
  await host.call('session.replaceMessages', { sessionId: found, messages: [] });
  expect((await search('live')).hits.map(({ session }) => session.id)).not.toContain(found);
});
