import { rm } from 'node:fs/promises';
import { onceReleased } from '#shared/files';

/**
 * Deletes a file that nobody needs any more, and answers whether it is gone. On Windows, another
 * program may hold it open for longer than one waits: what was done with it has worked all the same.
 */
export const removeLeftover = (path: string): Promise<boolean> =>
  onceReleased(() => rm(path, { force: true })).then(
    () => true,
    () => false,
  );
