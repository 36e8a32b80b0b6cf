import { useEffect, useState } from 'react';
import { useAppStore } from '#renderer/store';

/** Reads the settings when the start of the page could not. Null while there are none. */
export function useSettingsLoad() {
  const isMissing = useAppStore((state) => state.settings === null);
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    if (!isMissing || hasFailed) return;
    const { refreshSettings } = useAppStore.getState();
    refreshSettings().then(
      () => setFailed(useAppStore.getState().settings === null),
      () => setFailed(true),
    );
  }, [isMissing, hasFailed]);
  return { isMissing, hasFailed, retry: () => setFailed(false) };
}
