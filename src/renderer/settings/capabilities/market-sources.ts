import { useMemo, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { readStored, useAppStore, writeStored } from '#renderer/store';
import { isSafeMarketSourceUrl, type SourceRules } from '#shared/catalogues';
import { isRelaxedNetworkPolicy } from '#shared/network';
import type { TextKey } from '#shared/texts';

interface Source {
  id: string;
  name: string;
  url: string;
}

/** The user's sources of a market, which this machine remembers. Keep the same `sanitize`. */
export function useMarketSources<Kept extends Source>(options: {
  storageKey: string;
  sanitize(stored: unknown, rules: SourceRules): Kept[];
  /** Says why an address can't be asked. */
  unsafe: TextKey;
}) {
  const { storageKey, sanitize, unsafe } = options;
  const { t } = useTranslator();
  // Until the settings are known, nothing is asked without encryption.
  const allowInsecureHttp = useAppStore(
    ({ settings }) => settings !== null && isRelaxedNetworkPolicy(settings),
  );
  const [stored, setStored] = useState(() => readStored(storageKey));
  const sources = useMemo(
    () => sanitize(stored, { allowInsecureHttp }),
    [sanitize, stored, allowInsecureHttp],
  );
  const keep = (next: readonly Source[]) => {
    writeStored(storageKey, next);
    setStored(next);
  };
  return {
    sources,
    /** Answers why the source was refused. */
    add(source: Omit<Source, 'id'>): string | undefined {
      if (!isSafeMarketSourceUrl(source.url, { allowInsecureHttp })) return t(unsafe);
      const id = `custom-${Date.now().toString(36)}`;
      const next = [...sources, { id, ...source }];
      if (!sanitize(next, { allowInsecureHttp }).some((kept) => kept.id === id)) {
        return t('settings.tooManySources', { max: sources.length });
      }
      keep(next);
      return undefined;
    },
    remove: (id: string) => keep(sources.filter((source) => source.id !== id)),
  };
}
