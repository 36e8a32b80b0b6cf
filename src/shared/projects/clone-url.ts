const REPOSITORY_NAME = /^[\w.][\w.-]*$/;

/** The folder that a clone of a repository is made in, by the repository's path. */
export function repoNameFromPath(path: string): string | undefined {
  const name = path
    .replace(/[\\/]+$/, '')
    .split(/[\\/]/)
    .at(-1)
    ?.replace(/\.git$/i, '');
  return name && name !== '.' && name !== '..' && REPOSITORY_NAME.test(name) ? name : undefined;
}
