/*
 * Shows a renewal offer beside the plans, with the contact to ask for it and a poster. The same
 * `Poster` is drawn twice: in the aside, and in a dialog that the button opens. Whether the dialog
 * is there is the one piece of state, held by `RenewalPromotion`.
 */
import './promotion.css';
import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, Dialog, DialogBody, ExpandIcon, portalToOverlayRoot } from '#renderer/kit';
import poster from './pictures/renewal-promotion.svg';

/**
 * The SVG markup has to be encoded, since a bare `#` in a data URL would start a fragment and cut
 * the picture off. This is done once, when the module loads.
 */
const renewalPromotionImage = `data:image/svg+xml,${encodeURIComponent(poster)}`;

function Poster() {
  const { t } = useTranslator();
  return (
    <img
      src={renewalPromotionImage}
      alt={t('account.promotion.imageDescription')}
      width={1080}
      height={1800}
      draggable={false}
    />
  );
}

/** An offer that only the support can grant. */
export function RenewalPromotion({ supportContact }: { supportContact: string }) {
  const { t } = useTranslator();
  // The dialog is mounted while this is true, and closing it unmounts it.
  const [isOpen, setOpen] = useState(false);
  return (
    <aside className="account-promotion" aria-label={t('account.promotion.title')}>
      <h3>{t('account.promotion.title')}</h3>
      <p>{t('account.promotion.contact')}</p>
      <p>{t('account.supportQQ', { qq: supportContact })}</p>
      <p className="account-note">{t('account.promotion.notice')}</p>
      <Poster />
      <Button variant="ghost" size="sm" onClick={() => setOpen(true)}>
        <ExpandIcon size={14} />
        {t('account.promotion.view')}
      </Button>
      {isOpen && <RenewalPromotionDialog onClose={() => setOpen(false)} />}
    </aside>
  );
}

function RenewalPromotionDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslator();
  return (
    <Dialog
      className="account-poster-dialog"
      title={t('account.promotion.title')}
      portal={portalToOverlayRoot}
      onClose={onClose}
    >
      <DialogBody>
        <Poster />
      </DialogBody>
    </Dialog>
  );
}
