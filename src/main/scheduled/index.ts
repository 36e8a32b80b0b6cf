/** Tasks that run by themselves while the application does. */
export { registerScheduledIpc } from './requests.ts';
export { createScheduledRunner, type ScheduledRunner } from './runner.ts';
