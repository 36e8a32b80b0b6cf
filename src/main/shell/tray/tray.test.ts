/*
 * Tests the tray at two depths. The three tables at the top call the title, row and preference
 * helpers directly. The suite below runs a whole application over a fake host: `start` creates the
 * tray and the window, preferences come in by `ask` as the page sends them, and the menu is read
 * back as a list of labels. What changes the menu afterwards is either an event emitted on the
 * application or a change to the host's own list of sessions.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { labelsOf, type MemoryTray } from '#platform/memory';
import type { AgentEvent } from '#shared/chat';
import { IPC } from '#shared/ipc';
import { openApplication } from '#test/application';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { allocateTraySessionRows } from './groups.ts';
import { parseTraySessionPreferences } from './preferences.ts';
import { traySessionTitle } from './title.ts';

describe('a title in the tray', () => {
  // Up to 32 columns stay whole; a longer title keeps at most 31 and the "…". Seventeen wide
  // letters need 34 columns, so fifteen stay: a sixteenth would reach 32. In the row with the
  // joined faces, 29 letters and the first face make 31, and the joiner left at the cut goes too.
  // The heart counts two columns because of the selector behind it, which would make 32, so it is
  // dropped whole.
  it.each([
    ['short', 'short'],
    ['a'.repeat(32), 'a'.repeat(32)],
    ['a'.repeat(40), `${'a'.repeat(31)}…`],
    ['汉'.repeat(16), '汉'.repeat(16)],
    ['汉'.repeat(17), `${'汉'.repeat(15)}…`],
    [' two\n\tlines\u2028here ', 'two lines here'],
    ['\u0007 \u3000', 'New task'],
    [`${'é'.normalize('NFD').repeat(32)}`, 'é'.normalize('NFD').repeat(32)],
    [`${'a'.repeat(29)}👩\u200D👩\u200D👧`, `${'a'.repeat(29)}👩…`],
    [`${'a'.repeat(30)}❤\uFE0Fb`, `${'a'.repeat(30)}…`],
    [`${'a'.repeat(30)} bcd`, `${'a'.repeat(30)}…`],
  ])('%j reads %j', (title, label) => {
    expect(traySessionTitle(title, 'New task')).toBe(label);
  });
});

// In these rows the menu gives out nine places. What a short group leaves over goes to a longer
// one: with 1, 1 and 20 sessions the last gets 7, while three groups of five get 3 each.
it.each([
  [
    [10, 0, 2],
    [7, 0, 2],
  ],
  [
    [5, 5, 5],
    [3, 3, 3],
  ],
  [
    [1, 1, 20],
    [1, 1, 7],
  ],
  [
    [12, 0, 2],
    [7, 0, 2],
  ],
])('%j sessions get %j rows', (counts, rows) => {
  expect(allocateTraySessionRows(counts)).toEqual(rows);
});

// A key that the tray does not need, such as `manualTitle`, is dropped without a complaint. A
// wrong value in a known key is not dropped: it refuses the whole input.
it.each([
  [
    { pinned: true, order: 0, manualTitle: true },
    { pinned: true, order: 0 },
  ],
  [{ order: -1 }, undefined],
  [{ order: 1.5 }, undefined],
  [{ pinned: 'yes' }, undefined],
  [[], undefined],
])('the mark %j is taken as %j', (mark, taken) => {
  // The path comes in with a slash at its end and leaves without it, because archived projects are
  // later compared by their folder key.
  const input = { sessionMeta: { a: mark }, archivedProjectPaths: ['/a/'], sort: 'name' };
  expect(parseTraySessionPreferences(input)).toEqual(
    taken ? { sessionMeta: { a: taken }, archivedProjectPaths: ['/a'], sort: 'name' } : null,
  );
  // An unknown sort refuses the input even where the mark is good.
  expect(parseTraySessionPreferences({ ...input, sort: 'size' })).toBeNull();
});

describe('the tray', () => {
  let application: ReturnType<typeof openApplication>;
  afterEach(() => application.close());

  const session = (id: string, title: string, projectPath = '/work') => ({
    id,
    title,
    projectPath,
    updatedAt: '2026-01-01T00:00:00Z',
  });
  const preferences = {
    sessionMeta: { pinned: { pinned: true }, gone: { archived: true } },
    archivedProjectPaths: ['/old'],
    sort: 'recent',
  };

  async function start(platform: NodeJS.Platform = 'linux') {
    const sessions = [
      session('unread', 'Read me'),
      session('running', 'Fix & ship'),
      session('pinned', 'Kept'),
      session('gone', 'Archived'),
      session('old', 'Of an old project', '/old'),
      session('plain', 'Nothing special'),
    ];
    // The host ignores the ids it is asked for and hands out the same array each time, so a test
    // that changes `sessions` changes what the next refresh finds.
    const host = createFakeHost({
      'session.list': () => ({ sessions }),
      'notification.list': () => ({
        unreadCount: 1,
        notifications: [
          { sessionId: 'unread', kind: 'task.completed' },
          { sessionId: 'running', kind: 'task.completed' },
          { sessionId: 'pinned', kind: 'task.completed', readAt: 'then' },
          { sessionId: 'pinned', kind: 'task.completed' },
        ],
      }),
    });
    application = openApplication({
      platform,
      backends: fakeBackends(() => host),
      // This count never changes, so "plain" can get under "Running" by agent events alone.
      getRunningSessionIds: () => ['running'],
      getRemoteSessions: () => [],
    });
    application.desktopShell.createTray();
    const window = await application.window();
    const tray = application.shell.trays.all[0] as MemoryTray;
    return { ...application, host, sessions, window, tray, shown: () => labelsOf(tray.menu) };
  }

  it('lists what runs, what is unread and what is pinned, once the page has told', async () => {
    const { ask, window, shown } = await start();
    // Until preferences arrive no groups are published, which leaves the two fixed entries and one
    // separator.
    expect(shown()).toEqual(['Open Tessary', '-', 'Quit Tessary']);
    expect(await ask(window, 'traySetSessionPreferences', preferences)).toMatchObject({ ok: true });
    // "running" and "pinned" have unread notifications as well, yet each session stands in one
    // group.
    expect(shown()).toEqual([
      'Open Tessary',
      ...['-', 'Running', 'Fix && ship'],
      ...['-', 'Unread', 'Read me'],
      ...['-', 'Pinned', 'Kept'],
      '-',
      'Quit Tessary',
    ]);
  });

  it('follows the agent from event to event', async () => {
    const { ask, window, shown, events } = await start('darwin');
    await ask(window, 'traySetSessionPreferences', preferences);
    // Waits a turn of the event loop for the refresh. Without a "Running" heading the slice starts
    // at the end and gives an empty list.
    const runningAfter = async () => {
      await new Promise(setImmediate);
      const labels = shown().slice(shown().indexOf('Running') + 1 || shown().length);
      return labels.slice(0, labels.indexOf('-'));
    };
    const agent = (event: object, more = {}) => {
      const envelope = { sessionId: 'plain', ts: 0, event: event as AgentEvent, ...more };
      events.agent.emit({ envelope, origin: 'desktop' });
    };
    const backends = (ok: boolean, component: 'host' | 'sidecar') =>
      events.backends.emit({ ok, component });
    const [one, both] = [['Fix & ship'], ['Nothing special', 'Fix & ship']];
    // The steps build on each other, so their order matters. The failing sidecar empties the group
    // and clears what events had told. The host's return does not bring the agent back, and when
    // the sidecar does return, "plain" is no longer counted.
    for (const [happens, running] of [
      [() => agent({ type: 'agent_start' }, { parentToolCallId: 'call' }), one],
      [() => agent({ type: 'agent_start' }), both],
      [() => agent({ type: 'compaction_end', reason: 'threshold' }), both],
      [() => agent({ type: 'agent_end' }), one],
      [() => agent({ type: 'status', status: { isRunning: true } }), both],
      [() => backends(false, 'sidecar'), []],
      [() => backends(true, 'host'), []],
      [() => backends(true, 'sidecar'), one],
    ] as const) {
      happens();
      expect(await runningAfter(), `${happens}`).toEqual(running);
    }
  });

  it('brings the window forward and opens the session chosen last', async () => {
    const { ask, window, tray, shown, sessions } = await start();
    await ask(window, 'traySetSessionPreferences', preferences);
    const activated = () =>
      window.page.sent
        .filter(({ channel }) => channel === IPC.event.traySessionActivated)
        .map(({ payload }) => payload);
    // Hidden first, so that the visible window at the end is the work of the choice.
    window.hide();
    // Two choices without a pause between them: just the later one may reach the page.
    tray.choose('Read me');
    tray.choose('Kept');
    await vi.waitFor(() => expect(activated()).toEqual([{ sessionId: 'pinned' }]));
    expect(window.isVisible).toBe(true);

    // The session is gone at the host, but nothing has told the tray, so the old menu still offers
    // it. Choosing it has to bring the menu up to date and send the page nothing.
    sessions.splice(0, 1);
    expect(shown()).toContain('Read me');
    tray.choose('Read me');
    await vi.waitFor(() => expect(shown()).not.toContain('Read me'));
    expect(activated()).toHaveLength(1);
  });

  it('refuses what is no preference, and leaves the menu as it was', async () => {
    const { ask, window, shown } = await start();
    const answer = await ask(window, 'traySetSessionPreferences', { ...preferences, sort: 1 });
    expect(answer).toMatchObject({ ok: false, error: { code: 'INVALID_ARGUMENT' } });
    // Three labels are the bare menu: the refused input has not counted as preferences.
    expect(shown()).toHaveLength(3);
  });
});
