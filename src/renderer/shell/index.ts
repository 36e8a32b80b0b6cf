export { followAppearance } from './appearance.ts';
export { ChatWindow, MainWindow } from './main-window.tsx';
export { PluginLauncher } from './plugin-launcher.tsx';
