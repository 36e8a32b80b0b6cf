/*
 * Answers the registry's list of servers from records built once, when the module loads. A few are
 * written by hand; the others combine each owner, work and subject, and formOf gives each a way to
 * be run or reached. The route filters this fixed list by name and cuts a page from it, so a
 * cursor is just a position in the filtered list.
 */
import { type Route, sendJson } from '../http.ts';

// The registry of MCP servers. Most of its records follow a rule. Their packages exist nowhere: no
// registry gives away names with a point in front of the slash.

const SUBJECTS = [
  ...['Postgres', 'Calendar', 'Weather', 'Invoices', 'Maps', 'Kubernetes', 'Wiki', 'Recipes'],
  ...['Trains', 'Mail', 'Issues', 'Photos', 'Music', 'Stocks', 'Sensors', 'Contracts', 'Tickets'],
  ...['Translations', 'Backups', 'Meetings'],
];
/** By the last part of a name. */
const WORKS = {
  search: 'Finds what you mean, not only what you type',
  sync: 'Keeps two places equal and tells where they differ',
  export: 'Writes tables and documents that others can open',
  report: 'Sums up a week on one page',
  watch: 'Tells when something has changed',
  import: 'Takes over what lies in old files',
  clean: 'Finds duplicates and proposes which to keep',
  plan: 'Proposes an order in which to do things',
  ask: 'Answers questions in plain words',
  draw: 'Makes charts and small pictures',
  check: 'Holds entries against rules that you write',
  share: 'Makes links for people without an account',
  archive: 'Puts away what nobody has opened for a year',
  tag: 'Sorts entries by what they are about',
  count: 'Counts, sums and compares',
};
/**
 * 10 owners, 15 works and 20 subjects make 3,000 records by rule.
 */
const OWNERS = [
  ...['lantern', 'saltmarsh', 'northbound', 'quiet-desk', 'ninefold', 'harbourlight', 'tinplate'],
  ...['openfield', 'copperleaf', 'smallhours'],
];

/**
 * The members of more go into the package itself, such as its version or arguments.
 */
const npm = (identifier: string, more: object = {}) => ({
  packages: [{ registryType: 'npm', identifier, ...more }],
});
const remote = (url: string, headers: object[] = []) => ({
  remotes: [{ type: 'streamable-http', url, headers }],
});

/**
 * Each folder becomes an argument of the server, as "." does for the filesystem. "-y" lets npx
 * install the package without asking.
 */
const official = (name: string, description: string, ...folders: string[]) => ({
  name: `io.github.modelcontextprotocol/server-${name}`,
  description,
  repository: { url: 'https://github.com/modelcontextprotocol/servers', source: 'github' },
  ...npm(`@modelcontextprotocol/server-${name}`, {
    runtimeArguments: [{ type: 'positional', value: '-y' }],
    packageArguments: folders.map((value) => ({ type: 'positional', value })),
  }),
});

/** First what works, then what a careless reader stumbles over. */
const BY_HAND = [
  official('everything', 'Uses all that the protocol can do'),
  official('filesystem', 'Reads and writes files in one folder', '.'),
  official('memory', 'Remembers what belongs together'),
  official('sequential-thinking', 'Thinks in steps'),
  {
    name: 'example.tessary/tides',
    title: 'Tides',
    description: 'When the sea comes and goes, for any place and day',
    ...remote('https://tides.tessary.example/mcp'),
  },
  {
    name: 'example.tessary/diary',
    title: 'Diary',
    description: 'Keeps a diary; you sign in before it opens',
    ...remote('https://diary.tessary.example/mcp'),
  },
  { name: 'io.github.lantern/number', title: 7, ...npm('@lantern.example/number') },
  { name: 'io.github.twins/notes', title: 'Notes (first)', ...npm('@twins.example/first') },
  { name: 'io.github/twins-notes', title: 'Notes (second)', ...npm('@twins.example/second') },
  {
    name: `io.github.${'long'.repeat(12)}/tool`,
    title: 'A server whose name is so long that no line of a list has room for it',
    ...npm('@long.example/tool'),
  },
  {
    name: 'io.github.right/weather',
    title: 'مزج الطقس',
    description: 'תחזית לשבוע, \u202eneddih si siht dna',
    ...npm('@right.example/weather'),
  },
];

/** How a server is run or reached. One in four can't be. */
function formOf(name: string, number: number): object {
  // The number runs through seven versions: 9 % 7 is 2, so number 9 has version 1.2.0.
  const version = `1.${number % 7}.0`;
  switch (number % 4) {
    case 0:
      return npm(`@${name.replace('/', '.example/')}`, {
        version,
        environmentVariables:
          number % 8 === 0
            ? [{ name: 'API_KEY', description: 'From your account', isRequired: true }]
            : [],
      });
    case 1:
      return { packages: [{ registryType: 'pypi', identifier: `${name}.example`, version }] };
    case 2: {
      const variables = { token: { description: 'From your account', isRequired: true } };
      // "{token}" stays in the text as it is; the entry of the same name in variables says what
      // the user has to fill in.
      const headers = [{ name: 'Authorization', value: 'Bearer {token}', variables }];
      return remote(`https://${name.replace('/', '-')}.example.com/mcp`, headers);
    }
    default:
      return { packages: [{ registryType: 'oci', identifier: `registry.example/${name}` }] };
  }
}

/**
 * Adding the three positions gives neighbours in the list different forms. Owner 1, work 2 and
 * subject 3 are "saltmarsh/invoices-export" with number 6; 6 % 4 is 2, so it is a remote server at
 * "saltmarsh-invoices-export.example.com".
 */
const BY_RULE = OWNERS.flatMap((owner, ownerNumber) =>
  Object.entries(WORKS).flatMap(([work, description], workNumber) =>
    SUBJECTS.map((subject, subjectNumber) => {
      const name = `${owner}/${subject.toLowerCase()}-${work}`;
      return {
        name: `io.github.${name}`,
        title: `${subject} ${work}`,
        description: `${subject}: ${description}`,
        homepage: `https://${owner}.example.com/${subject.toLowerCase()}`,
        ...formOf(name, ownerNumber + workNumber + subjectNumber),
      };
    }),
  ),
);

/**
 * The 11 records written by hand come first, so an unfiltered first page of 30 shows them all, and
 * then 19 made by rule.
 */
const SERVERS = [...BY_HAND, ...BY_RULE];

export const registryRoutes: Route[] = [
  {
    method: 'GET',
    path: /^\/hosts\/registry\.modelcontextprotocol\.io\/v0\/servers$/,
    handle({ response, url: { searchParams } }) {
      const words = searchParams.get('search')?.toLowerCase() ?? '';
      // Only the name is searched, in lower case on both sides; a word that stands just in the
      // title or description finds nothing.
      const found = SERVERS.filter(({ name }) => name.toLowerCase().includes(words));
      // "after-30" starts at position 30, and no cursor at 0. The position counts within the
      // servers found, so a cursor fits only the search that gave it.
      const start = Number(searchParams.get('cursor')?.replace('after-', '') ?? 0);
      // A page has 30 servers unless limit says otherwise, and at most 100. With all 3,011
      // records, "after-3000" gives an end of 3,030: the page has 11 servers, and no nextCursor
      // since nothing follows.
      const end = start + Math.min(Number(searchParams.get('limit') ?? 30), 100);
      const page = found.slice(start, end);
      sendJson(response, 200, {
        servers: page.map((server) => ({ server })),
        metadata: {
          count: page.length,
          ...(end < found.length && { nextCursor: `after-${end}` }),
        },
      });
    },
  },
];
