import { basename } from 'node:path';
import process from 'node:process';

/** A folder as it is kept: without blanks around it and separators at its end. */
export function folderPath(path: string, platform = process.platform): string {
  const trimmed = path.trim();
  if (platform !== 'win32') return trimmed.replace(/\/+$/, '') || trimmed.slice(0, 1);
  return /^[A-Za-z]:[\\/]+$/.test(trimmed) ? trimmed : trimmed.replace(/[\\/]+$/, '');
}

/** Equal for two spellings of the same folder, as far as the system takes them for one. */
export function folderKey(path: string, platform = process.platform): string {
  const folder = folderPath(path, platform);
  return platform === 'win32' ? folder.replaceAll('\\', '/').toLowerCase() : folder;
}

export const folderName = (path: string) => basename(folderPath(path)) || path;
