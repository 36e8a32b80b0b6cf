export {
  isDeveloperOnlySection,
  SETTINGS_GROUP_LABEL_KEYS,
  type SettingsSection,
  visibleSettingsSections,
} from './sections.ts';
export { SettingsPage } from './settings-page.tsx';
