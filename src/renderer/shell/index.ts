export { followAppearance } from './appearance.ts';
export { AppShell, MainWindowRoot, startMainWindow } from './main-window.tsx';
export { PluginLauncher } from './plugin-launcher.tsx';
