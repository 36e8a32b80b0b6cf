import type { PluginViewDescriptor } from '#shared/ipc';
import { BROWSER_PLUGIN_ID, BROWSER_VIEW_ID } from '#shared/plugins';
import type { WorkPanelTab } from '../state.ts';

/** Names one view among those of all plugins. */
export type ViewName = Pick<PluginViewDescriptor, 'pluginId' | 'viewId'>;

export const BROWSER_VIEW: ViewName = { pluginId: BROWSER_PLUGIN_ID, viewId: BROWSER_VIEW_ID };
export const FILE_MANAGER_VIEW: ViewName = { pluginId: 'wexa.file-manager', viewId: 'manager' };

/** `shell/work-panel/tab-kinds.tsx` says what each of them is. */
const WORK_PANEL_TAB_KINDS = ['new', 'review', 'file', 'plugin', 'subagent'] as const;

export type WorkPanelTabKind = (typeof WORK_PANEL_TAB_KINDS)[number];

export function isWorkPanelTab(tab: WorkPanelTab): boolean {
  return WORK_PANEL_TAB_KINDS.includes(tab.kind);
}

export function hasPluginView(views: readonly ViewName[], view: ViewName): boolean {
  return views.some(({ pluginId, viewId }) => pluginId === view.pluginId && viewId === view.viewId);
}

export function parsePluginViewResource(resource = ''): ViewName | undefined {
  const at = resource.indexOf('/');
  if (at <= 0 || at === resource.length - 1) return undefined;
  return { pluginId: resource.slice(0, at), viewId: resource.slice(at + 1) };
}

/**
 * One way to write a file's path, so that it has one tab. Links are not followed, and letter case
 * counts.
 */
function normalizeTabPath(path: string): string {
  const slashed = path.replaceAll('\\', '/');
  const isAbsolute = slashed.startsWith('/');
  const segments: string[] = [];
  for (const segment of slashed.split('/')) {
    if (segment === '' || segment === '.') continue;
    const canGoUp = segments.length > 0 && segments.at(-1) !== '..';
    if (segment === '..' && canGoUp) segments.pop();
    else if (segment !== '..' || !isAbsolute) segments.push(segment);
  }
  return (isAbsolute ? '/' : '') + segments.join('/');
}

/** A tab's own id may hold blanks, which end the id of an element. */
const idOf = (tabId: string) => encodeURIComponent(tabId.toWellFormed());
/** The ids of a tab's button and of its pane. */
export const workPanelTabId = (tabId: string) => `work-panel-tab-${idOf(tabId)}`;
export const workPanelSurfaceId = (tabId: string) => `work-panel-surface-${idOf(tabId)}`;

let tabCount = 0;

/** Tells tabs apart that may show the same. */
function uniqueSuffix(): string {
  tabCount += 1;
  return `${Date.now().toString(36)}-${tabCount.toString(36)}`;
}

export function newWorkPanelTab(): WorkPanelTab {
  return { id: `new:${uniqueSuffix()}`, kind: 'new' };
}

/** A tab that a panel has once. */
export function fixedWorkPanelTab(kind: 'review'): WorkPanelTab {
  return { id: kind, kind };
}

export function pluginTab(pluginId: string, viewId: string): WorkPanelTab {
  const resource = `${pluginId}/${viewId}`;
  return { id: `plugin:${resource}`, kind: 'plugin', resource };
}

export function subagentTab(agentId: string, label?: string): WorkPanelTab {
  return {
    id: `subagent:${agentId}`,
    kind: 'subagent',
    resource: agentId,
    ...(label && { label }),
  };
}

/** A page's host, else the last part of what was typed. */
export function browserTabLabel(url: string): string {
  if (URL.canParse(url)) return new URL(url).host || url;
  return url.split(/[\\/]/).at(-1) || url;
}

const BROWSER_TAB = pluginTab(BROWSER_VIEW.pluginId, BROWSER_VIEW.viewId);

export function isBrowserTab({ resource }: WorkPanelTab): boolean {
  return resource === BROWSER_TAB.resource;
}

/** Every page that is opened gets a tab of its own. */
export function browserTab(url?: string): WorkPanelTab {
  const location = url?.trim();
  if (!location) return BROWSER_TAB;
  return {
    ...BROWSER_TAB,
    id: `${BROWSER_TAB.id}:${uniqueSuffix()}`,
    location,
    label: browserTabLabel(location),
  };
}

export function fileManagerTab(location: string): WorkPanelTab {
  return { ...pluginTab(FILE_MANAGER_VIEW.pluginId, FILE_MANAGER_VIEW.viewId), location };
}

/** Of a tab that shows a folder among the project's files. */
export const FOLDER_MIME_TYPE = 'inode/directory';

export function fileTab(path: string, mimeType?: string): WorkPanelTab {
  const resource = normalizeTabPath(path);
  return { id: `file:${resource}`, kind: 'file', resource, ...(mimeType && { mimeType }) };
}

/** A file in the file manager, or by itself where there is none. */
export function fileTabFor(path: string, pluginViews: readonly ViewName[]): WorkPanelTab {
  return hasPluginView(pluginViews, FILE_MANAGER_VIEW) ? fileManagerTab(path) : fileTab(path);
}

/** Titles that say the same get a number each. */
export function disambiguateLabels(labels: readonly string[]): string[] {
  const counts = new Map<string, number>();
  return labels.map((label) => {
    if (labels.indexOf(label) === labels.lastIndexOf(label)) return label;
    const count = (counts.get(label) ?? 0) + 1;
    counts.set(label, count);
    return `${label}#${count}`;
  });
}
