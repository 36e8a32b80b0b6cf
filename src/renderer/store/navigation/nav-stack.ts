import type { AppState, NavEntry } from '../state.ts';

const MAX_NAV_ENTRIES = 50;

/** The way back with one more step, unless the user is there already. The way forward is gone. */
export function withNavEntry(
  { navStack, navIndex }: Pick<AppState, 'navStack' | 'navIndex'>,
  entry: NavEntry,
): Pick<AppState, 'navStack' | 'navIndex'> {
  const way = navStack.slice(0, navIndex + 1);
  const last = way.at(-1);
  const isThere = last?.page === entry.page && last.sessionId === entry.sessionId;
  const stack = isThere ? way : [...way, entry].slice(-MAX_NAV_ENTRIES);
  return { navStack: stack, navIndex: stack.length - 1 };
}
