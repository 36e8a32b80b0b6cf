/*
 * Brings one outgoing file at a time to the connector and waits for its answer. A delivery writes
 * the bytes to the shared folder under a random name, announces them through the send callback,
 * then waits for an event with the same transfer. The answer, the timer, a failed send or a stop
 * all end that wait through one settle function. The file is removed before the promise settles,
 * whatever the outcome.
 */
import { createHash, randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { removeLeftover } from '#node/files';
import {
  PHONE_FILE_TYPES,
  type PhoneConnectorCommand,
  type PhoneConnectorEvent,
} from '#shared/phone';
import type { PhoneMediaFile } from '../files/types.ts';
import { MESSAGE_ID } from './events.ts';

/** The connector answers within this time, also on a slow line. */
const ANSWER_MS = 125_000;

type Answer = Extract<PhoneConnectorEvent, { transfer: string }>;

/** Brings files to the phone, one at a time. None is sent twice: nobody knows what has arrived. */
export class PhoneMediaDelivery {
  readonly #folder: string;
  readonly #send: (command: PhoneConnectorCommand) => void;
  #isStopped = false;
  /**
   * Set from the accepted call until the file is removed again, so the next delivery can't start
   * during cleanup.
   */
  #active: Promise<void> | undefined;
  #waiting: { transfer: string; settle(failure?: string): void } | undefined;

  constructor(folder: string, send: (command: PhoneConnectorCommand) => void) {
    this.#folder = folder;
    this.#send = send;
  }

  /** Settles when the file is in the chat of that message. */
  deliver(messageId: string, file: PhoneMediaFile): Promise<void> {
    // A second file is refused rather than queued, so the caller has to wait for the first one.
    if (this.#isStopped || this.#active) {
      return Promise.reject(new Error('Media delivery unavailable'));
    }
    const { maxBytes } = PHONE_FILE_TYPES[file.mime];
    const { length } = file.bytes;
    const canBeSent = file.mime !== 'audio/silk' && length > 0 && length <= maxBytes;
    if (!canBeSent || !MESSAGE_ID.test(messageId)) {
      return Promise.reject(new Error('Invalid media delivery'));
    }
    // The finally callback runs in a later microtask at the earliest, so it can't clear the field
    // before the assignment below has set it.
    const delivery = this.#deliver(messageId, file).finally(() => {
      this.#active = undefined;
    });
    this.#active = delivery;
    return delivery;
  }

  acknowledge({ type, transfer }: Answer): void {
    // Late, repeated or foreign answers find no matching transfer and change nothing.
    if (this.#waiting?.transfer !== transfer) return;
    this.#waiting.settle(type === 'media_sent' ? undefined : 'Media delivery failed');
  }

  async whenIdle(): Promise<void> {
    // The failure belongs to the caller of deliver; here only the end matters.
    await this.#active?.catch(() => {});
  }

  stop(): void {
    this.#isStopped = true;
    this.#waiting?.settle('Media delivery stopped');
  }

  async #deliver(id: string, { bytes, mime, extension }: PhoneMediaFile): Promise<void> {
    const transfer = randomUUID();
    const file = `${transfer}.${extension}`;
    const path = join(this.#folder, file);
    try {
      await writeFile(path, bytes, { flag: 'wx', mode: 0o600 });
      // A stop during the write finds no wait to settle, so the flag has to be looked at again
      // here.
      if (this.#isStopped) throw new Error('Media delivery stopped');
      // The wait is registered before the send, so that a send that fails or stops the delivery at
      // once finds something to settle.
      const answer = this.#answerTo(transfer);
      const sha256 = createHash('sha256').update(bytes).digest('hex');
      try {
        this.#send({ type: 'media', id, transfer, file, mime, size: bytes.length, sha256 });
      } catch {
        // Settling instead of throwing also clears the timer, and the failure surfaces at the
        // await below. If the send has already stopped the delivery, the wait is gone and the
        // first reason stands.
        this.#waiting?.settle('Media transport failed');
      }
      await answer;
    } finally {
      await removeLeftover(path);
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
      const timer = setTimeout(
        settle,
        ANSWER_MS,
        'Media delivery timed out; do not automatically retry',
      ).unref();
      this.#waiting = { transfer, settle };
    });
  }
}
