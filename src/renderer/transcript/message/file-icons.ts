/*
 * Picks the icon of a file from the ending of its name, through a map built once when the module
 * loads.
 */
import {
  FileArchive,
  FileAudio,
  FileCode,
  FileImage,
  FileSpreadsheet,
  FileVideo,
} from 'lucide-react';
import { FileIcon, type Icon, scaledIcon } from '#renderer/kit';

/** Each kind of file with the endings that it is known by. */
const KINDS: [icon: Icon, endings: string][] = [
  [scaledIcon(FileImage), 'avif bmp gif heic jpg jpeg png tif tiff webp'],
  [
    scaledIcon(FileCode),
    'cjs css go htm html java js json jsx kt mjs php py rb rs sh sql svelte swift toml ts tsx ' +
      'vue yaml yml',
  ],
  [scaledIcon(FileArchive), '7z bz2 gz jar rar tar zip'],
  [scaledIcon(FileSpreadsheet), 'csv ods xls xlsx'],
  [scaledIcon(FileAudio), 'flac m4a mp3 ogg wav'],
  [scaledIcon(FileVideo), 'avi mkv m4v mov mp4 webm'],
];
/**
 * Taken from the first entry of the list, so the pictures must stay first there.
 */
const IMAGE = KINDS[0]?.[0] ?? FileIcon;
const BY_ENDING = new Map(
  KINDS.flatMap(([icon, endings]) => endings.split(' ').map((ending) => [ending, icon] as const)),
);

export function fileIconFor(name: string, kind?: 'image' | 'file'): Icon {
  if (kind === 'image') return IMAGE;
  // Only the last ending counts: "a.tar.GZ" is looked up as "gz". Without a dot the whole name is
  // looked up, as lastIndexOf gives -1 and the slice starts at 0.
  return BY_ENDING.get(name.slice(name.lastIndexOf('.') + 1).toLowerCase()) ?? FileIcon;
}
