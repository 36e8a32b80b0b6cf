import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { APP_NAME } from '#shared/app';
import { escapeHtml } from '#shared/values';
import { rootSwitches } from './browser/switches.ts';
import { findBrowser } from './find-browser.mjs';
import { macDialogs } from './system/dialogs/mac.ts';
import { showMessage } from './system/dialogs/windows.ts';
import { hasProgram, run } from './system/programs.ts';

type Speaker = [program: string, ...args: string[]];

/** Programs that can show a sentence on Linux, the best first. */
const SPEAKERS: Speaker[] = [
  ['zenity', '--error', '--no-markup', '--width=400', '--text'],
  ['kdialog', '--error'],
];

/** Programs for when no browser runs: one does not know every script, the other may not be seen. */
const LAST_SPEAKERS: Speaker[] = [
  ['xmessage', '-center'],
  ['notify-send', '--'],
];

/** Shows a message by the first program that is there. False when none is. */
async function speak(speakers: Speaker[], message: string): Promise<boolean> {
  const speaker = speakers.find(([program]) => hasProgram(program));
  if (!speaker) return false;
  const [program, ...args] = speaker;
  await run(program, [...args, message]);
  return true;
}

/** A browser that is too old for the application can still show a sentence. False when none can. */
async function speakInBrowser(message: string): Promise<boolean> {
  const browser = findBrowser();
  if (!browser) return false;
  const folder = await mkdtemp(join(tmpdir(), 'tessary-'));
  const html = `<title>${APP_NAME}</title><meta name="color-scheme" content="light dark">
    <p style="margin: 2em; font: 16px/1.5 system-ui; white-space: pre-wrap">${escapeHtml(message)}`;
  const { code } = await run(browser, [
    ...rootSwitches(),
    `--user-data-dir=${folder}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--window-size=560,300',
    `--app=data:text/html;charset=utf-8,${encodeURIComponent(html)}`,
  ]);
  await rm(folder, { recursive: true, force: true });
  return code === 0;
}

export const hasBrowser = (): boolean => findBrowser() !== undefined;

/** Shows a message that no browser is there to draw, or only one that is too old. */
export async function tellWithoutBrowser(message: string, buttons: string[]): Promise<void> {
  if (process.platform === 'darwin') {
    await macDialogs.ask?.({ type: 'error', message, buttons });
    return;
  }
  if (process.platform === 'win32') {
    await showMessage(message);
    return;
  }
  const isTold =
    (await speak(SPEAKERS, message)) || (await speakInBrowser(message).catch(() => false));
  // Long lines are broken here, since `xmessage` breaks none.
  if (!isTold) await speak(LAST_SPEAKERS, message.replace(/(?=.{81}).{0,80} /g, '$&\n'));
}
