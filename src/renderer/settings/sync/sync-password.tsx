/*
 * Ties a password input to one member of sync.passwords, chosen by name. Two inputs with the same
 * name show the same text, since neither keeps its own.
 */
import { useTranslator } from '#renderer/foundation';
import { PasswordInput, type PasswordInputProps } from '#renderer/kit';
import type { SyncPasswords } from './sync-view.ts';
import type { Sync } from './use-sync.ts';

/** One of the passwords of the pane. */
export function SyncPassword(
  props: Omit<PasswordInputProps, 'showLabel' | 'hideLabel' | 'name'> & {
    sync: Sync;
    name: keyof SyncPasswords;
  },
) {
  // The rest is spread before the props set below, so a caller cannot override the value, the
  // change handler or the disabling while busy.
  const { sync, name, ...rest } = props;
  const { t } = useTranslator();
  return (
    <PasswordInput
      {...rest}
      value={sync.passwords[name]}
      disabled={sync.busy !== undefined}
      showLabel={t('settings.configSync.showPassword')}
      hideLabel={t('settings.configSync.hidePassword')}
      onChange={({ target }) => sync.type({ [name]: target.value })}
    />
  );
}
