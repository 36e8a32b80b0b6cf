import { isUserSuppliedHostname } from '#shared/network';
import { withoutEnd } from '#shared/values';

const REPO_NAME = /^[\w.][\w.-]*$/;

/** The folder that a clone of a repository is made in, by the repository's path. */
export function repoNameFromPath(path: string): string | undefined {
  const name = withoutEnd(path, '\\/')
    .split(/[\\/]/)
    .at(-1)
    ?.replace(/\.git$/i, '');
  return name && name !== '.' && name !== '..' && REPO_NAME.test(name) ? name : undefined;
}

export interface CloneTarget {
  /** As it was typed. */
  url: string;
  /** The folder that the clone is made in. */
  name: string;
}

const MAX_CLONE_URL_LENGTH = 2048;
const SCP_GIT = /^git@([a-z0-9.-]+):(.+)$/i;

/**
 * The repository that a user has typed the address of; nothing for what must not be cloned. An
 * address without encryption counts only where that is allowed.
 */
export function parseGitCloneUrl(
  text: string | undefined,
  { allowInsecureHttp = false } = {},
): CloneTarget | undefined {
  const url = text?.trim() ?? '';
  if (!url || url.length > MAX_CLONE_URL_LENGTH || /\s/.test(url)) return undefined;
  const [, scpHost, scpPath] = SCP_GIT.exec(url) ?? [];
  const parsed = scpHost === undefined && URL.canParse(url) ? new URL(url) : undefined;
  const schemes = ['https:', 'ssh:', ...(allowInsecureHttp === true ? ['http:', 'git:'] : [])];
  if (parsed && (parsed.password || !schemes.includes(parsed.protocol))) return undefined;
  const name = repoNameFromPath(scpPath ?? parsed?.pathname ?? '');
  return name && isUserSuppliedHostname(scpHost ?? parsed?.hostname) ? { url, name } : undefined;
}
