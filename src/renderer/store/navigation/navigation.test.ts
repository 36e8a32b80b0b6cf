/*
 * Tests navigation, the agent's requests and the paging of long transcripts through the whole
 * store of a page from `createPage`, not through single functions. The handlers given to it, or
 * set later on `script`, answer the requests; `sent` lists what was requested, and `tell` brings
 * in a session's events. The last group runs on a made-up conversation of 500 messages, whose ids
 * carry their index, so the expected ranges can be worked out by hand.
 */
import { describe, expect, it, vi } from 'vitest';
import type { PlanProposal, SessionWindow, SessionWindowRequest } from '#shared/chat';
import { CodedError } from '#shared/errors';
import { createPage, message, session, signal } from '#test/page-store';
import { transcriptViewMessages } from '../transcripts/transcript-views.ts';

describe('the way through the pages', () => {
  it('leads back and forward, and forgets what lay ahead when the user turns off', async () => {
    const page = createPage();
    await page.list(session('a'));
    page.state().setPage('settings');
    page.state().setPage('settings');
    await page.state().selectSession('a');
    // The second call for the settings added nothing, as the user was there already. The first
    // entry, a chat without a session, was there before the test set any page.
    expect(page.state().navStack).toEqual([
      { page: 'chat' },
      { page: 'settings' },
      { page: 'chat', sessionId: 'a' },
    ]);
    page.state().navBack();
    expect(page.state()).toMatchObject({ page: 'settings', navIndex: 1 });
    page.state().navForward();
    // `navForward` returns nothing to await and selects the session on its own, so the test waits
    // until no selection is under way.
    await vi.waitFor(() => expect(page.state().selectingSessionId).toBeUndefined());
    expect(page.state()).toMatchObject({ page: 'chat', navIndex: 2, activeSessionId: 'a' });
    expect(page.state().canNavForward()).toBe(false);

    // Back at index 1, turning to the plugins cuts off the entry of session `a` at index 2.
    page.state().navBack();
    page.state().setPage('plugins');
    expect(page.state().navStack.map((entry) => entry.page)).toEqual([
      'chat',
      'settings',
      'plugins',
    ]);
    // The pages alternate, so each call is a new step: 3 + 60 makes 63 entries, of which the last
    // 50 stay, with the index on the last one, 49.
    for (let step = 0; step < 60; step += 1) {
      page.state().setPage(step % 2 ? 'plugins' : 'scheduled');
    }
    expect(page.state()).toMatchObject({ navStack: { length: 50 }, navIndex: 49 });
  });

  it('leads back from the first session to where it was chosen', async () => {
    const page = createPage();
    page.transcripts.set('a', [message('m')]);
    await page.list(session('a'));
    await page.state().selectSession('a');
    // The step back leads to the chat entry without a session, which brings up the empty draft
    // instead of leaving `a` on screen.
    page.state().navBack();
    expect(page.state()).toMatchObject({ activeSessionId: undefined, messages: [], navIndex: 0 });
    page.state().navForward();
    await vi.waitFor(() => expect(page.state().activeSessionId).toBe('a'));
  });

  it('asks for a tab of the settings again, though it is open', () => {
    const page = createPage();
    page.state().setSettingsTab('models');
    page.state().setSettingsTab('models');
    // The tab is the same both times, so only the count tells that it was asked for twice.
    expect(page.state()).toMatchObject({ settingsTab: 'models', settingsTabNonce: 2 });
  });
});

it('shows the last four toasts, and each message once', () => {
  const page = createPage();
  // The second `a` takes the place of the first and gets id 3, behind `b`. After `e` the list
  // would be b, a, c, d, e, and the cut to four drops `b`.
  for (const text of ['a', 'b', 'a', 'c', 'd', 'e']) {
    page.state().showToast(text, { variant: text === 'a' ? 'error' : 'info' });
  }
  expect(page.state().toasts).toMatchObject([
    { id: 3, message: 'a', duration: 8000 },
    { message: 'c', duration: 4000 },
    { message: 'd' },
    { message: 'e' },
  ]);
  page.state().dismissToast(3);
  expect(page.state().toasts).toHaveLength(3);
  // This makes 1.4 million characters. The bound below is looser than the slice's limit of 1000,
  // so it checks that the text is cut, not the exact length.
  page.state().showToast('<p>Bad gateway'.repeat(1e5));
  expect(page.state().toasts.at(-1)?.message.length).toBeLessThan(2000);
});

describe('what the agent asks', () => {
  const ask = (requestId: string) => ({
    type: 'asktool_request' as const,
    request: { requestId, sessionId: 's', toolCallId: '', questions: [] },
  });

  it('is answered in its order, and again when an answer got lost', async () => {
    // Each request takes one failure off the list: the first gets lost, the second comes too late,
    // and the third succeeds.
    const failures = [new Error('Lost'), new CodedError('NOT_FOUND', 'Too late')];
    const page = createPage({
      askToolResolve: () => {
        const failure = failures.shift();
        if (failure) throw failure;
        return { ok: true };
      },
    });
    for (const id of ['first', 'second']) page.tell('s', ask(id));
    const answer = (requestId: string) =>
      page.state().resolveAsk('s', { sessionId: 's', requestId, answers: [] });
    // `second` is not at the head of the list yet, so the call ends quietly and nothing is sent.
    await answer('second');
    expect(page.sent('askToolResolve')).toEqual([]);
    await expect(answer('first')).rejects.toThrow('Lost');
    expect(page.state().pendingAsks.s).toHaveLength(2);
    // The same request may be sent again because the lost answer left it in the list. NOT_FOUND
    // rejects as well, but drops it, which makes `second` the oldest.
    await expect(answer('first')).rejects.toThrow('Too late');
    expect(page.state().pendingAsks.s).toMatchObject([{ requestId: 'second' }]);
    await answer('second');
    // With its last request the session's key goes too; an empty list left under `s` would fail
    // here.
    expect(page.state().pendingAsks).toEqual({});
  });

  const proposal = { id: 'p', sessionId: 's', status: 'pending', kind: 'plan' } as PlanProposal;
  const approval = {
    proposalId: 'p',
    sessionId: 's',
    turnId: 't',
    toolCallId: 'c',
    action: 'approve',
  } as const;

  it('may be a plan, which is decided once', async () => {
    const approved = { ...proposal, status: 'approved' } as PlanProposal;
    const page = createPage({
      plansResolve: () => ({ state: 'inactive', proposal: approved, action: 'approve' }),
    });
    page.store.setState({ pendingPlans: { s: proposal }, planCheckpoints: { s: proposal } });
    // Both calls start before an answer is there. The second joins the first, hence one request
    // and the very same answer object for both.
    const [first, second] = await Promise.all([
      page.state().resolvePlan(approval),
      page.state().resolvePlan(approval),
    ]);
    expect(first).toBe(second);
    expect(page.sent('plansResolve')).toHaveLength(1);
    expect(page.state()).toMatchObject({ pendingPlans: {}, planCheckpoints: { s: approved } });
    // The plan is no longer pending, so this error comes from the check before sending, not from
    // the handler, which would have approved again.
    await expect(page.state().resolvePlan(approval)).rejects.toThrow('no longer available');
  });

  it('is read again when the time for a plan has run out', async () => {
    const page = createPage({
      plansResolve: () => {
        throw new CodedError('PLAN_APPROVAL_TIMEOUT', 'Too late');
      },
    });
    page.store.setState({ pendingPlans: { s: proposal }, planCheckpoints: { s: proposal } });
    await expect(page.state().resolvePlan(approval)).rejects.toThrow('Too late');
    // The handler only throws, so the plan can leave the pending ones only by being read again
    // after the timeout.
    expect(page.state().pendingPlans).toEqual({});
  });
});

describe('a long conversation', () => {
  const all = Array.from({ length: 500 }, (_, index) => message(`m${index}`));

  /** A window of the conversation, as host-core cuts it. */
  function windowOf(request: SessionWindowRequest): SessionWindow {
    const { messageLimit = all.length, messageAround, messageBefore } = request;
    // The end of a window around a message lies half a limit behind it. For `m100` and a limit of
    // 60 that is 130, so the window runs from `m70` to `m129`. An unknown id has index -1 and ends
    // up with the first messages, without the one asked for.
    const around = all.findIndex(({ id }) => id === messageAround) + messageLimit / 2;
    const wanted = messageAround ? around : (messageBefore ?? all.length);
    // The end is exclusive. It is never below the limit, so a window near the beginning is still
    // full: 60 messages before index 10 become 0 to 59.
    const messageEnd = Math.min(all.length, Math.max(wanted, messageLimit));
    const messageStart = Math.max(0, messageEnd - messageLimit);
    return {
      ...session('s'),
      messages: all.slice(messageStart, messageEnd),
      messageCount: all.length,
      messageStart,
      messageEnd,
      hasMoreBefore: messageStart > 0,
      hasMoreAfter: messageEnd < all.length,
    };
  }

  async function openConversation() {
    const page = createPage({ sessionGet: (request) => ({ session: windowOf(request) }) });
    await page.list(session('s'), session('other'));
    await page.state().selectSession('s');
    const shown = () => {
      const { messages, transcriptViews } = page.state();
      // Joins the live messages with the session's view, if there is one, so the range is what the
      // user would see.
      const ids = transcriptViewMessages(messages, transcriptViews.s).map(({ id }) => id);
      return `${ids[0]} to ${ids.at(-1)}, ${ids.length}`;
    };
    return { ...page, shown };
  }

  it('is read backwards page by page, and goes on at its end meanwhile', async () => {
    const page = await openConversation();
    expect(page.shown()).toBe('m400 to m499, 100');
    // Two calls at once load one page: 200 messages are shown, not 300.
    await Promise.all([
      page.state().loadTranscriptPage('s', 'before'),
      page.state().loadTranscriptPage('s', 'before'),
    ]);
    expect(page.shown()).toBe('m300 to m499, 200');
    // The new message reaches the live messages while an earlier page is on screen, and the view
    // goes on into it.
    page.tell('s', { type: 'message_end', message: message('new') });
    expect(page.shown()).toBe('m300 to new, 201');
    // Going back drops the earlier page only: the 100 latest messages and the new one remain.
    page.state().returnToLatestTranscript('s');
    expect(page.shown()).toBe('m400 to new, 101');
  });

  it('opens where a search has found something, and goes on from there both ways', async () => {
    const page = await openConversation();
    await page.state().navigateTranscript({ sessionId: 's', messageId: 'm100', query: 'says' });
    expect(page.shown()).toBe('m70 to m129, 60');
    await page.state().loadTranscriptPage('s', 'after');
    await page.state().loadTranscriptPage('s', 'before');
    // A page of 60 was added on either side of the first 60, `m130` to `m189` and `m10` to `m69`,
    // and the focus stays on what was found.
    expect(page.shown()).toBe('m10 to m189, 180');
    expect(page.state().transcriptViews.s?.focus).toMatchObject({ messageId: 'm100' });
    // A new turn is what the user wants to see now.
    page.tell('s', { type: 'agent_start' });
    expect(page.shown()).toBe('m400 to m499, 100');
  });

  it('stays where it was when there is nothing to go to', async () => {
    const page = await openConversation();
    await page.state().navigateTranscript({ sessionId: 's', messageId: 'gone' });
    expect(page.shown()).toBe('m400 to m499, 100');
    expect(page.state().toasts).toMatchObject([
      { variant: 'error', message: 'Message no longer exists in this conversation.' },
    ]);
    // From here on the answer holds only a message from inside a task, and no message in it is
    // that task, so there is no place to show it.
    page.script.sessionGet = (request) => {
      const inner = message('inner', 'assistant', { parentToolCallId: 'task' });
      return { session: { ...windowOf(request), messages: [inner] } };
    };
    await page.state().navigateTranscript({ sessionId: 's', messageId: 'inner' });
    expect(page.state().toasts.at(-1)?.message).toContain('The task for this message');
  });

  it('drops an answer that comes when the user has gone back', async () => {
    // The answer is held back until `tell` is called, so the user can go back while the request is
    // still open.
    const page = await openConversation();
    const { told, tell } = signal();
    page.script.sessionGet = async (request) => {
      await told;
      return { session: windowOf(request) };
    };
    // Not awaited yet: the view has to be seen loading before the answer comes.
    const jump = page.state().navigateTranscript({ sessionId: 's', messageId: 'm100' });
    expect(page.state().transcriptViews.s).toMatchObject({ loading: 'target' });
    page.state().returnToLatestTranscript('s');
    tell();
    await jump;
    // The late answer must not bring the view back after the user has left it.
    expect(page.state().transcriptViews).toEqual({});
  });

  it('forgets a page of what was rewritten', async () => {
    const page = await openConversation();
    await page.state().loadTranscriptPage('s', 'before');
    // Changes the messages directly in the store, with no navigation action, and the loaded page
    // still has to go. It belonged to a transcript that no longer stands as it was.
    page.store.setState(({ messages }) => ({ messages: messages.slice(0, -1) }));
    expect(page.state().transcriptViews).toEqual({});
  });
});
