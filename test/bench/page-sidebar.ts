// The part of the benchmark of the sidebar and the search that runs in the page; see sidebar.ts.
import '#renderer/theme';
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { IPC } from '#shared/ipc';
import GlobalSearch from '../../src/renderer/shell/search/global-search.tsx';
import { Sidebar } from '../../src/renderer/shell/sidebar/sidebar.tsx';
import { type SessionRow, useAppStore } from '../../src/renderer/store/index.ts';

const ROUNDS = 200;

type AskHost = (query: string) => Promise<object>;

const moment = () => new Promise((passed) => setTimeout(passed));
const frame = () => new Promise((drawn) => requestAnimationFrame(drawn));

const session = (index: number, projects: number): SessionRow => {
  // Every session is a minute older than the one before it, so session 0 is the newest. They are
  // dealt out to the projects in turn: with 5 projects, session 7 belongs to project 2.
  const changed = new Date(Date.now() - index * 60_000).toISOString();
  return {
    id: `session-${index}`,
    title: `Session ${index}`,
    mode: 'agent',
    permissionMode: 'ask',
    planningState: 'inactive',
    projectPath: `/projects/${index % projects}`,
    createdAt: changed,
    updatedAt: changed,
    source: 'desktop',
    pinned: false,
    archived: false,
  };
};

/**
 * Whatever stood in the body is replaced, so each measurement has the page to itself. The caller
 * gets the root and has to unmount it.
 */
function draw(element: ReturnType<typeof createElement>) {
  const place = document.createElement('div');
  place.style.cssText = 'display: flex; height: 100vh';
  document.body.replaceChildren(place);
  const root = createRoot(place);
  root.render(element);
  return root;
}

/** How long each beginning of a turn takes, until the sidebar shows it and is laid out. */
async function changeStatus(sessions: number, projects: number): Promise<number[]> {
  const paths = Array.from({ length: projects }, (_, index) => `/projects/${index}`);
  useAppStore.setState({
    sessions: Array.from({ length: sessions }, (_, index) => session(index, projects)),
    openProjects: paths.map((path) => ({ path, name: path })),
    openProjectPaths: paths,
    runningSessions: {},
  });
  const root = draw(createElement(Sidebar));
  // The first drawing of the long list gets thirty frames to finish, so it does not weigh on the
  // first round.
  for (let times = 0; times < 30; times += 1) await frame();
  const times: number[] = [];
  // These are the three newest sessions of the first project: with 5 projects, sessions 0, 5 and
  // 10. There must be more than twice as many sessions as projects, or an id has no row.
  const ids = [0, 1, 2].map((index) => `session-${index * projects}`);
  for (let round = 0; round < ROUNDS; round += 1) {
    const sessionId = ids[round % ids.length] ?? '';
    // The mark of the round before has to be gone and that change drawn before the clock starts.
    // Otherwise the old mark could be found in place of the new one.
    useAppStore.setState({ runningSessions: {} });
    await frame();
    const began = performance.now();
    const event = { type: 'agent_start' } as const;
    useAppStore.getState().handleAgentEvent({ sessionId, ts: Date.now(), event });
    // One microtask is all that the change gets to reach the page. A mark that came only with a
    // later frame would not be found, and the check below would throw.
    await Promise.resolve();
    const mark = document.querySelector('.thread-item-status.running');
    // Asking for the width forces the layout, which makes it part of the time. A mark that is
    // missing or has no width ends the benchmark with an error.
    if (!mark?.getBoundingClientRect().width) throw new Error('The sidebar does not show it');
    times.push(performance.now() - began);
  }
  root.unmount();
  return times;
}

/** Types words, and says how long after host-core's answer its results stand in the window. */
async function search(words: string[], askHost: AskHost) {
  // Zero means that no answer has come yet for the present word. Each answer overwrites it, so the
  // latest one counts.
  let answeredAt = 0;
  const answers: Record<string, (request: { query: string }) => Promise<object>> = {
    [IPC.invoke.sessionSearch]: async ({ query }) => {
      const answer = await askHost(query);
      answeredAt = performance.now();
      return answer;
    },
    [IPC.invoke.commandPaletteSearch]: async () => ({ commands: [] }),
    [IPC.invoke.sessionList]: async () => ({ sessions: useAppStore.getState().sessions }),
  };
  // A channel without an entry above is answered with an empty object and counts as a success, so
  // other calls of the component do not fail.
  const invoke = async (channel: string, request: { query: string }) => ({
    ok: true,
    data: (await answers[channel]?.(request)) ?? {},
  });
  Object.assign(window, { wexaDesktop: { invoke, on: () => () => {}, platform: 'linux' } });
  const root = draw(createElement(GlobalSearch, { onClose() {} }));
  let field: HTMLInputElement | null = null;
  // The field appears only once the component is rendered, so it is looked for again in every
  // frame.
  while (!field) {
    await frame();
    field = document.querySelector('input');
  }
  // The prototype's setter changes the field without React noting the value, so the input event
  // that follows is not dropped as no change.
  const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set;
  const typing: number[] = [];
  const standing: number[] = [];
  for (const word of words) {
    // This is cleared once for a word and not for each letter, as the results are timed for the
    // whole word.
    answeredAt = 0;
    for (let length = 1; length <= word.length; length += 1) {
      const began = performance.now();
      setValue?.call(field, word.slice(0, length));
      field.dispatchEvent(new InputEvent('input', { bubbles: true }));
      // Layout is forced before the clock is read, so it counts as part of the letter. The frame
      // after it does not.
      document.body.getBoundingClientRect();
      typing.push(performance.now() - began);
      await frame();
    }
    // Both have to be there, the answer and a result in the window. Timers look more often than
    // frames would, and the layout of the results is then forced as well.
    while (!answeredAt || !document.querySelector('.search-snippet')) await moment();
    document.body.getBoundingClientRect();
    standing.push(performance.now() - answeredAt);
  }
  root.unmount();
  return { typing, standing };
}

Object.assign(window, { changeStatus, search });
