export { ScheduledPage } from './scheduled-page.tsx';
export { timesOf } from './task-times.ts';
