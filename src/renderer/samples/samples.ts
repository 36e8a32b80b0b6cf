/*
 * Keeps a table from the name of a view to a function that builds the part of the store's state
 * which that view needs, and turns a name into a whole state. Because the entries are functions,
 * times that count back from now are worked out when a view is asked for. The table starts as a
 * literal and grows by assignments and loops below it; the list of names is read from its keys
 * after that. The lookup at the end lays the chosen part over BASE and derives the retained
 * sessions from the active one.
 */
import {
  type AppState,
  fileTab,
  fixedWorkPanelTab,
  newWorkPanelTab,
  type SessionRow,
  subagentTab,
} from '#renderer/store';
import { TESSARY_PROVIDER } from '#shared/models';
import {
  BASE,
  call,
  edit,
  HARBOURS,
  message,
  NOTES,
  PROJECT,
  PROPOSAL,
  PROVIDER,
  panel,
  prompt,
  QUESTION,
  queued,
  running,
  SEARCH,
  session,
  workspace,
} from './parts.ts';
import { PLUGINS } from './plugins.ts';

/**
 * A fixed length, so a session aged across a clock change can be an hour off in local time.
 */
const DAY_MS = 86_400_000;

/** Sessions of all ages and states, in projects that are open, folded, pinned and gone. */
function crowdedSidebar(): Partial<AppState> {
  // The order counts. The first three titles get the ids 'times', 'map' and 'cache', which the
  // maps for running, asking and finished sessions use as keys. The fourth gets its index as id,
  // '3', which is marked as failed and named by the notifications. The whole list is used a second
  // time for the older sessions, with ids from 'older-0' on.
  const titles = [
    'Times are an hour off since Sunday',
    'Move the map to vector tiles',
    'Cache the tide tables',
    'Import the summer timetable',
    'Print a week on one page',
    'Ask for the height of the quays',
    'Show prices with the discount card',
    'Speed up the first screen',
    'Name quays the way locals do',
  ];
  // Read once, so that the ages of all sessions count from the same moment.
  const now = Date.now();
  // Replaces the updatedAt of the session with one that lies the given days back. Of the nine
  // recent titles, three are 0 days old, three are 1 day old and the rest fall through to 4; the
  // older ones run from 20 to 28 days.
  const aged = (id: string, title: string, path: string, days: number): SessionRow => {
    const updatedAt = new Date(now - days * DAY_MS).toISOString();
    return { ...session(id, title, path, 0), updatedAt };
  };
  // Each path shows another state: the first is plain, NOTES is collapsed, the signs are pinned,
  // and the last is missing because its path ends in 'board'. Renaming that folder would quietly
  // bring it back.
  const projects = [PROJECT, NOTES, '/home/ada/quay-signs', '/home/ada/ferry-board'];
  return {
    activeSessionId: 'times',
    messages: QUESTION,
    openProjects: projects.map((path) => ({
      ...workspace(path),
      ...(path.endsWith('board') && { isMissing: true }),
    })),
    openProjectPaths: projects,
    projectMeta: { [NOTES]: { collapsed: true }, '/home/ada/quay-signs': { pinned: true } },
    sessions: [
      aged('tide', 'Explain the tide formula', '', 0),
      aged('weeks', 'Regex for ISO weeks', '', 1),
      ...titles.map((title, index) =>
        aged(
          ['times', 'map', 'cache'][index] ?? `${index}`,
          title,
          PROJECT,
          [0, 0, 0, 1, 1, 1][index] ?? 4,
        ),
      ),
      ...titles.map((title, index) => aged(`older-${index}`, title, PROJECT, 20 + index)),
      { ...aged('pinned', 'Read the pilots’ handbook', NOTES, 3), pinned: true },
    ],
    sessionMeta: { pinned: { pinned: true } },
    runningSessions: { times: true },
    pendingAsks: { map: [] },
    sessionOutcomes: { cache: 'completed', 3: 'failed' },
    notifications: ['Import the summer timetable', 'Read the pilots’ handbook'].map(
      (sessionTitle, index) => ({
        id: `notification-${index}`,
        kind: 'task.failed',
        sessionId: '3',
        sessionTitle,
        createdAt: new Date(Date.now() - (index * 180 + 12) * 60_000).toISOString(),
      }),
    ),
    unreadNotificationCount: 2,
  };
}

/**
 * Each function returns only what differs from BASE. The key type is plain string so that entries
 * can be added after the literal.
 */
const SAMPLES: Record<string, () => Partial<AppState>> = {
  // Names no active session, so the retained sessions come out empty.
  home: () => ({ messages: [] }),
  sidebar: crowdedSidebar,
  // The last call has printed two lines but its status is still 'running', so output has to show
  // before a command ends.
  turn: () =>
    running([
      ...QUESTION,
      edit('src/times/parse.ts'),
      message({
        content:
          '```ts\nexport function parseDeparture(text: string, harbour: Harbour): Instant {\n  return harbour.today().at(parse(text)).toInstant(harbour.zone);\n}\n```',
      }),
      call(
        'Bash',
        { command: 'npm test -- times' },
        { stdout: ' ✓ src/times/parse.test.ts (12 tests)\n ✓ src/times/zones.test.ts (4 tests)' },
        { toolStatus: 'running' },
      ),
    ]),
  // Ends in a message with an error and is not wrapped in running(), so it names the active
  // session itself. The queued prompts hang on the same id, 'times'; under another key they would
  // belong to another session.
  long: () => ({
    activeSessionId: 'times',
    messages: [
      ...QUESTION,
      edit('src/times/parse.ts'),
      message({ content: 'All times are right again.' }),
      prompt('Which harbours were wrong, and by how much?'),
      message({ content: HARBOURS }),
      prompt('Good. Write that into the release notes, in plain words.'),
      ...SEARCH,
      message({
        error: { code: 'PROVIDER_ERROR', message: 'The model is overloaded. Try again soon.' },
        status: 'error',
      }),
    ],
    queuedPrompts: {
      times: ['Then add the new quay in Hirtshals.', 'Say what is left to do.'].map(
        (content, index) => ({
          id: `queued-${index}`,
          messageId: `message-${index}`,
          sessionId: 'times',
          content,
          draft: { text: content, fileReferences: [] },
          createdAt: 0,
        }),
      ),
    },
  }),
  // The id 'call' ties the pending request to the tool call in the messages. The command stands in
  // both places and has to be changed in both.
  permission: () => ({
    ...running([
      ...QUESTION,
      call(
        'Bash',
        { command: 'npm install luxon' },
        {},
        { toolStatus: 'running', toolCallId: 'call' },
      ),
    ]),
    pendingPermissions: {
      times: [
        {
          requestId: 'request',
          sessionId: 'times',
          toolCallId: 'call',
          toolName: 'Bash',
          argsPreview: { command: 'npm install luxon' },
          risk: 'high',
          reason: '',
          receivedAt: Date.now(),
        },
      ],
    },
  }),
  // The blank line between the sentence and HARBOURS lets the latter begin as a Markdown block of
  // its own.
  review: () => ({
    activeSessionId: 'times',
    messages: [
      ...QUESTION,
      edit('src/times/parse.ts'),
      edit('src/harbours/harbour.ts'),
      message({ content: `The times are right again.\n\n${HARBOURS}` }),
    ],
    ...panel(fixedWorkPanelTab('review'), fileTab('src/times/parse.ts'), newWorkPanelTab()),
  }),
  // Has the tabs for the file and the review in the opposite order to the view above. The path in
  // the file request has to match the one in the file's tab.
  file: () => ({
    activeSessionId: 'times',
    messages: [...QUESTION],
    ...panel(fileTab('src/times/parse.ts'), fixedWorkPanelTab('review')),
    workPanelFileRequest: { path: 'src/times/parse.ts', seq: 1 },
  }),
  // The subagent's steps lie in the same flat list as the conversation. What makes them its own is
  // parentToolCallId, which equals the toolCallId of the Task call; without it they would read as
  // steps of the main agent. The map copies each step, so the shared SEARCH messages stay as they
  // are.
  subagent: () => ({
    ...running([
      prompt('Let somebody else read the change.'),
      call(
        'Task',
        { agent: 'reviewer', task: 'Read the last change. Do the times hold in every zone?' },
        { delegationId: 'reviewer', status: 'running' },
        { toolCallId: 'reviewer' },
      ),
      ...[
        message({ thinking: 'Which places read the zone?' }),
        ...SEARCH,
        edit('src/times/parse.ts'),
        message({ content: 'All harbours are right, **Tórshavn** as well.' }),
      ].map((step) => ({ ...step, parentToolCallId: 'reviewer' })),
    ]),
    ...panel(subagentTab('reviewer', 'reviewer'), fixedWorkPanelTab('review')),
  }),
  pulls: () => ({ page: 'pulls' }),
  // The same array answers the pluginList request, so the state and the answer agree.
  plugins: () => ({ page: 'plugins', plugins: PLUGINS }),
  // The turn is over and the plan waits: nothing here is wrapped in running(). The active session,
  // the pending plan and the checkpoint share the id 'tides'. The tab takes its path from the
  // proposal, so it follows when the proposal changes.
  plan: () => ({
    activeSessionId: 'tides',
    messages: [
      prompt('Opening a harbour feels slow on the boat. Can we keep the tide tables around?'),
      ...SEARCH,
      message({ content: 'Yes: a table is 14 kB and valid for a year. Here is my plan.' }),
    ],
    pendingPlans: { tides: PROPOSAL },
    workPanelOpen: true,
    workPanelTabs: [fileTab(PROPOSAL.artifact.relativePath)],
    planCheckpoints: { tides: PROPOSAL },
  }),
  // The total counts cached tokens on top of the input: 30,000 + 800 + 5000 = 35,800. Of the two
  // questions only the second takes several answers, as the first has no multiSelect.
  question: () => ({
    ...running([
      prompt('Move the map to vector tiles. It must stay quick on old phones.'),
      message({
        content:
          'The tiles can be drawn once and kept on the phone. Three things are yours to decide before I draw the first one.',
        usage: {
          inputTokens: 30_000,
          outputTokens: 800,
          totalTokens: 35_800,
          cacheReadTokens: 5000,
        },
      }),
    ]),
    pendingAsks: {
      times: [
        {
          requestId: 'ask',
          sessionId: 'times',
          toolCallId: 'call',
          questions: [
            {
              question: 'What should the map show while the tiles are loading?',
              options: [
                'The last map, slightly dimmed',
                'Only the coastline',
                'Nothing but the names of the quays',
              ],
            },
            {
              question: 'Which harbours come first?',
              options: ['Esbjerg', 'Skagen', 'Tórshavn'],
              multiSelect: true,
            },
          ],
        },
      ],
    },
    queuedPrompts: {
      times: [
        queued('Run the whole test suite once more', 0),
        queued('Then add the new quay in Hirtshals'),
        queued('Say in two sentences what changed, for the release notes'),
      ],
    },
  }),
};

/** Every kind of step, and every way in which one can end. */
SAMPLES.steps = () => {
  // The result is spread after the delegation's id and could replace it, so it should hold other
  // fields only. The last argument goes to the call itself and carries its status and id.
  const delegation = (id: string, agent: string, task: string, result: object, more: object) =>
    call('Task', { agent, description: task }, { delegationId: id, ...result }, more);
  // Here the two ids differ: 'd1' is the delegation, 'reviewer' is the tool call. The steps
  // further down name the tool call as their parent, so that is the one to keep in step with them.
  // The start lies 41 seconds before the state is built.
  const reviewer = delegation(
    'd1',
    'reviewer',
    'Find other places that read a time without its zone',
    { status: 'running', startedAt: Date.now() - 41_000 },
    { toolStatus: 'running', toolCallId: 'reviewer' },
  );
  // The const assertion keeps 'error' a literal type instead of a plain string.
  const failed = { toolStatus: 'error', isError: true } as const;
  // Most of the short messages introduce the call after them, so a new case goes in together with
  // its own message. The failing test run prints 30 lines, numbered from 0 to 29, and so covers
  // long output as well as a failure. The image call has one failed result between two good ones,
  // so a part can fail without the whole.
  return {
    ...running([
      prompt('Show me everything that can happen.'),
      message({ thinking: 'Where are the times read?\n\nIn `parse.ts`, I think.' }),
      call('Read', { path: 'src/times/parse.ts' }, { content: 'a\nb', offset: 40, lineCount: 2 }),
      call('List', { path: '.' }, { files: ['src', 'README.md'], count: 2 }),
      message({ content: 'One by one:' }),
      edit('src/times/parse.ts'),
      message({ content: 'A command that fails:' }),
      call(
        'Bash',
        { command: 'npm test' },
        { stdout: Array.from({ length: 30 }, (_, n) => `✓ ${n} harbours`).join('\n'), exitCode: 1 },
        failed,
      ),
      message({ content: 'One that nobody has allowed:' }),
      call('Bash', { command: 'rm -rf data' }, { error: 'No', code: 'PERMISSION_TIMEOUT' }, failed),
      message({ content: 'A file that is not there:' }),
      call('Read', { path: 'src/gone.ts' }, { error: 'There is no such file.' }, failed),
      message({ content: 'A tool of somebody else:' }),
      call('mcp_tides_get_table', { harbour: 'Hirtshals', year: 2026 }, { rows: 705 }),
      message({ content: 'A search:' }),
      call(
        'Grep',
        { pattern: 'localZone' },
        {
          matches: [
            {
              path: 'src/times/parse.ts',
              line: 42,
              text: '  return today().toInstant(localZone());',
            },
            {
              path: 'src/times/arrival.ts',
              line: 17,
              text: '  return time.toInstant(localZone());',
            },
          ],
          count: 2,
        },
      ),
      message({
        hostedSearch: {
          rounds: [
            {
              id: 'r',
              status: 'completed',
              query: 'Faroe Islands daylight saving time 2026',
              sources: [{ url: 'https://www.example.com/faroe', title: 'Time in Tórshavn' }],
            },
          ],
        },
        content: 'Pictures:',
      }),
      call(
        'GenerateImages',
        { prompt: 'A quay at dawn' },
        {
          kind: 'generated-images',
          results: [
            { status: 'succeeded', path: 'quay.png' },
            { status: 'failed', errorCode: 'LIMIT' },
            { status: 'succeeded', path: 'ferry.png' },
          ],
        },
      ),
      message({ content: 'And subagents, which still work:' }),
      reviewer,
      ...[
        call('Grep', { pattern: 'new Date\\(' }, { matches: [], count: 3 }),
        call('Read', { path: 'src/board/board.ts' }, { content: 'export {};', lineCount: 1 }),
        message({ content: 'Two other places read a time without its zone.' }),
      ].map((step) => ({ ...step, parentToolCallId: 'reviewer' })),
      delegation('d2', 'tester', 'Run the tests of the board', { status: 'completed' }, {}),
    ]),
  };
};

// The name of a view need not be the name of its page: this one opens 'scheduled'.
SAMPLES.tasks = () => ({ page: 'scheduled' });
// Sets no settingsTab, so the tab is whatever BASE has.
SAMPLES.general = () => ({ page: 'settings' });
// The later spread wins, so TESSARY_PROVIDER covers PROVIDER, and the id and name cover both. The
// first two providers are enabled and have a secret, the third has neither. The default provider's
// id has to equal one of these names.
SAMPLES.models = () => ({
  page: 'settings',
  settingsTab: 'agent',
  settings: { defaultProviderId: 'Tessary', defaultModelId: 'sample-large' },
  providers: ['Tessary', 'Harbour office', 'Tessary (copy)'].map((name, index) => ({
    ...PROVIDER,
    ...TESSARY_PROVIDER,
    id: name,
    name,
    enabled: index < 2,
    hasSecret: index < 2,
  })),
});
// An empty settings object is not the same as none: the merge with BASE is shallow, so it replaces
// all of BASE's settings.
for (const settingsTab of ['ai', 'voice', 'shortcuts']) {
  SAMPLES[settingsTab] = () => ({ page: 'settings', settingsTab, settings: {} });
}
/**
 * Each name serves as the tab and as the key of the view. One that the table already has, such as
 * 'plan', would replace that view without a warning.
 */
const TABS = ['instructions', 'skills', 'mcp', 'subagents', 'import', 'projects', 'about'];
for (const settingsTab of TABS) SAMPLES[settingsTab] = () => ({ page: 'settings', settingsTab });
for (const settingsTab of ['sync', 'remoteHosts']) {
  SAMPLES[settingsTab] = () => ({
    page: 'settings',
    settingsTab,
    settings: { developerMode: true },
  });
}

/**
 * Read once while the module loads, so views have to be added above this line. The names come in
 * the order in which they were added; a key that looks like a whole number would jump to the
 * front.
 */
export const SAMPLE_VIEWS = Object.keys(SAMPLES);

/** The store's state for one of the sample views. */
export function sampleState(view: string): Partial<AppState> {
  // An unknown name gives undefined here, and the result is then BASE with no retained sessions.
  const sample = SAMPLES[view]?.();
  const { activeSessionId } = sample ?? {};
  // The retained sessions come last, so neither BASE nor a sample can set them. The plan view
  // gives ['tides'], the home view an empty list.
  return { ...BASE, ...sample, retainedSessionIds: activeSessionId ? [activeSessionId] : [] };
}
