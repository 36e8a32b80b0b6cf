/*
 * Imitates the code host's API and the file network for a fixed set of skill repositories. Most
 * skills are made by rule from a way, a topic and a task, and dealt out to the repositories in
 * turn; the first also gets the files from the disk. A client asks for the default branch, lists
 * the paths through either host, and fetches single files from the network. All four routes look
 * up the same map, which is built on the first request.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { BUILTIN_SKILL_MARKET_SOURCES } from '#shared/catalogues';
import { type Route, ServiceError, sendJson } from '../http.ts';

// The code host, and the network that hands out its files. It has the repositories that the market
// of skills knows; the first one holds skills that were written by hand.

const WRITTEN = join(import.meta.dirname, '../../companions/service/markets/skills');

/**
 * 50 topics, 10 tasks and 3 ways make 1,500 skills, just the sum of SIZES. With fewer of them, the
 * last repositories would come up short.
 */
const TOPICS = [
  ...['api', 'backup', 'budget', 'calendar', 'changelog', 'chart', 'contract', 'csv', 'customer'],
  ...['database', 'deadline', 'diagram', 'email', 'event', 'faq', 'form', 'glossary', 'incident'],
  ...[
    'interview',
    'invoice',
    'label',
    'lesson',
    'letter',
    'log',
    'map',
    'meeting',
    'menu',
    'metric',
  ],
  ...[
    'newsletter',
    'notebook',
    'offer',
    'outline',
    'photo',
    'podcast',
    'poster',
    'recipe',
    'release',
  ],
  ...[
    'report',
    'roadmap',
    'schedule',
    'script',
    'slide',
    'survey',
    'table',
    'test',
    'ticket',
    'tour',
  ],
  ...['translation', 'travel', 'wiki'],
];
/** The purpose of a skill for its topic, and its three steps. */
const TASKS: Record<string, [string, string, string]> = {
  writer: [
    'Ask who reads it and what for',
    'Write the shortest version that serves them',
    'Read it aloud and cut',
  ],
  checker: [
    'List what has to be true',
    'Hold each entry against the list',
    'Name what fails, with its place',
  ],
  sorter: [
    'Find what the entries differ in',
    'Choose at most seven groups',
    'Put each entry into one',
  ],
  planner: [
    'Write down the end',
    'Go back from there, step by step',
    'Give each step a day and a person',
  ],
  reviewer: [
    'Read all of it once',
    'Note what would mislead a reader',
    'Propose a wording for each note',
  ],
  merger: [
    'Read both versions',
    'Keep what only one of them has',
    'Ask where they contradict each other',
  ],
  summary: ['Find the one thing that matters', 'Say it first', 'Add three facts that support it'],
  splitter: [
    'Count how many things it does',
    'Give each a part of its own',
    'Say at the start what comes',
  ],
  renamer: [
    'List the names in use',
    'Choose one rule',
    'Change all in one go, and list the changes',
  ],
  archive: [
    'Find what nobody has used for a year',
    'Ask before anything moves',
    'Leave a note where it was',
  ],
};
/** How thoroughly it does so. */
const WAYS: Record<string, string> = {
  quick: 'Take five minutes at most, and say what you left out.',
  thorough: 'Look at everything there is before you change anything.',
  shared: 'Others will go on with it: write down what you decided, and why.',
};

/** How many of these skills each repository has. */
const SIZES = [100, 100, 150, 200, 250, 300, 400];

/**
 * Maps a path to a function that gives the content. Listing needs only the keys, and a file from
 * the disk is read anew for each request, so edits to it show without a restart.
 */
type Files = Map<string, () => string | Promise<string>>;

/**
 * The topic changes fastest, then the task, then the way: the first 50 skills are
 * "quick-api-writer" to "quick-wiki-writer", and the next 50 are checkers.
 */
const RULED = Object.entries(WAYS).flatMap(([way, advice]) =>
  Object.entries(TASKS).flatMap(([task, steps]) =>
    TOPICS.map((topic) => {
      const name = `${way}-${topic}-${task}`;
      const what = `Helps with a ${topic}, as a ${way} ${task}. Use it when somebody asks for that.`;
      const list = steps.map((step, index) => `${index + 1}. ${step}.`).join('\n');
      return {
        path: `skills/${name}/SKILL.md`,
        document: `---\nname: ${name}\ndescription: ${what}\n---\n\n# ${name}\n\n${advice}\n\n${list}\n`,
      };
    }),
  ),
);

async function writtenFiles(): Promise<Files> {
  const entries = await readdir(WRITTEN, { recursive: true, withFileTypes: true });
  // The listing goes into subfolders and names these too, so only files are kept. Paths get "/" on
  // every system, as they serve as repository paths.
  const paths = entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => relative(WRITTEN, join(parentPath, name)).replaceAll(sep, '/'));
  return new Map(
    paths.sort().map((path) => [`skills/${path}`, () => readFile(join(WRITTEN, path), 'utf8')]),
  );
}

async function openRepositories(): Promise<Map<string, Files>> {
  const written = await writtenFiles();
  // Where the next repository starts in RULED, so that no skill is in two of them. The first takes
  // 0 to 99, the second 100 to 199, the third 200 to 349. This relies on map going through the
  // sources in order.
  let taken = 0;
  const repositories = BUILTIN_SKILL_MARKET_SOURCES.map(({ name }, index): [string, Files] => {
    // A source beyond the seventh has no size and gets no skills by rule, only the README and the
    // template.
    const skills = RULED.slice(taken, taken + (SIZES[index] ?? 0));
    taken += skills.length;
    // The template is a SKILL.md outside "skills/", so a reader that goes by the file name alone
    // finds one more than there are skills.
    const files: Files = new Map([
      ['README.md', () => `# ${name}\n`],
      ['template/example/SKILL.md', () => '---\nname: template\n---\n'],
      ...(index === 0 ? written : []),
      ...skills.map(({ path, document }): [string, () => string] => [path, () => document]),
    ]);
    return [name, files];
  });
  return new Map(repositories);
}

/** They have one branch, "main". */
export function repositoryRoutes(): Route[] {
  let repositories: Promise<Map<string, Files>> | undefined;
  // Throws the 404 itself, so that the handlers can use the result unchecked. Requests that come
  // during the first build share its promise.
  async function filesOf({ name = '' }: Record<string, string>): Promise<Files> {
    repositories ??= openRepositories();
    const files = (await repositories).get(name);
    if (files) return files;
    throw new ServiceError(404, 'There is no such repository.');
  }
  // An owner and a repository, with neither a further "/" nor "@": in "owner/repo@main" the name
  // ends before the branch.
  const name = '(?<name>[^/@]+/[^/@]+)';
  // The pattern is anchored at both ends. Otherwise the route of the repository would also match
  // the longer address of its tree.
  const get = (path: string, handle: Route['handle']): Route => ({
    method: 'GET',
    path: new RegExp(`^/hosts/${path}$`),
    handle,
  });

  return [
    get(`api\\.github\\.com/repos/${name}`, async ({ response, params }) => {
      // Awaited just for its 404; the answer needs nothing from the files.
      await filesOf(params);
      sendJson(response, 200, { full_name: params.name, default_branch: 'main' });
    }),
    get(`api\\.github\\.com/repos/${name}/git/trees/main`, async ({ response, params }) => {
      // Lists files only, without entries for folders, so a client has to work these out from the
      // paths.
      const tree = [...(await filesOf(params)).keys()].map((path) => ({ path, type: 'blob' }));
      sendJson(response, 200, { tree, truncated: false });
    }),
    get(`data\\.jsdelivr\\.com/v1/packages/gh/${name}@main`, async ({ response, params }) => {
      // This host writes paths with a leading "/", unlike the tree above and the keys of the map.
      const paths = [...(await filesOf(params)).keys()];
      sendJson(response, 200, { files: paths.map((path) => ({ name: `/${path}` })) });
    }),
    get(`cdn\\.jsdelivr\\.net/gh/${name}@main/(?<path>.+)`, async ({ response, params }) => {
      // The keys are plain text, so an encoded path such as "a%20b.md" has to be decoded before it
      // is looked up.
      const read = (await filesOf(params)).get(decodeURIComponent(params.path ?? ''));
      if (!read) throw new ServiceError(404, 'There is no such file.');
      response.writeHead(200, { 'content-type': 'text/markdown; charset=utf-8' }).end(await read());
    }),
  ];
}
