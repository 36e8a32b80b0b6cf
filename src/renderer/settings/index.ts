export { visibleSettingsSections } from './panes.tsx';
export { type SettingsSection, settingNamedBy } from './sections.ts';
export { SettingsPage } from './settings-page.tsx';
