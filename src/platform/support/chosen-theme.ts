import type { Theme } from '../contract/desktop.ts';
import { Emitter } from './emitter.ts';

/** The colours that the user has chosen for the application, or else those of the system. */
export class ChosenTheme implements Theme {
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

  /** Follows the system's colours, which pages see unless they are told otherwise. */
  systemIs(dark: boolean): void {
    if (dark === this.#systemIsDark) return;
    this.#systemIsDark = dark;
    if (this.#source === 'system') this.#change.emit();
  }
}
