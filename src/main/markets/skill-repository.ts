/*
 * Lists the skills of a GitHub repository and reads the documents that lie beside a skill. The
 * listing asks GitHub for the default branch and its tree, and gives each skill an address at
 * jsDelivr. That address is what the second function later takes apart to find the folder again,
 * so the form of the one and the pattern of the other must change together.
 */
import { type SkillCatalogEntry, sanitizeSkillCatalogId } from '#shared/catalogues';
import { record, recordsOf, textOf, trimmed } from '#shared/values';
import type { Reading, ReadPublic } from './read-public.ts';

const SITE = 'https://github.com';
const SITE_API = 'https://api.github.com';
const FILES = 'https://cdn.jsdelivr.net';
const FILES_API = 'https://data.jsdelivr.com';

/** At most this many documents of a skill's folder are read with it. */
const MAX_BESIDE = 20;

/**
 * The repository is matched as short as possible, so that ".git" stays out: ".../acme/tools.git"
 * gives "acme" and "tools". What follows the repository, such as "/tree/main", is ignored.
 */
const GITHUB_REPO = /^https:\/\/github\.com\/([\w.-]+)\/([\w.-]+?)(?:\.git)?(?:[/?#]|$)/;
const JSDELIVR_GH = /^https:\/\/cdn\.jsdelivr\.net\/gh\/([^/]+)\/([^/@]+)@([^/]+)\/(.+)$/;
/**
 * Matches "SKILL.md" and "pdf/SKILL.md", but not "MYSKILL.md".
 */
const SKILL_FILE = /(?:^|\/)SKILL\.md$/;

/** The first category counts whose words stand in the path of a skill. */
const SKILL_CATEGORY_KEYWORDS: [string, RegExp][] = [
  [
    'data',
    /data|sql|postgres|mongo|redis|analytics|spreadsheet|excel|xlsx|csv|dashboard|chart|visualization/,
  ],
  [
    'workflow',
    /workflow|review|planning|brainstorm|checklist|process|sop|handoff|standup|retro|discernment|verification|triage|audit|security|incident/,
  ],
  [
    'coding',
    /code|test|debug|api|git-|dev|engineer|typescript|python|react|frontend|backend|refactor|deploy|lint|mcp|agent|artifact|script|automation|cli/,
  ],
  [
    'writing',
    /writing|write|comms|email|blog|content|copy|editorial|story|article|newsletter|social-media|summar|art|design|creative|gif|image|poster|diagram|logo|typography|mentor/,
  ],
  [
    'docs',
    /doc|pdf|pptx|word|slide|presentation|report|wiki|manual|guide|readme|changelog|brand|canvas|theme/,
  ],
];

const guessSkillCategories = (path: string) =>
  SKILL_CATEGORY_KEYWORDS.find(([, words]) => words.test(path.toLowerCase()))?.[0] ?? 'workflow';

/**
 * Each part is encoded by itself, so the slashes stay: "my pdf/a#1.md" becomes
 * "my%20pdf/a%231.md".
 */
const escaped = (path: string) => path.split('/').map(encodeURIComponent).join('/');

export const isRepository = (url: string) => GITHUB_REPO.test(url);

/** The skills of a repository: each folder with a "SKILL.md" is one. */
export async function listRepository(
  url: string,
  readPublic: ReadPublic,
  reading: Reading,
): Promise<SkillCatalogEntry[]> {
  const [, owner = '', repository = ''] = GITHUB_REPO.exec(url) ?? [];
  const api = `${SITE_API}/repos/${owner}/${repository}`;
  const read = async (address: string) => record(JSON.parse(await readPublic(address, reading)));
  const branch = trimmed((await read(api))?.default_branch) ?? 'main';
  // A branch may have a slash. As "feature%2Fx" it stays one part of the address, which
  // JSDELIVR_GH needs to tell it from the path.
  const ref = encodeURIComponent(branch);
  const { tree } = (await read(`${api}/git/trees/${ref}?recursive=1`)) ?? {};

  const skills = new Map<string, SkillCatalogEntry>();
  for (const { path } of recordsOf(tree)) {
    if (typeof path !== 'string' || !SKILL_FILE.test(path) || path.startsWith('template/')) {
      continue;
    }
    // "skills/pdf/SKILL.md" leaves "skills/pdf" and the name "pdf". At the root nothing is left,
    // and the repository gives the name.
    const folder = path.replace(SKILL_FILE, '');
    // A repository may be a single skill.
    const name = folder.split('/').at(-1) || repository;
    const id = sanitizeSkillCatalogId(name, `skill-${skills.size}`);
    // The id comes from the last folder alone, so of "a/pdf" and "b/pdf" only the first in the
    // tree is listed.
    if (skills.has(id)) continue;
    skills.set(id, {
      id,
      name,
      author: owner,
      homepage: `${SITE}/${owner}/${repository}/tree/${escaped(branch)}/${escaped(folder)}`,
      url: `${FILES}/gh/${owner}/${repository}@${ref}/${escaped(path)}`,
      categories: [guessSkillCategories(folder)],
    });
  }
  return [...skills.values()];
}

/** The other documents in the folder of a skill's document, where that can be listed. */
export async function readBeside(
  url: string,
  readPublic: ReadPublic,
  reading: Reading,
): Promise<{ path: string; body: string }[]> {
  const [, owner, repository, ref, file = ''] = JSDELIVR_GH.exec(url) ?? [];
  // At another address no folder can be listed. That is an empty answer and no failure, so the
  // document still counts as complete.
  if (!owner) return [];
  const place = `gh/${owner}/${repository}@${ref}`;
  const listing = await readPublic(`${FILES_API}/v1/packages/${place}?structure=flat`, reading);
  // Decoded, as it is compared with the plain names of the listing. The slash at the end stays, so
  // "pdf/" does not match "pdf-tools/a.md".
  const folder = decodeURIComponent(file).replace(/SKILL\.md$/, '');
  // The names lose their leading slash to fit the folder. Documents in subfolders count, but a
  // "SKILL.md" is left out at any depth.
  const paths = recordsOf(record(JSON.parse(listing))?.files)
    .map(({ name }) => textOf(name).replace(/^\//, ''))
    .filter((name) => name.startsWith(folder) && name.endsWith('.md') && !SKILL_FILE.test(name));
  // One failed read rejects the whole list, which the caller takes as a partial document. Paths
  // are told from the folder on: "skills/pdf/forms.md" is "forms.md".
  return Promise.all(
    paths.slice(0, MAX_BESIDE).map(async (path) => ({
      path: path.slice(folder.length),
      body: await readPublic(`${FILES}/${place}/${escaped(path)}`, reading),
    })),
  );
}
