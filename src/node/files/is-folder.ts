/*
 * Follows links to a folder; a path that can't be examined counts as none.
 */
import { stat } from 'node:fs/promises';

export const isFolder = (path: string) =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
