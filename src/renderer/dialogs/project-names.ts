import { translator } from '#renderer/foundation';
import { MAX_PROJECT_NAME_LENGTH, sameFolder } from '#renderer/store';
import { messageOf } from '#shared/errors';

const segmentsOf = (path: string) => path.split(/[\\/]/).filter(Boolean);

export const pathBaseName = (path: string): string => segmentsOf(path).at(-1) ?? path.trim();

/** The folder that holds this one, which tells folders of one name apart. */
export function shortFolderLabel(path: string): string {
  const parent = segmentsOf(path).at(-2);
  return parent ? `…/${parent}` : path;
}

/** The list with those folders behind it that are new to it. */
export function withFolders(folders: readonly string[], added: readonly string[]): string[] {
  const all = [...folders];
  for (const path of added) if (!all.some((other) => sameFolder(other, path))) all.push(path);
  return all;
}

/**
 * The name that a project gets unless the user gives it another one: that of its first folder or of
 * its repository, as long as one may be, without half a character at its end.
 */
export const defaultProjectName = (
  source: 'local' | 'git',
  [primary = '']: readonly string[],
  repositoryName = '',
): string =>
  (source === 'git' ? repositoryName : pathBaseName(primary))
    .trim()
    .slice(0, MAX_PROJECT_NAME_LENGTH)
    .replace(/[\ud800-\udbff]$/, '');

const FOLDER_OWNED = 'folder already belongs to a project group: ';

/** Describes a failure in the user's language where it is a known one. */
export function mapProjectGroupError(error: unknown): unknown {
  return messageOf(error).startsWith(FOLDER_OWNED)
    ? new Error(translator.t('project.folderAlreadyOwned'), { cause: error })
    : error;
}
