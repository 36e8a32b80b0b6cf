/** Notifications of tasks that have ended, or wait for an answer. */
export { shouldCreateTaskNotification } from './attention.ts';
export { registerNotificationIpc } from './requests.ts';
