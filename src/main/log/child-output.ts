/*
 * Picks a category and a level for a line of a child's output from two ordered tables of patterns.
 * The first match wins, and a line without one gets `runtime` or `info`.
 */
import type { LogLevel } from './records.ts';

/** The category of a line of a child's error output, by its words. */
const CATEGORIES: [words: RegExp, category: string][] = [
  [/\bpermissions?\b/i, 'permission'],
  [/\bplugins?\b/i, 'plugin'],
  [/\btools?\b/i, 'tool'],
  [/\b(?:session|turn)\b/i, 'session'],
  [/\b(?:provider|model)\b/i, 'provider'],
];

/**
 * The order of the rows decides: "plugin tool failed" is filed under `plugin`, since that row
 * stands before `tool`.
 */
export function categoryForChild(line: string): string {
  return CATEGORIES.find(([words]) => words.test(line))?.[1] ?? 'runtime';
}

/**
 * A line with both "warning" and "failed" is an error, because that row is tried first.
 */
const LEVELS: [words: RegExp, level: LogLevel][] = [
  [/\b(?:error|fatal|panic|failed|failure|exception|unhandled rejection)\b/i, 'error'],
  [/\bwarn(?:ing)?\b/i, 'warn'],
  [/\bdebug\b/i, 'debug'],
];

export function levelForChild(line: string): LogLevel {
  return LEVELS.find(([words]) => words.test(line))?.[1] ?? 'info';
}
