export { isDefaultSessionTitle } from './default-titles.ts';
export { readFullSessionHistory } from './history.ts';
export * from './sorting.ts';

/** The agent runtime's own history can be read and forked, and nothing else. */
export const isNativeSession = (sessionId: string) => sessionId.startsWith('native-wexa:');

/** How the names of sessions on other machines begin. */
export const REMOTE_SESSION_PREFIX = 'remote:';

/** The longest title that the user can give a session, in characters. */
export const SESSION_TITLE_MAX_LENGTH = 80;
