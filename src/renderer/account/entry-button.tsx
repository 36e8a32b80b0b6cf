/*
 * A button that opens the account dialog and, through the same shared state, tells assistive
 * technology whether it is open.
 */
import { openAccountDialog, useAccountDialog } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';

export interface AccountEntryButtonProps {
  label?: string;
  disabled?: boolean;
  className?: string;
}

/** Opens the account. */
export function AccountEntryButton({ label, disabled, className }: AccountEntryButtonProps) {
  const { t } = useTranslator();
  const isOpen = useAccountDialog((state) => state.open !== undefined);
  // The press handler calls openAccountDialog without arguments, so the click event isn't taken
  // for its options.
  return (
    <button
      type="button"
      className={className ? `${className} no-drag` : 'no-drag'}
      aria-haspopup="dialog"
      aria-expanded={isOpen}
      disabled={disabled}
      onClick={() => openAccountDialog()}
    >
      {label ?? t('account.entry')}
    </button>
  );
}
