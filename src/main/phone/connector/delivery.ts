import { createHash, randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type ConnectorCommand, type ConnectorEvent, PHONE_FILE_TYPES } from '#shared/phone';
import type { PhoneFile } from '../files/types.ts';
import { MESSAGE_ID } from './events.ts';

/** The connector answers within this time, also on a slow line. */
const ANSWER_MS = 125_000;

type Answer = Extract<ConnectorEvent, { transfer: string }>;

/** Brings files to the phone, one at a time. None is sent twice: nobody knows what has arrived. */
export class MediaDelivery {
  readonly #folder: string;
  readonly #send: (command: ConnectorCommand) => void;
  #isStopped = false;
  #active: Promise<void> | undefined;
  #waiting: { transfer: string; settle(failure?: string): void } | undefined;

  constructor(folder: string, send: (command: ConnectorCommand) => void) {
    this.#folder = folder;
    this.#send = send;
  }

  /** Settles when the file is in the chat of that message. */
  deliver(messageId: string, file: PhoneFile): Promise<void> {
    if (this.#isStopped || this.#active) {
      return Promise.reject(new Error('Another file is being sent'));
    }
    const { maxBytes } = PHONE_FILE_TYPES[file.mime];
    const { length } = file.bytes;
    const canBeSent = file.mime !== 'audio/silk' && length > 0 && length <= maxBytes;
    if (!canBeSent || !MESSAGE_ID.test(messageId)) {
      return Promise.reject(new Error('The file can not be sent'));
    }
    const delivery = this.#deliver(messageId, file).finally(() => {
      this.#active = undefined;
    });
    this.#active = delivery;
    return delivery;
  }

  acknowledge({ type, transfer }: Answer): void {
    if (this.#waiting?.transfer !== transfer) return;
    this.#waiting.settle(type === 'media_sent' ? undefined : 'The file was not delivered');
  }

  async whenIdle(): Promise<void> {
    await this.#active?.catch(() => {});
  }

  stop(): void {
    this.#isStopped = true;
    this.#waiting?.settle('The connection has ended');
  }

  async #deliver(id: string, { bytes, mime, extension }: PhoneFile): Promise<void> {
    const transfer = randomUUID();
    const file = `${transfer}.${extension}`;
    const path = join(this.#folder, file);
    try {
      await writeFile(path, bytes, { flag: 'wx', mode: 0o600 });
      if (this.#isStopped) throw new Error('The connection has ended');
      const answer = this.#answerTo(transfer);
      const sha256 = createHash('sha256').update(bytes).digest('hex');
      try {
        this.#send({ type: 'media', id, transfer, file, mime, size: bytes.length, sha256 });
      } catch {
        this.#waiting?.settle('The connector could not be told');
      }
      await answer;
    } finally {
      await rm(path, { force: true });
    }
  }

  #answerTo(transfer: string): Promise<void> {
    return new Promise((resolve, reject) => {
      const settle = (failure?: string) => {
        clearTimeout(timer);
        this.#waiting = undefined;
        if (failure) reject(new Error(failure));
        else resolve();
      };
      const timer = setTimeout(settle, ANSWER_MS, 'No word of the file came back').unref();
      this.#waiting = { transfer, settle };
    });
  }
}
