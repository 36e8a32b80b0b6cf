export { ScheduledPage } from './scheduled-page.tsx';
