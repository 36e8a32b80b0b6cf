import { record } from '#shared/values';
import { readStored, writeStored } from '../storage.ts';

/** Widths in pixels. */
export const MIN_WORK_PANEL_WIDTH = 244;
export const DEFAULT_WORK_PANEL_WIDTH = 360;
/** Pages of the web are hard to use in less. */
const BROWSER_WIDTH = 590;
/**
 * The width that the chat keeps beside the panel, and the one that it gets back when the sidebar
 * returns.
 */
export const MIN_CHAT_WIDTH = 450;
const CHAT_REFIT_WIDTH = 460;
const ABSOLUTE_MIN_WORK_PANEL_WIDTH = 1;

const WORK_PANEL_STORAGE_KEY = 'wexa.desktop.workPanel';

const whole = (width: number, minimum = 0) => Math.max(minimum, Math.round(width));

export function clampWorkPanelWidth(width: number, minimum = MIN_WORK_PANEL_WIDTH): number {
  return Math.max(width, whole(minimum, ABSOLUTE_MIN_WORK_PANEL_WIDTH));
}

/** A panel that was once made narrower than usual is not forced wider. */
function clampRequestedWidth(width: number): number {
  const isNarrow = width < MIN_WORK_PANEL_WIDTH;
  return clampWorkPanelWidth(width, isNarrow ? ABSOLUTE_MIN_WORK_PANEL_WIDTH : undefined);
}

export function workPanelWidthBounds(minimum: number, maximum: number) {
  const lower = Math.min(minimum, maximum);
  return { minimum: lower, maximum: Math.max(lower, maximum) };
}

/** The width that a reset asks for. */
export function defaultWorkPanelWidth(minimum: number, maximum: number): number {
  const bounds = workPanelWidthBounds(minimum, maximum);
  const width = Math.min(Math.max(DEFAULT_WORK_PANEL_WIDTH, bounds.minimum), bounds.maximum);
  return clampWorkPanelWidth(width, bounds.minimum);
}

/** The width when the browser opens: a wider one, unless the user has chosen the width. */
export const widthForBrowser = (width: number): number =>
  width === DEFAULT_WORK_PANEL_WIDTH ? BROWSER_WIDTH : width;

export interface WorkPanelLayout {
  mainWidth: number;
  panelWidth: number;
  maxPanelWidth: number;
  /** The chat would be squeezed otherwise. */
  shouldCollapseSidebar: boolean;
}

/** How sidebar, chat and panel share the window. */
export function workPanelLayout(window: {
  containerWidth: number;
  sidebarWidth: number;
  sidebarCollapsed: boolean;
  requestedPanelWidth: number;
  maximized?: boolean;
}): WorkPanelLayout {
  const sidebar = window.sidebarCollapsed ? 0 : whole(window.sidebarWidth);
  const beside = whole(window.containerWidth) - sidebar;
  const free = Math.max(0, beside);
  if (window.maximized) {
    return { mainWidth: 0, panelWidth: free, maxPanelWidth: free, shouldCollapseSidebar: false };
  }
  const requested = window.requestedPanelWidth;
  const maxPanelWidth = Math.max(0, beside - MIN_CHAT_WIDTH);
  const panelWidth = Math.min(clampRequestedWidth(requested), maxPanelWidth);
  return {
    mainWidth: Math.max(0, beside - panelWidth),
    panelWidth,
    maxPanelWidth,
    shouldCollapseSidebar: !window.sidebarCollapsed && beside - requested < MIN_CHAT_WIDTH,
  };
}

/** The panel's width once the sidebar is back: the chat gets room again, the panel never grows. */
export function workPanelWidthForSidebar(window: {
  containerWidth: number;
  sidebarWidth: number;
  currentPanelWidth: number;
}): number {
  const current = clampRequestedWidth(window.currentPanelWidth);
  const beside = whole(window.containerWidth) - whole(window.sidebarWidth);
  const fitting = beside - current >= MIN_CHAT_WIDTH ? current : beside - CHAT_REFIT_WIDTH;
  return Math.max(ABSOLUTE_MIN_WORK_PANEL_WIDTH, Math.min(fitting, current));
}

export function loadWorkPanelWidth(): number {
  const width = record(readStored(WORK_PANEL_STORAGE_KEY))?.width;
  return typeof width === 'number'
    ? whole(width, ABSOLUTE_MIN_WORK_PANEL_WIDTH)
    : DEFAULT_WORK_PANEL_WIDTH;
}

export function saveWorkPanelWidth(width: number): void {
  writeStored(WORK_PANEL_STORAGE_KEY, { width });
}
