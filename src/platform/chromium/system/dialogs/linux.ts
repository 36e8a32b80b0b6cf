import { join, sep } from 'node:path';
import type { OpenDialogOptions } from '#platform';
import { hasProgram, run } from '../programs.ts';
import type { NativeDialogs } from './native.ts';
import { splitStart } from './start.ts';

const CANCELLED = 1;

/** A folder ends with a separator: so a dialog opens it and does not select it. */
async function startPath(given: string | undefined): Promise<string> {
  const { folder, name } = await splitStart(given);
  return join(folder, name || sep);
}

/** The answer of a dialog program; nothing when the program itself failed. */
async function ask(program: string, args: string[]): Promise<string | undefined> {
  const { code, stdout } = await run(program, args);
  if (code === CANCELLED) return '';
  return code === 0 ? stdout.replace(/\n$/, '') : undefined;
}

/** Patterns for a program that tells large from small letters. */
const patternsOf = (extensions: string[]) =>
  extensions.flatMap((extension) =>
    extension === '*' ? ['*'] : [`*.${extension.toLowerCase()}`, `*.${extension.toUpperCase()}`],
  );

/**
 * Between two paths. No path holds two separators in a row, so it is found again whatever the names
 * contain.
 */
const PATH_SEPARATOR = '//';

const zenity: NativeDialogs = {
  async open({ title, choose, multiple, defaultPath, filters = [] }) {
    const args = ['--file-selection', `--filename=${await startPath(defaultPath)}`];
    if (title) args.push(`--title=${title}`);
    if (choose === 'folder') args.push('--directory');
    if (multiple) args.push('--multiple', `--separator=${PATH_SEPARATOR}`);
    for (const { name, extensions } of filters) {
      // The program takes what stands before a bar for the name.
      args.push(`--file-filter=${name.replaceAll('|', ' ')} | ${patternsOf(extensions).join(' ')}`);
    }
    const answer = await ask('zenity', args);
    if (answer === undefined) return undefined;
    return answer === '' ? [] : answer.split(/\/\/(?=\/)/);
  },
  async save({ title, defaultPath }) {
    const args = ['--file-selection', '--save', '--confirm-overwrite'];
    if (title) args.push(`--title=${title}`);
    const answer = await ask('zenity', [...args, `--filename=${await startPath(defaultPath)}`]);
    return answer === undefined ? undefined : [answer].filter(Boolean);
  },
};

const kdialog: NativeDialogs = {
  async open({ title, choose, multiple, defaultPath, filters = [] }) {
    const start = await startPath(defaultPath);
    const args = title ? [`--title=${title}`] : [];
    if (choose === 'folder') args.push('--getexistingdirectory', start);
    else {
      if (multiple) args.push('--multiple', '--separate-output');
      const lines = filters.map(
        ({ name, extensions }) =>
          `${name.replace(/[()|\n]/g, ' ')} (${patternsOf(extensions).join(' ')})`,
      );
      args.push('--getopenfilename', start, lines.join('\n'));
    }
    const answer = await ask('kdialog', args);
    if (answer === undefined) return undefined;
    // A name may hold a line break; every path begins with a slash.
    return answer === '' ? [] : answer.split(/\n(?=\/)/);
  },
  async save({ title, defaultPath }) {
    const args = title ? [`--title=${title}`] : [];
    const answer = await ask('kdialog', [
      ...args,
      '--getsavefilename',
      await startPath(defaultPath),
    ]);
    return answer === undefined ? undefined : [answer].filter(Boolean);
  },
};

/** The dialog program of the desktop that is running, if it has one that can do what is asked. */
export function linuxDialogs(options?: OpenDialogOptions): NativeDialogs | undefined {
  if (!process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) return undefined;
  const severalFolders = options?.choose === 'folder' && options.multiple;
  if (options?.choose === 'file-or-folder') return undefined;
  const isKde = /kde/i.test(process.env.XDG_CURRENT_DESKTOP ?? '');
  const known: [string, NativeDialogs][] = [['zenity', zenity]];
  if (!severalFolders) known[isKde ? 'unshift' : 'push'](['kdialog', kdialog]);
  return known.find(([program]) => hasProgram(program))?.[1];
}
