import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createPage } from '#test/page-store';
import { changeDraft, deleteDraft, getDraft, sentPromptIds, useDrafts } from './drafts.ts';
import {
  followSentPrompts,
  promptSettled,
  sendFromField,
  settlePrompt,
  takeBackPrompt,
  withoutArrived,
} from './sent-prompts.ts';

const textOf = (key: string) => getDraft(key).text;
const plain = (text: string) => ({ text, fileReferences: [] });

/** Sends what stands in the field, and what was written behind it stays. */
function send(text: string, more = '') {
  changeDraft('s', plain(text + more));
  return sendFromField('s', plain(text)).id;
}

/** The line to the main process hangs until it is told what it finds. */
function hangingLine() {
  // Does nothing until agentFindPrompt has been called, so an answer given before the question is
  // lost.
  let tell = (_found: boolean) => {};
  createPage({
    agentFindPrompt: () =>
      new Promise((resolve) => {
        tell = (found) => resolve({ found });
      }),
  });
  // Looks up tell at the time of the call; handing out tell itself would give away the empty
  // function it starts with.
  return { tell: (found: boolean) => tell(found) };
}

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  // With true the empty object replaces the store; merged, it would leave every draft in place for
  // the next test.
  useDrafts.setState({}, true);
});

it.each([
  ['arrived', true, ' and more'],
  ['was refused', false, 'do it\n and more'],
])('leaves the text of a prompt in one place when that %s', (_, hasArrived, left) => {
  const id = send('do it', ' and more');
  expect(textOf('s')).toBe(' and more');
  promptSettled(id, hasArrived);
  // A second report, even one that says the opposite, must change nothing: the first has already
  // settled the prompt.
  promptSettled(id, !hasArrived);
  expect([textOf('s'), sentPromptIds()]).toEqual([left, []]);
});

it('brings a text back while nobody can say where its prompt is, and takes it out again', async () => {
  const line = hangingLine();
  const settled = settlePrompt(send('do it'));
  await vi.advanceTimersByTimeAsync(1000);
  expect(textOf('s')).toBe('do it');
  // Once the prompt is found, 'do it' goes together with its line break, which leaves 'and that'.
  changeDraft('s', { text: 'do it\nand that' });
  line.tell(true);
  expect(await settled).toBe('s');
  expect([textOf('s'), sentPromptIds()]).toEqual(['and that', []]);
});

it('asks until there is an answer', async () => {
  const answers = ['lost', 'lost', { found: true }];
  createPage({
    agentFindPrompt() {
      const answer = answers.shift();
      // A string is thrown as a failure and an object is the answer, so two questions fail before
      // the third succeeds.
      if (typeof answer !== 'object') throw new Error(answer);
      return answer;
    },
  });
  const settled = settlePrompt(send('do it'));
  // A failed question brings the text back within these 10 ms, without the second that a hanging
  // one takes.
  await vi.advanceTimersByTimeAsync(10);
  expect(textOf('s')).toBe('do it');
  await vi.advanceTimersByTimeAsync(3000);
  expect([await settled, textOf('s')]).toEqual(['s', '']);
});

// The expected rests agree with placeOfWords: in 'first\ndo it' the words end the text, so the
// break before them goes too and 'first' is left. In 'redo it' they don't begin a line, so nothing
// is taken out.
describe('a text that is back and may have arrived', () => {
  it.each([
    ['as it is', 'do it', ''],
    ['with more behind it', 'do it, please', ', please'],
    ['in a line of its own', 'first\ndo it', 'first'],
    ['with others around it', 'first\ndo it\nthen that', 'first\nthen that'],
    ['within other words', 'redo it', 'redo it'],
  ])('is sent only for what is new in it: %s', async (_, text, left) => {
    const line = hangingLine();
    void settlePrompt(send('do it'));
    await vi.advanceTimersByTimeAsync(1000);
    changeDraft('s', { text });
    // Called before the answer is there, so its promise has to wait for the line to tell what it
    // found.
    const sent = withoutArrived('s', text);
    line.tell(true);
    expect([await sent, textOf('s')]).toEqual([left, left]);
  });

  it('stays as it is once somebody has changed it', async () => {
    const line = hangingLine();
    followSentPrompts();
    void settlePrompt(send('do it'));
    await vi.advanceTimersByTimeAsync(1000);
    changeDraft('s', { text: 'do' });
    // Lets queued work run while the field holds only 'do'. The words typed after that are new
    // ones, and the prompt that is found must not take them out.
    await vi.advanceTimersByTimeAsync(0);
    changeDraft('s', { text: 'do it later' });
    line.tell(true);
    await vi.advanceTimersByTimeAsync(0);
    expect(textOf('s')).toBe('do it later');
  });
});

it('settles what an earlier page was sending, by its id', async () => {
  const [there, lost, unsent] = [send('there'), send('lost'), send('unsent')];
  // Without a sessionId this prompt never got as far as a session, and its text is expected back
  // in the field.
  changeDraft(`sent:${unsent}`, { sent: { field: 's' } });
  createPage({ agentFindPrompt: ({ messageId }) => ({ found: messageId === there }) });
  changeDraft('s', plain('written since'));
  followSentPrompts();
  await vi.advanceTimersByTimeAsync(10);
  // Sorted, because the order in which the texts come back is not part of what is checked.
  expect(textOf('s').split('\n').sort()).toEqual(['lost', 'unsent', 'written since']);
  expect(sentPromptIds()).not.toContain(lost);
});

it('keeps a prompt that is taken back, also when the page is lost with the answer', async () => {
  createPage();
  const id = send('do it');
  promptSettled(id, true);
  let answer = (_taken: boolean) => {};
  // The answer is held back, so the next check sees the prompt stored under its id while the
  // outcome is still open.
  const taken = takeBackPrompt(
    id,
    's',
    plain('in other words'),
    () => new Promise((resolve) => (answer = resolve)),
  );
  expect(sentPromptIds()).toEqual([id]);
  // Whoever was still sending it has nothing to say any more.
  promptSettled(id, true);
  answer(true);
  await taken;
  // The text that was sent comes back, not the wording handed to takeBackPrompt.
  expect([textOf('s'), sentPromptIds()]).toEqual(['do it', []]);
  deleteDraft('s');
});

it('shows the files of a prompt that an earlier page has written', async () => {
  createPage();
  const draft = plain('compare @/copies/pasted-text.txt with @src/a.ts in @/work/');
  // Nothing was sent here under this id, so the draft handed over is what comes back. Only the
  // absolute path to a file becomes a character; the relative path and the folder with its closing
  // slash stay as mentions.
  await takeBackPrompt('earlier', 's', draft, async () => true);
  const { text, fileReferences } = getDraft('s');
  expect(text).toMatch(/^compare [\uE000-\uF8FF] with @src\/a\.ts in @\/work\/$/);
  expect(fileReferences).toMatchObject([
    { path: '/copies/pasted-text.txt', name: 'pasted-text.txt' },
  ]);
  deleteDraft('s');
});
