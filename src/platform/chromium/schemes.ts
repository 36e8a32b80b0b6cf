/*
 * Keeps what is registered about schemes apart from who answers for them, so either may come
 * first; a later entry for the same scheme replaces the earlier.
 */
import type { SchemeOptions, UrlSchemes } from '../contract/schemes.ts';
import type { Answerer } from './browser/traffic.ts';

/** The application's own address schemes, and who answers for them. */
export class SchemeTable implements UrlSchemes {
  readonly #schemes = new Map<string, SchemeOptions>();
  readonly #answerers = new Map<string, Answerer>();

  get names(): string[] {
    return [...this.#schemes.keys()];
  }

  register(schemes: SchemeOptions[]): void {
    for (const scheme of schemes) this.#schemes.set(scheme.scheme, scheme);
  }

  handle(scheme: string, handler: Answerer): void {
    // With the colon, as `URL.protocol` has it: `app` is kept as `app:`, or `answererOf` would not
    // find it.
    this.#answerers.set(`${scheme}:`, handler);
  }

  answererOf({ protocol }: URL): Answerer | undefined {
    return this.#answerers.get(protocol);
  }
}
