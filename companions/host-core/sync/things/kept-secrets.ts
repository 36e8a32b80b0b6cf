import type { Json } from '#shared/values';
import type { Core } from '../../core.ts';
import type { Secrets } from '../../providers/secrets.ts';
import { REVISIONS_KEPT_MS } from '../vault/heads.ts';

/**
 * What was typed here for something that went from this device, since others deleted it or the user
 * went back to a time without it. It comes back with that, but never goes to another address.
 */
export interface KeptSecrets {
  keep(key: string, address: string, typed: Json): void;
  find(key: string, address: string): Json | undefined;
  /** The thing is back, with what was typed for it. */
  forget(key: string): void;
}

const KEPT = 'sync:kept:';

export function createKeptSecrets({ now }: Pick<Core, 'now'>, secrets: Secrets): KeptSecrets {
  /** Their names say since when, as the key store need not be open yet. */
  const refs = new Map<string, { ref: string; since: number }>();
  for (const ref of secrets.refs()) {
    const [, since, key] = /^sync:kept:(\d+):(.*)$/s.exec(ref) ?? [];
    if (key !== undefined) refs.set(key, { ref, since: Number(since) });
  }

  function forget(key: string): void {
    const kept = refs.get(key);
    if (!kept) return;
    secrets.write(kept.ref, '');
    refs.delete(key);
  }

  /** Nobody can go back any further. */
  function forgetOld(): void {
    for (const [key, { since }] of refs) {
      if (now().getTime() - since > REVISIONS_KEPT_MS) forget(key);
    }
  }
  forgetOld();

  return {
    keep(key, address, typed) {
      forgetOld();
      forget(key);
      const since = now().getTime();
      const ref = `${KEPT}${since}:${key}`;
      secrets.write(ref, JSON.stringify({ address, typed }));
      refs.set(key, { ref, since });
    },
    find(key, address) {
      const ref = refs.get(key)?.ref;
      const text = ref && secrets.read(ref);
      const kept = text ? JSON.parse(text) : undefined;
      return kept?.address === address ? kept.typed : undefined;
    },
    forget,
  };
}
