import { stat } from 'node:fs/promises';
import { posix } from 'node:path';
import { CodedError } from '#shared/errors';
import type { Place } from '../files/places.ts';

export async function checkFolder(place: Place): Promise<void> {
  if (place.isFolder) return;
  // Says so when nothing is there.
  await stat(place.path);
  throw new CodedError('INVALID_ARGUMENT', `${place.label} is a file, not a folder.`);
}

/** How a file below a place is named to the model: in the same form as the place itself. */
export const labelWithin = (place: Place, file: string) => posix.join(place.label, file);
