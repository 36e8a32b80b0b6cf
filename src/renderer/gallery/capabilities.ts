/*
 * Answers the requests about skills, servers and subagents from fixed samples. Small builders such
 * as `skill`, `remote` and `program` fill in the common fields, and `idOf` derives ids from names.
 * `CAPABILITY_ANSWERS` holds only functions, so an answer is put together when it is asked for;
 * lists that exist both globally and for a project are chosen through `levelOf`. Servers and their
 * statuses are separate tables that meet only by id, so renaming a server means changing its
 * status too.
 */
import { translator } from '#renderer/foundation';
import { builtinMcpServers, builtinSkills } from '#shared/catalogues';
import { MARVANE_MCP, MARVANE_MCP_ID, type McpServerRecord, type UserSkill } from '#shared/host';
import type { McpServerStatus, RequestKey } from '#shared/ipc';
import { GLOBAL_SCOPE, type Place } from '#shared/projects';
import { builtinPresetDefinitions } from '#shared/subagents';

/** What people around a harbour give their agent: skills, servers and subagents. */

const common = { enabled: true, scope: GLOBAL_SCOPE };
/**
 * "Tide tables" becomes "tide-tables". Names that differ only in case, or in a space against a
 * hyphen, get the same id.
 */
const idOf = (name: string) => name.toLowerCase().replaceAll(' ', '-');

/**
 * The id names the folder as well: "Plain words" lies in
 * `/home/ada/.agents/skills/plain-words/SKILL.md`. `more` comes last and can replace any field,
 * but a new `name` given there would leave id and path as they were.
 */
const skill = (name: string, description: string, more: Partial<UserSkill> = {}): UserSkill => ({
  ...common,
  id: idOf(name),
  name,
  description,
  path: `/home/ada/.agents/skills/${idOf(name)}/SKILL.md`,
  ...more,
});

const SKILLS = {
  global: [
    skill(
      'Commit messages',
      'Use before committing: one line that says what changes for whoever uses it, then why.',
    ),
    skill('Plain words', 'Use when writing texts that people read in a hurry: labels, errors.'),
    skill('Read a profile', 'Use when something is slow and a profile exists.', {
      source: 'imported',
    }),
    skill('Release notes', 'Use when drafting release notes or a changelog entry.'),
    skill('SQL migrations', 'Use when a table changes. Every step can be taken back.'),
    skill('Write a talk', 'Use when preparing slides.', { enabled: false }),
  ],
  project: [
    skill('Names of quays', 'Use when a quay or harbour is shown. Locals’ names first.'),
    skill('Timetable format', 'Use when reading or writing the timetable.'),
    skill('Zones and summer time', 'Use with every time that is stored, sent or shown.'),
  ],
};

/**
 * Without a description the field is left out altogether and not set to `undefined`, since
 * spreading `undefined` adds nothing. "Staging" is such a server.
 */
const remote = (label: string, url: string, description?: string): McpServerRecord => ({
  ...common,
  id: idOf(label),
  label,
  ...(description && { description }),
  transport: 'http',
  url,
});
/**
 * No return type is declared here, so `as const` is needed to keep `transport` from widening to
 * `string`, which would no longer fit a record of `SERVERS`.
 */
const program = (label: string, command: string, args: string[], description: string) => ({
  ...common,
  id: idOf(label),
  label,
  description,
  transport: 'stdio' as const,
  command,
  args,
});

/**
 * What follows a spread wins: `common` replaces the `enabled` and `scope` of the built-in server,
 * and `enabled: false` switches off what `program` had switched on. Two of the arguments contain a
 * space, so they show whether a command line keeps them in one piece.
 */
const SERVERS: { global: McpServerRecord[]; project: McpServerRecord[] } = {
  global: [
    { ...MARVANE_MCP, ...common },
    remote(
      'Tide tables',
      'https://tides.quayside.example/mcp',
      'Heights and times for 2,100 harbours, with the correction for air pressure.',
    ),
    remote(
      'Weather stations',
      'https://stations.example/mcp',
      'Wind, waves and visibility as the stations report them.',
    ),
    {
      ...program(
        'Logbook',
        'uvx',
        ['mcp-logbook', '--repository', '~/harbor times'],
        'Searches the history of a repository by what was changed, not only by its messages.',
      ),
      env: { LOGBOOK_TOKEN: 'not-a-token', LOGBOOK_SINCE: '2026-01-01' },
    },
    { ...program('Print shop', 'npx', [], 'Sets tables and timetables as PDF.'), enabled: false },
  ],
  project: [
    program('Timetable', 'npx', [], 'Reads the timetable’s database; never writes.'),
    remote('Staging', 'http://10.0.4.12:8700/mcp'),
    {
      ...program('Soundings', './tools/soundings', ['--depth', 'charts 2026'], 'Reads the charts.'),
      enabled: false,
      toAgreeTo: 'soundings',
    },
  ],
};

/**
 * `serverId` has to equal what `idOf` makes of the server's label, as "weather-stations" does for
 * "Weather stations".
 */
const status = (
  serverId: string,
  state: McpServerStatus['state'],
  toolCount = 0,
  more: Partial<McpServerStatus> = {},
) => ({ serverId, state, toolCount, updatedAt: 0, ...more });
/**
 * One list for both levels: `mcpList` sends all of it, even the statuses of servers that the asked
 * level doesn't have. The disabled "Print shop" and "Soundings" have none. Where `toolNames` is
 * given, its length agrees with the count, as with the nine of "logbook".
 */
const STATUSES: McpServerStatus[] = [
  status(MARVANE_MCP_ID, 'ready', 14),
  status('tide-tables', 'ready', 12, {
    hasOauth: true,
    leftOut: [{ toolName: 'harmonic_constants' }, { toolName: 'water_levels_by_station' }],
  }),
  status('weather-stations', 'failed', 0, { authRequired: true }),
  status('logbook', 'ready', 9, {
    toolNames: [
      'search_changes',
      'blame_range',
      'who_knows',
      'first_seen',
      'renamed_from',
      'release_notes',
      'compare_tags',
      'file_story',
      'open_branches',
    ],
  }),
  status('timetable', 'connecting'),
  status('staging', 'failed', 0, { message: 'connect ECONNREFUSED 10.0.4.12:8700' }),
];

/**
 * Two defaults work together: a missing place becomes `{}`, and a place without a level becomes
 * "global". They cover `undefined` only; `null` would throw.
 */
const levelOf = ({ level = 'global' }: Place = {}) => level;

export const CAPABILITY_ANSWERS: Partial<Record<RequestKey, unknown>> = {
  skillList: (place: Place) => ({ skills: SKILLS[levelOf(place)] }),
  skillRead: () => ({ body: '# Release notes\n\n## When to use this\nBefore a version goes out.' }),
  // Sixty entries make a list long enough to scroll. Ids count from 0 and names from 1, so `log-0`
  // is "Weekly log 1". The failed source is named in three fields, which have to use the same
  // spelling to belong together.
  skillMarketSearch: () => ({
    entries: Array.from({ length: 60 }, (_, index) => ({
      id: `log-${index}`,
      name: `Weekly log ${index + 1}`,
      description: 'Collects what was decided, what waits and who knows more.',
      author: 'ebb',
      categories: ['workflow'],
      url: 'https://example.com/SKILL.md',
      sourceId: 'obra-superpowers',
    })),
    failedSources: ['wshobson/agents'],
    pendingSources: [],
    failureKinds: { 'wshobson/agents': 'unresolved' },
    failureDetails: { 'wshobson/agents': { kind: 'unresolved', host: 'github.com' } },
  }),
  // The name is that of the first built-in skill, in the language of the moment; `?.` leaves it
  // `undefined` if there are no built-in skills.
  skillMarketFetch: () => ({
    name: builtinSkills({ text: translator.t })[0]?.name,
    description: 'Reads and writes the documents of word processors, and keeps their layout.',
    body: '# Word documents\n\nUnpack the file, change the XML, and pack it again.',
  }),
  mcpList: (place: Place) => ({ servers: SERVERS[levelOf(place)], statuses: STATUSES }),
  // The suffix keeps these ids apart from those of the built-in servers, from which the entries
  // are copied.
  mcpMarketSearch: () => ({
    entries: builtinMcpServers({ text: translator.t }).map((entry) => ({
      ...entry,
      id: `${entry.id}-next`,
    })),
    failedSources: [],
    pendingSources: [],
    exhausted: false,
  }),
  // Leaves one preset switched off, so that both states can be seen.
  subagentCatalog: () => ({
    builtins: builtinPresetDefinitions().map((definition) => ({
      ...definition,
      enabled: definition.name !== 'ui-designer',
    })),
  }),
  subagentRead: () => ({ body: 'Look for times without a zone, and name each place.' }),
  // Subagents share the fields of a skill, so `skill` builds them and only the tools are added.
  subagentList: () => ({
    subagents: [
      {
        ...skill('Timetable checker', 'Use after the timetable or a zone has changed.'),
        tools: ['Read', 'Grep', 'Bash'],
      },
      {
        ...skill('Release scribe', 'Use when a version is about to go out.'),
        tools: ['Read', 'Glob', 'Grep', 'Write'],
      },
    ],
  }),
};
