import { useEffect, useState } from 'react';
import { getDraft } from '#renderer/store';
import type { Completion } from './use-composer-autocomplete.ts';

/** Lists mostly come within a few milliseconds. */
const MAX_WAIT_MS = 500;

/**
 * Holds a key that was pressed before the list had come: "@main" and Enter in one go mean the file,
 * not to send these letters. `otherwise` is what the key does without a list.
 */
export function useEarlyKey(draftKey: string, { autocomplete, isLoading }: Completion) {
  const [held, setHeld] = useState<{ text: string; otherwise(): void }>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: what is offered is looked up in the end
  useEffect(() => {
    if (!held) return;
    const settle = () => {
      setHeld(undefined);
      // Once the text has changed, the held key no longer counts.
      if (getDraft(draftKey).text !== held.text) return;
      const { items = [], highlight = 0 } = autocomplete?.current() ?? {};
      const item = items[highlight];
      if (autocomplete && item) autocomplete.accept(item);
      else held.otherwise();
    };
    if (!isLoading) {
      settle();
      return;
    }
    const limit = setTimeout(settle, MAX_WAIT_MS);
    return () => clearTimeout(limit);
  }, [held, isLoading]);

  return (otherwise: () => void) => setHeld({ text: getDraft(draftKey).text, otherwise });
}
