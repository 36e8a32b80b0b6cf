import { translator } from '#renderer/foundation';
import { useKeptValue } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { messageOf } from '#shared/errors';
import type { AppSettings } from '#shared/settings';
import { record } from '#shared/values';

/** Why something was not kept, in the user's language where there is a text for it. */
const describeFailure = (error: unknown) =>
  translator.find(`errors.${record(error)?.code}`) ?? messageOf(error);

/**
 * One setting, for the row that changes it: `change` saves it alone, after the changes before it.
 * Until that has settled, `value` is what was chosen; after a failure it is what is stored, and
 * `problem` says why.
 */
export function useSetting<Name extends keyof AppSettings>(
  name: Name,
  describe: (error: unknown) => string = describeFailure,
) {
  const stored = useAppStore((state) => state.settings?.[name]);
  const { saveSettings } = useAppStore.getState();
  return useKeptValue(stored, (value) => saveSettings({ [name]: value }), describe);
}
