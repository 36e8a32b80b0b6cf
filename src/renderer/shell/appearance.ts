import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import {
  onPluginThemeAside,
  rememberAppearance,
  rememberedAppearance,
  showFonts,
  showTheme,
} from '#renderer/theme';

const paintWindow: Parameters<typeof showTheme>[2] = ({ theme, color }) => {
  api.setWindowBackgroundColor(theme, color).catch(() => {});
};

/** Keeps the page in the colours and the type of the settings, now and whenever they change. */
export function followAppearance(): () => void {
  const { pluginTheme } = rememberedAppearance();
  // The themes are read after the settings: until then, the one in use is known from last time.
  if (pluginTheme) useAppStore.setState({ pluginThemes: [pluginTheme] });
  onPluginThemeAside((hidden) => {
    const { showToast, setSettingsAnchor, setSettingsTab } = useAppStore.getState();
    // It may hide the settings, too.
    const action = {
      label: translator.t('nav.settings'),
      run() {
        setSettingsAnchor('settings.theme');
        setSettingsTab('general');
      },
    };
    const text = hidden === 'page' ? 'plugins.themeHidesPage' : 'plugins.themeHidesQuestion';
    showToast(translator.t(text), { variant: 'warning', action });
  });
  let endTheme = () => {};
  const apply = () => {
    const { settings, pluginThemes } = useAppStore.getState();
    const shown = settings ?? rememberedAppearance();
    endTheme();
    endTheme = showTheme(shown, pluginThemes, paintWindow);
    showFonts(shown);
    if (settings) rememberAppearance(settings, pluginThemes);
  };
  apply();
  const unsubscribe = useAppStore.subscribe((next, previous) => {
    if (next.settings !== previous.settings || next.pluginThemes !== previous.pluginThemes) apply();
  });
  return () => {
    unsubscribe();
    endTheme();
  };
}
