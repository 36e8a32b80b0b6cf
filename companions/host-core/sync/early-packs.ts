import type { ConfigSyncCategory } from '#shared/host';
import { PACK_BYTES, type PackRecord } from './vault/packs.ts';
import type { Vault, Written } from './vault/vault.ts';

export interface EarlyPacksOptions {
  putPack: Vault['putPack'];
  /** Most text in one pack. */
  packBytes?: number;
  /** Most text that these packs take; the regular packs hold the rest. */
  maxBytes: number;
}

/**
 * Sends full packs of new things while others are still being taken up: the line would have nothing
 * to do meanwhile. Like all packs, they count only with the next head.
 */
export class EarlyPacks {
  readonly #options: EarlyPacksOptions;
  readonly #sending: Promise<Written>[] = [];
  /** The state of each record that is on its way. */
  readonly #sent = new Map<string, string>();
  #category: ConfigSyncCategory | undefined;
  #records: PackRecord[] = [];
  #bytes = 0;
  #allBytes = 0;

  constructor(options: EarlyPacksOptions) {
    this.#options = options;
  }

  add(category: ConfigSyncCategory, record: PackRecord): void {
    const { packBytes = PACK_BYTES, maxBytes } = this.#options;
    const size = record.key.length + record.state.length;
    this.#allBytes += size;
    if (this.#allBytes > maxBytes) return;
    if (this.#category === category && this.#bytes + size > packBytes) this.#send(category);
    // Records that do not fill a pack go up with the rest.
    else if (this.#category !== category) this.#begin();
    this.#category = category;
    this.#records.push(record);
    this.#bytes += size;
  }

  #begin(): void {
    this.#records = [];
    this.#bytes = 0;
  }

  #send(category: ConfigSyncCategory): void {
    const records = this.#records;
    this.#begin();
    if (records.length === 0) return;
    for (const { key, state } of records) this.#sent.set(key, state);
    const sending = this.#options
      .putPack(category, records)
      .then((name) => ({ name, category, records }));
    // A failure is told to whoever takes them.
    sending.catch(() => {});
    this.#sending.push(sending);
  }

  /** Whether exactly this is on its way. */
  holds({ key, state }: PackRecord): boolean {
    return this.#sent.get(key) === state;
  }

  /** All that were sent since the last time, once they are there. */
  take(): Promise<Written[]> {
    this.#sent.clear();
    return Promise.all(this.#sending.splice(0));
  }
}
