import '@fontsource-variable/geist-mono/wght.css';
import '@fontsource-variable/hanken-grotesk/wght.css';
import '@fontsource-variable/hanken-grotesk/wght-italic.css';
import './theme.css';

export {
  type AppearanceSettings,
  type PageTheme,
  rememberAppearance,
  rememberedAppearance,
  showFonts,
  showTheme,
} from './appearance.ts';
