import { join } from 'node:path';
import type { Rectangle } from '#platform';
import { record } from '#shared/values';
import { readSmallFile, writeSmallFile } from '../small-file.ts';

export const WINDOW_MIN_WIDTH = 1040;
export const WINDOW_MIN_HEIGHT = 700;

const windowStatePath = (dataDir: string) => join(dataDir, 'window-state.json');

const maximizedPath = (dataDir: string) => join(dataDir, 'window-maximized.json');

const isLargeEnough = ({ width, height }: Rectangle) =>
  width >= WINDOW_MIN_WIDTH && height >= WINDOW_MIN_HEIGHT;

/** The main window's last place; nothing when it is not known, or too small to use. */
export function readWindowState(dataDir: string): Rectangle | undefined {
  const saved = record(readSmallFile(windowStatePath(dataDir)));
  const side = (name: keyof Rectangle) => Number(saved?.[name] ?? Number.NaN);
  const bounds = { x: side('x'), y: side('y'), width: side('width'), height: side('height') };
  return Object.values(bounds).every(Number.isFinite) && isLargeEnough(bounds) ? bounds : undefined;
}

/** Keeps the last usable bounds when these are smaller than the window may be. */
export function writeWindowState(dataDir: string, { x, y, width, height }: Rectangle): void {
  const bounds = { x, y, width, height };
  if (isLargeEnough(bounds)) writeSmallFile(windowStatePath(dataDir), bounds);
}

/** Whether the user left the main window maximised. */
export const readIsMaximized = (dataDir: string): boolean =>
  readSmallFile(maximizedPath(dataDir)) === true;

export function writeIsMaximized(dataDir: string, isMaximized: boolean): void {
  if (isMaximized !== readIsMaximized(dataDir)) writeSmallFile(maximizedPath(dataDir), isMaximized);
}
