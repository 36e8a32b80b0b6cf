import { truncateText } from './redaction.ts';

/** In rising order. */
export const LEVELS = ['debug', 'info', 'warn', 'error'] as const;
export type LogLevel = (typeof LEVELS)[number];

/** The source of a record: the main process, host-core or the agent sidecar. */
export type LogChannel = 'app' | 'host' | 'agent';

const MAX_EVENT_CHARS = 128;

/** A text as the dotted name of an event: "hostCore ready" is "host.core.ready". */
export function normalizeEventName(text: string): string {
  const name = text
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/[^A-Za-z\d]+/g, '.')
    .replace(/^\.|\.$/g, '')
    .toLowerCase();
  return truncateText(name || 'event.unknown', MAX_EVENT_CHARS);
}

/** A record as one line of a console. */
export function consoleLine(channel: string, category: string, json: string): string {
  return `[${channel}/${category}] ${json}`;
}
