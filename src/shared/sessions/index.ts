export { isDefaultSessionTitle } from './default-titles.ts';
export { readFullSessionHistory } from './history.ts';
export * from './sorting.ts';

/** The agent runtime's own history can be read and forked, and nothing else. */
export const isNativeSession = (sessionId: string) => sessionId.startsWith('native-wexa:');

/** The longest title that the user can give a session, in characters. */
export const SESSION_TITLE_MAX_LENGTH = 80;
