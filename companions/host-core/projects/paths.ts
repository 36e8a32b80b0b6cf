import { basename } from 'node:path';
import process from 'node:process';
import { folderKey as keyOn } from '#shared/projects';
import { withoutEnd } from '#shared/values';

/** A folder as it is kept: without blanks around it and separators at its end. */
export function folderPath(path: string, platform = process.platform): string {
  const trimmed = path.trim();
  if (platform !== 'win32') return withoutEnd(trimmed, '/') || trimmed.slice(0, 1);
  return /^[A-Za-z]:[\\/]+$/.test(trimmed) ? trimmed : withoutEnd(trimmed, '\\/');
}

/** By which folders are stored and found. */
export const folderKey = (path: string) => keyOn(path, process.platform);

export const folderName = (path: string) => basename(folderPath(path)) || path;
