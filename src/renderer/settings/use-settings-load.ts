import { useEffect, useState } from 'react';
import { api } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';

/** Reads the settings when the start of the page could not. Null while there are none. */
export function useSettingsLoad() {
  const isMissing = useAppStore((state) => state.settings === null);
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    if (!isMissing || hasFailed) return;
    api.getSettings().then(
      (settings) => (settings ? useAppStore.setState({ settings }) : setFailed(true)),
      () => setFailed(true),
    );
  }, [isMissing, hasFailed]);
  return { isMissing, hasFailed, retry: () => setFailed(false) };
}
