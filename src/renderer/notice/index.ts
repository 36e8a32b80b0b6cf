export { PlatformChromeActions, type PlatformNotices } from './platform-notice.tsx';
