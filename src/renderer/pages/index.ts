export { followAppearance } from './window/appearance.ts';
export { ChatWindow, MainWindow } from './window/main-window.tsx';
export { PluginLauncher } from './window/plugin-launcher.tsx';
