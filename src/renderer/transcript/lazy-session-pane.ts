import { lazyPart } from '#renderer/kit';

/** The pane that draws conversations. Fetched early, so that the first one is there at once. */
export const SessionPane = lazyPart(async () => (await import('./session-pane.tsx')).SessionPane);
