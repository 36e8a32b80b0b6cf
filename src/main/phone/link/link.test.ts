/*
 * Drives PhoneConnectionService from both ends, with fake ports and a fake clock. createPhone
 * pairs a link, keeps what it sends in arrays, and returns helpers that play the phone (write,
 * tell, exit) and the agent (does, says, ends). A test usually writes a message, lets the agent
 * act, ends the turn, and then looks at replies, status or port calls. Each call of createPhone
 * has its own state, so tests share nothing but the clock, which is set up and put back around
 * each of them.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { AgentEvent } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { TurnStatus } from '#shared/host';
import type { PhoneConnectorCommand, PhoneMessage } from '#shared/phone';
import { textsIn } from '#shared/translations';
import type { PhoneEvent } from '../connector/transport.ts';
import type { PhoneMediaFile } from '../files/types.ts';
import { PhoneConnectionService } from './link.ts';
import type { PhoneConnectionPorts } from './ports.ts';

const { text } = textsIn('en');
const PROJECT = '/home/ada/harbor-times';
const MINUTE_MS = 60_000;

/**
 * The bytes are blank, and identify would refuse them. That doesn't matter here, because the fake
 * ports hand files over without looking inside.
 */
const picture: PhoneMediaFile = { bytes: Buffer.alloc(8), mime: 'image/png', extension: 'png' };
const voice: PhoneMediaFile = { bytes: Buffer.alloc(8), mime: 'audio/silk', extension: 'silk' };

/** A phone link whose connector and application do what the test says. */
async function createPhone(changes: Partial<PhoneConnectionPorts> = {}) {
  const sent: PhoneConnectorCommand[] = [];
  const media: PhoneMediaFile[] = [];
  const files = new Map<string, PhoneMediaFile[]>();
  // An object rather than a plain flag, so that a test can change it through the returned phone
  // while the check from authorize still reads it.
  const account = { isSame: true };
  let turns = 0;
  // Does nothing until connect puts the link's own handler here. When pairing fails earlier, the
  // "online" sent below goes nowhere and can't hide the error.
  let tell = (_: PhoneEvent) => {};
  let exit = () => {};
  const stop = vi.fn();
  // Names turns "turn-1", "turn-2" and so on. The helpers below take the latest number as their
  // default, so a test that brings its own prompt leaves the count at 0 and has to call its turn
  // "turn-0".
  const prompt = vi.fn(async (_: Parameters<PhoneConnectionPorts['prompt']>[0]) => {
    turns += 1;
    return `turn-${turns}`;
  });
  const abort = vi.fn(async () => {});
  // The changes are spread last and replace whole ports: a test that gives `models` replaces
  // status, discover and select together.
  const ports: PhoneConnectionPorts = {
    text,
    authorize: async () => () => {
      if (!account.isSame) throw new CodedError('auth_required', 'Account session changed');
    },
    projects: async () => [{ path: PROJECT, name: 'harbor-times' }],
    async connect({ onEvent, onExit }) {
      tell = onEvent;
      exit = onExit;
      return {
        stop,
        send: (command) => void sent.push(command),
        readIncoming: async (id) => files.get(id) ?? [],
        // delete is true just once for a known id, so a release is noted only for a message that
        // had files, and not a second time.
        releaseIncoming: (id) =>
          void (files.delete(id) && sent.push({ type: 'release_incoming', id })),
        sendMedia: async (_, file) => void media.push(file),
      };
    },
    createSession: vi.fn(async () => 'session'),
    prompt,
    abort,
    transcribeVoice: async () => 'read the notes',
    readMedia: async () => picture,
    models: {
      status: async () => ({ running: false, approvalRequired: false, modelId: 'luna' }),
      discover: async () => Promise.reject(new Error('offline')),
      select: async () => {},
    },
    compact: async () => 'empty',
    ...changes,
  };
  const link = new PhoneConnectionService(ports);
  await link.pair(PROJECT);
  tell({ type: 'online', media: true });
  let ids = 0;

  const phone = {
    link,
    account,
    prompt,
    abort,
    stop,
    sent,
    media,
    // Looks the variable up at each call, so it reaches the handler of the latest connect.
    tell: (event: PhoneEvent) => tell(event),
    exit: () => exit(),
    // Plays one message from the phone. Ids count up from 1 unless `more` has one, and `more` is
    // spread last, so it wins over the defaults.
    async write(said: string, more: Partial<PhoneMessage> = {}, given?: PhoneMediaFile[]) {
      ids += 1;
      const id = more.id ?? String(ids);
      if (given) files.set(id, given);
      // The list stays empty because the link gets the files from readIncoming, by id. Without
      // `given`, the spread adds no attachments key at all.
      const attachments = given && { attachments: [] };
      tell({ type: 'message', id, text: said, unsupported: false, ...attachments, ...more });
      // Moves the clock by nothing, but lets waiting promises and due timers run, so that the link
      // has handled the message when the test goes on.
      await vi.advanceTimersByTimeAsync(0);
    },
    /** Something that the agent does in the latest turn. */
    async does(event: AgentEvent, turnId = `turn-${turns}`) {
      // Hands the event over at once and, unlike write and ends, runs no timers afterwards.
      const envelope = { sessionId: 'session', ts: 0, event };
      link.observe({ envelope, turnId, origin: 'desktop' });
    },
    says: (id: string, content: string) =>
      phone.does({
        type: 'message_end',
        message: { id, role: 'assistant', content, createdAt: '', status: 'complete' },
      }),
    async ends(reason: TurnStatus = 'completed') {
      link.turnEnded({ sessionId: 'session', turnId: `turn-${turns}`, reason });
      await vi.advanceTimersByTimeAsync(0);
    },
    // Commands of other types give an empty list, which flatMap drops, so releases never count as
    // replies.
    replies: () => sent.flatMap((command) => (command.type === 'reply' ? command.text : [])),
    lastReply: () => phone.replies().at(-1),
  };
  return phone;
}

const said = (name: 'busy' | 'failed' | 'voiceFailed' | 'stopped' | 'approval' | 'unsupported') =>
  text(`phone.replies.${name}`);

// Tests here pass whole minutes, up to 15 at a time, which only a fake clock can do at once.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe('pairing', () => {
  it.each<[string, Partial<PhoneConnectionPorts>]>([
    ['account', { authorize: () => Promise.reject(new Error('signed out')) }],
    ['project', { projects: async () => [] }],
    ['unavailable', { connect: () => Promise.reject(new Error('missing')) }],
  ])('ends with "%s"', async (error, changes) => {
    const { link } = await createPhone(changes);
    // toEqual compares the whole status, so an unexpected session id would fail. It passes over
    // keys whose value is undefined.
    expect(link.status()).toEqual({
      phase: 'error',
      error,
      busy: false,
      approvalRequired: false,
    });
  });

  it('gives up when nobody scans, and leaves a phone alone that is there', async () => {
    const { link, tell } = await createPhone();
    // Cancelling is meant for a pairing under way; with a phone online it has to change nothing.
    expect(link.cancelPairing().phase).toBe('online');
    await vi.advanceTimersByTimeAsync(10 * MINUTE_MS);
    expect(link.status().phase).toBe('online');
    // A new code to scan puts the link back to waiting. The limit must have run out after 150
    // seconds, though ten minutes online did no harm.
    tell({ type: 'qr', qr: 'data:,' });
    await vi.advanceTimersByTimeAsync(150_000);
    expect(link.status()).toMatchObject({ phase: 'error', error: 'connection' });
  });

  it('hears nothing more of a phone that was given up, and ends what it had running', async () => {
    const phone = await createPhone();
    await phone.write('read the notes');
    phone.link.disconnect();
    expect(phone.abort).toHaveBeenCalledWith('session', 'turn-1');
    expect(phone.stop).toHaveBeenCalled();
    // News that comes late: a turn's end, a message, and the connector's exit. None may start
    // work, send a reply or turn "disconnected" into an error.
    await phone.ends();
    await phone.write('write a.txt with Hi');
    phone.exit();
    expect(phone.prompt).toHaveBeenCalledOnce();
    expect(phone.replies()).toEqual([]);
    expect(phone.link.status().phase).toBe('disconnected');
  });
});

describe('a message', () => {
  // Each row holds the text, the one reply expected, changes to the message, and its files.
  // "/models" gets the list of commands, so a command has to match in full and not just by its
  // beginning. The last "/model" comes without a file and gets the failure text; discover rejects
  // in the default ports.
  it.each<[string, string, Partial<PhoneMessage>?, PhoneMediaFile[]?]>([
    ['/help', text('phone.replies.commands')],
    ['/shell rm', text('phone.replies.commands')],
    ['/stop', said('stopped')],
    ['/clear', text('phone.replies.newSession')],
    ['/models', text('phone.replies.commands')],
    ['', said('unsupported')],
    ['look', said('unsupported'), { unsupported: true }],
    ['/model', said('unsupported'), {}, [picture]],
    ['/model', text('phone.commandDetails.failed')],
  ])('"%s" sets no agent to work', async (written, answer, more, files) => {
    const phone = await createPhone();
    await phone.write(written, more, files);
    expect(phone.replies()).toEqual([answer]);
    expect(phone.prompt).not.toHaveBeenCalled();
  });

  it('counts once, and while a task runs only as a command', async () => {
    const phone = await createPhone();
    // The same id twice stands for a message delivered again. Of three messages the first begins
    // the task, the second is passed over in silence, and the third gets "busy". Had the repeat
    // counted, there would be two such replies.
    await phone.write('read the notes', { id: '7' });
    await phone.write('read the notes', { id: '7' });
    await phone.write('and the rest');
    expect(phone.replies()).toEqual([said('busy')]);
    await phone.write('/status');
    expect(phone.lastReply()).toContain(`Task: Running\nConversation: session`);
    expect(phone.prompt).toHaveBeenCalledOnce();
  });

  it('lets its files go when the agent has them', async () => {
    const phone = await createPhone();
    await phone.write('', {}, [picture, picture]);
    expect(phone.prompt.mock.lastCall?.[0]).toMatchObject({
      content: '',
      files: [picture, picture],
    });
    // Being the last command sent, the release comes with nothing after it. The id is "1" because
    // this is the phone's first message.
    expect(phone.sent.at(-1)).toEqual({ type: 'release_incoming', id: '1' });
  });

  // Spoken words are never taken as a command: "/stop" gets the same reply as a blank transcript,
  // and neither reaches the agent.
  it.each([
    ['read the notes', 1],
    ['/stop', 0],
    [' ', 0],
  ])('that is spoken as "%s" begins %i tasks', async (words, tasks) => {
    const phone = await createPhone({ transcribeVoice: async () => words });
    await phone.write('', {}, [voice]);
    expect(phone.prompt).toHaveBeenCalledTimes(tasks);
    if (tasks === 0) expect(phone.lastReply()).toBe(said('voiceFailed'));
  });
});

describe('a task', () => {
  it('ends with what the agent has said, and tells once that the desktop is asked', async () => {
    const phone = await createPhone();
    await phone.write('read the notes');
    // The cast leaves out the other fields, so the link has to manage with the type alone.
    const request = { type: 'tool_permission_request' } as AgentEvent;
    await phone.does(request);
    await phone.does(request);
    phone.link.planSubmitted('session');
    expect(phone.link.status()).toMatchObject({ busy: true, approvalRequired: true });
    await phone.says('a', 'I look.');
    await phone.says('b', 'High tide is at noon.');
    // Belongs to another turn and carries no message. It has to be dropped by its turn id, before
    // anything reads its content.
    await phone.does({ type: 'message_end' } as AgentEvent, 'another turn');
    await phone.ends();
    // Two permission requests and a plan give one notice between them, and the two messages come
    // joined by a blank line once the turn has ended.
    expect(phone.replies()).toEqual([said('approval'), 'I look.\n\nHigh tide is at noon.']);
    expect(phone.link.status()).toMatchObject({ busy: false, approvalRequired: false });
  });

  it('tells that a plan waits at the desktop, and begins anew once its conversation is gone', async () => {
    const phone = await createPhone();
    await phone.write('make a plan');
    phone.link.planSubmitted('another session');
    expect(phone.replies()).toEqual([]);
    phone.link.planSubmitted('session');
    expect(phone.replies()).toEqual([said('approval')]);
    await phone.ends();
    phone.link.sessionGone('another session');
    expect(phone.link.status().sessionId).toBe('session');
    // Only the phone's own conversation counts. Once that is gone the id is cleared, while another
    // session's end leaves it as it was.
    phone.link.sessionGone('session');
    expect(phone.link.status().sessionId).toBeUndefined();
  });

  it.each([
    ['AGENT_SIDECAR_CRASHED', 'failed'],
    ['TURN_ABORTED', 'stopped'],
  ] as const)('that was cut off with %s is told so', async (code, answer) => {
    for (const words of [[], ['I have moved']]) {
      const phone = await createPhone();
      await phone.write('move the notes');
      for (const word of words) await phone.says('a', word);
      await phone.does({ type: 'error', error: { code, message: '', retriable: true } });
      await phone.ends('aborted');
      const half = answer === 'stopped' ? words : [];
      expect(phone.replies()).toEqual([[...half, said(answer)].join('\n\n')]);
    }
  });

  it('answers with the last words when there were many', async () => {
    const phone = await createPhone();
    await phone.write('read the notes');
    // 70 messages of 100 characters make 7000, which is over MAX_REPLY_LENGTH (6000) even before
    // the blank lines between them. So only the last message is sent, with the note that the rest
    // was cut.
    for (let index = 0; index < 70; index += 1) await phone.says(`${index}`, 'x'.repeat(100));
    await phone.says('last', 'High tide is at noon.');
    await phone.ends();
    expect(phone.lastReply()).toBe(`High tide is at noon.\n\n${text('phone.replies.cut')}`);
  });

  it('hears what the agent does before its turn has a name', async () => {
    const phone = await createPhone({
      // Speaks and ends the turn before it returns the turn's id. The link has to keep such early
      // news and match it afterwards, or the answer would be lost and the task would never end.
      async prompt() {
        await phone.says('a', 'Done.');
        phone.link.turnEnded({ sessionId: 'session', turnId: 'turn-0', reason: 'completed' });
        return 'turn-0';
      },
    });
    await phone.write('be quick');
    expect(phone.replies()).toEqual(['Done.']);
  });

  it.each([
    ['a text', []],
    ['a voice message', [voice]],
  ])(
    'that can not begin is told so, and a deleted conversation gets no more than %s',
    async (_, files) => {
      // A function, so that the rejection arises when the port is called and not while the test is
      // being set up. It serves both prompt and status, whichever the link asks first.
      const isGone = () => Promise.reject(new CodedError('NOT_FOUND', 'no such session'));
      const models = { status: isGone } as unknown as PhoneConnectionPorts['models'];
      const phone = await createPhone({ prompt: isGone, models });
      await phone.write('read the notes', {}, files);
      expect(phone.replies()).toEqual([said('failed')]);
      expect(phone.link.status()).toMatchObject({ phase: 'online', busy: false, error: 'task' });
      // The id of the deleted conversation is dropped while the phone stays online, so the next
      // message isn't tied to it.
      expect(phone.link.status().sessionId).toBeUndefined();
    },
  );

  it('waits for the answer to a plan, in the same conversation', async () => {
    const prompt = () => Promise.reject(new CodedError('PLAN_WAITING', 'a plan waits'));
    const phone = await createPhone({ prompt });
    await phone.write('and the tides');
    expect(phone.replies()).toEqual([said('approval')]);
    // Unlike a deleted conversation, a waiting plan is no error: the session stays, and the phone
    // is told that an approval is due.
    const status = { phase: 'online', busy: false, sessionId: 'session' };
    expect(phone.link.status()).toMatchObject(status);
    expect(phone.link.status().error).toBeUndefined();
  });

  it('waits for what the desktop does in the conversation, and pays for no words meanwhile', async () => {
    const transcribe = vi.fn(async () => 'read the notes');
    // The voice message has to be turned away on this status alone, before any transcription. The
    // text that follows gets the same reply, with a prompt that would refuse it as busy.
    const status = async () => ({ running: true, approvalRequired: false, modelId: 'luna' });
    const models = { status } as unknown as PhoneConnectionPorts['models'];
    const prompt = () => Promise.reject(new CodedError('AGENT_BUSY', 'a turn runs'));
    const phone = await createPhone({ transcribeVoice: transcribe, models, prompt });
    await phone.write('', {}, [voice]);
    await phone.write('read the notes');
    expect(phone.replies()).toEqual([said('busy'), said('busy')]);
    expect(phone.link.status().error).toBeUndefined();
    expect(transcribe).not.toHaveBeenCalled();
  });

  it('is stopped also while the agent begins', async () => {
    // Keeps the promise's resolve, so the test decides when the turn gets its id. "/stop" arrives
    // before that, when there is nothing to abort by name yet; the abort has to follow once
    // "turn-0" is known.
    let begin = (_: string) => {};
    const prompt = () => new Promise<string>((resolve) => (begin = resolve));
    const phone = await createPhone({ prompt });
    await phone.write('read the notes');
    await phone.write('/stop');
    begin('turn-0');
    await vi.advanceTimersByTimeAsync(0);
    expect(phone.abort).toHaveBeenCalledWith('session', 'turn-0');
    await phone.ends('aborted');
    expect(phone.link.status().busy).toBe(false);
  });

  it('keeps its answer, and what is written meanwhile, for a line that comes back', async () => {
    const phone = await createPhone();
    await phone.write('read the notes');
    await phone.says('a', 'Done.');
    phone.tell({ type: 'connecting' });
    await phone.ends();
    await phone.write('/help');
    expect(phone.replies()).toEqual([]);
    phone.tell({ type: 'online', media: true });
    await vi.advanceTimersByTimeAsync(0);
    // Sorted because the order of the two held replies isn't part of the rule; what counts is that
    // both arrive, each once.
    expect(phone.replies().sort()).toEqual(['Done.', text('phone.replies.commands')]);
  });

  it('has its limit, whatever the line does', async () => {
    const phone = await createPhone();
    await phone.write('read the notes');
    // The line drops and returns while the task runs. Coming back online must not lift the task's
    // limit: after 15 minutes the link is in error and the turn was aborted exactly once.
    phone.tell({ type: 'connecting' });
    phone.tell({ type: 'online', media: true });
    await vi.advanceTimersByTimeAsync(15 * MINUTE_MS);
    expect(phone.link.status()).toMatchObject({ phase: 'error', error: 'connection' });
    expect(phone.abort).toHaveBeenCalledOnce();
  });

  it('answers nobody once another account has signed in', async () => {
    const phone = await createPhone();
    await phone.write('read the notes');
    await phone.says('a', 'A secret.');
    // The account changes after the agent has spoken but before the turn ends, so the finished
    // text must be held back at the moment of sending.
    phone.account.isSame = false;
    await phone.ends();
    expect(phone.replies()).toEqual([]);
    expect(phone.link.status()).toMatchObject({ phase: 'error', error: 'account' });
  });

  it('sends the first ten pictures, each once, and says what is missing', async () => {
    const phone = await createPhone();
    await phone.write('draw');
    const toolCallId = 'call';
    // tool_end carries the call's id but no tool name, so this event has to come first to say
    // which tool the results belong to.
    await phone.does({ type: 'tool_start', toolCallId, toolName: 'GenerateImages', args: {} });
    const results = (from: number) =>
      Array.from({ length: 6 }, (_, index) => ({ status: 'succeeded', path: `/${from + index}` }));
    const details = { kind: 'generated-images', results: results(0) };
    await phone.does({ type: 'tool_end', toolCallId, result: { details }, isError: false });
    await phone.does({ type: 'tool_start', toolCallId, toolName: 'GenerateImages', args: {} });
    // The first list runs from /0 to /5 and this one from /5 to /10, under the same call id. That
    // makes 12 results but 11 different pictures; ten are sent, and the one left over brings the
    // note about missing media.
    const more = { ...details, results: results(5) };
    await phone.does({ type: 'tool_end', toolCallId, result: { details: more }, isError: false });
    await phone.ends();
    expect(phone.media).toHaveLength(10);
    expect(phone.lastReply()).toContain(text('phone.replies.mediaFailed'));
    // A picture that was left out marks the reply as faulty but doesn't take the phone offline.
    expect(phone.link.status()).toMatchObject({ phase: 'online', error: 'reply' });
  });
});
