import '@fontsource-variable/geist-mono/wght.css';
import '@fontsource-variable/hanken-grotesk/wght.css';
import '@fontsource-variable/hanken-grotesk/wght-italic.css';
import './theme.css';

export {
  rememberAppearance,
  rememberedAppearance,
  showFonts,
  showTheme,
} from './appearance.ts';
export {
  followPluginTheme,
  isPluginThemeShown,
  onPluginThemeAside,
  setPluginThemeAside,
} from './plugin-theme.ts';
