export { type Answer, type Arguments, api, IpcError, invoke } from './api/index.ts';
export { windowBridge } from './bridge.ts';
export {
  applyUiLanguage,
  followSettingsLanguage,
  type LanguageSettings,
  resolveUiLanguage,
  systemLocale,
  translator,
  useTranslator,
} from './language.ts';
export type { Translation, Translator } from './translator.ts';
