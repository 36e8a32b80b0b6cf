export { type SettingsSection, visibleSettingsSections } from './sections.ts';
export { SettingsPage } from './settings-page.tsx';
