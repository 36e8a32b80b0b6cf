import { lazy } from 'react';

export { AccountDialog, AccountOnboarding, AccountPanelDialog } from './account-dialog.tsx';
export { AccountEntryButton } from './entry-button.tsx';
/** On the home page: the steps that the account still lacks. */
export const HomeAccountGuidance = lazy(() => import('./home-guidance.tsx'));
