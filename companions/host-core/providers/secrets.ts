import * as z from 'zod';
import type { Core } from '../core.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { id } from '../server/params.ts';
import type { Sealer } from './sealer.ts';

/** Texts that are stored sealed, by name. */
export interface Secrets {
  /**
   * Null also for one that cannot be opened any more: the user has to enter it again. Fails while
   * the key store is closed, as writing does.
   */
  read(ref: string): string | null;
  /** An empty value takes the secret away. */
  write(ref: string, value: string): void;
  has(ref: string): boolean;
  /** The names of all that are stored, also of those that can't be opened. */
  refs(): string[];
  handlers: StoreHandlers<
    'secrets.set' | 'secrets.has' | 'secrets.delete' | 'secrets.getForRuntime'
  >;
}

export function createSecrets({ database }: Core, sealer: Sealer): Secrets {
  const find = database.prepare<[string], { sealed: Buffer }>(
    'SELECT sealed FROM secrets WHERE ref = ?',
  );
  const put = database.prepare<[string, Buffer]>(
    'INSERT INTO secrets (ref, sealed) VALUES (?, ?) ON CONFLICT DO UPDATE SET sealed = excluded.sealed',
  );
  const remove = database.prepare<[string]>('DELETE FROM secrets WHERE ref = ?');
  const refs = database.prepare<[], string>('SELECT ref FROM secrets').pluck();

  const read = (ref: string) => {
    const secret = find.get(ref);
    return secret ? sealer.open(ref, secret.sealed) : null;
  };
  const write = (ref: string, value: string) => {
    if (value) put.run(ref, sealer.seal(ref, value));
    else remove.run(ref);
  };
  const has = (ref: string) => {
    const secret = find.get(ref);
    return secret !== undefined && sealer.mayOpen(ref, secret.sealed);
  };

  const named = z.object({ secretRef: id });
  return {
    read,
    write,
    has,
    refs: () => refs.all(),
    handlers: {
      'secrets.set': accept(named.extend({ value: z.string() }), ({ secretRef, value }) => {
        write(secretRef, value);
        return { ok: true };
      }),
      'secrets.has': accept(named, ({ secretRef }) => ({ has: has(secretRef) })),
      'secrets.delete': accept(named, ({ secretRef }) => {
        remove.run(secretRef);
        return { ok: true };
      }),
      'secrets.getForRuntime': accept(named, ({ secretRef }) => ({ value: read(secretRef) })),
    },
  };
}
