/*
 * What the samples are made of: a day at work on a timetable of ferries, as the store would hold it.
 */
import type { AppState, QueuedPromptItem, SessionRow, WorkPanelTab } from '#renderer/store';
import type { PlanProposal, TranscriptMessage } from '#shared/chat';
import type { DiffHunk } from '#shared/host';
import type { ProviderRow } from '#shared/models';

/** Running samples began some minutes ago. */
const BEGAN = Date.now() - 10 * 60_000;
/**
 * Minute 0 is ten minutes before this module was loaded, and minute 10 is the loading itself.
 * Negative minutes lie further back.
 */
const at = (minute: number) => new Date(BEGAN + minute * 60_000).toISOString();

export const PROJECT = '/home/ada/harbor-times';
export const NOTES = '/home/ada/field-notes';

/**
 * A higher minute means a more recent session. 50 becomes at(-10), twenty minutes before loading,
 * and 10 becomes at(-50), an hour before.
 */
export const session = (
  id: string,
  title: string,
  projectPath: string,
  minute: number,
): SessionRow => ({
  id,
  title,
  mode: 'agent',
  permissionMode: 'ask',
  planningState: 'inactive',
  providerId: 'sample',
  modelId: 'sample-large',
  thinkingLevel: 'medium',
  projectPath,
  createdAt: at(minute - 60),
  updatedAt: at(minute - 60),
  source: 'desktop',
  pinned: false,
  archived: false,
});

/**
 * The id and the model 'sample-large' are repeated in the sessions and in the draft configuration
 * of BASE, so they have to change together.
 */
export const PROVIDER: ProviderRow = {
  id: 'sample',
  name: 'Samples',
  enabled: true,
  vendorKey: 'sample',
  baseUrl: 'https://models.example.com',
  authKind: 'api-key',
  apiStyle: 'chat_completions',
  models: [{ id: 'sample-large' }, { id: 'sample-small' }],
  hasSecret: true,
  hasOauth: false,
  updatedAt: at(0),
};

/**
 * The name is what follows the last slash: PROJECT gives 'harbor-times'. A path without a slash is
 * its own name, since -1 + 1 starts at 0.
 */
export const workspace = (path: string) => ({ path, name: path.slice(path.lastIndexOf('/') + 1) });

/**
 * The state that the other samples refer to. The open projects appear twice, as objects and as
 * paths, and both lists have to agree. The keys of sessionOutcomes are session ids, here the one
 * of 'tides'.
 */
export const BASE: Partial<AppState> = {
  ready: true,
  healthOk: true,
  workspace: workspace(PROJECT),
  activeProjectPath: PROJECT,
  openProjects: [workspace(PROJECT), workspace(NOTES)],
  openProjectPaths: [PROJECT, NOTES],
  providers: [PROVIDER],
  sessions: [
    session('times', 'Times are an hour off since Sunday', PROJECT, 50),
    session('tides', 'Cache the tide tables', PROJECT, 40),
    session('map', 'Move the map to vector tiles', PROJECT, 30),
    session('import', 'Import old notebooks', NOTES, 20),
    session('sync', 'Sync drops the last edit', NOTES, 10),
  ],
  draftConfiguration: { mode: 'agent', providerId: 'sample', modelId: 'sample-large' },
  sessionOutcomes: { tides: 'completed' },
};

/**
 * Shared by all messages of this module, so ids stay unique and each message is dated a minute
 * after the one made before it.
 */
let count = 0;

/**
 * Every call uses up a number, so the order of calls decides ids and times. The given fields come
 * last and replace the defaults, even the id.
 */
export function message(more: Partial<TranscriptMessage>): TranscriptMessage {
  count += 1;
  const id = `message-${count}`;
  return { id, role: 'assistant', content: '', createdAt: at(count), status: 'complete', ...more };
}

export const prompt = (content: string) => message({ role: 'user', content });

/**
 * A tool call that has succeeded, unless `more` says otherwise. A toolResult in `more` replaces
 * the whole result, and the details with it.
 */
export const call = (
  toolName: string,
  toolArgs: object,
  details: object = {},
  more: Partial<TranscriptMessage> = {},
) =>
  message({
    role: 'tool',
    toolName,
    toolArgs,
    toolStatus: 'success',
    toolResult: { content: [], details },
    ...more,
  });

const HUNK: DiffHunk = {
  header: '@@ -12,3 +12,3 @@',
  lines: [
    { type: 'context', text: 'export function parseDeparture(text: string, harbour: Harbour) {' },
    { type: 'del', text: '  return today().at(parse(text)).toInstant(localZone());' },
    { type: 'add', text: '  return harbour.today().at(parse(text)).toInstant(harbour.zone);' },
  ],
};

/**
 * Only the path varies; it also serves as snapshotId and messageId, so two edits of one path share
 * them. The counts of additions and deletions match the one 'add' and the one 'del' line of HUNK.
 */
export const edit = (path: string) =>
  call(
    'Edit',
    { path },
    {
      root: 'workspace',
      review: {
        version: 1,
        snapshotId: path,
        messageId: path,
        path,
        operation: 'edit',
        status: 'modified',
        state: 'active',
        additions: 1,
        deletions: 1,
        hunks: [HUNK],
        reversible: true,
      },
    },
  );

/**
 * Made once while the module loads, before any other message, so these are message-1 and
 * message-2. QUESTION holds the same two objects, not copies.
 */
export const SEARCH = [
  call('Grep', { pattern: 'parseDeparture' }, { matches: [], count: 7 }),
  call('Read', { path: 'src/times/parse.ts' }),
];

/**
 * The search sits between the thought that prompts it and the finding that rests on it.
 */
export const QUESTION = [
  prompt(
    'The ferry times are an hour off since Sunday, but only for some harbours. Find out why and fix it.',
  ),
  message({
    thinking:
      'Only some harbours, and since the clocks changed: that smells of time zones. Where are the times read?',
  }),
  ...SEARCH,
  message({
    content:
      "Since the clocks changed, `parseDeparture` reads the timetable in the time zone of the machine, not of the harbour. Harbours in the same zone look right by luck. I'll let each departure carry the zone of its harbour.",
  }),
];

/**
 * The type asks for at least one tab, because the first one becomes the active tab and its id is
 * read without a check.
 */
export const panel = (...tabs: [WorkPanelTab, ...WorkPanelTab[]]): Partial<AppState> => ({
  workPanelOpen: true,
  workPanelWidth: 580,
  workPanelTabs: tabs,
  activeWorkPanelTabId: tabs[0].id,
});

/**
 * The active session and the running one have to be the same, and 'times' is among the sessions of
 * BASE.
 */
export const running = (messages: TranscriptMessage[]): Partial<AppState> => ({
  activeSessionId: 'times',
  messages,
  runningSessions: { times: true },
});

/**
 * The text doubles as the id, so prompts queued together need different texts. The priority is
 * left out when it isn't given, while 0 is kept.
 */
export const queued = (content: string, priority?: number): QueuedPromptItem => ({
  id: content,
  messageId: content,
  sessionId: 'times',
  content,
  draft: { text: content, fileReferences: [] },
  createdAt: 0,
  ...(priority !== undefined && { priority }),
});

/**
 * Keep to ASCII: PROPOSAL gives the length of this text as its size in bytes, and a letter such as
 * ø is one unit of length but two bytes in UTF-8.
 */
const PLAN = `# Cache the tide tables

Tide tables change once a year, yet every visit asks the service for them.

## Steps

1. Store one table per harbour and year, with the day it was fetched.
2. Read from the store first; fetch in the background when a table is older than a month.
3. Show the stored table when the service can't be reached, and say how old it is.

## Not part of this

Weather warnings stay live: an old warning is worse than none.`;

/**
 * Belongs to the session 'tides' of BASE, and its title repeats both that session's title and the
 * heading of PLAN.
 */
export const PROPOSAL: PlanProposal = {
  id: 'plan',
  sessionId: 'tides',
  turnId: 'turn',
  toolCallId: 'call',
  kind: 'plan',
  status: 'pending',
  title: 'Cache the tide tables',
  question: 'Shall I go ahead?',
  plan: PLAN,
  artifact: { relativePath: 'plans/tide-cache.md', sha256: '', sizeBytes: PLAN.length },
  version: 1,
  createdAt: at(0),
  updatedAt: at(0),
};

/**
 * The first lines and the table have to agree: three harbours, of which two move by an hour, such
 * as 06:40 to 07:40, while Lerwick keeps 18:05.
 */
export const HARBOURS = `Three of the 41 harbours lie in another zone than the server. Two of them were an hour early.

| Harbour | Zone | Before | Now |
| --- | --- | --- | --- |
| Hvide Sande | Europe/Copenhagen | 06:40 | 07:40 |
| Tórshavn | Atlantic/Faroe | 05:15 | 06:15 |
| Lerwick | Europe/London | 18:05 | 18:05 |

What changes for people who have saved a departure:

- Saved departures keep their time in the harbour, and move on the device.
- Reminders that were already sent stay as they are.`;
