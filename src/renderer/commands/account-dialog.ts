import { create } from 'zustand';

/** The one account dialog of the window: all of the account, or only what is still to be done. */
export const useAccountDialog = create<{ open?: 'panel' | 'guided' | undefined }>()(() => ({}));

export function openAccountDialog({ guided = false } = {}): void {
  useAccountDialog.setState({ open: guided ? 'guided' : 'panel' });
}

export const closeAccountDialog = () => useAccountDialog.setState({ open: undefined });
