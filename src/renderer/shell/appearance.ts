import { api } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import { showFonts, showTheme } from '#renderer/theme';

const paintWindow: Parameters<typeof showTheme>[2] = ({ theme, color }) => {
  api.setWindowBackgroundColor(theme, color).catch(() => {});
};

/** Keeps the page in the colours and the type of the settings, now and whenever they change. */
export function followAppearance(): () => void {
  let endTheme = () => {};
  const apply = () => {
    const { settings, pluginThemes } = useAppStore.getState();
    endTheme();
    endTheme = showTheme(settings ?? {}, pluginThemes, paintWindow);
    showFonts(settings ?? {});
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
