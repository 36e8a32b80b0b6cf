import './theme.css';

export {
  type AppearanceSettings,
  type PageTheme,
  showFonts,
  showTheme,
} from './appearance.ts';
