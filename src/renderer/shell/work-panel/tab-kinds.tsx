/*
 * Ties each kind of tab to its icon, its title, its content and, for some kinds, the tabs that can
 * be opened from the launcher. Callers pick an entry by `tab.kind`, so the strip, the panel and
 * the launcher need no cases of their own. The entries keep no state: what depends on plugins is
 * worked out from the view descriptors that the caller passes in. Titles for a row go through
 * `tabTitles`, since telling subagents with one name apart takes the whole row.
 */
import './launcher.css';
import { FileDiff, Files, Plug } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { AgentIcon, type Icon, PlusIcon, scaledIcon } from '#renderer/kit';
import { nameGlyph } from '#renderer/market';
import {
  activePlan,
  disambiguateLabels,
  FILE_MANAGER_VIEW,
  fileTab,
  fixedWorkPanelTab,
  hasPluginView,
  isBrowserTab,
  isPlanTab,
  pluginTab,
  useAppStore,
  type WorkPanelTab,
} from '#renderer/store';
import { SubagentTranscriptTab } from '#renderer/transcript';
import type { PluginViewDescriptor } from '#shared/ipc';
import type { TextKey } from '#shared/texts';
import { FilesTab } from './files-tab.tsx';
import { PlanDocument } from './plan-document.tsx';
import { PluginViewTab } from './plugin-view.tsx';
import { ReviewTab } from './review-tab.tsx';
import { pluginIconByName } from './view-icons.ts';

type Translate = (key: TextKey) => string;

/**
 * These functions get `views` handed in and don't read the store, so a component that calls them
 * has to subscribe to `pluginViews` itself to follow changes.
 */
interface TabKind {
  iconOf(tab: WorkPanelTab, views: readonly PluginViewDescriptor[]): Icon;
  titleOf(tab: WorkPanelTab, t: Translate, views: readonly PluginViewDescriptor[]): string;
  /** The content below the strip while the tab is selected. `isLeaving` when the panel is. */
  content(tab: WorkPanelTab, isLeaving: boolean): ReactNode;
  /** The tabs of this kind that a new tab can become. */
  offered?(views: readonly PluginViewDescriptor[]): WorkPanelTab[];
}

const ReviewIcon = scaledIcon(FileDiff);
const FilesIcon = scaledIcon(Files);
const PlugIcon = scaledIcon(Plug);

/**
 * Undefined where no descriptor has the tab's resource as its `ref`, so each use needs a fallback.
 */
const viewOf = ({ resource }: WorkPanelTab, views: readonly PluginViewDescriptor[]) =>
  views.find(({ ref }) => ref === resource);

/** Every kind of tab. The strip, the panel and the choice in a new tab follow from it. */
export const TAB_KINDS: Record<WorkPanelTab['kind'], TabKind> = {
  new: {
    iconOf: () => PlusIcon,
    titleOf: (_, t) => t('panel.new.title'),
    content: (tab) => <Launcher replaced={tab} />,
  },
  review: {
    iconOf: () => ReviewIcon,
    titleOf: (_, t) => t('panel.tabs.review'),
    content: () => <ReviewTab />,
    offered: () => [fixedWorkPanelTab('review')],
  },
  file: {
    iconOf: () => FilesIcon,
    // Empty parts are skipped: 'src/app/' gives 'app', and the '' of the project itself leaves
    // nothing, which brings the general title.
    titleOf: ({ resource }, t) => resource?.split('/').findLast(Boolean) ?? t('panel.tabs.file'),
    content: (tab) => <FileContent tab={tab} />,
    // The project itself, unless a plugin shows that.
    offered: (views) => (hasPluginView(views, FILE_MANAGER_VIEW) ? [] : [fileTab('')]),
  },
  plugin: {
    iconOf: (tab, views) => pluginIconByName(viewOf(tab, views)?.icon) ?? PlugIcon,
    titleOf(tab, t, views) {
      const { resource, label } = tab;
      // Asked before the view is looked up, so the tab's own label wins over the title of the
      // view. `||` also passes over an empty label.
      if (isBrowserTab(tab)) return label || t('panel.tabs.browser');
      return viewOf(tab, views)?.title ?? resource ?? t('panel.tabs.plugin');
    },
    content: (tab, isLeaving) => <PluginViewTab tab={tab} isLeaving={isLeaving} />,
    offered: (views) => views.map(({ pluginId, viewId }) => pluginTab(pluginId, viewId)),
  },
  subagent: {
    iconOf: () => AgentIcon,
    titleOf: ({ label }, t) => label || t('panel.tabs.subagent'),
    content: ({ resource = '' }) => <SubagentTranscriptTab delegationId={resource} />,
  },
};

/**
 * A component and not a part of `content`, because it needs a hook: the same tab changes between
 * plan and file when the active plan does.
 */
function FileContent({ tab }: { tab: WorkPanelTab }) {
  const isPlan = useAppStore((state) => isPlanTab(tab, activePlan(state)));
  return isPlan ? <PlanDocument /> : <FilesTab named={tab.resource} />;
}

/** The titles of tabs, in their order. Subagents that are called the same are numbered. */
export function tabTitles(
  tabs: readonly WorkPanelTab[],
  views: readonly PluginViewDescriptor[],
  t: Translate,
): string[] {
  const titles = tabs.map((tab) => TAB_KINDS[tab.kind].titleOf(tab, t, views));
  const isAgent = (_: string, index: number) => tabs[index]?.kind === 'subagent';
  const agents = disambiguateLabels(titles.filter(isAgent));
  // Takes the labels back in the order in which `filter` found them. For a file 'Explore' and two
  // subagents 'Explore', `agents` holds two labels; the file keeps its title, and each subagent
  // shifts off one.
  return titles.map((title, index) => (isAgent(title, index) ? (agents.shift() ?? title) : title));
}

/** The list of tabs that a new tab can become. */
export function Launcher({ replaced }: { replaced: WorkPanelTab | undefined }) {
  const { t } = useTranslator();
  const views = useAppStore((state) => state.pluginViews);
  const { openWorkPanelTab, replaceWorkPanelTab, activateWorkPanelTab } = useAppStore.getState();
  // The order of the buttons is that of the entries in `TAB_KINDS`: review, files, then the plugin
  // views. Kinds without `offered` add nothing.
  const tabs = Object.values(TAB_KINDS).flatMap(({ offered }) => offered?.(views) ?? []);
  const titles = tabTitles(tabs, views, t);
  // A new tab gives its place to the choice. Without one, a tab that is open already is only
  // activated; the store is read at the click, so the check sees the current tabs.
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
        const view = viewOf(tab, views);
        // Tabs without a view have the icon of their kind. A view whose icon name is unknown shows
        // a glyph made from its title, not the plug that the strip would show.
        const hasIcon = !view || pluginIconByName(view.icon);
        const TabIcon = TAB_KINDS[tab.kind].iconOf(tab, views);
        return (
          <button
            key={tab.id}
            type="button"
            data-work-panel-launcher-item={tab.id}
            onClick={() => choose(tab)}
          >
            {hasIcon ? (
              <TabIcon size={16} />
            ) : (
              <span className="work-panel-launcher-initial" aria-hidden="true">
                {nameGlyph(view.title)}
              </span>
            )}
            <span className="truncate">{titles[index]}</span>
          </button>
        );
      })}
    </nav>
  );
}
