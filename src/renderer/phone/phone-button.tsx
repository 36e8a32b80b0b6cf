import { Smartphone } from 'lucide-react';
import { Suspense, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { joinClassNames, lazyPart, scaledIcon, TooltipButton } from '#renderer/kit';

const PhoneIcon = scaledIcon(Smartphone);
const PhoneDialog = lazyPart(async () => (await import('./phone-dialog.tsx')).PhoneDialog);

/** Opens the connection with the user's phone. */
export function PhoneButton() {
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <TooltipButton
        className={joinClassNames('icon-btn', isOpen && 'active')}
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
          <PhoneDialog icon={<PhoneIcon />} onClose={() => setOpen(false)} />
        </Suspense>
      )}
    </>
  );
}
