export { visibleSettingsSections } from './panes.tsx';
export { type SettingsSection, settingTextsOf } from './sections.ts';
export { SettingsPage } from './settings-page.tsx';
