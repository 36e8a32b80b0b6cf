import { lazy } from 'react';

export { AccountDialog } from './account-dialog.tsx';
export { AccountEntryButton } from './entry-button.tsx';
/** What the account still lacks, for the home page. */
export const HomeAccountGuidance = lazy(() => import('./home-guidance.tsx'));
