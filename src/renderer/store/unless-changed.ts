import type { AppState } from './state.ts';

/**
 * Answers of the main process, without those whose part of the state has changed since `before`, when
 * they were asked for: what the user or a push has brought meanwhile is newer.
 */
export function unlessChanged<Answers extends Partial<AppState>>(
  answers: Answers,
  before: AppState,
  now: AppState,
): Partial<Answers> {
  const isCurrent = ([name]: [string, unknown]) =>
    before[name as keyof AppState] === now[name as keyof AppState];
  return Object.fromEntries(Object.entries(answers).filter(isCurrent)) as Partial<Answers>;
}
