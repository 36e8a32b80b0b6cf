import type { ConfigSyncSides } from '#shared/host';
import { cutText, type Json } from '#shared/values';
import type { Members } from './record.ts';

/** Longest text of one member. */
const MAX_LENGTH = 400;
/** Most that is shown of a side. */
const MAX_SIDE = 1200;
/** Text that two sides share, shown before and after a difference to tell its place. */
const AROUND = 60;

/** Members that need no name beside what they say. */
const IS_NAMELESS = /^(text|value|content|entry:.*)$/s;

function textOf(value: Json | undefined): string {
  if (value === null || value === undefined) return '–';
  if (Array.isArray(value)) return value.map(textOf).join(' ');
  if (typeof value !== 'object') return String(value);
  // Where an entry stands in its list says nothing to people.
  return Object.entries(value)
    .filter(([name, part]) => name !== 'place' && name !== 'order' && part !== '')
    .map(([name, part]) => `${name}: ${textOf(part)}`)
    .join(', ');
}

/** Of long texts, the part in which they differ, with a little around it. */
function differing(here: string, there: string): [here: string, there: string] {
  if (Math.max(here.length, there.length) <= MAX_LENGTH) return [here, there];
  const shorter = Math.min(here.length, there.length);
  let start = 0;
  while (start < shorter && here[start] === there[start]) start += 1;
  let end = 0;
  while (end < shorter - start && here.at(-1 - end) === there.at(-1 - end)) end += 1;
  const before = Math.max(0, start - AROUND);
  const after = Math.max(0, end - AROUND);
  const cut = (text: string) => {
    const rest = cutText(text, text.length - before, 'end');
    const shown = cutText(rest, Math.min(MAX_LENGTH, rest.length - after));
    return `${before > 0 ? '…' : ''}${shown}${shown.length < rest.length ? '…' : ''}`;
  };
  return [cut(here), cut(there)];
}

function linesOf(parts: readonly (readonly [name: string, text: string])[]): string {
  const lines = parts.map(([name, text]) =>
    IS_NAMELESS.test(name) ? text : `${name.slice(name.indexOf(':') + 1)}: ${text}`,
  );
  return cutText(lines.join('\n'), MAX_SIDE);
}

/** All that a thing says, for somebody who decides whether it stays. */
const whole = (members: Members): string =>
  linesOf(
    Object.entries(members).flatMap(([name, value]) => {
      // A switch says nothing about what would be lost.
      const text = typeof value === 'string' || IS_NAMELESS.test(name) ? textOf(value) : '';
      return text ? [[name, differing(text, '')[0]] as const] : [];
    }),
  );

/**
 * What two devices disagree about, for people. `there` has the members that differ; a side without
 * members has deleted the thing.
 */
export function sidesOf(here: Members | undefined, there: Members | null): ConfigSyncSides {
  if (!here || !there) return { here: here ? whole(here) : null, there: there && whole(there) };
  const pairs = Object.keys(there).map((name) => {
    const [mine, theirs] = differing(textOf(here[name]), textOf(there[name]));
    return { mine: [name, mine] as const, theirs: [name, theirs] as const };
  });
  return {
    here: linesOf(pairs.map(({ mine }) => mine)),
    there: linesOf(pairs.map(({ theirs }) => theirs)),
  };
}
