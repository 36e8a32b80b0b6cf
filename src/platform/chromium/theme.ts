import { execFile } from 'node:child_process';
import process from 'node:process';
import { windowsProgram } from '#shared/shells';
import { ChosenTheme } from '../support/chosen-theme.ts';

/** A command that tells whether the system uses dark colours, and how its answer says so. */
const QUESTIONS: Record<string, [command: string, args: string[], dark: RegExp]> = {
  linux: ['gsettings', ['get', 'org.gnome.desktop.interface', 'color-scheme'], /dark/],
  darwin: ['defaults', ['read', '-g', 'AppleInterfaceStyle'], /dark/i],
  win32: [
    windowsProgram('reg.exe', process.env),
    [
      'query',
      String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Themes\Personalize`,
      '/v',
      'AppsUseLightTheme',
    ],
    /0x0\b/,
  ],
};

export class ChromiumTheme extends ChosenTheme {
  /** Before the first page can tell. A system that has no answer counts as light. */
  async askSystem(): Promise<void> {
    const question = QUESTIONS[process.platform];
    if (!question) return;
    const [command, args, dark] = question;
    const answer = await new Promise<string>((resolve) => {
      const options = { timeout: 1_000, windowsHide: true };
      execFile(command, args, options, (error, output) => resolve(error ? '' : output));
    });
    this.systemIs(dark.test(answer));
  }
}
