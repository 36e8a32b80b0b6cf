/*
 * Lists what can be opened in the work panel: the review, the project's files and the views of
 * plugins. A press either turns the replaced tab into the chosen one, or goes to a tab of its own.
 */
import './launcher.css';
import { useTranslator } from '#renderer/foundation';
import {
  FILE_MANAGER_VIEW,
  fileTab,
  fixedWorkPanelTab,
  hasPluginView,
  pluginTab,
  useAppStore,
  type WorkPanelTab,
} from '#renderer/store';
import { TAB_ICONS, tabTitles } from './panel-tabs.ts';

/** What a new tab can become. */
export function Launcher({ replaced }: { replaced: WorkPanelTab | undefined }) {
  const { t } = useTranslator();
  const views = useAppStore((state) => state.pluginViews);
  // Only the actions are taken here, so this read needs no subscription; the views above have one,
  // and the list follows them.
  const { openWorkPanelTab, replaceWorkPanelTab, activateWorkPanelTab } = useAppStore.getState();
  const tabs = [
    fixedWorkPanelTab('review'),
    // The project itself, unless a plugin shows that.
    ...(hasPluginView(views, FILE_MANAGER_VIEW) ? [] : [fileTab('')]),
    ...views.map(({ pluginId, viewId }) => pluginTab(pluginId, viewId)),
  ];
  // Made for the whole list at once and matched to the buttons by index.
  const titles = tabTitles(tabs, views, t);
  // Without a tab to replace, one that is already open under the same id is activated instead of
  // opened twice. The open tabs are read at the press, not at the render.
  const choose = (tab: WorkPanelTab) => {
    if (replaced) replaceWorkPanelTab(replaced.id, tab);
    else if (useAppStore.getState().workPanelTabs.some(({ id }) => id === tab.id)) {
      activateWorkPanelTab(tab.id);
    } else openWorkPanelTab(tab);
  };
  return (
    <nav className="work-panel-launcher" aria-label={t('panel.toolsAndPanels')}>
      <h2>{t('panel.new.title')}</h2>
      {tabs.map((tab, index) => {
        const TabIcon = TAB_ICONS[tab.kind];
        return (
          <button
            key={tab.id}
            type="button"
            data-work-panel-launcher-item={tab.id}
            onClick={() => choose(tab)}
          >
            <TabIcon size={16} />
            <span className="truncate">{titles[index]}</span>
          </button>
        );
      })}
    </nav>
  );
}
