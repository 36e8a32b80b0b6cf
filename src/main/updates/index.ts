/** New versions of the application: how it learns of them, and how the user gets them. */
export { registerUpdateIpc } from './requests.ts';
export { AppUpdaterController } from './updater.ts';
