export { readFullSessionHistory, type SessionHistory } from './history.ts';
export * from './sorting.ts';

/** The longest title that the user can give a session, in characters. */
export const SESSION_TITLE_MAX_LENGTH = 80;
