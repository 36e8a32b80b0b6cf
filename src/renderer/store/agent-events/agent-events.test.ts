/*
 * Sends agent events to a simulated page and checks the store, the transcripts and the requests
 * that result. The first test starts from a bare page; the others go through openPage, which
 * leaves session "s" on screen and "other" off it. Animation frames are held back there, so
 * streamed text shows only after a draw or once another kind of event pushes it out. Work that the
 * handlers start without awaiting is checked with vi.waitFor.
 */
import { describe, expect, it, vi } from 'vitest';
import type { AgentEvent, PlanProposal, ToolPermissionRequest } from '#shared/chat';
import { createPage, message, session } from '#test/page-store';

/** The frames of a page: nothing is drawn until `draw` is called. */
function holdFrames() {
  // Callbacks are kept under the id handed to the caller, so that cancelling a frame really takes
  // it out.
  const waiting = new Map<number, () => void>();
  let count = 0;
  vi.stubGlobal('requestAnimationFrame', (callback: () => void) => {
    count += 1;
    waiting.set(count, callback);
    return count;
  });
  vi.stubGlobal('cancelAnimationFrame', (frame: number) => waiting.delete(frame));
  return {
    draw() {
      // Copied and cleared before anything runs, so a frame requested during the draw waits for
      // the next one. The count returned tells how many callbacks were due.
      const frames = [...waiting.values()];
      waiting.clear();
      for (const frame of frames) frame();
      return frames.length;
    },
  };
}

/** A page that shows one session of two. */
async function openPage(...[script]: Parameters<typeof createPage>) {
  const page = createPage(script);
  // Has to be in place before the first streamed event, because the batcher looks for
  // requestAnimationFrame whenever it schedules a flush.
  const frames = holdFrames();
  await page.list(session('s', { title: 'Mine' }), session('other'));
  page.transcripts.set('other', [message('old')]);
  // Selecting "other" first and "s" last means both have been opened, while "s" is the active one
  // with an empty transcript.
  await page.state().selectSession('other');
  await page.state().selectSession('s');
  return { ...page, ...frames };
}

/**
 * The message itself is empty, and the text travels in deltaText. Further fields, such as
 * resetText, come in through the last parameter.
 */
const delta = (id: string, deltaText: string, more: object = {}): AgentEvent => ({
  type: 'message_update',
  stream: 'delta',
  message: message(id, 'assistant', { content: '', status: 'streaming' }),
  deltaText,
  ...more,
});
const started = (toolCallId: string): AgentEvent => ({
  type: 'tool_start',
  toolCallId,
  toolName: 'Bash',
  args: { command: 'ls' },
});
/**
 * The kind "goal" matters: the tests below expect the session to take its mode from it.
 */
const pendingPlan = {
  id: 'plan',
  sessionId: 's',
  status: 'pending',
  kind: 'goal',
  artifact: { relativePath: 'plan.md' },
  updatedAt: '2026-01-01T00:00:00Z',
} as PlanProposal;

it('lists a session that somebody else has made once it acts', async () => {
  const page = createPage();
  await page.state().bootstrap();
  const projectPath = '/closed';
  // Answers with the new session only after bootstrap, so the page does not know it when its first
  // event arrives.
  page.script.sessionList = () => ({ sessions: [session('scheduled', { projectPath })] });
  const before = page.sent('sessionList').length;
  page.tell('scheduled', { type: 'agent_start' });
  // Arrives while the refresh is still under way and must not start a second one. The same holds
  // for the event after the session is listed, hence one request more than before.
  page.tell('scheduled', { type: 'turn_start' });
  await vi.waitFor(() => expect(page.state().sessions).toMatchObject([{ id: 'scheduled' }]));
  page.tell('scheduled', { type: 'turn_start' });
  expect(page.sent('sessionList')).toHaveLength(before + 1);
  // The project becomes open although the user never opened it, because the refresh asks to reveal
  // projects.
  await vi.waitFor(() => expect(page.state().openProjectPaths).toEqual([projectPath]));
});

describe('a reply', () => {
  it('that streams in many pieces changes the page once a frame', async () => {
    const page = await openPage();
    page.tell('s', { type: 'message_start', message: message('u', 'user') });
    const [prompt] = page.state().messages;
    const changed = vi.fn();
    page.store.subscribe(changed);
    // resetText drops "gone", then "a" and "b" are joined to "ab". Message "n" has a key of its
    // own, so two values wait for the same frame.
    page.tell('s', delta('m', 'gone'));
    page.tell('s', delta('m', 'a', { resetText: true }));
    page.tell('s', delta('m', 'b'));
    page.tell('s', delta('n', 'c'));
    expect(changed).not.toHaveBeenCalled();
    // Four deltas have asked for a single frame, and the store reports a single change.
    expect(page.draw()).toBe(1);
    expect(changed).toHaveBeenCalledOnce();
    expect(page.state().messages.map(({ content }) => content)).toEqual(['u says', 'ab', 'c']);
    // The untouched row has to stay the very same object, not merely an equal one.
    expect(page.state().messages[0]).toBe(prompt);
  });

  it('is whole before anything that follows it', async () => {
    const page = await openPage();
    page.tell('s', delta('m', 'so far'));
    // The start of a tool is no streamed piece, so it flushes the text before it is applied
    // itself.
    page.tell('s', started('call'));
    expect(page.state().messages.map(({ id }) => id)).toEqual(['m', 'call']);
    // Flushing has cancelled the waiting frame, so nothing is left to draw.
    expect(page.draw()).toBe(0);
  });

  it('grows also while its session is off screen', async () => {
    const page = await openPage();
    page.tell('other', delta('m', 'hi'));
    page.draw();
    // The text for "other" must not leak into the session on screen.
    expect(page.state().messages).toEqual([]);
    await page.state().selectSession('other');
    expect(page.state().messages.map(({ content }) => content)).toEqual(['old says', 'hi']);
  });
});

it('puts a prompt that had to wait for another where it is answered', async () => {
  const page = await openPage();
  const sent = message('sent', 'user');
  // The prompt "sent" is already on the page when "queued" begins before it. Its own message_start
  // then has to move it below "a1" instead of adding it a second time.
  page.store.setState({ messages: [sent] });
  for (const [prompt, reply] of [
    [message('queued', 'user'), 'a1'],
    [sent, 'a2'],
  ] as const) {
    page.tell('s', { type: 'message_start', message: prompt });
    page.tell('s', { type: 'message_end', message: message(reply) });
  }
  expect(page.state().messages.map(({ id }) => id)).toEqual(['queued', 'a1', 'sent', 'a2']);
});

it('shows a call that still runs before those that the same reply made after it', async () => {
  const page = await openPage();
  // The call in place 1 has ended before the one in place 0 starts. Sorting by arrival would put
  // "slow" last.
  const ended = { ...message('quick', 'tool'), toolCallId: 'quick', callPlace: 1 };
  page.store.setState({ messages: [message('m'), ended] });
  page.tell('s', { ...started('slow'), callPlace: 0 } as AgentEvent);
  expect(page.state().messages.map(({ id }) => id)).toEqual(['m', 'slow', 'quick']);
});

it('keeps a tool call together from its start to its end', async () => {
  const page = await openPage();
  // The time of the start is compared with that of the end: 3000 less 1000 gives the 2000 ms
  // expected below.
  page.tell('s', started('call'), { ts: 1000 });
  page.tell('s', { type: 'tool_update', toolCallId: 'call', partialResult: { lines: 1 } });
  page.draw();
  expect(page.state().messages[0]).toMatchObject({
    toolStatus: 'running',
    content: '{\n  "lines": 1\n}',
  });
  const request = { requestId: 'r', toolCallId: 'call' } as never;
  // The request carries a time 1.5 seconds in the past, and receivedAt must keep that time instead
  // of the moment of arrival.
  const ts = Date.now() - 1500;
  page.tell('s', { type: 'tool_permission_request', request }, { ts });
  expect(page.state().pendingPermissions.s).toMatchObject([{ receivedAt: ts }]);
  page.tell(
    's',
    { type: 'tool_end', toolCallId: 'call', result: 'a.ts', isError: false },
    { ts: 3000 },
  );
  // The session's key is gone altogether, not left behind with an empty list.
  expect(page.state().pendingPermissions).toEqual({});
  expect(page.state().messages).toMatchObject([
    {
      id: 'call',
      content: 'a.ts',
      toolName: 'Bash',
      toolArgs: { command: 'ls' },
      toolStatus: 'success',
      toolDurationMs: 2000,
    },
  ]);
});

describe('a turn', () => {
  // Leaves a turn in the middle: a blank reply, half a reply and a running call. The call's start
  // flushes both replies, so no draw is needed.
  const streamed = async (sessionId: string) => {
    const page = await openPage();
    page.tell(sessionId, { type: 'agent_start' });
    page.tell(sessionId, { type: 'message_start', message: message('u', 'user') });
    page.tell(sessionId, delta('blank', ' '));
    page.tell(sessionId, delta('m', 'half a'));
    page.tell(sessionId, started('call'));
    return page;
  };

  // In the last column undefined stands for a turn that was stopped: it counts as completed and
  // gets no error row.
  it.each([
    ['that is stopped ends without an error', 's', 'TURN_ABORTED', 'aborted', undefined],
    ['that fails says why', 's', 'PROVIDER_ERROR', 'error', 'failed'],
    ['off screen ends in the same way', 'other', 'PROVIDER_ERROR', 'error', 'failed'],
  ])('%s', async (_, sessionId, code, status, result) => {
    const page = await streamed(sessionId);
    page.tell(sessionId, { type: 'error', error: { code, message: 'no' } }, { turnId: 't' });
    // Ends the same turn once more, which must not replace the failed result that the error has
    // set.
    page.tell(sessionId, { type: 'agent_end' }, { turnId: 't' });
    expect(page.state().runningSessions[sessionId]).toBe(false);
    expect(page.state().latestTurnResults[sessionId]?.status).toBe(result ?? 'completed');
    // A session off screen has to be selected before its rows can be read from the page.
    if (sessionId === 'other') await page.state().selectSession('other');
    const rows = page.state().messages.filter(({ id }) => id !== 'old');
    // The blank reply is missing from the rows, while the half reply keeps its text. A stop marks
    // the last row as aborted; a failure adds an assistant row with the code.
    expect(rows).toMatchObject([
      { id: 'u' },
      { id: 'm', status, content: 'half a' },
      { id: 'call', toolStatus: 'error', ...(!result && { turnEnd: { status: 'aborted' } }) },
      ...(result ? [{ role: 'assistant', error: { code } }] : []),
    ]);
  });

  it('is held to another permission mode at once, and only once', async () => {
    const page = await openPage();
    page.tell('s', { type: 'agent_start' });
    await page.state().configureActiveSession({ mode: 'agent', permissionMode: 'ask' });
    expect(page.sent('sessionConfigure')).toEqual([
      ['s', { mode: 'agent', permissionMode: 'ask' }],
    ]);
    // What the user allows for the rest of the chat from here on stays allowed.
    page.tell('s', { type: 'agent_end' });
    // The end of the turn sends the configuration without being awaited, so the second request has
    // to be waited for. It no longer holds permissionMode.
    await vi.waitFor(() => expect(page.sent('sessionConfigure')).toHaveLength(2));
    expect(page.sent('sessionConfigure')[1]).toEqual(['s', { mode: 'agent' }]);
  });

  it('asks no longer what another permission mode has answered', async () => {
    const ask = (requestId: string) =>
      ({ requestId, toolCallId: requestId }) as ToolPermissionRequest;
    const page = await openPage({
      // The host reports only "outside" as still waiting, so "command" has to vanish from the page
      // after the mode has changed.
      agentGetStatus: (sessionId) => ({
        status: { sessionId, isRunning: true, pendingToolConfirmations: 1 },
        waiting: { permissions: [ask('outside')], questions: [] },
      }),
    });
    page.tell('s', { type: 'agent_start' });
    for (const id of ['command', 'outside']) {
      page.tell('s', { type: 'tool_permission_request', request: ask(id) });
    }
    await page.state().configureActiveSession({ mode: 'agent', permissionMode: 'auto' });
    expect(page.state().pendingPermissions).toMatchObject({ s: [{ requestId: 'outside' }] });
  });

  it('that ends sends what was changed of the session meanwhile, and names it', async () => {
    const page = await openPage({ sessionSummarizeTitle: () => ({ title: 'Better' }) });
    await page.list(session('s', { title: 'New task' }));
    page.tell('s', { type: 'agent_start' });
    page.tell('s', { type: 'message_end', message: message('u', 'user') });
    page.tell('s', { type: 'planning_state', state: 'planning' });
    await page.state().configureActiveSession({ mode: 'agent', modelId: 'x' });
    await page.state().configureActiveSession({ mode: 'agent', thinkingLevel: 'low' });
    expect(page.state().sessions.find(({ id }) => id === 's')?.modelId).toBe('x');
    // A queued prompt may begin before the page hears of the turn's end.
    const early = [
      ['s', { mode: 'agent', modelId: 'x' }],
      ['s', { mode: 'agent', modelId: 'x', thinkingLevel: 'low' }],
    ];
    expect(page.sent('sessionConfigure')).toEqual(early);
    page.tell('s', { type: 'agent_end' });
    await vi.waitFor(() =>
      expect(page.state().sessions.find(({ id }) => id === 's')?.title).toBe('Better'),
    );
    // When the turn ends, the collected changes go out once more, as one request.
    expect(page.sent('sessionConfigure')).toEqual([
      ...early,
      ['s', { mode: 'agent', modelId: 'x', thinkingLevel: 'low' }],
    ]);
  });
});

describe('a plan', () => {
  const awaits: AgentEvent = { type: 'planning_state', state: 'awaiting_approval' };

  it('that waits for an answer opens beside its session and calls the user', async () => {
    // Supplies what restorePendingPlan reads, since the event itself carries no proposal.
    const page = await openPage({ plansPending: () => ({ plans: [pendingPlan] }) });
    page.tell('s', awaits);
    await vi.waitFor(() => expect(page.state().pendingPlans.s).toEqual(pendingPlan));
    expect(page.state().workPanelTabs).toMatchObject([{ resource: 'plan.md' }]);
    expect(page.state().sessions.find(({ id }) => id === 's')?.mode).toBe('goal');
    // The notification names the session by its title, "Mine".
    expect(page.sent('notificationShowNative')).toMatchObject([
      [{ sessionId: 's', title: 'Mine plan awaiting approval' }],
    ]);
  });

  // Without an action, "inactive" means approval. A change that names another proposal leaves this
  // one's checkpoint pending, yet the session stops waiting and returns to "agent".
  it.each([
    [{ state: 'inactive' }, 'approved', 'agent'],
    [{ state: 'inactive', action: 'reject' }, 'rejected', 'agent'],
    [{ state: 'planning' }, 'interrupted', 'goal'],
    [{ state: 'inactive', proposalId: 'another' }, 'pending', 'agent'],
  ] as const)('after %j is %s', async (change, status, mode) => {
    const page = await openPage();
    page.store.setState({ planCheckpoints: { s: pendingPlan }, pendingPlans: { s: pendingPlan } });
    page.state().handlePlansChanged({ sessionId: 's', ...change });
    expect(page.state().planCheckpoints.s?.status).toBe(status);
    expect(page.state().pendingPlans).toEqual({});
    expect(page.state().sessions.find(({ id }) => id === 's')?.mode).toBe(mode);
  });

  it('that waits keeps the mode of its session, but none of the other changes', async () => {
    const page = await openPage();
    page.tell('s', { type: 'agent_start' });
    await page.state().configureActiveSession({ mode: 'plan', modelId: 'x' });
    page.store.setState({ pendingPlans: { s: pendingPlan } });
    page.tell('s', { type: 'agent_end' });
    await vi.waitFor(() => expect(page.sent('sessionConfigure')).toHaveLength(2));
    // The mode is held back while the plan waits; only the model goes out.
    expect(page.sent('sessionConfigure')[1]).toEqual(['s', { modelId: 'x' }]);

    // The decision has brought the mode "agent".
    page.store.setState({ pendingPlans: {} });
    page.tell('s', { type: 'agent_start' });
    page.tell('s', { type: 'agent_end' });
    // A request that must not happen cannot be waited for, so pending promises get a turn of the
    // event loop before the count is checked.
    await new Promise(setImmediate);
    expect(page.sent('sessionConfigure')).toHaveLength(2);
  });

  it('that was read before the latest event is out of date', async () => {
    const page = await openPage();
    // Deliberately not awaited: the event has to arrive while the read is under way. It raises the
    // generation, so the read gives up and the newer state stands.
    const read = page.state().restorePendingPlan('s');
    page.tell('s', { type: 'planning_state', state: 'planning' });
    expect(await read).toBe('unavailable');
    expect(page.state().planningStates.s).toBe('planning');
  });
});

it('tells what became of a conversation that was made shorter', async () => {
  const page = await openPage();
  const mark = { id: 'c', generation: 1, summaryTokens: 1, summarized: true };
  page.tell('s', { type: 'compaction_end', reason: 'manual', ok: true, mark });
  expect(page.state().sessionCompactions.s).toMatchObject([mark]);
  // A success by hand gives two toasts: the warning about long threads, then the note that it is
  // done.
  expect(page.state().toasts.map(({ variant }) => variant)).toEqual(['warning', 'info']);
  // This failure would give a toast in the active session; off screen the count stays at two.
  page.tell('other', { type: 'compaction_end', reason: 'manual', ok: false });
  expect(page.state().toasts).toHaveLength(2);
});
