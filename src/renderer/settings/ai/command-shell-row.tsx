/*
 * Lets the user pick the shell for the agent's commands from a catalog that is read through the
 * api. The catalog is read once after mounting and again after each successful save, because both
 * the selected value and the line about the shell in effect are derived from it. While there is no
 * value or no option to show, a status text takes the place of the menu.
 */
import { useEffect, useState } from 'react';
import { api, type Translation, useTranslator } from '#renderer/foundation';
import { SettingsMenuSelect, SettingsRow, useKeptValue } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { CommandShellCatalog, CommandShellId } from '#shared/shells';

/** Which shell runs the commands, unless that is the one that was chosen. */
function effectiveShell({ configuredId, effective }: CommandShellCatalog, t: Translation['t']) {
  // With "a" configured and "b" in effect, the row says that "b" is the fallback; with nothing
  // configured, it names "b" as the default. If both are "a", the menu already tells it all and no
  // detail appears.
  if (!effective || effective.id === configuredId) return undefined;
  const key = configuredId ? 'settings.commandShellFallback' : 'settings.commandShellDefault';
  return t(key, { shell: effective.label });
}

/** The shell of the agent's commands. */
export function CommandShellRow() {
  const { t } = useTranslator();
  const [catalog, setCatalog] = useState<CommandShellCatalog>();
  const [hasFailed, setFailed] = useState(false);
  // The rejection is handled inside, so this promise fulfils either way: a catalog that can't be
  // read again after a save doesn't make the save count as failed.
  const readShells = () => api.listCommandShells().then(setCatalog, () => setFailed(true));
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, and after each change
  useEffect(() => void readShells(), []);

  // The configured shell wins even if another one is in effect; without one, the menu shows the
  // one in effect. Undefined until the catalog has arrived.
  const stored = catalog?.configuredId ?? catalog?.effective?.id;
  const save = async (id: CommandShellId | undefined) => {
    // Must finish before the catalog is read again, or the old choice could come back. If it
    // rejects, the second read is skipped.
    await useAppStore.getState().saveSettings({ defaultCommandShell: id });
    await readShells();
  };
  const shell = useKeptValue(stored, save, () => t('settings.commandShellSaveError'));

  // Unavailable shells stay in the list, disabled, so a configured one that has gone missing still
  // has its label in the menu.
  const options = (catalog?.choices ?? []).map(({ id, label, available }) => ({
    value: id,
    label: available ? label : `${label} - ${t('settings.commandShellUnavailable')}`,
    disabled: !available,
  }));
  // Called only when the menu can't be shown, so options without a menu mean that no shell is
  // configured or in effect. Failure is asked first, as a missing catalog would otherwise read as
  // still loading.
  const state = () => {
    if (hasFailed) return t('settings.commandShellLoadError');
    if (options.length > 0) return t('settings.commandShellNoEffective');
    return t(catalog ? 'settings.commandShellNoChoices' : 'settings.commandShellLoading');
  };
  return (
    <SettingsRow
      titleKey="settings.commandShell"
      detail={catalog && effectiveShell(catalog, t)}
      problem={shell.problem}
    >
      {shell.value && options.length > 0 ? (
        <SettingsMenuSelect
          label={t('settings.commandShell')}
          value={shell.value}
          options={options}
          busy={shell.isSaving}
          onChange={shell.change}
        />
      ) : (
        <span className="settings-state" role="status">
          {state()}
        </span>
      )}
    </SettingsRow>
  );
}
