import { useTranslator } from '#renderer/foundation';
import { Button } from '#renderer/kit';
import { legibleName } from '#shared/legible';

/** Each market has the texts of its buttons under its own name. */
type Area = 'settings.sklm' | 'settings.mcpMarket';

/** Leads from an entry to what would be installed, unless it is there already. */
export function InstallButton(props: {
  area: Area;
  name: string;
  isInstalled: boolean;
  homepage: string | undefined;
  onClick(): void;
}) {
  const { area, name, isInstalled, homepage, onClick } = props;
  const { t } = useTranslator();
  return (
    <Button
      size="sm"
      variant={isInstalled ? 'ghost' : 'secondary'}
      disabled={isInstalled}
      title={homepage}
      onClick={onClick}
    >
      {t(isInstalled ? `${area}.installed` : `${area}.install`)}
      <span className="sr-only">{legibleName(name)}</span>
    </Button>
  );
}

/** The end of the sheet that shows what is to be installed. */
export function InstallFooter(props: {
  area: Area;
  isInstalled: boolean;
  isBusy: boolean;
  isReady: boolean;
  onClose(): void;
  onInstall(): void;
}) {
  const { area, isInstalled, isBusy, isReady, onClose, onInstall } = props;
  const { t } = useTranslator();
  return (
    <>
      <span className="draft-note">{t(`${area}.sheetNote`)}</span>
      <Button variant="ghost" disabled={isBusy} onClick={onClose}>
        {t('common.cancel')}
      </Button>
      <Button variant="primary" disabled={isInstalled || isBusy || !isReady} onClick={onInstall}>
        {t(isBusy ? 'common.saving' : `${area}.${isInstalled ? 'installed' : 'install'}`)}
      </Button>
    </>
  );
}
