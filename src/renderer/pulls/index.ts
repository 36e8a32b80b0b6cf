export { PullRequestsPage } from './pulls-page.tsx';
