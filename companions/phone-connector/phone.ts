import { randomUUID } from 'node:crypto';
import process from 'node:process';

export interface ChatEntry {
  from: 'phone' | 'desktop';
  text?: string;
  /** The address of a picture or film, within the page's own. */
  media?: { path: string; mime: string };
}

type Phase = 'waiting' | 'offered' | 'scanned' | 'online' | 'reconnecting';

/** The phone that one page plays. Who comes later sees that there is one, and no more. */
export class PlayedPhone {
  phase: Phase = 'waiting';
  #device: string | undefined;
  #chat: ChatEntry[] = [];

  /** A code is on offer: whoever takes it is the owner from then on. */
  offer(): void {
    this.phase = 'offered';
    this.#device = undefined;
    this.#chat = [];
  }

  /** Answers the name that the owner's page goes by. A code serves once. */
  scan(): string | undefined {
    if (this.phase !== 'offered') return undefined;
    this.phase = 'scanned';
    this.#device = randomUUID();
    return this.#device;
  }

  isOwner(device: unknown): boolean {
    return this.#device !== undefined && device === this.#device;
  }

  write(entry: ChatEntry): void {
    this.#chat.push(entry);
  }

  view(device: unknown) {
    const isOwner = this.isOwner(device);
    // The number is for tests, which see what becomes of a connector that dies or hangs.
    return { phase: this.phase, isOwner, chat: isOwner ? this.#chat : [], pid: process.pid };
  }
}
