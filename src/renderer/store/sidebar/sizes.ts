/*
 * Holds the sidebar's width and the height of its session list within fixed limits, both when
 * saving and when loading. A stored value outside the limits is therefore corrected on every read.
 * With nothing stored, the width falls back to its default, while the height stays undefined.
 */
import { readStored, writeStored } from '../storage.ts';

/** Sizes in pixels. */
export const MIN_SIDEBAR_WIDTH = 240;
export const DEFAULT_SIDEBAR_WIDTH = 275;
export const MAX_SIDEBAR_WIDTH = 520;

export const MIN_SIDEBAR_SESSIONS_HEIGHT = 58;
export const DEFAULT_SIDEBAR_SESSIONS_HEIGHT = 146;
export const MAX_SIDEBAR_SESSIONS_HEIGHT = 720;
/** The height that the list of projects keeps above the list of sessions. */
const MIN_PROJECTS_HEIGHT = 120;

const WIDTH_KEY = 'wexa.desktop.sidebarWidth';
const SESSIONS_HEIGHT_KEY = 'wexa.desktop.sidebarSessionsHeight';

/**
 * The minimum wins when the limits cross: a maximum of 100 with a minimum of 240 gives 240.
 */
const within = (value: number, minimum: number, maximum: number) =>
  Math.round(Math.min(Math.max(value, minimum), Math.max(minimum, maximum)));

export function clampSidebarWidth(width: unknown, maximum = MAX_SIDEBAR_WIDTH): number {
  if (typeof width !== 'number' || !Number.isFinite(width)) return DEFAULT_SIDEBAR_WIDTH;
  // A caller's maximum can only narrow the range, never widen it past the fixed one.
  return within(width, MIN_SIDEBAR_WIDTH, Math.min(Math.round(maximum), MAX_SIDEBAR_WIDTH));
}

export function loadSidebarWidth(): number {
  return clampSidebarWidth(readStored(WIDTH_KEY));
}

export function saveSidebarWidth(width: number): void {
  writeStored(WIDTH_KEY, clampSidebarWidth(width));
}

export function clampSidebarSessionsHeight(
  height: number,
  maximum = MAX_SIDEBAR_SESSIONS_HEIGHT,
): number {
  if (!Number.isFinite(height)) return DEFAULT_SIDEBAR_SESSIONS_HEIGHT;
  const limit = Math.min(Math.round(maximum), MAX_SIDEBAR_SESSIONS_HEIGHT);
  return within(height, MIN_SIDEBAR_SESSIONS_HEIGHT, limit);
}

/** How tall the list of sessions can get in a sidebar whose other parts need their room. */
export function maxSidebarSessionsHeight(room: {
  containerHeight: number;
  reservedHeight: number;
  sessionsChromeHeight: number;
  projectsMin?: number;
}): number {
  const { containerHeight, reservedHeight, sessionsChromeHeight } = room;
  const taken = [reservedHeight, sessionsChromeHeight, room.projectsMin ?? MIN_PROJECTS_HEIGHT];
  // Negative heights count as 0, so they cannot add room. For example, 500 - 100 - 40 - 120 leaves
  // 240.
  const free = taken.reduce((rest, height) => rest - Math.max(0, height), containerHeight);
  // An unmeasured room sets no limit of its own; clamping NaN would give the default of 146
  // instead.
  return Number.isFinite(free) ? clampSidebarSessionsHeight(free) : MAX_SIDEBAR_SESSIONS_HEIGHT;
}

/** The stored height; nothing while the list takes the height of its content. */
export function loadSidebarSessionsHeight(): number | undefined {
  const height = readStored(SESSIONS_HEIGHT_KEY);
  return typeof height === 'number' ? clampSidebarSessionsHeight(height) : undefined;
}

export function saveSidebarSessionsHeight(height: number | undefined): void {
  // Undefined must skip the clamp, as `writeStored` removes the key for it.
  const clamped = height === undefined ? undefined : clampSidebarSessionsHeight(height);
  writeStored(SESSIONS_HEIGHT_KEY, clamped);
}
