/*
 * Shows the button that opens the phone dialog and loads the dialog's code only when it is needed.
 * The open flag lives here and also drives the button's active look. Closing unmounts the dialog,
 * so the next opening starts with fresh state.
 */
import { Smartphone } from 'lucide-react';
import { Suspense, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { joinClassNames, lazyPart, scaledIcon, TooltipButton } from '#renderer/kit';
import type { PhoneConnectionDialogProps } from './phone-dialog.tsx';

const PhoneIcon = scaledIcon(Smartphone);
/**
 * Picks the named export out of the loaded module. The type import above is erased, so it doesn't
 * load the dialog early.
 */
const PhoneConnectionDialog = lazyPart(
  async () => (await import('./phone-dialog.tsx')).PhoneConnectionDialog,
);

/** Opens the connection with the user's phone. */
export function PhoneButton({ onOpenSession }: Pick<PhoneConnectionDialogProps, 'onOpenSession'>) {
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <TooltipButton
        className={joinClassNames('icon-btn footer-action', isOpen && 'active')}
        tooltip={t('phone.title')}
        data-nav="phone"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setOpen(true)}
      >
        <PhoneIcon />
      </TooltipButton>
      {isOpen && (
        <Suspense>
          <PhoneConnectionDialog
            icon={<PhoneIcon />}
            onOpenSession={onOpenSession}
            onClose={() => setOpen(false)}
          />
        </Suspense>
      )}
    </>
  );
}
