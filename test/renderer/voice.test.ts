import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { eventually } from '#test/eventually';
import { answerRequests, type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;

/** A main process whose service fails as `window.failure` says. Runs in the page. */
const bridge = `{
  let tell;
  window.calls = [];
  const answers = {
    start({ requestId }) {
      if (window.failure) throw new Error(window.failure);
      window.tell = (state) => tell({ requestId, durationSeconds: 1, volumeLevel: 0, ...state });
      window.tell({ phase: 'listening' });
    },
    stop: () =>
      new Promise((resolve, reject) => {
        window.say = (text) => resolve({ text });
        window.fail = () => reject(new Error('asr.errors.network'));
      }),
    cancel: () => ({ ok: true }),
  };
  ${answerRequests('voice')}
  window.wexaDesktop.on = (channel, listener) => {
    if (channel === 'wexa-desktop/voice/event/stateChanged') tell = listener;
    return () => {};
  };
}`;

beforeAll(async () => {
  gallery = await openGallery();
  await gallery.page.evaluateOnNewDocument(bridge);
});
afterAll(() => gallery.close());
beforeEach(async () => {
  await gallery.open('turn');
  await gallery.page.focus('.composer-input');
  await gallery.page.keyboard.type('Look');
});

const press = (label: string) => gallery.page.locator(`[aria-label="${label}"]`).click();
/**
 * The composer is read through its text content, so markup in a transcript would show up here as
 * missing characters.
 */
const draft = () => gallery.page.$eval('.composer-input', ({ textContent }) => textContent);
/**
 * Runs of white space become one blank, so line breaks in the layout do not matter. Without a
 * panel the result is undefined, which the tests use to check that it has gone. The backslash is
 * doubled because the expression is itself written in a template string.
 */
const panel = () =>
  gallery.page.evaluate(
    `document.querySelector('.voice-overlay')?.innerText.replace(/\\s+/g, ' ')`,
  );
const calls = () => gallery.page.evaluate('window.calls');

// The failure is the message of the error that start throws. In the second row the number behind
// the colon reappears in the text, and the third stands for messages without a text of their own.
it.each([
  ['asr.errors.key', 'Select a valid platform API key in Account settings.'],
  ['asr.errors.http:503', 'Transcription failed (HTTP 503).'],
  ['no such device', 'Voice input failed. Please retry manually.'],
])('says what %s means, keeps the draft, and can try again at once', async (failure, text) => {
  await gallery.page.evaluate(`window.failure = ${JSON.stringify(failure)}`);
  await press('Start recording');
  await eventually(async () => expect(await panel()).toContain(text));
  expect(await draft()).toBe('Look');
  // With the failure cleared, the next start reports that it is listening. The second press
  // follows without a pause, because a failed start must not block the button.
  await gallery.page.evaluate(`window.failure = undefined`);
  await press('Start recording');
  await eventually(async () => expect(await panel()).toContain('Listening'));
});

it('puts the words behind what was written meanwhile', async () => {
  await press('Start recording');
  await press('Stop and transcribe');
  await gallery.page.focus('.composer-input');
  await gallery.page.keyboard.type(' here');
  // window.say exists from the moment stop has been called, and it settles that request. The words
  // typed since then stay in front: Look, then here, then the transcript after a blank. The angle
  // brackets have to arrive as plain text.
  await gallery.page.evaluate(`window.say('and <there>')`);
  await eventually(async () => expect(await draft()).toBe('Look here and <there>'));
  // A further key shows that the caret stands behind the inserted words and that the composer
  // still has the focus.
  await gallery.page.keyboard.type('!');
  expect(await draft()).toBe('Look here and <there>!');
  expect(await panel()).toBeUndefined();
});

it('listens after a double click as after one', async () => {
  // The handle stays with the one element, so both clicks go to it even if its label changes after
  // the first.
  const microphone = await gallery.page.locator('.voice-button').waitHandle();
  await microphone.click({ count: 2 });
  await eventually(async () => expect(await panel()).toContain('Listening'));
  // A second click taken as a press of its own would add another call to the list.
  expect(await calls()).toEqual(['start']);
});

it('takes the words of a recording that has ended by itself', async () => {
  // The draft already ends in white space, so no second blank may be added. The pattern asks for
  // exactly one white space character and also accepts a non-breaking one.
  await gallery.page.keyboard.type(' ');
  await press('Start recording');
  // window.tell reports under the request id of the last start, and the given fields override its
  // defaults. No stop is called: the result comes with the change of state.
  await gallery.page.evaluate(`window.tell({ phase: 'done', result: { text: 'too long' } })`);
  await eventually(async () => expect(await draft()).toMatch(/^Look\stoo long$/));
});

it('closes the microphone with the conversation that it was opened for', async () => {
  await press('Start recording');
  await eventually(async () => expect(await panel()).toContain('Listening'));
  // Opening another conversation is the only step between the two checks, so the cancel has to
  // come from the change of conversation.
  await gallery.page.locator('[data-sidebar-session-row="tides"] .thread-item-main').click();
  await eventually(async () => expect(await calls()).toEqual(['start', 'cancel']));
  expect(await panel()).toBeUndefined();
});

it('shows what was said before it is sent, also when that took a second attempt', async () => {
  await press('Start recording');
  await eventually(async () => expect(await panel()).toContain('Listening'));
  // Enter is pressed while the panel is still listening. It ends the recording instead of sending
  // the draft as it stands.
  await gallery.page.keyboard.press('Enter');
  await eventually(async () => expect(await panel()).toContain('Transcribing'));
  // Each stop makes a new promise and replaces window.fail and window.say, so this rejects the
  // latest attempt and leaves nothing to settle twice.
  await gallery.page.evaluate('window.fail()');
  await eventually(async () => expect(await panel()).toContain('Could not reach'));
  // The panel takes no press in its first moment.
  await eventually(async () => {
    // The press is part of what is repeated, because an early one has no effect. It is done when a
    // second stop is on the list.
    await gallery.page.click('.voice-overlay .btn-secondary');
    expect(await calls()).toEqual(['start', 'stop', 'stop']);
  });
  await gallery.page.evaluate('window.fail()');
  await eventually(async () => expect(await panel()).toContain('Could not reach'));
  // Who follows its advice with the microphone has the same words written down.
  await press('Try again');
  // There is still a single start: every further attempt asks for the transcript of the same
  // recording.
  expect(await calls()).toEqual(['start', 'stop', 'stop', 'stop']);
  await gallery.page.evaluate(`window.say('here')`);
  await eventually(async () => expect(await draft()).toBe('Look here'));
});
