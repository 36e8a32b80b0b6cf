import { createContext } from 'react';
import type { ActivityItem } from './projection/entries.ts';
import { generatedImagesOf } from './tools/generated-image-list.ts';

const NO_PATHS: ReadonlySet<string> = new Set();

/**
 * The pictures that a turn has made, with slashes in their paths. The turn shows them itself, so
 * its replies leave them out.
 */
export const GeneratedImagePathsContext = createContext(NO_PATHS);

export function generatedImagePaths(items: readonly ActivityItem[]): ReadonlySet<string> {
  const images = items.flatMap(({ message }) => generatedImagesOf(message));
  const paths = images.map(({ path }) =>
    path.replace(/^[a-z]:.*/i, (all) => all.replaceAll('\\', '/')),
  );
  return paths.length > 0 ? new Set(paths) : NO_PATHS;
}
