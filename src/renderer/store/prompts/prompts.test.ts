/*
 * Drives a page store whose main process is a set of scripted handlers, and checks what becomes of
 * a prompt: a turn of its own, a place in the queue, or a refusal. Handlers in `page.script`
 * answer the store's calls, `page.sent` gives the calls made so far, and `page.tell` feeds in
 * events of a session. Where the order of events matters, a `signal` holds back one answer until
 * the test has done something else. The ordering and wording of the queue are tested apart from
 * the page, on plain arrays.
 */
import { describe, expect, it, vi } from 'vitest';
import { translator } from '#renderer/foundation';
import type { AccountSnapshot } from '#shared/account';
import type { PlanProposal, QueueSummary } from '#shared/chat';
import { createPage, message, session, signal } from '#test/page-store';
import { ACCOUNT_CHAT_REQUIRED_EVENT, announceAccountSignedOut } from '../account/account.ts';
import { getDraft } from '../drafts/drafts.ts';
import { addFileToken, filesIn } from '../drafts/file-tokens.ts';
import { sendFromField } from '../drafts/sent-prompts.ts';
import { isSessionRunning } from '../rules/running.ts';
import { moved, prioritized, queuedPromptWords } from './queue.ts';

/**
 * Returns a function that throws, so it can be put in place of any scripted handler. The store
 * picks its reaction by `errorCode`, while `text` matters where the raw message is shown, as with
 * 'no model' below.
 */
const refusal =
  (errorCode: string, text = 'no') =>
  () => {
    throw Object.assign(new Error(text), { errorCode });
  };
/**
 * The content equals the id unless overridden, so a test can recognise an entry by either. There
 * is no `messageId` by default, and `queuedItem` then uses the id for it.
 */
const entry = (id: string, more: Partial<QueueSummary> = {}): QueueSummary => ({
  id,
  sessionId: 's',
  content: id,
  position: 1,
  createdAt: '2026-01-01T00:00:00Z',
  ...more,
});

/**
 * One active entry is enough for a new session to be allowed; with an empty list the account tests
 * expect a refusal.
 */
const subscriptions = [{ status: 'active' }];

/** A page that shows one session. */
async function openPage(...[script]: Parameters<typeof createPage>) {
  const page = createPage(script);
  await page.list(session('s'), session('other'));
  await page.state().selectSession('s');
  const chatRequired = vi.fn();
  // The listener must be in place before the test sends anything, and each page gets a fresh mock,
  // so its count starts at zero.
  window.addEventListener(ACCOUNT_CHAT_REQUIRED_EVENT, chatRequired);
  // The spread copies just the top level: `page.script` is still the same object, so handlers
  // replaced on it later take effect.
  return { ...page, chatRequired };
}

describe('a prompt', () => {
  it('makes a session of the draft, names it and shows the prompt at once', async () => {
    const page = createPage();
    await page.state().bootstrap();
    // No session exists yet, so these choices are kept in `draftConfiguration`. They have to turn
    // up in the `sessionCreate` request, and the draft is cleared after that.
    await page.state().configureActiveSession({ mode: 'plan', thinkingLevel: 'high' });
    expect(await page.state().sendPrompt('  Fix\n the   build ')).toBe(true);

    const { activeSessionId, messages, draftConfiguration, navStack } = page.state();
    expect(page.sent('sessionCreate')).toMatchObject([
      [{ mode: 'plan', thinkingLevel: 'high', providerId: 'p', modelId: 'm' }],
    ]);
    expect(isSessionRunning(page.state())).toBe(true);
    expect(draftConfiguration).toBeNull();
    expect(navStack.at(-1)).toEqual({ page: 'chat', sessionId: activeSessionId });
    // The message keeps the text exactly as typed, spaces and line break included; only the title
    // has them collapsed, to 'Fix the build'.
    expect(messages).toMatchObject([{ role: 'user', content: '  Fix\n the   build ' }]);
    expect(page.sent('agentPrompt')).toMatchObject([
      [
        {
          sessionId: activeSessionId,
          messageId: messages[0]?.id,
          viewingSessionId: activeSessionId,
        },
      ],
    ]);
    // The title may come after `sendPrompt` has resolved, so it is waited for and not read at
    // once.
    await vi.waitFor(() => expect(page.state().sessions[0]?.title).toBe('Fix the build'));
  });

  it('goes to the new session that is on its way already', async () => {
    const creation = signal();
    const page = createPage();
    // The former handler is kept and called after the signal, so creation is delayed but gives its
    // usual result.
    const create = page.script.sessionCreate;
    page.script.sessionCreate = async (request) => {
      await creation.told;
      return create?.(request) as never;
    };
    const asked = page.state().newSession();
    const sent = page.state().sendPrompt('hello');
    // The prompt is sent while the creation is still held back. The count is checked again at the
    // end: a second request would mean that the prompt had made a session of its own instead of
    // joining the one under way.
    await vi.waitFor(() => expect(page.sent('sessionCreate')).toHaveLength(1));
    creation.tell();
    await asked;
    expect(await sent).toBe(true);
    expect(page.sent('sessionCreate')).toHaveLength(1);
    expect(page.state().messages).toHaveLength(1);
  });

  it('goes to the task that was on its way when it was written, with what was chosen for that', async () => {
    const page = createPage();
    await page.state().activateProject('/a');
    const asked = page.state().newSession({ projectPath: '/b' });
    await page.state().configureActiveSession({ mode: 'plan' });
    // `homeTask` has to be read while the creation runs. Passed later as the third argument, it
    // still leads to the session made from it, in '/b' with mode 'plan', although '/a' was the
    // active project before.
    const task = page.state().homeTask();
    await asked;
    expect(await page.state().sendPrompt('hello', undefined, task)).toBe(true);
    const { sessions, messages } = page.state();
    expect(sessions).toMatchObject([{ projectPath: '/b', mode: 'plan' }]);
    expect(messages).toHaveLength(1);
  });

  // The first prompt is held up by the account while the second is sent to the session that is by
  // then open. The first must still start the turn and the second must be queued, whichever could
  // have been ready sooner.
  it('goes before the next one, which is written in its new task', async () => {
    const account = signal();
    const page = createPage({
      accountSnapshot: () =>
        account.told.then(() => ({ ok: true, value: { user: {}, subscriptions } }) as never),
      agentQueuePush: ({ content }) => entry(content),
    });
    const asked = page.state().newSession();
    const task = page.state().homeTask();
    await asked;
    const first = page.state().sendPrompt('first', undefined, task);
    await vi.waitFor(() => expect(page.sent('accountSnapshot')).toHaveLength(1));
    const next = page.state().sendPrompt('next');
    account.tell();
    expect(await Promise.all([first, next])).toEqual([true, true]);
    expect(page.sent('agentPrompt')).toMatchObject([[{ content: 'first' }]]);
    expect(page.sent('agentQueuePush')).toMatchObject([[{ content: 'next' }]]);
  });

  // Each row names the call that is held back, so the user switches sessions at two different
  // points of the same send.
  it.each([
    ['while the account is looked at', 'accountSnapshot'],
    ['while its session is made', 'sessionCreate'],
  ] as const)('begins its task also when one looks elsewhere %s', async (_, key) => {
    const page = createPage();
    await page.list(session('s', { projectPath: '/b' }));
    await page.state().activateProject('/a');
    await page.state().configureActiveSession({ mode: 'plan' });
    const go = signal();
    const answer = page.script[key] as ((request: never) => never) | undefined;
    page.script[key] = async (request: unknown) => {
      await go.told;
      // The fallback is a signed-in, paying account, used when the script has no handler for the
      // key or the handler gives nothing.
      return (
        answer?.(request as never) ?? ({ ok: true, value: { user: {}, subscriptions } } as never)
      );
    };
    const sent = page.state().sendPrompt('hello');
    await vi.waitFor(() => expect(page.sent(key)).toHaveLength(1));
    await page.state().selectSession('s');
    go.tell();
    expect(await sent).toBe(true);
    expect(page.sent('sessionCreate')).toMatchObject([[{ projectPath: '/a', mode: 'plan' }]]);
    // The new session runs in the background: 's' stays in view, and its messages stay empty
    // because the prompt belongs to 'new-2'.
    expect(page.state()).toMatchObject({
      activeSessionId: 's',
      draftConfiguration: null,
      runningSessions: { 'new-2': true },
      messages: [],
    });
  });

  // The second call has the same text and comes before the first has settled, so it returns false.
  // Prompts with different texts are all accepted, as the next test shows.
  it('is sent once, however often it is sent while it is on its way', async () => {
    const page = await openPage();
    const { sendPrompt } = page.state();
    expect(await Promise.all([sendPrompt('a'), sendPrompt('a')])).toEqual([true, false]);
    expect(page.sent('agentPrompt')).toHaveLength(1);
  });

  // All three are sent before any session exists. The first creates it and starts the turn; the
  // others reuse that session and enter the queue in the order they were sent.
  it('goes after those that were sent before it, also into the session that they make', async () => {
    const page = createPage({ agentQueuePush: ({ content }) => entry(content) });
    await page.state().bootstrap();
    const sent = ['a', 'b', 'c'].map((content) => page.state().sendPrompt(content));
    expect(await Promise.all(sent)).toEqual([true, true, true]);
    expect(page.sent('sessionCreate')).toHaveLength(1);
    const { activeSessionId: sessionId } = page.state();
    expect(page.sent('agentPrompt')).toMatchObject([[{ sessionId, content: 'a' }]]);
    expect(page.sent('agentQueuePush')).toMatchObject([
      [{ sessionId, content: 'b' }],
      [{ sessionId, content: 'c' }],
    ]);
  });

  it('waits in the queue while the session runs, and can be edited again', async () => {
    const page = await openPage();
    const pushed = signal<QueueSummary>();
    // Holding back the answer to the push keeps the prompt in its pending state, with an id made
    // of 'pending:' and the message id.
    page.script.agentQueuePush = () => pushed.told;
    // Marks the session as running, without which the prompt would start a turn instead of being
    // queued.
    page.tell('s', { type: 'agent_start' });
    const text = `see ${addFileToken({ path: 'a.ts', name: 'a.ts' })}`;
    const prompt = sendFromField('s', { text, fileReferences: filesIn(text) });
    const sent = page.state().sendPrompt('see @a.ts', prompt);
    await vi.waitFor(() => expect(page.state().queuedPrompts.s).toHaveLength(1));

    // This queue from the main process does not know the pending prompt yet. The prompt must
    // survive the update and stand behind the entries listed.
    page.state().applyQueueChanged({ sessionId: 's', entries: [entry('other')] });
    expect(page.state().queuedPrompts.s?.map(({ id }) => id)).toEqual([
      'other',
      expect.stringMatching(/^pending:/),
    ]);

    // The shared `messageId` ties the stored entry to the pending one, so it replaces that item
    // instead of adding a second. It also lets `queuedItem` find the draft as written through
    // `writtenPrompt`.
    const queued = entry('q', { messageId: prompt.id });
    page.script.agentQueueList = () => ({ entries: [entry('other'), queued] });
    pushed.tell(queued);
    expect(await sent).toBe(true);
    await vi.waitFor(() =>
      expect(page.state().queuedPrompts.s?.map(({ id }) => id)).toEqual(['other', 'q']),
    );
    // The words return to the field only once the removal is confirmed; sooner, a prompt that has
    // begun could be sent a second time.
    const removal = signal<{ ok: boolean }>();
    page.script.agentQueueRemove = () => removal.told;
    const edited = page.state().editQueuedPrompt('q');
    expect(getDraft('s').text).toBe('');
    removal.tell({ ok: true });
    await edited;
    expect(getDraft('s').text).toBe(text);
    expect(page.state().queuedPrompts.s).toHaveLength(1);
  });

  it('stays out of the field when it has begun before it could be edited', async () => {
    const page = await openPage({ agentQueueRemove: refusal('CONFLICT') });
    page.state().applyQueueChanged({ sessionId: 's', entries: [entry('q')] });
    await page.state().editQueuedPrompt('q');
    expect(getDraft('s').text).not.toContain('q');
    expect(page.state().toasts).toMatchObject([{ variant: 'error' }]);
  });

  // The read starts before the event that empties the queue but ends after it. Its older answer
  // still lists 'q' and must not bring it back.
  it('leaves the queue when it has begun, whatever was read before', async () => {
    const list = signal<{ entries: QueueSummary[] }>();
    const page = await openPage({ agentQueueList: () => list.told });
    const read = page.state().refreshQueuedPrompts('s');
    page.state().applyQueueChanged({ sessionId: 's', entries: [] });
    list.tell({ entries: [entry('q')] });
    await read;
    expect(page.state().queuedPrompts.s ?? []).toEqual([]);
  });

  // The call succeeds, but `queued` in the answer says that another turn got in first. The prompt
  // leaves the transcript for the queue, and this does not count as a failed turn.
  it('waits in the queue when the next of the queue came first', async () => {
    const page = await openPage({
      agentPrompt: () => ({ turnId: 'q', queued: entry('q', { content: 'hello' }) }),
      agentQueueList: () => ({ entries: [entry('q', { content: 'hello' })] }),
    });
    expect(await page.state().sendPrompt('hello')).toBe(true);
    await vi.waitFor(() => expect(page.state().queuedPrompts.s).toHaveLength(1));
    const { messages, latestTurnResults } = page.state();
    expect(messages).toEqual([]);
    expect(latestTurnResults.s?.status).not.toBe('failed');
  });

  // Here the prompt is dropped with a translated notice, yet the session still counts as running,
  // because the turn that came first goes on.
  it('leaves the turn alone that came first when the queue behind that is full', async () => {
    const page = await openPage({ agentPrompt: refusal('AGENT_BUSY', 'the queue is full') });
    expect(await page.state().sendPrompt('hello')).toBe(false);
    const { messages, toasts } = page.state();
    expect([messages, toasts]).toMatchObject([
      [],
      [{ message: translator.t('errors.AGENT_BUSY') }],
    ]);
    expect(isSessionRunning(page.state())).toBe(true);
  });

  // Unlike a busy agent, this refusal leaves nothing running: the prompt's message is replaced by
  // an assistant error, and the session's outcome is 'failed'.
  it('that cannot be sent gives way to the reason', async () => {
    const page = await openPage({ agentPrompt: refusal('MODEL_NOT_CONFIGURED', 'no model') });
    expect(await page.state().sendPrompt('hello')).toBe(false);
    const { messages, latestTurnResults, sessionOutcomes } = page.state();
    expect(messages).toMatchObject([
      { role: 'assistant', status: 'error', error: { message: 'no model' } },
    ]);
    expect(isSessionRunning(page.state())).toBe(false);
    expect(latestTurnResults.s).toMatchObject({
      status: 'failed',
      errorCode: 'MODEL_NOT_CONFIGURED',
    });
    expect(sessionOutcomes.s).toBe('failed');
  });

  it('that was stored before the agent was lost stays, and is not given back to be sent twice', async () => {
    const page = await openPage({
      agentPrompt({ messageId = '', content }) {
        // Reusing the id of the request makes this the stored form of the message already shown.
        // Since it arrives before the throw, the send counts as done and returns true, with the
        // error placed after the prompt.
        const stored = { ...message(messageId, 'user'), content };
        page.tell('s', { type: 'message_end', message: stored });
        throw new Error('agent sidecar exited');
      },
    });
    expect(await page.state().sendPrompt('hello')).toBe(true);
    expect(page.state().messages).toMatchObject([
      { role: 'user', content: 'hello' },
      { role: 'assistant', error: { message: 'agent sidecar exited' } },
    ]);
  });

  it('is not sent while a plan waits for an answer', async () => {
    const page = await openPage();
    page.store.setState({ pendingPlans: { s: { status: 'pending' } as PlanProposal } });
    expect(await page.state().sendPrompt('hello')).toBe(false);
    expect(page.sent('agentPrompt')).toEqual([]);
  });
});

describe('the account', () => {
  // The cast lets a test give just the parts of a snapshot that it needs; an empty object stands
  // for nobody signed in.
  const account = (value: object) => () => ({
    ok: true as const,
    value: value as AccountSnapshot,
  });

  it.each([
    ['nobody is signed in', 's', {}, false],
    ['somebody is signed in, and the session is of this machine', 's', { user: {} }, true],
    [
      'the session is to be made, and nothing is paid',
      undefined,
      { user: {}, subscriptions: [] },
      false,
    ],
    ['the session is to be made, and all is paid', undefined, { user: {}, subscriptions }, true],
  ])('when %s', async (_, sessionId, snapshot, sent) => {
    const page = await openPage({ accountSnapshot: account(snapshot) });
    // `openPage` has selected 's', so the selection and messages are cleared to make the next
    // prompt need a new session. That is the case in which subscriptions count.
    if (!sessionId) page.store.setState({ activeSessionId: undefined, messages: [] });
    expect(await page.state().sendPrompt('hello')).toBe(sent);
    expect(page.sent('agentPrompt')).toHaveLength(sent ? 1 : 0);
    expect(page.chatRequired).toHaveBeenCalledTimes(sent ? 0 : 1);
  });

  it('waits for the account while host-core restarts', async () => {
    const answers = [{ ok: false, code: 'host_unavailable', message: 'no' }];
    const signedIn = account({ user: {} });
    // The first call takes the failure out of `answers`; after that `shift` gives undefined and
    // the signed-in account answers. The empty array at the end proves that the failure was met
    // and the account asked again.
    const accountSnapshot = () => (answers.shift() as never) ?? signedIn();
    const page = await openPage({ accountSnapshot });
    expect(await page.state().sendPrompt('hello')).toBe(true);
    expect(answers).toEqual([]);
    expect(page.chatRequired).not.toHaveBeenCalled();
  });

  // Until the account answers, the prompt is listed as queued; afterwards it is among the
  // messages.
  it('that is slow to tell leaves the prompt among those that wait', async () => {
    const snapshot = signal<ReturnType<ReturnType<typeof account>>>();
    const page = await openPage({ accountSnapshot: () => snapshot.told });
    const sent = page.state().sendPrompt('hello');
    const waiting = [{ content: 'hello' }];
    await vi.waitFor(() => expect(page.state().queuedPrompts.s).toMatchObject(waiting));
    snapshot.tell(account({ user: {} })());
    expect(await sent).toBe(true);
    expect(page.state()).toMatchObject({ queuedPrompts: {}, messages: waiting });
  });

  it('that the main process refuses is told by its dialog alone', async () => {
    const page = await openPage({ agentPrompt: refusal('subscription_required') });
    expect(await page.state().sendPrompt('hello')).toBe(false);
    expect(page.state()).toMatchObject({ messages: [], toasts: [], error: null });
    expect(isSessionRunning(page.state())).toBe(false);
    expect(page.chatRequired).toHaveBeenCalledOnce();
  });

  // An account without a user would normally raise the event. The sign-out is announced before
  // that answer arrives, so the prompt just returns false.
  it('that signs out meanwhile stops the prompt without a word', async () => {
    const snapshot = signal<ReturnType<ReturnType<typeof account>>>();
    const page = await openPage({ accountSnapshot: () => snapshot.told });
    const sent = page.state().sendPrompt('hello');
    announceAccountSignedOut();
    snapshot.tell(account({})());
    expect(await sent).toBe(false);
    expect(page.chatRequired).not.toHaveBeenCalled();
  });
});

describe('steering', () => {
  it('reaches the turn that runs, or gives the words back', async () => {
    const page = await openPage({ agentSteer: () => ({ accepted: true }) });
    expect(await page.state().steerPrompt('left')).toBe(false);
    page.tell('s', { type: 'agent_start' });
    // This turn id must come back as `expectedTurnId`, which binds the steering to the turn the
    // user saw.
    const status = { isRunning: true, pendingToolConfirmations: 0, currentTurnId: 't1' };
    page.tell('s', { type: 'status', status });
    expect(await page.state().steerPrompt('left')).toBe(true);
    expect(page.sent('agentSteer')).toMatchObject([[{ expectedTurnId: 't1', content: 'left' }]]);
    expect(page.state().messages).toMatchObject([{ content: 'left', steering: true }]);

    // The turn has ended from the main process's point of view. The count stays at one message, so
    // the refused words are not left in the transcript, and false tells the caller that they were
    // not taken.
    page.script.agentSteer = refusal('TURN_NOT_FOUND');
    expect(await page.state().steerPrompt('right')).toBe(false);
    expect(page.state().messages).toHaveLength(1);
    expect(page.state().toasts.at(-1)).toMatchObject({
      variant: 'error',
      message: expect.stringContaining('can no longer accept steering'),
    });
  });
});

describe('the queue', () => {
  // Only 'a' has been moved to the front. Its priority of 0 counts as such, because the check is
  // for undefined and not for a falsy value; 'b' and 'c' lack the key altogether.
  const items = ['a', 'b', 'c'].map((id, at) => ({
    ...entry(id),
    messageId: id,
    draft: { text: id, fileReferences: [] },
    createdAt: at,
    ...(id === 'a' && { priority: 0 }),
  }));
  const order = (list: typeof items) => list.map(({ id }) => id).join('');

  it('puts a prompt behind those that were moved to the front', () => {
    // 'a' holds priority 0, so 'c' gets max(-1, 0) + 1 = 1 and stands between 'a' and 'b'.
    expect(order(prioritized(items, 'c') as typeof items)).toBe('acb');
    expect(prioritized(items, 'c')[1]?.priority).toBe(1);
    // Without 'a' nothing is prioritized, so 'c' gets -1 + 1 = 0 and comes first.
    expect(prioritized(items.slice(1), 'c')[0]?.priority).toBe(0);
  });

  // 'b' cannot go up past the prioritized 'a', and 'c' has no neighbour below it; both leave the
  // queue as it was. Only 'b' and 'c' may swap.
  it.each([
    ['b', 'up', 'abc'],
    ['b', 'down', 'acb'],
    ['c', 'down', 'abc'],
  ] as const)('moves %s %s', (id, direction, expected) => {
    expect(order(moved(items, id, direction) as typeof items)).toBe(expected);
  });

  it.each([
    ['see @/data/scratch/s/notes.txt now', 'see notes.txt now'],
    ['@"/a b/My notes.txt"', 'My notes.txt'],
    ['ask @ann about a/b', 'ask @ann about a/b'],
    [' ', 'Picture.png'],
  ])('shows the words of %j', (content, words) => {
    const fileReferences = [{ path: '/x.png', name: 'Picture.png' }];
    expect(queuedPromptWords({ content, draft: { text: '', fileReferences } })).toBe(words);
  });

  // The refusal means that the prompt is no longer waiting, so its item goes from the page as
  // well, and the session's key with it.
  it('says when a prompt has started before it was taken out', async () => {
    const page = await openPage({ agentQueueRemove: refusal('CONFLICT') });
    page.state().applyQueueChanged({ sessionId: 's', entries: [entry('q')] });
    await page.state().removeQueuedPrompt('q');
    expect(page.state().toasts[0]?.message).toContain('already started');
    expect(page.state().queuedPrompts).toEqual({});
  });
});

// The third argument may also be a session's id. 's' stays in view, so neither the new prompt nor
// the stored 'old' message may appear there, and only 'other' is marked as running.
it('keeps the transcript of another session out of the way', async () => {
  const page = await openPage();
  page.transcripts.set('other', [message('old')]);
  expect(await page.state().sendPrompt('hello', undefined, 'other')).toBe(true);
  expect(page.state().messages).toEqual([]);
  expect(page.state().runningSessions).toEqual({ other: true });
});
