import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { Page } from '#platform';
import { eventually } from '#test/eventually';
import { type PlayedPhone, preparePhone } from '#test/played-phone';
import { canSpeak } from '#test/virtual-microphone';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';

let whole: WholeApplication;
let page: Page;
let phone: PlayedPhone;
let project: string;

const click = (selector: string) =>
  eventually(() => page.evaluate(`document.querySelector(${JSON.stringify(selector)}).click()`));
const textOf = (selector: string) =>
  page.evaluate(`document.querySelector(${JSON.stringify(selector)})?.textContent ?? ''`);
const expectText = (selector: string, text: string) =>
  eventually(async () => expect(await textOf(selector)).toContain(text));

/** Chooses the project in the dialog, asks for a code, and takes it with the phone. */
async function connect() {
  await eventually(() =>
    page.evaluate(`{
      const select = document.querySelector('#phone-dialog select');
      const { set } = Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'value');
      set.call(select, ${JSON.stringify(project)});
      if (!select.value) throw new Error('the project is not offered');
      select.dispatchEvent(new Event('change', { bubbles: true }));
    }`),
  );
  await click('.phone-actions .btn-primary:enabled');
  await eventually(async () =>
    expect(
      await page.evaluate(`document.querySelector('.phone-code img')?.naturalWidth > 100`),
    ).toBe(true),
  );
  await phone.pair();
  await expectText('.phone-status', 'WeChat connected');
}

/** The samples of a WAV file, as a recording with another rate has them. */
function recordedAt(rate: number, wave: Buffer): Uint8Array {
  const step = wave.readUInt32LE(24) / rate;
  const samples = wave.subarray(44);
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
  await whole.application.children.host?.call('projects.create', { path: project });
  await click('[data-nav="phone"]');
  await connect();
});
afterAll(() => whole.end());

it('does in the window what the phone asks for, and answers there', async () => {
  expect(await phone.write('read notes.txt')).toBe(200);
  expect(await phone.expectAnswer('High tide')).toBeTruthy();
  await click('.phone-open');
  await expectText('.chat-surface', 'read notes.txt');
  await expectText('.chat-surface', 'High tide');
});

it('obeys nobody else, whoever knows the address', async () => {
  const stranger = phone.stranger();
  expect(await stranger.write('write stolen.txt with Hi')).toBe(403);
  expect(await stranger.send('scan')).toBe(409);
  expect(await stranger.view()).toMatchObject({ isOwner: false, chat: [] });
});

it('asks at the desktop before a tool changes something, whatever the session is allowed', async () => {
  const { application } = whole;
  const { sessions } = await application.invokeInternal('sessionList');
  const [session] = sessions;
  if (!session) throw new Error('there is no session');
  await application.invokeInternal('sessionConfigure', session.id, { permissionMode: 'auto' });
  await phone.write('write tides.txt with Low');
  await phone.expectAnswer('WeChat cannot grant tool permissions');
  await phone.write('/status');
  await phone.expectAnswer('Task: Waiting for desktop approval');
  const { waiting } = await application.invokeInternal('agentGetStatus', session.id);
  const [request] = waiting.permissions;
  await application.invokeInternal('toolResolvePermission', {
    requestId: request?.requestId ?? '',
    decision: 'allow-once',
  });
  await eventually(() => readFileSync(join(project, 'tides.txt'), 'utf8'));
});

it.runIf(canSpeak)('understands a voice message', async () => {
  const file = join(whole.folder, 'said.wav');
  execFileSync('espeak-ng', ['-v', 'en-us', '-s', '140', '-w', file, 'say good morning']);
  await phone.send('voice', recordedAt(24_000, readFileSync(file)));
  await phone.expectAnswer('Transcribing voice');
  await phone.expectAnswer('ood morning');
});

it('says that the connection is gone when the connector dies, and connects anew', async () => {
  await click('[data-nav="phone"]');
  process.kill((await phone.view()).pid, 'SIGKILL');
  await expectText('.phone-status', 'The connection failed');
  await connect();
  await phone.write('/status');
  await phone.expectAnswer('Conversation: Not created');
});
