import { randomUUID } from 'node:crypto';

const PICKER_TOKEN_TTL_MS = 60_000;
const MAX_PENDING_PICKER_SELECTIONS = 32;

interface Selection {
  paths: string[];
  /** The page that asked for the dialog. */
  sender: object;
  expiresAt: number;
}

/**
 * Files that the user has chosen in dialogs. A page gets a token for them, never the paths, and can
 * use it once: it can't have files copied that nobody chose.
 */
export class PickedFiles {
  /** The oldest first. */
  readonly #selections = new Map<string, Selection>();

  #forgetOld(now: number): void {
    for (const [token, { expiresAt }] of this.#selections) {
      if (expiresAt <= now) this.#selections.delete(token);
    }
  }

  remember(paths: readonly string[], sender: object, now = Date.now()): string {
    this.#forgetOld(now);
    for (const token of this.#selections.keys()) {
      if (this.#selections.size < MAX_PENDING_PICKER_SELECTIONS) break;
      this.#selections.delete(token);
    }
    const token = randomUUID();
    this.#selections.set(token, {
      paths: [...paths],
      sender,
      expiresAt: now + PICKER_TOKEN_TTL_MS,
    });
    return token;
  }

  /** Good for one try, also for one by somebody else. */
  take(token: unknown, sender: object, now = Date.now()): string[] {
    this.#forgetOld(now);
    if (typeof token !== 'string' || !/^[\da-f-]{36}$/i.test(token)) {
      throw new Error('picker selection token is invalid');
    }
    const selection = this.#selections.get(token);
    this.#selections.delete(token);
    if (selection?.sender !== sender) throw new Error('picker selection is unavailable');
    return selection.paths;
  }
}
