/*
 * Runs the session actions on a page store with a scripted host, and judges them by the resulting
 * state and by the requests that were sent. `openPage` stores three sessions with one message
 * each, `page.script` replaces answers of the host, and `page.tell` feeds in agent events.
 * `holdBack` stops a read until the test releases it, which makes races between reads, events and
 * navigation repeatable. Request counts matter in many cases, since sharing or repeating a request
 * is the behaviour under test.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import type { SessionWindow } from '#shared/chat';
import type { ProviderRow } from '#shared/models';
import type { AppSettings } from '#shared/settings';
import { createPage, message, session, signal } from '#test/page-store';
import { changeDraft, draftKey, getDraft, HOME_DRAFT_KEY } from '../drafts/drafts.ts';
import { isSessionRunning } from '../rules/running.ts';

/** A page with three sessions, which have a message each. */
async function openPage(...[script]: Parameters<typeof createPage>) {
  const page = createPage(script);
  for (const id of ['a', 'b', 'c']) page.transcripts.set(id, [message(`${id}1`)]);
  await page.list(session('a'), session('b'), session('c'));
  // A function, because the messages have to be read afresh after each step.
  const ids = () => page.state().messages.map(({ id }) => id);
  return { ...page, ids };
}

/** Holds back what is read of a session until it is told. */
function holdBack(page: Awaited<ReturnType<typeof openPage>>, sessionId: string) {
  // The former answer is kept for sessions that are not held back. For the held one it is called
  // after the wait, so it gives what is stored at the release.
  const read = page.script.sessionGet;
  const answer = signal();
  page.script.sessionGet = async (request) => {
    if (request.id === sessionId) await answer.told;
    return read?.(request) ?? {};
  };
  return answer.tell;
}

describe('selecting a session', () => {
  it('shows what is known of it at once, and then what is stored', async () => {
    const page = await openPage();
    await page.state().selectSession('a');
    await page.state().selectSession('b');
    const release = holdBack(page, 'a');
    // The page knows `a` with one message from the first visit, and now two are stored. That tells
    // the two stages apart.
    page.transcripts.set('a', [message('a1'), message('a2')]);
    const selected = page.state().selectSession('a');
    // Nothing is awaited between the call and this check. As the list has been read already, the
    // way reaches the known transcript within the same turn of the event loop.
    expect(page.ids()).toEqual(['a1']);
    expect(page.state()).toMatchObject({ activeSessionId: 'a', selectingSessionId: 'a' });
    release();
    await selected;
    expect(page.ids()).toEqual(['a1', 'a2']);
    expect(page.state().selectingSessionId).toBeUndefined();
    // The first entry is the home page, without a session. The second visit to `a` adds an entry
    // instead of moving the old one.
    expect(page.state().navStack.map(({ sessionId }) => sessionId)).toEqual([
      undefined,
      'a',
      'b',
      'a',
    ]);
  });

  it('leaves the screen to a later one, whichever is read first', async () => {
    const page = await openPage();
    const release = holdBack(page, 'a');
    const first = page.state().selectSession('a');
    await page.state().selectSession('b');
    release();
    // The read of `a` ends after `b` is on screen. Its way finds the intent out of date and
    // returns, so this promise resolves rather than rejects.
    await first;
    expect(page.ids()).toEqual(['b1']);
    expect(page.state()).toMatchObject({ activeSessionId: 'b', selectingSessionId: undefined });
  });

  it('leaves behind what went wrong in another one', async () => {
    const page = await openPage({
      workspaceReviewRollback: () => {
        throw new Error('gone');
      },
    });
    await page.state().selectSession('a');
    // The failed rollback leaves its message in the state, which the next selection has to clear.
    await page.state().rollbackWorkspaceChange('a1', 'change');
    expect(page.state().error).toBe('gone');
    await page.state().selectSession('b');
    expect(page.state().error).toBeNull();
  });

  it('redraws nothing that has not changed', async () => {
    const page = await openPage();
    await page.state().selectSession('a');
    const { messages } = page.state();
    await page.state().selectSession('b');
    await page.state().selectSession('a');
    // Compares identity, not content: the second read of `a` brings equal messages and must leave
    // the same array in place, or the chat would be drawn again.
    expect(page.state().messages).toBe(messages);

    const [first, second] = page.state().sessions;
    // Just the title of `b` differs, so its row becomes a new object while the row before it stays
    // the same one.
    await page.list(session('b', { title: 'Other' }));
    expect(page.state().sessions[0]).toBe(first);
    expect(page.state().sessions[1]).not.toBe(second);
  });

  it('keeps what a running agent has said since it was stored', async () => {
    const page = await openPage();
    await page.state().selectSession('a');
    page.tell('a', { type: 'agent_start' });
    const reply = message('live', 'assistant', { status: 'streaming' });
    page.tell('a', { type: 'message_start', message: reply });
    await page.state().selectSession('b');
    await page.state().selectSession('a');
    // The stored transcript holds `a1` alone. The message `live` can therefore come from nothing
    // but the events, and the read must not drop it.
    expect(page.ids()).toEqual(['a1', 'live']);
    expect(isSessionRunning(page.state())).toBe(true);
  });

  it('misses nothing that happens while it is read for the first time', async () => {
    const page = await openPage();
    const answer = holdBack(page, 'a');
    // The turn starts before the page knows anything of this transcript, and the events below
    // arrive while its first read is held back.
    page.tell('a', { type: 'agent_start' });
    const selected = page.state().selectSession('a');
    page.tell('a', { type: 'message_end', message: message('ended') });
    const call = { type: 'tool_start', toolCallId: 't', toolName: 'Bash', args: {} } as const;
    page.tell('a', call);
    page.tell('a', { type: 'tool_update', toolCallId: 't', partialResult: 'so far' });
    // A call that the page knows of is told again when it reads the session.
    page.tell('a', call);
    answer();
    await selected;
    expect(page.ids()).toEqual(['a1', 'ended', 't']);
    // The repeated start of the call must neither add a second row nor wipe the partial result.
    expect(page.state().messages.at(-1)?.content).toBe('so far');
  });

  it('knows where a transcript begins of which only the end is read anew', async () => {
    const page = await openPage();
    const rows = Array.from({ length: 6 }, (_, at) => message(`m${at}`));
    // The page holds m2 to m4, while the stored answer below has m4 and m5 and begins at 104.
    page.store.setState({ activeSessionId: 'a', messages: rows.slice(2, 5) });
    page.tell('a', { type: 'agent_start' });
    const latest = { messages: rows.slice(4), messageStart: 104, hasMoreBefore: true };
    page.script.sessionGet = () => ({ session: { ...session('a'), ...latest } as SessionWindow });
    await page.state().selectSession('b');
    await page.state().selectSession('a');
    expect(page.ids()).toEqual(['m2', 'm3', 'm4', 'm5']);
    // The overlap at m4 fixes the position: m4 is 104, so m3 is 103 and m2, the first one held, is
    // 102.
    expect(page.state().sessionHistory.a).toMatchObject({ messageStart: 102, hasMoreBefore: true });
  });

  it('asks again for a history that was held back, and then says so', async () => {
    const page = await openPage();
    // No messages beside a count of 3 is what marks a history as withheld.
    const held = { ...session('a'), messages: [], messageCount: 3 } as unknown as SessionWindow;
    page.script.sessionGet = vi.fn(() => ({ session: held }));
    await page.state().selectSession('a');
    // The first read and one repetition. After that the toast appears, since no part of the
    // transcript is known that could be shown instead.
    expect(page.script.sessionGet).toHaveBeenCalledTimes(2);
    expect(page.state().toasts).toMatchObject([{ variant: 'error' }]);
    expect(page.state().selectingSessionId).toBeUndefined();
  });

  it('gives an older session the model that it used last', async () => {
    const page = await openPage();
    page.transcripts.set('a', [message('a1', 'assistant', { providerId: 'p', modelId: 'older' })]);
    await page.list(session('a', { providerId: undefined, modelId: undefined }));
    await page.state().selectSession('a');
    // The session names neither id, so both come from its last message. The match also demands
    // that exactly one request was sent.
    expect(page.sent('sessionConfigure')).toMatchObject([
      ['a', { mode: 'agent', providerId: 'p', modelId: 'older' }],
    ]);
  });

  it('gives a session the usual model when its own is another tool’s', async () => {
    const page = await openPage();
    const providers = [{ id: 'p', models: [{ id: 'gpt-6-luna' }] }] as ProviderRow[];
    page.store.setState({ providers, settings: { defaultProviderId: 'p' } as AppSettings });
    // There is a model id but no provider, and the provider in the settings does not list that
    // model. Both ids are expected to come from the usual choice.
    await page.list(session('a', { providerId: undefined, modelId: 'opus' }));
    await page.state().selectSession('a');
    expect(page.sent('sessionConfigure')).toMatchObject([
      ['a', { providerId: 'p', modelId: 'gpt-6-luna' }],
    ]);
  });

  it('fails for one that nobody knows, and leaves the screen as it was', async () => {
    const page = await openPage();
    await page.state().selectSession('a');
    // The session is not in the list, so its way waits for the read before showing anything. That
    // is why `a` is still on screen after the failure.
    await expect(page.state().selectSession('gone')).rejects.toThrow('Session not found');
    expect(page.ids()).toEqual(['a1']);
    expect(page.state()).toMatchObject({ activeSessionId: 'a', selectingSessionId: undefined });
  });

  it('goes into its project, and fails when that cannot be opened', async () => {
    const page = await openPage();
    await page.list(session('a', { projectPath: '/one' }), session('b', { projectPath: '/two' }));
    await page.state().selectSession('a');
    expect(page.state().activeProjectPath).toBe('/one');
    // An answer with an empty path means that the project was not opened. The selection must then
    // fail aloud instead of ending quietly.
    page.script.projectSet = () => ({ workspace: { path: '', name: '' } });
    await expect(page.state().selectSession('b')).rejects.toThrow('Unable to activate');
  });
});

it('reads anew what has gone on unheard on another machine', async () => {
  const id = 'remote:box:a';
  const page = await openPage();
  page.transcripts.set(id, [message('1')]);
  await page.list(session(id, { source: 'remote', capabilities: { canPrompt: true } }));
  await page.state().selectSession(id);
  page.tell(id, { type: 'agent_start' });
  page.tell(id, { type: 'message_start', message: message('2', 'assistant') });
  page.tell(id, { type: 'error', error: { code: 'HOST_DISCONNECTED', message: 'lost' } });
  // The connection was lost in the middle of message 2. By now the other machine has stored the
  // finished reply, which has to replace the broken one along with its error and the result of the
  // turn.
  page.transcripts.set(id, [message('1'), message('2', 'assistant', { content: 'Done.' })]);
  await page.state().rereadRemoteSessions();
  expect(page.state().messages).toMatchObject([{ id: '1' }, { id: '2', content: 'Done.' }]);
  expect(page.state().messages[1]?.error).toBeUndefined();
  expect(page.state().latestTurnResults[id]).toBeUndefined();
});

describe('a new session', () => {
  it('is made once, and an empty one is used again', async () => {
    const page = await openPage();
    // Both calls run in the same tick, so the second finds the request of the first and shares its
    // promise.
    await Promise.all([page.state().newSession(), page.state().newSession()]);
    expect(page.sent('sessionCreate')).toHaveLength(1);
    const { activeSessionId } = page.state();
    await page.state().selectSession('a');
    // The newest session of the project is the one that was just made.
    page.store.setState(({ sessions }) => ({
      sessions: sessions.map((row) =>
        row.id === activeSessionId ? { ...row, updatedAt: '2027-01-01T00:00:00Z' } : row,
      ),
    }));
    await page.state().newSession();
    expect(page.sent('sessionCreate')).toHaveLength(1);
    expect(page.state().activeSessionId).toBe(activeSessionId);

    // Nor do empty ones pile up when somebody works in an older session meanwhile.
    await page.list(session('b', { updatedAt: '2027-02-01T00:00:00Z', messageCount: 2 }));
    await page.state().selectSession('b');
    changeDraft(HOME_DRAFT_KEY, { text: 'half a thought' });
    await page.state().newSession();
    expect(page.sent('sessionCreate')).toHaveLength(1);
    expect(page.state().activeSessionId).toBe(activeSessionId);
    // What was written before there was a session is not left behind.
    expect(getDraft(draftKey(activeSessionId)).text).toBe('half a thought');
  });

  it('comes on screen, though the user has left another that is still being made', async () => {
    const page = await openPage();
    const { newSession, selectSession } = page.state();
    // The selection in the middle makes the first request out of date. The last call must not join
    // it, or it would end without a new session on screen.
    await Promise.all([newSession(), selectSession('a'), newSession()]);
    expect(page.state().activeSessionId).toMatch(/^new-/);
  });

  it('is made here, though another machine has an empty one', async () => {
    const page = await openPage();
    const updatedAt = '2027-01-01T00:00:00Z';
    const capabilities = { canPrompt: true };
    // The remote session is the newest one and empty, so it would be taken if sessions of other
    // machines were not left out.
    await page.list(session('remote:box:a', { source: 'remote', capabilities, updatedAt }));
    await page.state().newSession();
    expect(page.sent('sessionCreate')).toHaveLength(1);
  });

  it('unfolds its project, so that it shows in the sidebar', async () => {
    const page = await openPage();
    const projectPath = '/work/tides';
    const isFolded = () => page.state().projectMeta[projectPath]?.collapsed;
    // Two separate paths unfold the project: placing a session that was just made, and taking up
    // an empty one. The project is folded again before each round to test both.
    for (const _ of ['made', 'used again']) {
      page.state().setProjectCollapsed(projectPath, true);
      await page.state().newSession({ projectPath });
      expect(isFolded()).toBe(false);
    }
  });

  it('that cannot be made gives way to the session before', async () => {
    const page = await openPage();
    await page.state().selectSession('a');
    page.script.sessionCreate = () => {
      throw new Error('disk full');
    };
    await expect(page.state().newSession()).rejects.toThrow('disk full');
    // The error is thrown on at once while the way back to `a` is still running, so the screen has
    // to be waited for.
    await vi.waitFor(() => expect(page.ids()).toEqual(['a1']));
  });
});

it('branches off behind a reply once, and shows the branch', async () => {
  const branch = { ...session('fork'), messages: [message('a1')] } as unknown as SessionWindow;
  const page = await openPage({ sessionFork: () => ({ session: branch }) });
  await page.state().selectSession('a');
  const press = () => page.state().forkAssistantMessage('a1');
  // Two presses on the same reply must lead to a single fork request.
  await Promise.all([press(), press()]);
  expect(page.sent('sessionFork')).toEqual([
    [{ sessionId: 'a', title: 'About a (branch)', throughMessageId: 'a1' }],
  ]);
  expect(page.state()).toMatchObject({ activeSessionId: 'fork', messages: [{ id: 'a1' }] });
  // A fork is placed at the head of the list, whatever the order was before.
  expect(page.state().sessions[0]?.id).toBe('fork');
});

it('sends a change that was refused again after the next turn', async () => {
  const page = await openPage();
  const configure = page.script.sessionConfigure;
  await page.state().selectSession('a');
  page.tell('a', { type: 'agent_start' });
  // The turn is running, so this change is sent at once and also kept for the flush after the
  // turn.
  await page.state().configureActiveSession({ mode: 'agent', modelId: 'x' });
  page.script.sessionConfigure = () => {
    throw new Error('busy');
  };
  page.tell('a', { type: 'agent_end' });
  await vi.waitFor(() => expect(page.state().toasts).toMatchObject([{ message: 'busy' }]));
  page.script.sessionConfigure = configure;
  page.tell('a', { type: 'agent_start' });
  page.tell('a', { type: 'agent_end' });
  // One request during the turn, one refused at its end and one after the next turn make three.
  // The last carries the whole patch, which shows that the refusal did not lose it.
  await vi.waitFor(() => expect(page.sent('sessionConfigure')).toHaveLength(3));
  expect(page.sent('sessionConfigure')[2]).toEqual(['a', { mode: 'agent', modelId: 'x' }]);
});

it('reads the list once more for all who ask while it is read', async () => {
  const page = await openPage();
  const before = page.sent('sessionList').length;
  const { refreshSessions } = page.state();
  await Promise.all([refreshSessions(), refreshSessions(), refreshSessions(), refreshSessions()]);
  // The first call starts a read, and the three that come during it share a second one.
  expect(page.sent('sessionList')).toHaveLength(before + 2);
});

it('reads a session once at the end of its turn, however many events tell of it', async () => {
  const page = await openPage();
  const before = page.sent('sessionList').length;
  // The timers are replaced before the first call, since the gathering delay has to be set on the
  // fake clock for the test to move it on.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  page.state().refreshSessionsSoon('a');
  page.push('agentMessage', { sessionId: 'a', ts: 0, event: { type: 'agent_end' } });
  await vi.advanceTimersByTimeAsync(1000);
  // The direct call and the end of the turn both report `a` within the 300 ms, and a single
  // request by name answers them.
  expect(page.sent('sessionList').slice(before)).toEqual([[{ ids: ['a'] }]]);
  page.state().refreshSessionsSoon('a');
  page.state().refreshSessionsSoon('unknown');
  await vi.advanceTimersByTimeAsync(1000);
  // The unknown id turns the round into a read of the whole list, which is sent without ids. No
  // read by name goes before it.
  expect(page.sent('sessionList').slice(before + 1)).toEqual([[]]);
});
