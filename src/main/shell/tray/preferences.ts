import process from 'node:process';
import type { TraySessionPreferences } from '#shared/ipc';
import { folderKey } from '#shared/projects';
import type { SessionMark, SessionMeta, SessionSort } from '#shared/sessions';
import { record } from '#shared/values';

const SORTS: readonly unknown[] = [
  'recent',
  'created',
  'oldest',
  'name',
  'manual',
] satisfies SessionSort[];

const isOptional = (value: unknown, isValid: (value: unknown) => boolean) =>
  value === undefined || isValid(value);
const isBoolean = (value: unknown) => typeof value === 'boolean';
const isOrder = (value: unknown) => Number.isSafeInteger(value) && Number(value) >= 0;

/** Of a session's marks, what the tray needs; nothing when one of them is wrong. */
function parseMark(value: unknown): SessionMark | undefined {
  const mark = record(value);
  if (!mark) return undefined;
  const { pinned, archived, order } = mark;
  const isValid =
    isOptional(pinned, isBoolean) && isOptional(archived, isBoolean) && isOptional(order, isOrder);
  return isValid ? ({ pinned, archived, order } as SessionMark) : undefined;
}

/** The page's word on pins, archives and order; null when any of it is wrong. */
export function parseTraySessionPreferences(input: unknown): TraySessionPreferences | null {
  const { sessionMeta, archivedProjectPaths, sort } = record(input) ?? {};
  const marks = record(sessionMeta);
  const isValid =
    marks &&
    Array.isArray(archivedProjectPaths) &&
    archivedProjectPaths.every((path) => typeof path === 'string') &&
    SORTS.includes(sort);
  if (!isValid) return null;
  // Ids are the page's word too, so none may reach what objects inherit.
  const meta: SessionMeta = Object.create(null);
  for (const [id, value] of Object.entries(marks)) {
    const mark = parseMark(value);
    if (id === '' || !mark) return null;
    meta[id] = mark;
  }
  return {
    sessionMeta: meta,
    archivedProjectPaths: archivedProjectPaths.map((path) => folderKey(path, process.platform)),
    sort: sort as SessionSort,
  };
}
