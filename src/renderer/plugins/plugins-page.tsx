/*
 * Builds the plugins page: a tab for what is installed, a tab for the market, and the dialogs that
 * belong to both. The installed records come from the app store and are filtered, then grouped;
 * the market's entries come from a search that useMarket drives. The tab, the installed query and
 * the market choice live in usePluginsView, outside the component. Opening the page also asks once
 * whether there are updates, and leaving it closes the dialogs.
 */
import './plugins-page.css';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import {
  Button,
  ListPage,
  MenuItem,
  MoreMenu,
  PluginIcon,
  SearchField,
  Spinner,
  TabBar,
} from '#renderer/kit';
import { useMarket } from '#renderer/market';
import { useAppStore } from '#renderer/store';
import type { MarketPluginSummary } from '#shared/host';
import { record } from '#shared/values';
import { overflowActions } from './actions.ts';
import { ImportQuestion } from './import-question.tsx';
import { closeInstallDialog, useInstalls } from './install-job.ts';
import { findPlugins, groupPlugins } from './installed-groups.ts';
import { InstalledPluginsPanel } from './installed-panel.tsx';
import { MarketPanel } from './market-panel.tsx';
import {
  closeDialog,
  type PluginsTab,
  usePluginDialog,
  usePluginsView,
  useUpdateTask,
} from './page-state.ts';
import { InstallProgressDialog } from './progress-dialog.tsx';
import { AccessReview, InstallReview } from './review-dialog.tsx';
import { PluginSettingsDialog } from './settings-dialog.tsx';
import { TemplatePicker } from './template-picker.tsx';

/**
 * The menu follows the key order of overflowActions, so a new action there appears here by itself
 * and needs a text under plugins. with the same name. The cast is needed because Object.keys is
 * typed as plain strings.
 */
const ACTIONS = Object.keys(overflowActions) as (keyof typeof overflowActions)[];

/** How long the keyboard rests before the market is asked. */
const SEARCH_DELAY_MS = 240;

/**
 * The texts of an entry, handed to useMarket, with the name first and each category as a text of
 * its own.
 */
const textsOf = ({ id, name, author, description, categories }: MarketPluginSummary) => [
  name,
  id,
  author,
  description,
  ...categories,
];

/**
 * The two actions that are held back while an update task is under way; the others in the menu
 * stay available.
 */
const UPDATE_ACTIONS: typeof ACTIONS = ['checkUpdates', 'applyAutoUpdates'];

/**
 * A textKey stands for a running update task: the same value that makes UpdateTask show its
 * spinner disables the update actions here, so a second run cannot be started from this menu.
 */
function ActionsMenu() {
  const { t } = useTranslator();
  const { textKey } = useUpdateTask();
  return (
    <MoreMenu
      label={t('plugins.moreActions')}
      className="plugins-menu-wrap"
      menuClassName="plugins-menu"
      buttonClassName="plugins-icon-btn"
    >
      {(close) =>
        ACTIONS.map((action) => (
          <MenuItem
            key={action}
            data-action={action}
            disabled={textKey !== undefined && UPDATE_ACTIONS.includes(action)}
            onClick={() => {
              // The menu closes before the action starts, so it does not stay open while the
              // promise is pending. A rejection ends in a toast, since nothing else waits for it.
              close();
              overflowActions[action]().catch(showErrorToast);
            }}
          >
            {t(`plugins.${action}`)}
          </MenuItem>
        ))
      }
    </MoreMenu>
  );
}

/**
 * The status element stays in the page even when it is empty. Screen readers announce changes
 * within a live region, and may miss one that is inserted together with its text.
 */
function UpdateTask() {
  const { t } = useTranslator();
  const { textKey } = useUpdateTask();
  return (
    <span role="status" className="plugins-under-way">
      {textKey && (
        <>
          <Spinner size={14} />
          {t(textKey)}
        </>
      )}
    </span>
  );
}

/**
 * Puts up whichever dialog the page state names, and the progress of an installation, which has a
 * state of its own and so does not depend on the dialog's kind.
 */
function Dialogs() {
  const { dialog } = usePluginDialog();
  const job = useInstalls((state) => state.job);
  const plugins = useAppStore((state) => state.plugins);
  // The dialog state holds only an id, and the record is looked up on each render. The settings
  // thus get the current record, and the dialog vanishes if the plugin leaves the store.
  const edited = dialog?.kind === 'settings' && plugins.find(({ id }) => id === dialog.pluginId);
  // Nothing happens on mounting; the inner function is the cleanup. Both states live outside this
  // component, so without it a dialog left open would be back on the next visit.
  useEffect(
    () => () => {
      closeDialog();
      closeInstallDialog();
    },
    [],
  );
  // The key on the settings dialog makes React build it anew for another plugin, so that no state
  // of one plugin's form is carried over to the next.
  return (
    <>
      {dialog?.kind === 'install' && <InstallReview pendingInstall={dialog.pendingInstall} />}
      {dialog?.kind === 'access' && <AccessReview {...dialog} />}
      {dialog?.kind === 'templates' && <TemplatePicker />}
      {dialog?.kind === 'import' && <ImportQuestion />}
      {edited && <PluginSettingsDialog key={edited.id} plugin={edited} />}
      {job && <InstallProgressDialog job={job} />}
    </>
  );
}

/** The plugins that are installed, and those that can be. */
export function PluginsPage() {
  const { t, language } = useTranslator();
  const { tab, installedQuery, choice } = usePluginsView();
  const plugins = useAppStore((state) => state.plugins);
  // A count and not a flag, because refreshes may overlap. With two running it is 2, and when the
  // first ends it is 1, so the button still shows as busy until both are done.
  const [refreshes, setRefreshes] = useState(0);

  // The catalogue is in the user's language, too.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another language searches anew
  const search = useCallback(
    async (query: string) => {
      // Only a network failure gets a translated message in a new error; any other error is thrown
      // on unchanged. Either way the search rejects and does not pass for an empty result.
      const { plugins: offered } = await api.marketSearch(query).catch((error) => {
        throw record(error)?.code === 'PLUGIN_NETWORK'
          ? new Error(t('errors.PLUGIN_NETWORK'))
          : error;
      });
      // Examples for authors are in the catalogue, too.
      return { entries: offered.filter(({ id }) => !id.startsWith('demo.')) };
    },
    [language, t],
  );
  // The hook is told that it is idle on the installed tab. The query and filters are kept in the
  // view state and not in the hook, so they are still there when the user comes back to the
  // market.
  const market = useMarket<MarketPluginSummary>({
    choice,
    onChoose: (next) => usePluginsView.setState({ choice: next }),
    textsOf,
    search,
    delayMs: SEARCH_DELAY_MS,
    isIdle: tab !== 'market',
  });
  // Another source is read at once, also while the one before it keeps the user waiting.
  const refreshMarket = async () => {
    // The updater form matters here and below: each call works on the latest count, whereas the
    // value seen by an older render could undo another refresh's step.
    setRefreshes((count) => count + 1);
    try {
      // The order counts: the catalogue is refreshed first and searched again after that, or the
      // search could still answer from the old one. If the refresh fails, neither the success
      // toast nor the search follows.
      const { pluginCount: count } = await api.marketRefresh(true);
      const text = t('plugins.marketRefreshed', { count });
      useAppStore.getState().showToast(text, { variant: 'success' });
      await market.searchAgain();
    } catch (error) {
      showErrorToast(error);
    } finally {
      // Runs after success and failure alike, so each increment is matched by one decrement and
      // the button cannot stay busy after an error.
      setRefreshes((count) => count - 1);
    }
  };

  useEffect(() => {
    // Whether there are updates is nice to know; without an answer, the list is as it was.
    const check = async () => {
      // The check comes first, because the records are read again to pick up what it found. If it
      // rejects, the records are not read again.
      await api.marketCheckUpdates(false);
      await useAppStore.getState().refreshPlugins();
    };
    check().catch(() => {});
  }, []);

  // Filtering and grouping are memoized in two steps, so renders caused by the market, such as
  // typing in its search, do not repeat them. The filtered list is also counted for the result
  // text.
  const filteredInstalled = useMemo(
    () => findPlugins(plugins, installedQuery),
    [plugins, installedQuery],
  );
  const installedGroups = useMemo(() => groupPlugins(filteredInstalled), [filteredInstalled]);
  const isMarket = tab === 'market';
  // A count of 0 becomes undefined, so the market tab carries no number before there are matches.
  // The installed tab does pass on its 0.
  const marketCount = market.matching.length || undefined;
  // The ids must agree with the panel below, which builds its own as plugins-panel- and
  // plugins-tab- plus the tab's id. The ARIA links between tab and panel break if one side is
  // renamed alone.
  const tabs = [
    {
      id: 'installed',
      label: t('plugins.tabInstalled'),
      count: plugins.length,
      elementId: 'plugins-tab-installed',
      controls: 'plugins-panel-installed',
    },
    {
      id: 'market',
      label: t('plugins.tabMarket'),
      count: marketCount,
      elementId: 'plugins-tab-market',
      controls: 'plugins-panel-market',
    },
  ];
  return (
    <div className="plugins-page">
      <ListPage
        title={t('plugins.title')}
        icon={PluginIcon}
        actions={
          <>
            <UpdateTask />
            {isMarket ? (
              <Button busy={refreshes > 0} onClick={refreshMarket}>
                {t('plugins.refreshMarket')}
              </Button>
            ) : (
              <Button variant="primary" onClick={() => usePluginsView.setState({ tab: 'market' })}>
                {t('plugins.browseMarket')}
              </Button>
            )}
            <ActionsMenu />
          </>
        }
        tabs={
          <>
            <TabBar
              label={t('plugins.title')}
              tabs={tabs}
              active={tab}
              onSelect={(id) => usePluginsView.setState({ tab: id as PluginsTab })}
            />
            {!isMarket && installedQuery.trim() && (
              <span role="status" className="plugins-found">
                {t('plugins.resultCount', {
                  count: filteredInstalled.length,
                  total: plugins.length,
                })}
              </span>
            )}
            {isMarket ? (
              <SearchField
                key="market"
                placeholder={t('plugins.marketSearchPlaceholder')}
                value={choice.query}
                onChange={(query) => market.choose({ query })}
              />
            ) : (
              plugins.length > 0 && (
                <SearchField
                  key="installed"
                  placeholder={t('plugins.searchInstalled')}
                  value={installedQuery}
                  onChange={(query) => usePluginsView.setState({ installedQuery: query })}
                />
              )
            )}
          </>
        }
      >
        <div id={`plugins-panel-${tab}`} role="tabpanel" aria-labelledby={`plugins-tab-${tab}`}>
          {isMarket ? (
            <MarketPanel market={market} onRefresh={refreshMarket} />
          ) : (
            <InstalledPluginsPanel installedGroups={installedGroups} />
          )}
        </div>
      </ListPage>
      <Dialogs />
    </div>
  );
}
