/*
 * Checks how the host stores, orders, forks, revises and recovers the messages of sessions. One
 * host serves nearly all tests; those that act out a crash kill it and put a new one on the same
 * folder into `host`, which the helpers read afresh at each call. Tests therefore make their own
 * sessions, while notifications and statistics gather over the whole run, so the order of the
 * tests can matter for them. 'session.get' gives the transcript as it is shown, and
 * 'session.context' gives what an agent remembers of it.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import SqliteDatabase from 'better-sqlite3';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { TranscriptMessage } from '#shared/chat';
import { type HostCore, message, startHostCore, temporaryFolder } from '#test/host-core';

const folder = temporaryFolder();
/**
 * Reassigned after each acted crash, so nothing may hold on to an earlier value.
 */
let host: HostCore;
beforeAll(async () => {
  host = await startHostCore(folder.path);
});
afterAll(async () => {
  await host.end();
  folder.remove();
});

/**
 * Without `turnId` the message belongs to no turn, which is also possible while none is running.
 */
const append = (sessionId: string, sent: TranscriptMessage, turnId?: string) =>
  host.call('session.appendMessage', { sessionId, message: sent, turnId });

/**
 * Stores one message per id, in the order given, with the id as its text. An id that starts with
 * 'u' makes a prompt, any other a reply. The same ids serve in many sessions of one host, since
 * they need to be unique only within a session.
 */
async function newSession(...ids: string[]): Promise<string> {
  const { session } = await host.call('session.create', { title: 'Session' });
  for (const id of ids) {
    await append(session.id, message(id, id, { role: id.startsWith('u') ? 'user' : 'assistant' }));
  }
  return session.id;
}

const read = async (id: string) => {
  const { session } = await host.call('session.get', { id });
  if (!session) throw new Error(`session ${id} is missing`);
  return session;
};
const ids = async (id: string) => (await read(id)).messages.map((stored) => stored.id);

/**
 * Leaves the turn running. A second call for the same session is refused until the turn is ended
 * or recovered.
 */
const beginTurn = async (sessionId: string) =>
  (await host.call('session.beginTurn', { sessionId, providerId: 'p', modelId: 'm' })).turnId;

it('says why a message cannot be stored, in the words that the sender waits for', async () => {
  const sessionId = await newSession('u1');
  // This turn exists but belongs to another session, so the host must check the pair of turn and
  // session and not just the turn.
  const turnOfAnother = await beginTurn(await newSession());
  await expect(append(sessionId, message('u1', 'again'))).rejects.toThrow(
    'UNIQUE constraint failed: messages.id',
  );
  await expect(append('gone', message('u2'))).rejects.toThrow('FOREIGN KEY constraint failed');
  await expect(append(sessionId, message('u2'), turnOfAnother)).rejects.toThrow(
    'FOREIGN KEY constraint failed',
  );
  // None of the three refused messages may have left a trace or changed the first one.
  expect((await read(sessionId)).messages).toMatchObject([{ id: 'u1', content: 'u1' }]);

  // With `replace` the same id that failed above is accepted and overwrites the stored text.
  await host.call('session.appendMessage', {
    sessionId,
    message: message('u1', 'again'),
    replace: true,
  });
  expect((await read(sessionId)).messages).toMatchObject([{ content: 'again' }]);
});

it('shows the task behind a message of a subagent, and cuts long texts when asked', async () => {
  const sessionId = await newSession('u1');
  await append(sessionId, message('task', 'done', { role: 'tool', toolResult: 'r'.repeat(50) }));
  await append(sessionId, message('a1', 'x'.repeat(50), { parentToolCallId: 'task' }));
  // The messages stand at 0 for u1, 1 for the task and 2 for a1. A window of one around a1 thus
  // starts at 2 and leaves the task outside, which is why it comes separately as
  // `navigationParent`. The text of 50 characters is cut to 10.
  const { session } = await host.call('session.get', {
    id: sessionId,
    messageAround: 'a1',
    messageLimit: 1,
    contentLimit: 10,
  });
  expect(session).toMatchObject({
    messageStart: 2,
    hasMoreBefore: true,
    contentLimited: true,
    messages: [{ id: 'a1', content: 'x'.repeat(10) }],
    navigationParent: { id: 'task' },
  });
});

it('answers what each agent remembers by itself', async () => {
  const sessionId = await newSession('u1', 'a1', 'u2');
  // Stores the result twice, as the text of the message and as `toolResult`, so that the test can
  // see which of them the context passes on.
  const tool = (id: string, text: string, details: object, fields: Partial<TranscriptMessage>) => {
    const toolResult = { content: [{ type: 'text', text }], details };
    const row = message(id, JSON.stringify(toolResult), { role: 'tool', toolResult, ...fields });
    return append(sessionId, row);
  };
  // The calls of the subagent are stored before the task they belong to, because the task gets its
  // message only when it is done.
  for (const id of ['read1', 'read2', 'read3']) {
    await tool(id, 'text', {}, { parentToolCallId: 'task1' });
  }
  const task = 'look';
  await tool('task1', 'done', { delegationId: 'Scout-1' }, { toolArgs: { task } });
  await append(sessionId, message('report', 'r', { parentToolCallId: 'task2' }));
  // The second task resumes the first agent, which joins the memory of both under the new id.
  const toolArgs = { task, resume: 'Scout-1' };
  await tool('task2', 'done again', { delegationId: 'Scout-2' }, { toolArgs });

  const context = async (delegationId?: string) => {
    const { messages, compaction } = await host.call('session.context', {
      sessionId,
      delegationId,
    });
    return { ids: messages.map(({ id }) => id), through: compaction?.throughMessageId, messages };
  };
  // The main agent sees the two tasks but nothing that was said or read inside them.
  expect(await context()).toMatchObject({ ids: ['u1', 'a1', 'u2', 'task1', 'task2'] });
  const compaction = { id: 'c', throughMessageId: 'a1', summary: 'What was said' };
  await host.call('session.appendCompaction', { sessionId, compaction });
  // The summary reaches to a1, so u1 and a1 drop out and the context begins with u2.
  const { ids, through, messages } = await context();
  expect({ ids, through }).toEqual({ ids: ['u2', 'task1', 'task2'], through: 'a1' });
  // The text is emptied since the result already carries it, and the agent would otherwise get it
  // twice.
  expect(messages[1]).toMatchObject({
    content: '',
    toolResult: { content: [{ type: 'text', text: 'done' }] },
  });
  // Scout-2 remembers the task of Scout-1 as well. Each task comes before its own messages here,
  // although it was stored after them.
  const both = ['task1', 'read1', 'read2', 'read3', 'task2', 'report'];
  expect((await context('Scout-2')).ids).toEqual(both);
  // An unknown agent has an empty memory, which is no error.
  expect((await context('Scout-3')).ids).toEqual([]);
});

it('gives the calls of a reply back as they were made, whichever ended first', async () => {
  const sessionId = await newSession('u1', 'a1');
  // 'quick' is stored first but has place 1, and 'slow' follows with place 0. The place decides,
  // so 'slow' is read back first.
  for (const [id, callPlace] of Object.entries({ quick: 1, slow: 0 })) {
    await append(sessionId, message(id, id, { role: 'tool', callPlace }));
  }
  expect(await ids(sessionId)).toEqual(['u1', 'a1', 'slow', 'quick']);
  const context = async () => {
    const { messages } = await host.call('session.context', { sessionId });
    return messages.map(({ id }) => id);
  };
  expect(await context()).toEqual(['u1', 'a1', 'slow', 'quick']);

  // A summary that covers the last of them covers them all.
  const compaction = { id: 'c', throughMessageId: 'quick', summary: 'Both are done' };
  // Going by the time of storing, 'slow' came after 'quick' and would wrongly remain in the
  // context.
  await host.call('session.appendCompaction', { sessionId, compaction });
  await append(sessionId, message('u2', 'next'));
  expect(await context()).toEqual(['u2']);
});

it('takes the files of a session along, once no fork of it names them any more', async () => {
  const [alone, forked] = [await newSession('u1'), await newSession('u2')];
  const [gone = '', kept = ''] = await Promise.all(
    [alone, forked].map(async (sessionId) => {
      const { path } = await host.call('session.getScratchPath', { sessionId });
      mkdirSync(join(path, 'pasted'), { recursive: true });
      return path;
    }),
  );
  // The fork has to exist before its source is deleted, for it is what keeps the files alive.
  const { session: fork } = await host.call('session.fork', { sessionId: forked });
  // The source of the fork is deleted first. By the time the folder of the other session is gone,
  // a mistaken removal of `kept` has had its chance to show.
  for (const id of [forked, alone]) await host.call('session.delete', { id });
  // The files may go some time after the call has answered, hence the waiting.
  await vi.waitFor(() => expect(existsSync(gone)).toBe(false));
  expect(existsSync(kept)).toBe(true);
  await host.call('session.delete', { id: fork.id });
  await vi.waitFor(() => expect(existsSync(kept)).toBe(false));
});

it('runs one turn at a time, and reports its end once', async () => {
  const sessionId = await newSession();
  const turnId = await beginTurn(sessionId);
  await expect(beginTurn(sessionId)).rejects.toMatchObject({ errorCode: 'AGENT_BUSY' });
  // Both calls are refused during a turn, and with another code than a second turn gets.
  for (const method of ['session.fork', 'session.moveProject'] as const) {
    await expect(host.request(method, { sessionId, projectPath: '/p' })).rejects.toMatchObject({
      errorCode: 'CONFLICT',
    });
  }
  // Figures that make no sense are none, and no reason to go on.
  const usage = { inputTokens: -1, outputTokens: 0.5, totalTokens: Number.NaN };
  const end = { turnId, status: 'completed', createNotification: true, usage } as const;
  const { notification } = await host.call('session.endTurn', end);
  expect(notification).toMatchObject({ kind: 'task.completed', sessionId });
  // Ending the same turn again is allowed but yields nothing, so it cannot produce a second
  // notification.
  expect(await host.call('session.endTurn', end)).toEqual({});
  // A turn that ends with TURN_ABORTED gives no notification even when one is asked for. The list
  // below therefore still holds just the first.
  await host.call('session.endTurn', {
    turnId: await beginTurn(sessionId),
    status: 'aborted',
    errorCode: 'TURN_ABORTED',
    createNotification: true,
  });
  expect(await host.call('notification.list')).toMatchObject({
    notifications: [{ id: notification?.id }],
    unreadCount: 1,
  });
});

it('tells on the last message of a turn why there is no more of it', async () => {
  const sessionId = await newSession();
  // Each row has the status, the error code and the mark expected on the last message. An abort
  // counts as 'aborted' only with the code TURN_ABORTED; with the code of a crash it is shown as
  // an error.
  const endings = [
    ['completed', undefined, undefined],
    ['aborted', 'TURN_ABORTED', { status: 'aborted', errorCode: 'TURN_ABORTED' }],
    ['aborted', 'AGENT_SIDECAR_CRASHED', { status: 'error', errorCode: 'AGENT_SIDECAR_CRASHED' }],
    ['error', 'NETWORK_ERROR', { status: 'error', errorCode: 'NETWORK_ERROR' }],
  ] as const;
  for (const [status, errorCode] of endings) {
    const turnId = await beginTurn(sessionId);
    await append(sessionId, message(`${turnId}-1`), turnId);
    await append(sessionId, message(`${turnId}-2`), turnId);
    await host.call('session.endTurn', { turnId, status, ...(errorCode && { errorCode }) });
  }
  const { messages } = await read(sessionId);
  // Each turn has two messages, and the first of them must carry no mark. Four turns give eight
  // entries, with the mark at every second place.
  expect(messages.map(({ turnEnd }) => turnEnd)).toEqual(
    endings.flatMap(([, , end]) => [undefined, end]),
  );
});

it('counts what a turn has used that a crash cut off, and counts it once', async () => {
  const usage = { inputTokens: 900, outputTokens: 100, totalTokens: 1000 };
  const sessionId = await newSession('u1');
  // The odd provider id serves as a label by which this turn is found again among the statistics
  // of the other tests.
  const { turnId } = await host.call('session.beginTurn', {
    sessionId,
    providerId: 'cut off',
    modelId: 'm',
  });
  await append(sessionId, message('a1', 'One', { role: 'assistant', usage }), turnId);
  await append(sessionId, message('a2', 'Two', { role: 'assistant', usage }), turnId);
  // Killed before the turn was ended, so the usage is known only from the two stored replies.
  await host.kill();
  host = await startHostCore(folder.path);
  await host.call('session.recoverInflightMessages');
  // The late end brings usage of its own for a turn that the recovery has already counted. The sum
  // must stay at twice 900 for the input and twice 1000 in total, and the turns at 1.
  await host.call('session.endTurn', { turnId, status: 'error', usage });
  const { history } = await host.call('stats.getTokenUsageHistory');
  expect(history.filter(({ providerId }) => providerId === 'cut off')).toMatchObject([
    { turns: 1, inputTokens: 1800, totalTokens: 2000 },
  ]);
});

it('closes all that a crash cut off, also beside a call too deep for the database', async () => {
  // Has its own folder and host, because the test damages the database by hand.
  const { path, remove } = temporaryFolder();
  let store = await startHostCore(path);
  const sessions: string[] = [];
  for (const title of ['Odd', 'Other']) {
    const { session } = await store.call('session.create', { title });
    const sessionId = session.id;
    const { turnId } = await store.call('session.beginTurn', {
      sessionId,
      providerId: 'p',
      modelId: 'm',
    });
    // 1100 nested arrays are more than the JSON functions of SQLite accept, while `JSON.parse`
    // reads them without trouble.
    const toolArgs = JSON.parse(`{"path":"x","more":${'['.repeat(1100)}${']'.repeat(1100)}}`);
    const call = (id: string) => message(id, '', { role: 'tool', toolName: 'Read', toolArgs });
    await store.call('session.appendMessage', { sessionId, turnId, message: call(title) });
    sessions.push(sessionId);
  }
  await store.kill();
  const database = new SqliteDatabase(join(path, 'host-core.sqlite'));
  // The minimum is 1 only if every stored body is valid JSON, and a single bad one makes it 0. The
  // first check shows that the host does not store such deep arguments as they come.
  const isReadable = database.prepare('SELECT min(json_valid(body)) FROM messages').pluck();
  expect(isReadable.get()).toBe(1);
  // Earlier versions stored it as it came.
  database.exec(`UPDATE messages SET body = replace(body, '"x"', printf('%.*c', 1100, '[') || '1'
    || printf('%.*c', 1100, ']')) WHERE id = 'Odd'`);
  expect(isReadable.get()).toBe(0);
  // Closed before the host opens the same file again.
  database.close();

  store = await startHostCore(path);
  await store.call('session.recoverInflightMessages');
  for (const sessionId of sessions) {
    const { messages } = await store.call('session.context', { sessionId });
    expect(messages).toMatchObject([{ toolName: 'Read' }]);
    // Would be refused as busy if the recovery had left the old turn open, so it proves that the
    // odd row kept neither session from being closed.
    await store.call('session.beginTurn', { sessionId, providerId: 'p', modelId: 'm' });
  }
  await store.end();
  remove();
});

it('saves what a crash left of a reply, and takes the whole reply when it comes after all', async () => {
  const sessionId = await newSession('u1');
  const turnId = await beginTurn(sessionId);
  const reply = (content: string, status: TranscriptMessage['status']) =>
    message('a1', content, { role: 'assistant', status });
  // The half reply is saved while it is still streaming, which is all that remains of it after the
  // kill.
  await host.call('session.saveInflightMessage', {
    sessionId,
    turnId,
    message: reply('Half a', 'streaming'),
  });
  await host.kill();
  host = await startHostCore(folder.path);
  // The recovery may come late, when others are at work again.
  const other = await newSession();
  await beginTurn(other);
  // Only the saved half counts as recovered. The turn begun on the new host must go on, which the
  // refusal in the next step shows.
  expect(await host.call('session.recoverInflightMessages')).toEqual({ recovered: 1 });
  await expect(beginTurn(other)).rejects.toMatchObject({ errorCode: 'AGENT_BUSY' });
  const { notifications } = await host.call('notification.list');
  const news = { kind: 'task.failed', sessionId, turnId, errorCode: 'TURN_INTERRUPTED' };
  expect(notifications[0]).toMatchObject(news);
  expect((await read(sessionId)).messages[1]).toMatchObject({
    content: 'Half a',
    status: 'aborted',
  });

  // Accepted under the id a1 without `replace`, because what stands there is only the remainder
  // from the crash. Once the whole reply is stored, the same id is refused again, as the last step
  // shows.
  await append(sessionId, reply('Half a loaf', 'complete'), turnId);
  expect((await read(sessionId)).messages).toMatchObject([{}, { content: 'Half a loaf', turnId }]);
  await host.call('session.endTurn', { turnId, status: 'completed' });
  await expect(append(sessionId, reply('Again', 'complete'))).rejects.toThrow('UNIQUE');
});

it('keeps the summary of what stands before an edited prompt, also in a fork', async () => {
  const sessionId = await newSession('u1', 'a1', 'u2', 'a2');
  const compaction = { id: 'c1', throughMessageId: 'a1', summary: 'so far' };
  // The summary ends at a1, just before the prompt that gets edited, so it stays true after the
  // edit.
  await host.call('session.appendCompaction', { sessionId, compaction });
  await host.call('session.appendMessage', {
    sessionId,
    message: message('u2b'),
    inPlaceOf: { fromMessageId: 'u2' },
  });
  const { session: fork } = await host.call('session.fork', { sessionId });
  // Both sessions must give the new prompt together with the whole summary, since the fork needs
  // its own copy of that knowledge.
  for (const id of [sessionId, fork.id]) {
    const remembered = await host.call('session.context', { sessionId: id });
    expect(remembered).toMatchObject({ messages: [{ id: 'u2b' }], compaction });
  }
});

it('keeps every version of a prompt with what followed it', async () => {
  const sessionId = await newSession('u1', 'a1', 'u2', 'a2');
  // This summary reaches to a2 and so covers the prompt that is about to be edited. It must be
  // gone afterwards, as it tells of messages no longer shown.
  await host.call('session.appendCompaction', {
    sessionId,
    compaction: { id: 'c1', throughMessageId: 'a2', summary: 'so far' },
  });
  // The root keeps the id of the first version, whichever version is shown. Versions are counted
  // from 1.
  const marks = { revisionRootId: 'u2', revisionCount: 2, activeRevision: 2 };
  const sendAnew = (id: string) =>
    host.call('session.appendMessage', {
      sessionId,
      message: message(id, 'better'),
      inPlaceOf: { fromMessageId: 'u2' },
    });
  // One that cannot be stored leaves the old one where it is.
  await expect(sendAnew('u1')).rejects.toThrow('UNIQUE');
  expect(await ids(sessionId)).toEqual(['u1', 'a1', 'u2', 'a2']);
  expect(await sendAnew('u2b')).toMatchObject({ message: marks });
  expect(await read(sessionId)).not.toHaveProperty('compaction');
  await append(sessionId, message('a2b', 'reply', { role: 'assistant' }));
  expect(await host.call('session.saveActiveRevision', { sessionId })).toMatchObject({
    saved: { root: { id: 'u2b', ...marks } },
  });

  const activate = (revisionIndex: number) =>
    host.call('session.activateRevision', { sessionId, rootUserId: 'u2', revisionIndex });
  const first = await activate(1);
  expect(first.messages.map(({ id }) => id)).toEqual(['u1', 'a1', 'u2', 'a2']);
  expect(first.messages[2]).toMatchObject({ ...marks, activeRevision: 1 });

  // Added while version 1 is shown, so it belongs to that version and must disappear and return
  // with it.
  await append(sessionId, message('u3'));
  expect((await activate(2)).messages.map(({ id }) => id)).toEqual(['u1', 'a1', 'u2b', 'a2b']);
  // Version 1 counts u2, a2 and u3, version 2 only u2b and a2b. The messages before the prompt
  // belong to neither.
  expect(await host.call('session.listRevisions', { sessionId, rootUserId: 'u2' })).toMatchObject({
    revisions: [
      { index: 1, messageCount: 3, active: false },
      { index: 2, messageCount: 2, active: true },
    ],
  });
  expect((await activate(1)).messages.at(-1)).toMatchObject({ id: 'u3' });

  // Makes a third version, which the next call deletes while it switches to the second. The count
  // goes from 3 back to 2.
  await sendAnew('u2c');
  const afterDeletion = await host.call('session.activateRevision', {
    sessionId,
    rootUserId: 'u2',
    revisionIndex: 2,
    deletesCurrent: true,
  });
  expect(afterDeletion.messages.map(({ id }) => id)).toEqual(['u1', 'a1', 'u2b', 'a2b']);
  expect(afterDeletion.messages[2]).toMatchObject({ revisionCount: 2, activeRevision: 2 });
  // With the second version deleted too, the first stays as the only one and still carries its
  // marks.
  await host.call('session.activateRevision', {
    sessionId,
    rootUserId: 'u2',
    revisionIndex: 1,
    deletesCurrent: true,
  });
  expect((await read(sessionId)).messages[2]).toMatchObject({
    id: 'u2',
    revisionCount: 1,
    activeRevision: 1,
  });
  // Numbers of deleted versions are given out again: after one remaining version the next is
  // number 2.
  expect(await sendAnew('u2d')).toMatchObject({ message: marks });
});

it('leads to the other versions from the next prompt when one in the middle is deleted', async () => {
  const sessionId = await newSession('u1', 'u2', 'a2');
  const sendAnew = (id: string, fromMessageId: string) =>
    host.call('session.appendMessage', {
      sessionId,
      message: message(id),
      inPlaceOf: { fromMessageId },
    });
  const shownAt = async (rootUserId: string, revisionIndex: number, deletesCurrent = false) => {
    const request = { sessionId, rootUserId, revisionIndex, deletesCurrent };
    return (await host.call('session.activateRevision', request)).messages.map(({ id }) => id);
  };
  // From here to the deletion the transcript grows to u1, u2b, u3b, u4. Set aside are u2 with a2
  // as the first version of u2, and u3 as the first version of u3.
  await sendAnew('u2b', 'u2');
  await append(sessionId, message('u3'));
  await sendAnew('u3b', 'u3');
  await append(sessionId, message('u4'));
  // Only u2b goes. As a later prompt follows it, the transcript does not switch to version 1 but
  // keeps u3b and u4, unlike a deletion with no prompt after it.
  expect(await shownAt('u2', 1, true)).toEqual(['u1', 'u3b', 'u4']);
  // The prompt u3b now leads to three versions under the root u2: first u2 with a2, second itself
  // with u4, third the older u3. The calls below visit each of them.
  expect((await read(sessionId)).messages[1]).toMatchObject({
    revisionRootId: 'u2',
    revisionCount: 3,
    activeRevision: 2,
  });
  expect(await shownAt('u2', 1)).toEqual(['u1', 'u2', 'a2']);
  expect(await shownAt('u2', 3)).toEqual(['u1', 'u3']);
  expect(await shownAt('u2', 2)).toEqual(['u1', 'u3b', 'u4']);
});

it('cuts nothing for a prompt that was never stored', async () => {
  const sessionId = await newSession('u1', 'a1');
  expect(
    await host.call('session.truncateFrom', { sessionId, fromMessageId: 'never-sent' }),
  ).toEqual({});
  // An unknown id must not be taken for the start of the transcript, which would delete
  // everything.
  expect(await ids(sessionId)).toEqual(['u1', 'a1']);
});

it('forks up to a message, and leaves the source alone', async () => {
  const sessionId = await newSession('u1', 'a1', 'u2');
  const { session } = await host.call('session.fork', { sessionId, throughMessageId: 'a1' });
  expect(session.messages.map(({ id }) => id)).toEqual(['u1', 'a1']);
  // Written to the fork to show that the two transcripts share no list of messages.
  await append(session.id, message('u9'));
  expect(await ids(sessionId)).toEqual(['u1', 'a1', 'u2']);
});

it('replaces a transcript, and imports a session once', async () => {
  const sessionId = await newSession('u1', 'a1', 'u2', 'a2');
  const { messages } = await read(sessionId);
  // Drops the first two messages, so the new transcript starts with a later prompt than the old
  // one.
  const remaining = messages.filter(({ id }) => id !== 'a1' && id !== 'u1');
  await host.call('session.replaceMessages', { sessionId, messages: remaining });
  expect(await ids(sessionId)).toEqual(['u2', 'a2']);

  const imported = {
    session: { id: 'import-x-1', title: 'Old', updatedAt: '2020-01-01T00:00:00.000Z' },
    messages: [message('u1')],
  };
  expect(await host.call('session.import', imported)).toEqual({ imported: true });
  // The id of the session is part of the import, so a second attempt finds it and changes nothing.
  expect(await host.call('session.import', imported)).toEqual({ imported: false });
  // The session keeps its old date and does not take the time of the import.
  expect(await read('import-x-1')).toMatchObject({ updatedAt: imported.session.updatedAt });
});

it('keeps what only the agent reads of a reply, whatever the page does with the message', async () => {
  const sessionId = await newSession('u1');
  const replay = { format: 'responses', pieces: ['sealed'] };
  await append(sessionId, message('a1', 'hello', { role: 'assistant', replay }));
  await append(sessionId, message('u2', 'bye', { role: 'user' }));
  const { messages } = await read(sessionId);
  expect(JSON.stringify(messages)).not.toContain('sealed');
  // The messages come back as the page knows them, without `replay`. The host has to keep its own
  // copy for a message that stays, or the agent would lose it.
  await host.call('session.replaceMessages', { sessionId, messages: messages.slice(0, 2) });
  const { session } = await host.call('session.fork', { sessionId });
  for (const id of [sessionId, session.id]) {
    const context = await host.call('session.context', { sessionId: id });
    // The first entry is the prompt, which never had a `replay`; the second is the reply. The fork
    // must have it too.
    expect(context.messages.map((stored) => stored.replay)).toEqual([undefined, replay]);
  }
});

it('gives a prompt back only as long as nothing has come of it', async () => {
  const sessionId = await newSession('u1', 'a1', 'u2');
  const takeBack = (messageId: string) =>
    host.call('session.takeBackPrompt', { sessionId, messageId });
  // An empty reply that was aborted does not count as an answer, so u2 can still be taken back,
  // and the blank one goes with it.
  await append(sessionId, message('blank', '', { role: 'assistant', status: 'aborted' }));
  // Refused because a1 and more follow this prompt.
  expect(await takeBack('u1')).toEqual({ takenBack: false });
  expect(await takeBack('u2')).toEqual({ takenBack: true });
  expect(await ids(sessionId)).toEqual(['u1', 'a1']);
  // The answer may have been lost.
  expect(await takeBack('u2')).toEqual({ takenBack: true });
  // Nothing follows this prompt either, but it is marked as one of two versions, and such a prompt
  // cannot be taken back.
  const again = { role: 'user', revisionRootId: 'u1', revisionCount: 2 } as const;
  await append(sessionId, message('u3', 'again', again));
  expect(await takeBack('u3')).toEqual({ takenBack: false });
});
