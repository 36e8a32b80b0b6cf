import { errorText } from '#renderer/commands';
import { useKeptValue } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { AppSettings } from '#shared/settings';

/**
 * One setting, for the row that changes it: `change` saves it alone, after the changes before it.
 * Until that has settled, `value` is what was chosen; after a failure it is what is stored, and
 * `problem` says why.
 */
export function useSetting<Name extends keyof AppSettings>(
  name: Name,
  describe: (error: unknown) => string = errorText,
) {
  const stored = useAppStore((state) => state.settings?.[name]);
  const { saveSettings } = useAppStore.getState();
  return useKeptValue(stored, (value) => saveSettings({ [name]: value }), describe);
}
