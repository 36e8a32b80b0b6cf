export { visibleSettingsSections } from './panes.tsx';
export type { SettingsSection } from './sections.ts';
export { SettingsPage } from './settings-page.tsx';
