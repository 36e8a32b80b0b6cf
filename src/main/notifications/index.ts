/** What tells the user that a task has ended, or waits for an answer. */
export { shouldCreateTaskNotification } from './attention.ts';
export { registerNotificationIpc } from './requests.ts';
