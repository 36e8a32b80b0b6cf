export { api, invoke } from './api/index.ts';
export { windowBridge } from './bridge.ts';
export { formatBytes } from './byte-size.ts';
export {
  applyUiLanguage,
  followUiLanguage,
  resolveUiLanguage,
  translator,
  useTranslator,
} from './language.ts';
export { formatRelativeTime } from './relative-time.ts';
export type { Translation } from './translator.ts';
