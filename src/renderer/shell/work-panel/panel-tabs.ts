/*
 * Gives the tabs of the work panel their icons and titles. tabTitles names each tab by itself
 * through titleOf, then sends the subagents' titles together through disambiguateLabels and puts
 * the results back in their places.
 */
import { FileDiff, Files, Plug } from 'lucide-react';
import { AddIcon, AgentIcon, type Icon, scaledIcon } from '#renderer/kit';
import { disambiguateLabels, isBrowserTab, type WorkPanelTab } from '#renderer/store';
import type { PluginView } from '#shared/ipc';
import type { TextKey } from '#shared/texts';

/**
 * The Record type demands an icon for each kind, so a new kind of tab does not compile without
 * one.
 */
export const TAB_ICONS: Record<WorkPanelTab['kind'], Icon> = {
  new: AddIcon,
  review: scaledIcon(FileDiff),
  file: scaledIcon(Files),
  plugin: scaledIcon(Plug),
  subagent: AgentIcon,
};

type Translate = (key: TextKey) => string;

function titleOf(tab: WorkPanelTab, views: readonly PluginView[], t: Translate): string {
  const { kind, resource, label } = tab;
  switch (kind) {
    case 'new':
      return t('panel.new.title');
    case 'review':
      return t('panel.tabs.review');
    case 'subagent':
      return label || t('panel.tabs.subagent');
    case 'file':
      // Empty parts are skipped: "src/lib/" is called "lib", and an empty resource falls back to
      // the general title.
      return resource?.split('/').findLast(Boolean) ?? t('panel.tabs.file');
    case 'plugin': {
      if (isBrowserTab(tab) && label) return label;
      // A view that is not in the list leaves the tab with its resource as the title.
      const view = views.find(({ pluginId, viewId }) => `${pluginId}/${viewId}` === resource);
      return view?.title ?? resource ?? t('panel.tabs.plugin');
    }
  }
}

/** The titles of tabs, in their order. Subagents that are called the same are numbered. */
export function tabTitles(
  tabs: readonly WorkPanelTab[],
  views: readonly PluginView[],
  t: Translate,
): string[] {
  const titles = tabs.map((tab) => titleOf(tab, views, t));
  // Only the index counts, which is why titles must keep the order and length of the tabs.
  const isAgent = (_: string, index: number) => tabs[index]?.kind === 'subagent';
  const agents = disambiguateLabels(titles.filter(isAgent));
  return titles.map((title, index) => (isAgent(title, index) ? (agents.shift() ?? title) : title));
}
