import { windowBridge } from '#renderer/foundation';
import { folderKey as keyOn } from '#shared/projects';

/**
 * The key of a project's folder in the store's records, as `folderKey` of the shared modules makes
 * it for the system that the window runs on. Nothing for a blank path.
 */
export const folderKey = (path: string | null | undefined): string | undefined =>
  keyOn(path, windowBridge()?.platform ?? 'linux') || undefined;

/** Whether two paths mean one folder, or both none. */
export const sameFolder = (
  left: string | null | undefined,
  right: string | null | undefined,
): boolean => folderKey(left) === folderKey(right);
