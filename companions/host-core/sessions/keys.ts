/** Places for messages that each session has. */
const PLACES = 2 ** 22;

/** Key of the message at a position of a session's transcript. */
export const messageKey = (session: number, position: number) => session * PLACES + position;

export const positionOf = (key: number) => key % PLACES;

export const sessionOf = (key: number) => Math.floor(key / PLACES);

/** The session's last place never holds a message: the search index has its title there. */
export const titleKey = (session: number) => messageKey(session, PLACES - 1);

export const MAX_MESSAGES = PLACES - 1;
