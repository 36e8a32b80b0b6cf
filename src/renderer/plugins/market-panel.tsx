/*
 * Shows the plugins of the market as a list, with a sheet for the details of the one that is open.
 * Each summary is matched by id with the installed plugins of the store, which decides the text of
 * its state and its button. The button only opens the question about permissions through
 * queueInstall; while an installation runs, its id in the shared list of installs under way keeps
 * the button disabled. A change of the market source asks for the catalogue again through
 * onRefresh.
 */
import { useCallback, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button } from '#renderer/kit';
import { type Market, type MarketRow, type MarketTexts, MarketView } from '#renderer/market';
import { useAppStore } from '#renderer/store';
import type { MarketPluginSummary } from '#shared/host';
import type { PluginRecord } from '#shared/ipc';
import { legibleName } from '#shared/legible';
import { formatMarketDate } from './formats.ts';
import { useInstalls } from './install-job.ts';
import { InstalledMark } from './installed-mark.tsx';
import { MarketSourceSettings } from './market-source.tsx';
import { queueInstall } from './offers.ts';
import { PermissionChips } from './permissions.tsx';
import { PluginDetailSheet } from './plugin-sheet.tsx';

const TEXTS: MarketTexts = {
  search: 'plugins.marketSearchPlaceholder',
  categories: 'plugins.categories',
  allCategories: 'plugins.categoryAll',
  loading: 'plugins.marketLoading',
  empty: 'plugins.marketEmpty',
  verified: 'plugins.verified',
};

function InstallButton(props: {
  plugin: MarketPluginSummary;
  installed: PluginRecord | undefined;
}) {
  const { plugin, installed } = props;
  const { id, name, latestVersion, installable, updateAvailable, permissionSummary } = plugin;
  const { t } = useTranslator();
  const isBusy = useInstalls(({ underWay }) => underWay.includes(id));
  // The installed version is compared too, because the summary may still announce an update that
  // is already in place: with updateAvailable set and both versions at 1.2.0, the plugin counts as
  // current.
  const isCurrent = !updateAvailable || installed?.version === latestVersion;
  // While an installation runs, the button stays and says so, even if the record is already up to
  // date.
  if (installed && isCurrent && !isBusy) return <InstalledMark />;
  // The first match wins: a package that cannot be installed yet is called pending even during an
  // installation, and only then do busy, update and install follow.
  const label =
    (!installable && 'plugins.packagePending') ||
    (isBusy && 'plugins.installing') ||
    (installed ? 'plugins.updateNow' : 'plugins.install');
  const offer = { id, name, version: latestVersion, permissions: permissionSummary };
  return (
    <Button
      size="sm"
      disabled={isBusy || !installable}
      title={installable ? undefined : t('plugins.packagePendingHint', { version: latestVersion })}
      onClick={() => queueInstall(offer, installed)}
    >
      {t(label)}
      <span className="sr-only">{legibleName(name)}</span>
    </Button>
  );
}

/** The plugins that can be had. */
export function MarketPanel(props: { market: Market<MarketPluginSummary>; onRefresh(): void }) {
  const { market, onRefresh } = props;
  const { t, language } = useTranslator();
  const plugins = useAppStore((state) => state.plugins);
  const [openId, setOpenId] = useState<string>();
  // Keeps its identity until the plugins or the language change, so the list gets a new function
  // only when the rows may read differently.
  const rowOf = useCallback(
    (plugin: MarketPluginSummary): MarketRow => {
      const { author, latestVersion, downloads, updatedAt } = plugin;
      const installed = plugins.find(({ id }) => id === plugin.id);
      // A missing number gives undefined and leaves the fact out, while 0 becomes the text "0",
      // which is truthy, and is shown.
      const count = downloads?.toLocaleString(language);
      return {
        isVerified: plugin.verified,
        facts: [author, `v${latestVersion}`, count && t('plugins.downloads', { count })],
        description: plugin.description,
        details: <PermissionChips permissions={plugin.permissionSummary} />,
        state:
          (installed && t('plugins.installedVersion', { version: installed.version ?? '—' })) ||
          (updatedAt && t('plugins.updatedOn', { date: formatMarketDate(updatedAt, language) })) ||
          '',
        action: <InstallButton plugin={plugin} installed={installed} />,
      };
    },
    [plugins, t, language],
  );
  // Only the id is kept, so the sheet looks up the installed record anew on each render and
  // follows an installation that finishes while it is open.
  const open = useCallback(({ id }: MarketPluginSummary) => setOpenId(id), []);
  return (
    <>
      <MarketSourceSettings onChange={onRefresh} />
      <MarketView
        market={market}
        texts={TEXTS}
        rowOf={rowOf}
        openId={openId}
        openLabel="plugins.viewDetailsOf"
        onOpen={open}
        emptyActions={<Button onClick={onRefresh}>{t('plugins.refreshMarket')}</Button>}
        isWide
        hidesSearch
      />
      <PluginDetailSheet
        id={openId}
        installed={plugins.find(({ id }) => id === openId)}
        onClose={() => setOpenId(undefined)}
      />
    </>
  );
}
