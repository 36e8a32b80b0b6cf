export { followAppearance } from './appearance.ts';
export { ChatWindow, MainWindow, startMainWindow } from './main-window.tsx';
export { PluginLauncher } from './plugin-launcher.tsx';
