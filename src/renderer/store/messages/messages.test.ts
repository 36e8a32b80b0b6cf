/*
 * Runs the message actions against a page whose requests are answered by scripted handlers. A test
 * stores a transcript, opens it as session "s", calls an action, and then compares what is on
 * screen with what was sent. Handlers can be exchanged while a test runs, and they may tell agent
 * events before they answer, which is how a race between a request and the events is played
 * through. Drafts live outside the page's store, so the tests that fill them clean up after
 * themselves.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import type { TranscriptMessage } from '#shared/chat';
import { CodedError } from '#shared/errors';
import { createPage, message, session, signal } from '#test/page-store';
import type { Script } from '#test/window-bridge';
import { changeDraft, deleteDraft, getDraft, isJustReturned } from '../drafts/drafts.ts';
import { addFileToken, filesIn } from '../drafts/file-tokens.ts';
import { sendFromField } from '../drafts/sent-prompts.ts';
import { isSessionRunning } from '../rules/running.ts';

/**
 * It never returns, so `return busy()` fits a handler whatever its answer would be.
 */
const busy = () => {
  throw new CodedError('AGENT_BUSY', 'The agent is at work');
};

/** A session "s" on screen, with these messages stored. */
async function openSession(messages: TranscriptMessage[], script: Script = {}) {
  // The test's script is spread last and so wins over the default, which accepts a replaced
  // transcript without storing it.
  const page = createPage({ sessionReplaceMessages: () => ({ ok: true }), ...script });
  // The messages must be stored before the session is selected, because selecting reads them.
  page.transcripts.set('s', messages);
  await page.list(session('s'));
  await page.state().selectSession('s');
  // `ids` reads the state at each call, so the same function serves before and after an action.
  return { ...page, ids: () => page.state().messages.map(({ id }) => id) };
}

/**
 * Two turns: u1 with a1, and u2 with a tool call and a2. Many expectations count on these five
 * messages and their order.
 */
const exchange = [
  message('u1', 'user'),
  message('a1'),
  message('u2', 'user', { attachments: [{ kind: 'file', name: 'a.ts', ref: 'a.ts' }] }),
  message('t2', 'tool', { toolCallId: 't2' }),
  message('a2'),
];

describe('asking again', () => {
  it('cuts the transcript at the prompt, and shows the new one at once', async () => {
    const page = await openSession(exchange);
    // No attachments are given, so the file of u2 goes along with the new text, its `ref` sent as
    // `path`. The blanks around the text are dropped.
    expect(await page.state().editUserMessage('u2', '  Other words ')).toBe(true);
    expect(page.ids().slice(0, 2)).toEqual(['u1', 'a1']);
    // The id is made up by the page, so it is taken out of the request and compared with the
    // message on screen instead.
    const [{ messageId, ...request }] = page.sent('agentPrompt')[0] as [{ messageId: string }];
    expect(page.ids()[2]).toBe(messageId);
    expect(request).toEqual({
      sessionId: 's',
      content: 'Other words',
      viewingSessionId: 's',
      truncateFromMessageId: 'u2',
      attachments: [{ path: 'a.ts', name: 'a.ts', kind: 'file' }],
    });
    expect(page.state()).toMatchObject({ runningSessions: { s: true } });
  });

  it('sends a prompt whole that is shown cut', async () => {
    const whole = message('u1', 'user', { content: 'long '.repeat(9) });
    const page = await openSession([whole, message('a1')]);
    // Only a read with a `contentLimit` gets the short text. A read without one gets the full
    // text, which is how the two kinds of reading are told apart here.
    page.script.sessionGet = ({ contentLimit }) => {
      const messages = [contentLimit ? { ...whole, content: 'long' } : whole, message('a1')];
      const window = { messageStart: 0, messageEnd: 2, messageCount: 2 };
      const more = { hasMoreBefore: false, hasMoreAfter: false };
      return { session: { ...session('s'), ...window, ...more, messages } };
    };
    // Selecting again makes the page take the cut text from the new handler; the first selection
    // was answered by the old one.
    await page.state().selectSession('s');
    expect(page.state().messages[0]?.content).toBe('long');
    await page.state().retryLastPrompt();
    // Sending what is on screen would ask for "long" alone, and the rest of the stored prompt
    // would be lost.
    expect(page.sent('agentPrompt')[0]).toMatchObject([{ content: whole.content }]);
  });

  it('puts the transcript back when the agent cannot be asked', async () => {
    const page = await openSession(exchange, {
      agentPrompt: () => {
        throw new CodedError('MODEL_NOT_CONFIGURED', 'Choose a model');
      },
    });
    // The transcript is cut at u2 before the request is answered, so a refusal has to bring back
    // u2, t2 and a2.
    await page.state().retryLastPrompt();
    expect(page.ids()).toEqual(['u1', 'a1', 'u2', 't2', 'a2']);
    expect(page.state()).toMatchObject({
      runningSessions: { s: false },
      error: 'Choose a model',
      errorCode: 'MODEL_NOT_CONFIGURED',
      latestTurnResults: { s: { status: 'failed' } },
    });
  });

  it('lets the next prompt of the queue go first', async () => {
    const waiting = { id: 'q', sessionId: 's', content: 'next', position: 1, createdAt: '' };
    const agentQueueList = () => ({ entries: [waiting] });
    const page = await openSession(exchange, { agentQueueList });
    // The page learns of the waiting prompt and sees a turn end, which is the moment at which the
    // queue may start its next one.
    page.state().applyQueueChanged({ sessionId: 's', entries: [waiting] });
    page.tell('s', { type: 'agent_start' });
    page.tell('s', { type: 'agent_end' });
    // The queued turn begins while the request is under way, so the refusal means that another
    // prompt was faster.
    page.script.agentPrompt = () => {
      page.tell('s', { type: 'agent_start' });
      return busy();
    };
    await page.state().retryLastPrompt();
    expect(page.ids()).toEqual(['u1', 'a1', 'u2', 't2', 'a2']);
    // Being late is told in a toast, and the transcript is whole again as if nothing had been
    // asked.
    expect(page.state().toasts).toMatchObject([{ message: expect.stringContaining('working') }]);
  });

  it('keeps a prompt of the queue that has begun first all the same', async () => {
    const page = await openSession(exchange);
    // Here the queued prompt itself also arrives before the refusal, at a time when the rewritten
    // u1 has cut everything from the screen.
    page.script.agentPrompt = () => {
      page.tell('s', { type: 'agent_start' });
      page.tell('s', { type: 'message_end', message: message('q', 'user') });
      return busy();
    };
    expect(await page.state().editUserMessage('u1', 'Other words')).toBe(false);
    // Putting back a plain copy of the old list would lose q. The five old messages return and q
    // stays behind them.
    expect(page.ids()).toEqual(['u1', 'a1', 'u2', 't2', 'a2', 'q']);
    // The refusal must not clear the running mark, since it now belongs to the turn of q.
    expect(isSessionRunning(page.state())).toBe(true);
  });

  it.each([true, false])(
    'tells whether a rewritten prompt was stored (%s) before the agent was lost',
    async (isStored) => {
      const page = await openSession(exchange);
      page.script.agentPrompt = ({ messageId = '' }) => {
        // Rewriting u1 leaves nothing before it, so the stored transcript is the new prompt alone.
        // In the other case the five old messages are still there.
        if (isStored) page.transcripts.set('s', [message(messageId, 'user')]);
        throw new Error('agent sidecar exited');
      };
      // The error is the same in both cases, so the answer can only come from what is stored
      // afterwards.
      expect(await page.state().editUserMessage('u1', 'Other words')).toBe(isStored);
      expect(page.ids()).toHaveLength(isStored ? 1 : exchange.length);
    },
  );

  it('finds the prompt of a reply, and none for a message of another session', async () => {
    const origin = { sessionMessage: { messageId: 'x' } } as Partial<TranscriptMessage>;
    // A user message of blanks only does not count as a prompt, so the search from a3 passes over
    // it and goes on to u2.
    const blank = message('blank', 'user', { content: ' ' });
    const page = await openSession([...exchange, blank, message('a3')]);
    await page.state().retryAssistantMessage('a3');
    expect(page.sent('agentPrompt')[0]).toMatchObject([{ truncateFromMessageId: 'u2' }]);

    // This message has the role of the user but came from another session, so it can be neither
    // opened in the editor nor rewritten.
    const other = await openSession([message('u', 'user', origin), message('a')]);
    expect(await other.state().prepareUserMessageEdit('u')).toBeNull();
    expect(await other.state().editUserMessage('u', 'Mine')).toBe(false);
  });

  it('asks again for a reply that failed on screen only, and leaves answered prompts alone', async () => {
    const page = await openSession(exchange);
    const error = { code: 'AGENT_SIDECAR_CRASHED', message: 'gone', retriable: true };
    page.tell('s', { type: 'error', error });
    // The failed reply is the last message on screen and is not in the stored transcript. Its
    // prompt is found in the shown list, where u2 is the nearest before it.
    await page.state().retryAssistantMessage(page.ids().at(-1) ?? '');
    expect(page.sent('agentPrompt')).toMatchObject([[{ truncateFromMessageId: 'u2' }]]);

    const other = await openSession(exchange, {
      agentPrompt() {
        throw new CodedError('MODEL_NOT_CONFIGURED', 'no model');
      },
    });
    // The prompt "New" could not be sent, so the failure shown for it has no prompt that could be
    // asked again.
    expect(await other.state().sendPrompt('New')).toBe(false);
    const told = other.state().messages.at(-1);
    expect(told).toMatchObject({ error: { code: 'MODEL_NOT_CONFIGURED' } });
    await other.state().retryAssistantMessage(told?.id ?? '');
    // The one request is that of `sendPrompt`. A second would mean that the retry had gone back to
    // u2, which a2 has already answered.
    expect(other.sent('agentPrompt')).toHaveLength(1);
  });

  it('reaches messages before those on screen', async () => {
    const page = await openSession(exchange);
    const { sessionGet } = page.script;
    page.script.sessionGet = (request) => {
      const answer = sessionGet?.(request) as ReturnType<NonNullable<typeof sessionGet>>;
      // An answer without a session is passed on unchanged; there are no messages in it to cut
      // into a window.
      if (!('session' in answer) || !answer.session) return answer;
      const { session: all } = answer;
      // Reading around a message gives u2 alone with its place, 2. The normal read gives only a2,
      // from place 4, and says that there is more before it.
      return request.messageAround
        ? { session: { ...all, messages: all.messages.slice(2, 3), messageStart: 2 } }
        : {
            session: {
              ...all,
              messages: all.messages.slice(4),
              messageStart: 4,
              hasMoreBefore: true,
            },
          };
    };
    await page.state().selectSession('s');
    expect(page.ids()).toEqual(['a2']);
    expect(await page.state().editUserMessage('u2', 'Earlier')).toBe(true);
    // The new prompt takes place 2 of the whole transcript, and a2 at place 4 lies after the cut.
    // So the prompt stands alone on screen, with two older messages still to load.
    expect(page.ids()).toHaveLength(1);
    expect(page.state().sessionHistory.s).toMatchObject({ messageStart: 2, hasMoreBefore: true });
  });
});

describe('the transcript', () => {
  // A prompt takes along what follows it up to the next prompt: u1 takes a1, and u2 takes t2 and
  // a2. The tool message t2 goes alone.
  it.each([
    ['u1', ['u2', 't2', 'a2']],
    ['u2', ['u1', 'a1']],
    ['t2', ['u1', 'a1', 'u2', 'a2']],
  ])('loses %s with what belongs to it', async (id, left) => {
    const page = await openSession(exchange);
    await page.state().deleteMessage(id);
    expect(page.ids()).toEqual(left);
    const [{ messages }] = page.sent('sessionReplaceMessages')[0] as [
      { messages: { id: string }[] },
    ];
    // What is stored must be the same list as on screen, or the deleted messages would come back
    // with the next read.
    expect(messages.map((one) => one.id)).toEqual(left);
  });

  it('can be taken back for a few seconds', async () => {
    const page = await openSession(exchange);
    await page.state().deleteMessageSoon('u2');
    expect(page.state().deletedMessages).toEqual({ s: 'u2' });
    page.state().takeBackDeletion('s');
    expect(page.state().deletedMessages).toEqual({});
    // Settling afterwards finds nothing marked, so no request leaves.
    await page.state().settleDeletion('s');
    expect(page.sent('sessionReplaceMessages')).toEqual([]);
  });

  it('is gone also when the page ends before that', async () => {
    const stored = new Map<string, string>();
    // The map outlives the pages made below, as a browser's storage outlives a reload. A missing
    // key is answered with null, as there.
    vi.stubGlobal('localStorage', {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, text: string) => stored.set(key, text),
      removeItem: (key: string) => stored.delete(key),
    });
    const earlier = await openSession(exchange);
    // This page marks u2 and is then left without settling, so only the note in the storage is
    // handed to the next one.
    await earlier.state().deleteMessageSoon('u2');
    const next = await openSession(exchange);
    next.state().resumeDeletions();
    expect(next.state().deletedMessages).toEqual({ s: 'u2' });
    await next.state().settleDeletion('s');
    expect(next.ids()).toEqual(['u1', 'a1']);
    const later = await openSession(exchange);
    later.state().resumeDeletions();
    // The third page finds no note: carrying out the deletion has also removed it, so it is not
    // repeated.
    expect(later.state().deletedMessages).toEqual({});
  });

  it('is gone before the agent is asked anything else', async () => {
    const page = await openSession(exchange);
    await page.state().deleteMessageSoon('u2');
    // Sending settles the waiting deletion first. Otherwise the agent would be asked with u2 and
    // its reply still in the transcript.
    await page.state().sendPrompt('And now?');
    expect(page.sent('sessionReplaceMessages')).toHaveLength(1);
    // The last message is the new prompt, whose id is made up, so it is left out of the
    // comparison.
    expect(page.ids().slice(0, -1)).toEqual(['u1', 'a1']);
    expect(page.state().deletedMessages).toEqual({});
  });

  it('loses a message after the turn that was begun elsewhere meanwhile', async () => {
    const page = await openSession(exchange);
    await page.state().deleteMessageSoon('u2');
    page.tell('s', { type: 'agent_start' });
    // While a turn runs, settling deletes nothing and keeps the mark, so that the deletion can be
    // made up for later.
    await page.state().settleDeletion('s');
    expect(page.state().deletedMessages).toEqual({ s: 'u2' });
    page.tell('s', { type: 'agent_end' });
    await page.state().settleDeletion('s');
    expect(page.ids()).toEqual(['u1', 'a1']);
    // One request in all shows that the first attempt sent nothing.
    expect(page.sent('sessionReplaceMessages')).toHaveLength(1);
    expect(page.state().deletedMessages).toEqual({});
  });

  it('stores nothing that only the page has told', async () => {
    const page = await openSession(exchange);
    const error = { code: 'NETWORK_ERROR', message: 'gone', retriable: true };
    page.tell('s', { type: 'error', error });
    // The session has been on screen since it was made.
    page.store.setState({ sessionHistory: { s: { messageStart: 0, hasMoreBefore: false } } });
    // The told error stands on screen as a sixth message. Deleting a1 has to write back the four
    // others that are stored, without the error.
    await page.state().deleteMessage('a1');
    expect(page.sent('sessionReplaceMessages')).toMatchObject([
      [{ messages: ['u1', 'u2', 't2', 'a2'].map((id) => ({ id })) }],
    ]);
  });

  it('shows the version before a deleted one', async () => {
    // This is version 3 of 3 and its root has another id, so the request below has to name "a" and
    // not "b".
    const version = message('b', 'user', {
      revisionRootId: 'a',
      revisionCount: 3,
      activeRevision: 3,
    });
    const script: Script = {
      sessionActivateRevision: () => ({ messages: [message('a', 'user')] }),
    };
    const page = await openSession([version, message('a1')], script);
    await page.state().deleteMessage('b');
    expect(page.ids()).toEqual(['a']);
    // Deleting version 3 asks for version 3 - 1 = 2, and `deletesCurrent` says that the present
    // one is to go.
    expect(page.sent('sessionActivateRevision')).toEqual([
      [{ sessionId: 's', rootUserId: 'a', revisionIndex: 2, deletesCurrent: true }],
    ]);
    // Activating the earlier version does the deletion as well, so the transcript is not written a
    // second time.
    expect(page.sent('sessionReplaceMessages')).toEqual([]);
  });

  it('keeps a message that could not be deleted, and says why', async () => {
    // `busy` takes the place of the default handler, so the deletion fails when it is stored and
    // all five messages have to remain.
    const page = await openSession(exchange, { sessionReplaceMessages: busy });
    await page.state().deleteMessage('u2');
    expect(page.ids()).toHaveLength(5);
    expect(page.state()).toMatchObject({ errorCode: 'AGENT_BUSY' });
  });

  it('shows another version of a prompt, and sends what stands before it in full', async () => {
    const root = message('new', 'user', { revisionRootId: 'root' });
    const page = await openSession([message('u1', 'user'), root], {
      // The answer is built from the prefix that was sent, so u1 is on screen afterwards only if
      // the request contained it.
      sessionActivateRevision: ({ prefix = [] }) => ({ messages: [...prefix, message('old')] }),
    });
    await page.state().activateMessageRevision('new', 1);
    expect(page.ids()).toEqual(['u1', 'old']);
    expect(page.sent('sessionActivateRevision')[0]).toMatchObject([
      { rootUserId: 'root', revisionIndex: 1, prefix: [{ id: 'u1' }] },
    ]);
    // The page on screen may hold long texts cut, so everything was read again.
    expect(page.sent('sessionGet').at(-1)).toEqual([{ id: 's', messageLimit: 100 }]);
  });

  // Each row holds the answer, the state the change is left in, and the toasts. Only a change that
  // was really taken back is marked so, and it needs no toast.
  it.each([
    ['rolledBack', 'rolledBack', []],
    ['conflict', 'active', ['warning']],
    ['unavailable', 'active', ['warning']],
  ] as const)(
    'tells of a change when taking it back is answered "%s"',
    async (status, state, toasts) => {
      const toolResult = { details: { root: 'workspace', review: { state: 'active' } } };
      const page = await openSession([message('w', 'tool', { toolResult })], {
        workspaceReviewRollback: () => ({ status }),
      });
      await page.state().rollbackWorkspaceChange('w', 'snapshot');
      expect(page.state().messages[0]?.toolResult).toMatchObject({
        details: { review: { state } },
      });
      expect(page.state().toasts.map(({ variant }) => variant)).toEqual(toasts);
    },
  );
});

it('says why the context can’t be compacted while the agent is at work', async () => {
  const page = await openSession(exchange, { agentCompact: () => ({ accepted: true }) });
  // The running mark is set directly, without an event, since it is all that the action looks at
  // before it refuses.
  page.store.setState({ runningSessions: { s: true } });
  await page.state().compactContext();
  expect(page.sent('agentCompact')).toEqual([]);
  expect(page.state().toasts).toMatchObject([{ message: expect.stringContaining('working') }]);
});

it('reads a long message on, and keeps it so when its session is shown again', async () => {
  // Five characters 20,000 times make 100,000, more than the 65,536 that the page reads of one
  // message.
  const whole = message('a1', 'assistant', { content: 'long '.repeat(20_000) });
  const page = await openSession([whole], {
    sessionGet({ contentLimit }) {
      // Without a limit, `slice(0, undefined)` gives the whole text, so one handler serves both
      // the page and the full read.
      const messages = [{ ...whole, content: whole.content.slice(0, contentLimit) }];
      const window = { messageStart: 0, messageEnd: 1, messageCount: 1 };
      const more = { hasMoreBefore: false, hasMoreAfter: false };
      return { session: { ...session('s'), ...window, ...more, messages } };
    },
  });
  const { selectSession, readWholeMessage } = page.state();
  const shown = () => page.state().messages[0]?.content.length;
  // The text is read, but since it is no longer wanted the shown one stays at 65,536 characters.
  await readWholeMessage('s', 'a1', () => false);
  expect(shown()).toBe(64 * 1024);
  await readWholeMessage('s', 'a1', () => true);
  expect(shown()).toBe(100_000);
  // Selecting again reads the cut page each time. The longer text that is already known must not
  // be replaced by its own beginning.
  for (const _ of [1, 2, 3]) await selectSession('s');
  expect(shown()).toBe(100_000);
});

it('shows that a change was rolled back where a search has led to it', async () => {
  const review = { snapshotId: 'snapshot', state: 'active' };
  const toolResult = { details: { root: 'workspace', review } };
  const page = await openSession([message('w', 'tool', { toolResult }), message('a')], {
    workspaceReviewRollback: () => ({ status: 'rolledBack' }),
  });
  // This opens a separate view of the transcript, so the change has to reach the copy of the
  // message in `transcriptViews` too.
  await page.state().navigateTranscript({ sessionId: 's', messageId: 'w' });
  await page.state().rollbackWorkspaceChange('w', 'snapshot');
  expect(page.state().transcriptViews.s?.messages[0]?.toolResult).toMatchObject({
    details: { review: { state: 'rolledBack' } },
  });
});

describe('stopping', () => {
  // Without this, a prompt given back in one test would still stand in the field of "s" in the
  // next.
  afterEach(() => deleteDraft('s'));
  const aborted = { type: 'error', error: { code: 'TURN_ABORTED', message: 'Stopped' } } as const;

  /** A prompt that was sent from the composer, and stored by the main process. */
  async function sendPrompt(script: Script = {}) {
    const page = await openSession(exchange, script);
    // The prompt is stored and the turn begun before the request is answered. The screen and the
    // stored transcript then both hold six messages.
    page.script.agentPrompt = ({ messageId = '', content }) => {
      const prompt = message(messageId, 'user', { content });
      page.transcripts.set('s', [...exchange, prompt]);
      page.tell('s', { type: 'agent_start' });
      return { turnId: 't' };
    };
    // The field holds a token for the file, while the agent gets the plain "@/a". Giving the
    // prompt back must restore the text with the token, not the one that was sent.
    const text = `Do it ${addFileToken({ path: '/a', name: 'a' })}`;
    changeDraft('s', { text, fileReferences: filesIn(text) });
    await page.state().sendPrompt('Do it @/a', sendFromField('s', getDraft('s')));
    // The field is empty from here on, so text found in it later can only have come from stopping.
    expect(getDraft('s').text).toBe('');
    return { ...page, text };
  }

  it('gives a prompt back that nothing has come of', async () => {
    const page = await sendPrompt();
    await page.state().abort();
    // The prompt was the sixth message; five are left once it is back in the field.
    expect(page.ids()).toHaveLength(exchange.length);
    expect(page.state().runningSessions).toEqual({ s: false });
    expect(getDraft('s')).toMatchObject({ text: page.text, fileReferences: [{ path: '/a' }] });
  });

  it('keeps out of the field what another session has asked for', async () => {
    const sessionMessage = {
      messageId: 'm',
      sourceSessionId: 'lead',
      sourceTitle: 'Lead',
      targetSessionId: 's',
      kind: 'task',
    } as const;
    const page = await openSession([message('u1', 'user', { sessionMessage })]);
    page.tell('s', { type: 'agent_start' });
    // The turn was started by a message of the session "lead". The message stays in the
    // transcript, because its text was not written in this field.
    await page.state().abort();
    expect([page.ids(), getDraft('s').text]).toEqual([['u1'], '']);
  });

  it('takes the name back that a first prompt has given its task', async () => {
    const page = await openSession([]);
    await page.list(session('s', { title: 'New task' }));
    page.script.agentPrompt = ({ messageId = '', content }) => {
      page.transcripts.set('s', [message(messageId, 'user', { content })]);
      page.tell('s', { type: 'agent_start' });
      return { turnId: 't' };
    };
    const title = () => page.state().sessions[0]?.title;
    await page.state().sendPrompt('Be slow');
    // The new title may come after `sendPrompt` has ended, so it is waited for, and so is its
    // return below.
    await vi.waitFor(() => expect(title()).toBe('Be slow'));
    await page.state().abort();
    await vi.waitFor(() => expect(title()).toBe('New task'));
  });

  it('takes a press for the same one that soon follows, until the text is another', async () => {
    const page = await sendPrompt();
    await page.state().abort();
    // A turn begins right after the prompt was given back. The second stop counts as part of the
    // first and sends nothing.
    page.tell('s', { type: 'agent_start' });
    await page.state().abort();
    expect([isJustReturned('s'), page.sent('agentAbort')]).toEqual([true, []]);
    // Changing the text ends that state, so the third stop reaches the agent.
    changeDraft('s', { text: `${page.text} now` });
    await page.state().abort();
    expect([isJustReturned('s'), page.sent('agentAbort')]).toEqual([false, [[{ sessionId: 's' }]]]);
  });

  it('leaves a prompt where it is that something has come of by then', async () => {
    // The agent declines to take the prompt back. It then stays as the sixth message, the field
    // stays empty, and the session still stops.
    const page = await sendPrompt({ agentTakeBack: () => ({ takenBack: false }) });
    await page.state().abort();
    expect(page.ids()).toHaveLength(exchange.length + 1);
    expect(page.state().runningSessions).toEqual({ s: false });
    expect(getDraft('s').text).toBe('');
  });

  it('keeps what the agent has begun, and lets nothing in it go on', async () => {
    const page = await sendPrompt();
    const reply = message('a3', 'assistant', { status: 'streaming' });
    // A reply and a tool call have begun, so there is something to keep: the turn is ended and the
    // prompt is not given back.
    page.tell('s', { type: 'message_start', message: reply });
    page.tell('s', { type: 'tool_start', toolCallId: 't3', toolName: 'Bash', args: {} });
    await page.state().abort();
    // Both unfinished messages must be closed, or they would go on looking busy in a session that
    // no longer runs.
    expect(page.state().messages.slice(-2)).toMatchObject([
      { status: 'aborted', responseOutputTokens: 2 },
      { status: 'aborted', toolStatus: 'error' },
    ]);
    expect(page.state().runningSessions).toEqual({ s: false });
    expect(getDraft('s').text).toBe('');
  });

  it('leaves the session to the queued prompt that starts then', async () => {
    const page = await sendPrompt();
    // The end of the old turn and the start of the next one are told before the request is
    // answered.
    page.script.agentTakeBack = () => {
      page.tell('s', aborted);
      page.tell('s', { type: 'agent_start' });
      page.tell('s', { type: 'message_end', message: message('next', 'user') });
      return { takenBack: true };
    };
    await page.state().abort();
    // Only the prompt that was stopped leaves the transcript. Clearing the running mark after the
    // answer would stop the wrong turn on screen.
    expect(page.ids()).toEqual([...exchange.map(({ id }) => id), 'next']);
    expect(page.state().runningSessions).toEqual({ s: true });
    expect(getDraft('s').text).toBe(page.text);
  });

  it('keeps what another machine has told of the next prompt meanwhile', async () => {
    const page = await sendPrompt();
    // For this remote session the stop goes through `agentAbort`, so the race with the next prompt
    // is played in that handler.
    await page.list(session('s', { source: 'remote', capabilities: { canPrompt: true } }));
    page.script.agentAbort = () => {
      page.tell('s', aborted);
      page.tell('s', { type: 'agent_start' });
      page.tell('s', { type: 'message_end', message: message('next') });
      return { aborted: true };
    };
    await page.state().abort();
    expect(page.ids().at(-1)).toBe('next');
    expect(page.state()).toMatchObject({ runningSessions: { s: true } });
  });

  it('refuses what the agent waits to be allowed, and stops once however often it is pressed', async () => {
    const page = await sendPrompt({ toolResolvePermission: () => ({ ok: true }) });
    const request = { requestId: 'r', sessionId: 's', toolCallId: 't', toolName: 'Bash' };
    const more = { argsPreview: {}, risk: 'low', reason: '' } as const;
    page.tell('s', { type: 'tool_permission_request', request: { ...request, ...more } });
    // Both calls begin before either has ended, and they must share one stop. The open permission
    // request is denied once and is no longer pending.
    await Promise.all([page.state().abort(), page.state().abort()]);
    expect(page.sent('agentTakeBack')).toHaveLength(1);
    expect(page.sent('toolResolvePermission')).toEqual([[{ requestId: 'r', decision: 'deny' }]]);
    expect(page.state().pendingPermissions).toEqual({});
  });

  it('also gives one back that is still on its way', async () => {
    const page = await openSession(exchange);
    const { told, tell } = signal<{ turnId: string }>();
    // The request stays unanswered until `tell` is called, which keeps the prompt on its way while
    // it is stopped.
    page.script.agentPrompt = () => told;
    const sent = page.state().sendPrompt('Never mind');
    await vi.waitFor(() => expect(isSessionRunning(page.state())).toBe(true));
    const stopped = page.state().abort();
    // The stop is awaited before the answer is told. If it waited for that answer, the test would
    // hang here.
    await stopped;
    tell({ turnId: 't' });
    await sent;
    expect(getDraft('s').text).toBe('Never mind');
  });

  it('gives it back in its own session when the user has gone to another', async () => {
    const page = await sendPrompt();
    await page.list(session('other'));
    const stopped = page.state().abort();
    // The user leaves while the stop is under way. The draft and the running mark must still be
    // those of "s", not of the session now on screen.
    await page.state().selectSession('other');
    await stopped;
    expect(page.state().runningSessions).toEqual({ s: false });
    expect(getDraft('s').text).toBe(page.text);
    await page.state().selectSession('s');
    // Opening "s" again reads the stored transcript, from which the prompt is gone as well.
    expect(page.ids()).toHaveLength(exchange.length);
  });

  it('takes no prompt back when nothing runs', async () => {
    const failed = message('a3', 'assistant', { content: '', status: 'error', isError: true });
    // The last prompt has only an empty, failed reply, which could look like a prompt that nothing
    // came of. Since no turn runs, all 5 + 2 messages stay.
    const page = await openSession([...exchange, message('u3', 'user'), failed]);
    await page.state().abort();
    expect(page.ids()).toHaveLength(7);
    expect(page.sent('agentTakeBack')).toEqual([]);
  });
});

describe('a page that was read before a change', () => {
  it('brings back nothing that a rewritten prompt has taken the place of', async () => {
    const page = await openSession(exchange);
    await page.list(session('other'));
    const cut = signal<{ turnId: string }>();
    // The rewritten prompt is held back unanswered, and the handler does not touch the stored
    // transcript, so a read in between still finds the old messages.
    page.script.agentPrompt = () => cut.told;
    const sent = page.state().editUserMessage('u2', 'In other words');
    await vi.waitFor(() => expect(page.sent('agentPrompt')).toHaveLength(1));
    await page.state().selectSession('other');
    await page.state().selectSession('s');
    // Coming back to "s" has shown the old a2 again, so the cut must be made once more when the
    // agent accepts.
    expect(page.ids()).toContain('a2');
    cut.tell({ turnId: 't' });
    await sent;
    expect(page.ids().slice(0, -1)).toEqual(['u1', 'a1']);
  });

  it('is read again when a message was deleted meanwhile', async () => {
    const page = await openSession(exchange);
    await page.list(session('other'));
    await page.state().selectSession('other');
    const read = page.script.sessionGet;
    const late = signal();
    page.script.sessionGet = async (request) => {
      // The answer is copied before the wait, so it stays as it was before the deletion even if
      // the stored messages change.
      const answer = structuredClone(await read?.(request)) as never;
      // Only the read for the screen is delayed. The full read that deleting needs has no
      // `contentLimit` and must get through, or the deletion would wait too.
      if (request.contentLimit) await late.told;
      return answer;
    };
    const selected = page.state().selectSession('s');
    // Deleting works on the active session, so "s" must be that before the call, though its page
    // is still being read.
    await vi.waitFor(() => expect(page.state().activeSessionId).toBe('s'));
    // Unlike the default handler this one stores the new list, so that another read can find it.
    page.script.sessionReplaceMessages = ({ messages }) => {
      page.transcripts.set('s', messages);
      return { ok: true };
    };
    await page.state().deleteMessage('u2');
    late.tell();
    await selected;
    // Taking over the late page would have brought back u2, t2 and a2.
    expect(page.ids()).toEqual(['u1', 'a1']);
  });
});
