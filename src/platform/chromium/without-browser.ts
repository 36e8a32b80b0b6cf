import process from 'node:process';
import { findBrowser } from './find-browser.mjs';
import { macDialogs } from './system/dialogs/mac.ts';
import { showMessage } from './system/dialogs/windows.ts';
import { hasProgram, run } from './system/programs.ts';

/** Programs that can show a sentence on Linux, the best first. */
const SPEAKERS: [program: string, ...args: string[]][] = [
  ['zenity', '--error', '--no-markup', '--width=400', '--text'],
  ['kdialog', '--error'],
  ['xmessage', '-center'],
  ['notify-send', '--'],
];

export const hasBrowser = (): boolean => findBrowser() !== undefined;

/** Shows a message that no browser is there to draw. */
export async function tellWithoutBrowser(message: string, buttons: string[]): Promise<void> {
  if (process.platform === 'darwin') {
    await macDialogs.ask?.({ type: 'error', message, buttons });
    return;
  }
  if (process.platform === 'win32') {
    await showMessage(message);
    return;
  }
  const speaker = SPEAKERS.find(([program]) => hasProgram(program));
  if (!speaker) return;
  const [program, ...args] = speaker;
  await run(program, [...args, message]);
}
