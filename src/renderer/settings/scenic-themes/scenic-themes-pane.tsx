/*
 * Shows one plugin's themes as picture buttons, with a blur slider under them for a single theme.
 * A click saves the theme's id to the settings, and the store's value then marks the pressed card.
 * The blur goes to the plugin through the api instead; the key of the blur row holds the theme's
 * id and blur, so another theme or a new blur in the props mounts the row afresh.
 */
import './scenic-themes-pane.css';
import { useState } from 'react';
import { useTask } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { Button, CheckIcon, SettingsRow, Slider } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { ScenicThemeDestination } from '#shared/ipc';
import { legible } from '#shared/legible';

type ScenicTheme = ScenicThemeDestination['themes'][number];

const MAX_BLUR = 20;

/** How far the picture of a theme is blurred. The window follows once that is applied. */
function BlurRow({ pluginId, theme }: { pluginId: string; theme: ScenicTheme }) {
  const { themeId, label, blur } = theme;
  const { t } = useTranslator();
  const { isBusy, run } = useTask();
  // Read from the props at mount only. With a blur of 4 and the slider moved to 10, `wanted` is 10
  // and `applied` stays 4, which enables the button until the call succeeds.
  const [applied, setApplied] = useState(blur);
  const [wanted, setWanted] = useState(blur);
  const pixels = `${wanted} px`;
  const apply = () =>
    run(async () => {
      try {
        await api.setPluginScenicThemeBlur(pluginId, themeId, wanted);
        setApplied(wanted);
      } catch (error) {
        // The slider goes back to the last applied blur; the error goes on so that `run` learns of
        // the failure.
        setWanted(applied);
        throw error;
      }
    });
  return (
    <SettingsRow
      titleKey="settings.scenicBlur"
      description={t('settings.scenicBlurDesc', { theme: legible(label) })}
    >
      <Slider
        label={t('settings.scenicBlur')}
        min={0}
        max={MAX_BLUR}
        step={1}
        value={wanted}
        valueText={pixels}
        disabled={isBusy}
        onChange={setWanted}
      />
      <span className="settings-percent">{pixels}</span>
      <Button size="sm" busy={isBusy} disabled={wanted === applied} onClick={apply}>
        {t('settings.scenicBlurApply')}
      </Button>
    </SettingsRow>
  );
}

/** The themes of a plugin as pictures to choose from. */
export function ScenicThemeDestinationPane({
  destination,
}: {
  destination: ScenicThemeDestination;
}) {
  const { pluginId, description, themes } = destination;
  const current = useAppStore((state) => state.settings?.theme);
  const { run } = useTask();
  // Falls back to the first theme when the current one is not from this plugin; without themes
  // there is no blur row.
  const blurred = themes.find(({ themeId }) => themeId === current) ?? themes[0];
  const choose = (theme: string) => run(() => useAppStore.getState().saveSettings({ theme }));
  return (
    <>
      <p className="settings-state">{legible(description)}</p>
      <div className="scenic-themes">
        {themes.map(({ themeId, label, description: note, previewUrl }) => (
          <button
            key={themeId}
            type="button"
            className="plugin-scenic-theme-card"
            aria-pressed={themeId === current}
            onClick={() => choose(themeId)}
          >
            <img src={previewUrl} alt="" />
            <span className="scenic-theme-name">
              {legible(label)}
              {themeId === current && <CheckIcon size={14} />}
            </span>
            <span className="scenic-theme-note">{legible(note)}</span>
          </button>
        ))}
      </div>
      {blurred && (
        <BlurRow key={`${blurred.themeId} ${blurred.blur}`} pluginId={pluginId} theme={blurred} />
      )}
    </>
  );
}
