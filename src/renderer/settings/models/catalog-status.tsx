/*
 * Shows where the model catalog comes from, how many models it has and when it was fetched, and
 * lets the user refresh it. The status is asked for once on mounting and replaced by the answer to
 * each refresh. A refresh that brought something new also reloads the providers in the store
 * before it reports success.
 */
import { useEffect, useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { api, translator, useTranslator } from '#renderer/foundation';
import { Button, RefreshIcon } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { ModelCatalogStatus } from '#shared/ipc';

const SOURCES = {
  remote: 'settings.catalogSourceRemote',
  bundled: 'settings.catalogSourceBundled',
  empty: 'settings.catalogSourceEmpty',
} as const satisfies Record<ModelCatalogStatus['source'], string>;

/** How new what is publicly known of models is. */
export function CatalogStatus() {
  const { t, language } = useTranslator();
  const [status, setStatus] = useState<ModelCatalogStatus>();
  const [isRefreshing, setRefreshing] = useState(false);
  useEffect(() => {
    // A refresh may answer before this first request does; its newer status is then kept. A
    // failure is passed over, and the line goes on saying that the status is unknown.
    api.modelCatalogStatus().then(
      (answer) => setStatus((known) => known ?? answer.status),
      () => {},
    );
  }, []);

  const refresh = async () => {
    setRefreshing(true);
    const { showToast, refreshProviders } = useAppStore.getState();
    try {
      const { refreshed, status: next } = await api.refreshModelCatalog();
      // Set whether or not the catalog was renewed, so the line matches the latest answer.
      setStatus(next);
      if (refreshed) {
        // The catalog is already renewed here, so a failure to reload the providers does not turn
        // the success into an error.
        await refreshProviders().catch(() => {});
        showToast(translator.t('settings.modelCatalogUpdated'), { variant: 'success' });
      } else {
        const text = next.lastError ?? translator.t('settings.modelCatalogUpdateFailed');
        showToast(text, { variant: 'error' });
      }
    } catch (error) {
      showErrorToast(error);
    } finally {
      setRefreshing(false);
    }
  };

  const statusText = ({ source, modelCount: models, fetchedAt }: ModelCatalogStatus) => {
    const values = { source: t(SOURCES[source]), models };
    // Without a time of fetching, the text for a catalog never fetched is used, instead of
    // formatting an empty date.
    if (!fetchedAt) return t('settings.catalogStatusLineNever', values);
    const time = new Date(fetchedAt).toLocaleString(language);
    return t('settings.catalogStatusLine', { ...values, fetchedAt: time });
  };
  return (
    <div className="catalog-status">
      <p className="settings-note">
        {status ? statusText(status) : t('settings.catalogStatusUnknown')}
      </p>
      <Button
        variant="ghost"
        size="sm"
        className="ends-at-edge"
        disabled={isRefreshing}
        onClick={() => void refresh()}
      >
        <RefreshIcon size={14} />
        {t(isRefreshing ? 'settings.refreshingModelCatalog' : 'settings.refreshModelCatalog')}
      </Button>
    </div>
  );
}
