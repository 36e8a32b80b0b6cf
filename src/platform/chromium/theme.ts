import { execFile } from 'node:child_process';
import process from 'node:process';
import { windowsProgram } from '#shared/shells';
import type { Theme } from '../contract/desktop.ts';
import { Emitter } from '../support/emitter.ts';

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

export class ChromiumTheme implements Theme {
  readonly #change = new Emitter();
  readonly onChange = this.#change.event;
  #source: Theme['source'] = 'system';
  #systemIsDark = false;

  get isDark(): boolean {
    return this.#source === 'system' ? this.#systemIsDark : this.#source === 'dark';
  }

  get source(): Theme['source'] {
    return this.#source;
  }

  set source(source) {
    if (source === this.#source) return;
    this.#source = source;
    this.#change.emit();
  }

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

  /** Follows the system's colours, which pages see unless they are told otherwise. */
  systemIs(dark: boolean): void {
    if (dark === this.#systemIsDark) return;
    this.#systemIsDark = dark;
    if (this.#source === 'system') this.#change.emit();
  }
}
