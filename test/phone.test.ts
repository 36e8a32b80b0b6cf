/*
 * Plays a phone that is paired with the whole application and checks both ends: what the phone is
 * answered, and what the window, the files and the internal calls show. Before the first test a
 * project is created and the phone is paired; most tests then share that connection and its
 * conversation. The later ones break things on purpose, by killing the connector, freezing it or
 * logging out, so the order of the tests matters and they connect again where they need to.
 * Whatever crosses between phone, connector and desktop is polled.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { Page } from '#platform';
import { isAlive } from '#test/alive';
import { eventually } from '#test/eventually';
import { type PlayedPhone, preparePhone } from '#test/played-phone';
import { canSpeak } from '#test/virtual-microphone';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';
import { createWindowUser } from '#test/window-user';

let whole: WholeApplication;
let page: Page;
let phone: PlayedPhone;
let project: string;

/**
 * Given as a function, because `page` is set only when the application has started.
 */
const { see, press } = createWindowUser(() => page);

/** Chooses the project in the dialog, and asks for a code. */
async function askForCode() {
  // Retried until the project is among the options: a select that is given an unknown value falls
  // back to an empty one, which raises the error. The setter is taken from the prototype so that
  // one placed on the element itself is passed by, and the event then announces the change.
  await eventually(() =>
    page.evaluate(`{
      const select = document.querySelector('#phone-dialog select');
      const { set } = Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'value');
      set.call(select, ${JSON.stringify(project)});
      if (!select.value) throw new Error('the project is not offered');
      select.dispatchEvent(new Event('change', { bubbles: true }));
    }`),
  );
  // The buttons take no press in their first moment.
  await eventually(async () => {
    // Pressed again on each try until something shows that the press was taken: the select is
    // locked, or the status offers a button.
    await page.evaluate(`document.querySelector('.phone-actions .btn-primary')?.click()`);
    const outcome = '#phone-dialog select:disabled, .phone-status .btn';
    expect(await page.evaluate(`document.querySelector('${outcome}') !== null`)).toBe(true);
  });
}

/** Takes the code with the phone. */
async function connect() {
  await askForCode();
  await eventually(async () =>
    expect(
      await page.evaluate(`document.querySelector('.phone-code img')?.naturalWidth > 100`),
    ).toBe(true),
  );
  await phone.pair();
  await see('.phone-status', 'WeChat connected');
}

/** The samples of a WAV file, as a recording with another rate has them. */
function recordedAt(rate: number, wave: Buffer): Uint8Array {
  // The rate of the file stands at byte 24 of its header. From 22 050 to 24 000 the step is
  // 0.91875, so sample 10 of the result is taken from position 9.19, that is sample 9 at byte 18.
  const step = wave.readUInt32LE(24) / rate;
  // Expects a header of exactly 44 bytes and one channel of 16-bit samples; other layouts would be
  // read as noise.
  const samples = wave.subarray(44);
  // Rounded down, so the last index never reads behind the samples.
  const length = Math.floor(samples.length / 2 / step);
  const recorded = Int16Array.from({ length }, (_, index) =>
    samples.readInt16LE(2 * Math.floor(index * step)),
  );
  return new Uint8Array(recorded.buffer);
}

beforeAll(async () => {
  phone = await preparePhone();
  whole = await startWholeApplication();
  page = whole.page;
  project = join(whole.folder, 'harbor-times');
  mkdirSync(project);
  writeFileSync(join(project, 'notes.txt'), 'High tide at noon\n');
  // The project has to be known to host-core before the dialog opens, as `askForCode` picks it
  // from the list there.
  await whole.application.children.host?.call('projects.create', { path: project });
  await press('[data-nav="phone"]');
  await connect();
});
afterAll(() => whole.end());

it('does in the window what the phone asks for, and answers there', async () => {
  expect(await phone.write('read notes.txt')).toBe(200);
  expect(await phone.expectAnswer('High tide')).toBeTruthy();
  await press('.phone-open');
  await see('.chat-surface', 'read notes.txt');
  await see('.chat-surface', 'High tide');
});

it('obeys nobody else, whoever knows the address', async () => {
  // Acts beside the paired phone: its message is forbidden, its scan conflicts with the existing
  // connection, and its view shows none of the chat.
  const stranger = phone.stranger();
  expect(await stranger.write('write stolen.txt with Hi')).toBe(403);
  expect(await stranger.send('scan')).toBe(409);
  expect(await stranger.view()).toMatchObject({ isOwner: false, chat: [] });
});

/** The phone's conversation. */
async function findSession(): Promise<string> {
  const { sessions } = await whole.application.invokeInternal('sessionList');
  // Takes the first session of the list, so the tests rely on the phone's current conversation
  // standing there.
  if (!sessions[0]) throw new Error('there is no session');
  return sessions[0].id;
}

async function allowAtDesktop() {
  const { invokeInternal } = whole.application;
  const sessionId = await findSession();
  // The request appears some time after the phone's message, so the error serves to try again
  // until one waits.
  const requestId = await eventually(async () => {
    const { waiting } = await invokeInternal('agentGetStatus', sessionId);
    if (!waiting.permissions[0]) throw new Error('nothing waits');
    return waiting.permissions[0].requestId;
  });
  await invokeInternal('toolResolvePermission', { requestId, decision: 'allow-once' });
}

it('asks at the desktop before a tool changes something, whatever the session is allowed', async () => {
  const { invokeInternal } = whole.application;
  // The session itself would let tools run without asking; the approval that is still needed
  // therefore comes from the phone being the origin.
  await invokeInternal('sessionConfigure', await findSession(), { permissionMode: 'auto' });
  await phone.write('write tides.txt with Low');
  await phone.expectAnswer('WeChat cannot grant tool permissions');
  await phone.write('/status');
  await phone.expectAnswer('Task: Waiting for desktop approval');
  // The file is written only after this answer, which the status "Waiting for desktop approval"
  // shows from the phone's side.
  await allowAtDesktop();
  await phone.expectAnswer('`tides.txt` is written');
  expect(readFileSync(join(project, 'tides.txt'), 'utf8')).toBe('Low\n');
});

it('takes pictures, and sends those that were made, also over a line that breaks', async () => {
  const png = readFileSync('resources/icons/icon.png');
  await phone.write('say thanks', [{ mime: 'image/png', data: png.toString('base64') }]);
  await phone.expectAnswer('hanks');
  await see('.chat-surface', 'say thanks');
  const shown = `document.querySelectorAll('.chat-surface img').length`;
  await eventually(async () => expect(await page.evaluate(shown)).toBeGreaterThan(0));

  // A picture may say it all.
  await phone.write('', [{ mime: 'image/png', data: png.toString('base64') }]);
  await eventually(async () => expect(await page.evaluate(shown)).toBeGreaterThan(1));
  await phone.expectAnswer('I am the development model');

  await phone.write('draw a fox and an owl');
  await allowAtDesktop();
  // Not awaited, so that the line breaks while the pictures are on their way.
  void phone.send('lose-line');
  await phone.expectAnswer('Generated media files sent.');
  const { chat } = await phone.view();
  const sent = chat.flatMap(({ media }) => media ?? []);
  // Exactly two entries: the broken line may neither swallow a picture nor cause one to be sent
  // twice.
  expect(sent.map(({ mime }) => mime)).toEqual(['image/png', 'image/png']);
  const [fox] = await Promise.all(sent.map(({ path }) => phone.media(path)));
  // Fetches the content as well, since an entry in the chat alone does not prove that the picture
  // can be loaded.
  expect(fox?.length).toBeGreaterThan(1000);
});

it('gets a film that was made', async () => {
  await phone.write('film waves at the harbour');
  await allowAtDesktop();
  await eventually(async () => {
    const { chat } = await phone.view();
    expect(chat.some(({ media }) => media?.mime === 'video/mp4')).toBe(true);
  });
});

// Runs only on machines that can produce speech; elsewhere the test is skipped.
it.runIf(canSpeak)('understands a voice message', async () => {
  const file = join(whole.folder, 'said.wav');
  execFileSync('espeak-ng', ['-v', 'en-us', '-s', '140', '-w', file, 'say good morning']);
  await phone.send('voice', recordedAt(24_000, readFileSync(file)));
  await phone.expectAnswer('Transcribing voice');
  // Compares with whole answers, so a longer answer that merely contains the words does not count.
  await eventually(async () => expect(await phone.answers()).toContain('good morning'));
});

it('chooses the model of a new conversation', async () => {
  await phone.write('/new');
  await phone.write('/model');
  // Picks the first word after "2. " in the numbered list. The same name must come back once the
  // phone chooses by number.
  const chosen = /^2\. (\S+)/m.exec(await phone.expectAnswer('Available language models'))?.[1];
  await phone.write('/model 2');
  await phone.expectAnswer(`Conversation model changed: ${chosen}`);
  await phone.write('/compact');
  // The conversation is still empty, so choosing a model has not put a message into it.
  await phone.expectAnswer('No conversation history to compact');
});

it('says that a plan waits at the desktop, and goes on once it is answered', async () => {
  const { invokeInternal } = whole.application;
  await phone.write('/new');
  await phone.write('make a plan for tides');
  await phone.expectAnswer('Here is my plan');
  const sessionId = await findSession();
  // Sent while the plan still waits. It must not be carried out, neither now nor later, which the
  // last line of the test checks.
  await phone.write('say too early');
  await phone.write('/status');
  // The two answers come in any order.
  await eventually(async () =>
    expect((await phone.answers()).slice(-2).join()).toContain(
      'Task: Waiting for desktop approval',
    ),
  );
  const { plans } = await invokeInternal('plansPending', { sessionId });
  // The default is evaluated only if the list is empty, and then fails the test with a clear
  // message instead of a destructuring error.
  const [{ id: proposalId, turnId, toolCallId } = expect.fail('no plan waits')] = plans;
  const about = { sessionId, proposalId, turnId, toolCallId };
  await invokeInternal('plansResolve', { ...about, action: 'reject' });
  await phone.write('say after the plan');
  await phone.expectAnswer('after the plan');
  // The plan is settled within the conversation; answering it does not start another.
  expect(await findSession()).toBe(sessionId);
  expect(await phone.answers()).not.toContain('too early');
});

it('goes on in another conversation once the desktop has taken its own away', async () => {
  const { invokeInternal } = whole.application;
  const elsewhere = join(whole.folder, 'elsewhere');
  mkdirSync(elsewhere);
  const sessionId = await findSession();
  await invokeInternal('sessionMoveProject', { sessionId, projectPath: elsewhere });
  await phone.write('say moved');
  await phone.expectAnswer('moved');
  // Looked up again, because after the move the phone may be in another session than the one it
  // had before.
  await invokeInternal('sessionDelete', await findSession());
  await phone.write('say deleted');
  await phone.expectAnswer('deleted');
});

it('says that the connection is gone when the connector dies, and connects anew', async () => {
  await press('[data-nav="phone"]');
  // The connector reports its own process number to the phone's view, which lets the test kill
  // exactly that process.
  process.kill((await phone.view()).pid, 'SIGKILL');
  await see('.phone-status', 'The connection failed');
  await connect();
  await phone.write('/status');
  // A new connection starts without a conversation; the one from before the crash is not taken up
  // again.
  await phone.expectAnswer('Conversation: Not created');
});

it('lets go of a connector that hangs', async () => {
  const { pid } = await phone.view();
  // A stopped process does not act on a polite request to end, so it disappears only if it is
  // killed outright.
  process.kill(pid, 'SIGSTOP');
  await press('.phone-actions .btn:enabled');
  await see('.phone-status', 'Not connected');
  await eventually(() => expect(isAlive(pid)).toBe(false));
});

it('is given up with the account', async () => {
  // The test before has cut the connection, so the logout needs a fresh one to take away.
  await connect();
  await page.evaluate(`wexaDesktop.invoke('wexa-desktop/account/logout')`);
  await see('.phone-status', 'Not connected');
  await askForCode();
  await see('.phone-status', 'Sign in and activate a subscription');
});
