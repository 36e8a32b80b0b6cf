import { diffArrays } from 'diff';
import { CodedError, type ErrorCode } from '#shared/errors';
import type { EditBlock } from '#shared/host';
import { joinLines, type Line, splitLines, usualLineEnd } from './lines.ts';

export interface EditOutcome {
  text: string;
  /** Corrections that made the edit fit, for the model and the user. */
  warnings: string[];
}

/** The lines that a block stands for, and how its indentation differs from theirs. */
interface Match {
  start: number;
  shift: Shift;
}

type Shift = { add: string } | { remove: string };

const NO_SHIFT: Shift = { add: '' };
const MAX_HINT_LINES = 15;

/** Beyond so many differing lines a block counts as rewritten, since comparing takes too long. */
const MAX_COMPARED_CHANGES = 1000;

/** With more places that differ only in blanks, none counts as the one that is meant. */
const MAX_NEAR_PLACES = 100;

const indentOf = (text: string) => /^\s*/.exec(text)?.[0] ?? '';

/** How two lines are compared: letter by letter, or without the blanks at their ends. */
type Reading = (text: string) => string;
const exactly: Reading = (text) => text;
const trimmed: Reading = (text) => text.trim();

/**
 * The places where all searched lines follow one another. Each line of the file is looked at once,
 * however often a part of the search fits: `known[n]` tells how many of the first n lines are also
 * the last of them, and so need no second look.
 */
function placesOf(lines: readonly Line[], search: readonly string[], read: Reading): number[] {
  const wanted = search.map(read);
  const known = [0, 0];
  const fitting = (already: number, text: string) => {
    let fits = already;
    while (fits > 0 && wanted[fits] !== text) fits = known[fits] ?? 0;
    return wanted[fits] === text ? fits + 1 : 0;
  };
  for (const text of wanted.slice(1)) known.push(fitting(known.at(-1) ?? 0, text));

  const places: number[] = [];
  let fits = 0;
  for (const [index, { text }] of lines.entries()) {
    fits = fitting(fits, read(text));
    if (fits === wanted.length) places.push(index + 1 - fits);
  }
  return places;
}

/** The one shift that brings all searched lines to the file's indentation, if there is one. */
function shiftAt(lines: readonly Line[], start: number, search: readonly string[]) {
  let shift: Shift | undefined;
  for (const [offset, wanted] of search.entries()) {
    if (!wanted.trim()) continue;
    const has = indentOf(lines[start + offset]?.text ?? '');
    const given = indentOf(wanted);
    const here: Shift | undefined = has.endsWith(given)
      ? { add: has.slice(0, has.length - given.length) }
      : given.endsWith(has)
        ? { remove: given.slice(0, given.length - has.length) }
        : undefined;
    if (!here || (shift && JSON.stringify(shift) !== JSON.stringify(here))) return undefined;
    shift = here;
  }
  return shift;
}

function shifted(text: string, shift: Shift): string | undefined {
  if (!text.trim()) return text;
  if ('add' in shift) return shift.add + text;
  return text.startsWith(shift.remove) ? text.slice(shift.remove.length) : undefined;
}

/** Finds the place of a block, or the words that help to mend it. */
function findBlock(lines: readonly Line[], { search, replace }: EditBlock): Match | Problem {
  if (search.length === 0) {
    if (lines.length === 0) return { start: 0, shift: NO_SHIFT };
    return {
      code: 'EDIT_PARSE_FAILED',
      text: 'SEARCH is empty. To insert lines, put a neighbouring line into both parts.',
    };
  }
  const exact = placesOf(lines, search, exactly);
  if (exact[0] !== undefined && exact.length === 1) return { start: exact[0], shift: NO_SHIFT };
  if (exact.length > 1) {
    return { code: 'EDIT_BLOCK_UNRESOLVED', text: severalPlaces(exact) };
  }

  // Only blanks at the ends of lines differ, or all lines by the same indentation.
  const alike = placesOf(lines, search, trimmed).slice(0, MAX_NEAR_PLACES);
  const near = alike.flatMap((start) => {
    const shift = shiftAt(lines, start, search);
    return shift ? [{ start, shift }] : [];
  });
  if (near[0] && near.length === 1) return near[0];
  if (near.length > 1) {
    return { code: 'EDIT_REPAIR_AMBIGUOUS', text: severalPlaces(near.map(({ start }) => start)) };
  }
  const text = otherBlanks(lines, alike, search) ?? notFound(lines, search, replace);
  return { code: 'EDIT_BLOCK_UNRESOLVED', text };
}

/** Tabs and blanks look the same to a model that is shown the lines once more. */
function otherBlanks(lines: readonly Line[], places: readonly number[], search: readonly string[]) {
  const [start] = places;
  if (start === undefined) return undefined;
  const found = lines.slice(start, start + search.length).map(({ text }) => text);
  const hasTabs = (texts: readonly string[]) => texts.some((text) => indentOf(text).includes('\t'));
  if (hasTabs(found) === hasTabs(search)) return undefined;
  const kind = hasTabs(found) ? 'tabs' : 'blanks';
  return `SEARCH fits from line ${start + 1} on, but for its indentation: the file has ${kind} there.`;
}

interface Problem {
  code: ErrorCode;
  text: string;
}

function severalPlaces(starts: number[]): string {
  const named = starts.slice(0, 10).map((start) => start + 1);
  const more = starts.length > named.length ? ', …' : '';
  return `SEARCH fits ${starts.length} places (from lines ${named.join(', ')}${more}). Add neighbouring lines until it fits one.`;
}

const LINE_NUMBER = /^\s*\d+\t/;

function notFound(lines: readonly Line[], search: readonly string[], replace: readonly string[]) {
  const hasNumbers = search.every((line) => !line.trim() || LINE_NUMBER.test(line));
  const meant = hasNumbers ? search.map((line) => line.replace(LINE_NUMBER, '')) : search;
  const positions = positionsIn(lines);
  const isStrange = meant.every((line) => !positions.has(line.trim()));
  const said = [isStrange ? 'No line of SEARCH is in the file.' : 'SEARCH is not in the file.'];
  if (hasNumbers) said.push('Leave out the line numbers that Read shows.');
  const done = replace.some((line) => line.trim()) && placesOf(lines, replace, exactly);
  if (done && done[0] !== undefined) {
    said.push(`The lines of REPLACE are there already, from line ${done[0] + 1}.`);
  }
  const start = isStrange ? likestPlace(lines, meant) : nearestPlace(positions, meant);
  if (start === undefined) return said.join(' ');
  const shown = lines.slice(start, start + Math.min(meant.length + 1, MAX_HINT_LINES));
  said.push('The nearest lines are:');
  return `${said.join(' ')}\n${shown.map(({ text }, index) => `${start + index + 1}\t${text}`).join('\n')}`;
}

/** The positions of each line, whatever its indentation. */
function positionsIn(lines: readonly Line[]): ReadonlyMap<string, number[]> {
  const positions = new Map<string, number[]>();
  for (const [index, { text }] of lines.entries()) {
    const key = text.trim();
    if (!key) continue;
    const known = positions.get(key);
    if (known) known.push(index);
    else positions.set(key, [index]);
  }
  return positions;
}

/** The place where most of the searched lines stand in their order. */
function nearestPlace(
  positions: ReadonlyMap<string, number[]>,
  search: readonly string[],
): number | undefined {
  const votes = new Map<number, number>();
  for (const [offset, wanted] of search.entries()) {
    // Lines such as a lone brace say little about the place.
    const places = positions.get(wanted.trim()) ?? [];
    for (const index of places.length > 50 ? [] : places) {
      votes.set(index - offset, (votes.get(index - offset) ?? 0) + 1);
    }
  }
  const best = [...votes].reduce((most, vote) => (vote[1] > most[1] ? vote : most), [0, 0]);
  return best[1] > 0 ? Math.max(0, best[0]) : undefined;
}

const wordsOf = (text: string) => new Set(text.match(/[\p{L}\p{N}_]+/gu));

/** The line with most words of the longest searched one, and at least half of them. */
function likestPlace(lines: readonly Line[], search: readonly string[]): number | undefined {
  const longest = search.reduce((most, line) => (line.length > most.length ? line : most), '');
  const wanted = wordsOf(longest);
  let best = { index: -1, shared: Math.max(1, wanted.size / 2) - 0.5 };
  for (const [index, { text }] of lines.entries()) {
    const shared = [...wordsOf(text)].filter((word) => wanted.has(word)).length;
    if (shared > best.shared) best = { index, shared };
  }
  return best.index < 0 ? undefined : Math.max(0, best.index - search.indexOf(longest));
}

/** A long file has more lines than one call of `push` takes. */
function append(result: Line[], lines: readonly Line[]) {
  for (const line of lines) result.push(line);
}

/** The new lines of a block. What it leaves as it is keeps the file's own form. */
function rewritten(
  old: readonly Line[],
  { search, replace }: EditBlock,
  shift: Shift,
  end: Line['end'],
): Line[] | undefined {
  const result: Line[] = [];
  let at = 0;
  const parts = diffArrays(search, replace, { maxEditLength: MAX_COMPARED_CHANGES }) ?? [
    { removed: true, added: false, value: search },
    { removed: false, added: true, value: replace },
  ];
  for (const part of parts) {
    if (part.removed) {
      at += part.value.length;
    } else if (part.added) {
      for (const line of part.value) {
        const text = shifted(line, shift);
        if (text === undefined) return undefined;
        result.push({ text, end });
      }
    } else {
      append(result, old.slice(at, at + part.value.length));
      at += part.value.length;
    }
  }
  return result;
}

/**
 * Changes a text by whole lines. Every block speaks of the text as it was before, and either all
 * of them are applied or none: a `CodedError` then says what is wrong with each.
 */
export function applyEdits(text: string, blocks: readonly EditBlock[]): EditOutcome {
  const lines = splitLines(text);
  const end = usualLineEnd(lines);
  const warnings: string[] = [];
  const problems: Problem[] = [];
  const changes: { start: number; until: number; lines: Line[] }[] = [];

  for (const [index, block] of blocks.entries()) {
    const name = blocks.length > 1 ? `Block ${index + 1}: ` : '';
    const refuse = (problem: Problem) =>
      problems.push({ code: problem.code, text: name + problem.text });
    const match = findBlock(lines, block);
    if ('code' in match) {
      refuse(match);
      continue;
    }
    const { start, shift } = match;
    const until = start + block.search.length;
    const replacement = rewritten(lines.slice(start, until), block, shift, end);
    if (!replacement) {
      refuse({
        code: 'EDIT_REPAIR_AMBIGUOUS',
        text: `SEARCH fits line ${start + 1} only with less indentation, and REPLACE can't be moved alike. Copy the lines exactly.`,
      });
      continue;
    }
    if ('remove' in shift || shift.add) {
      warnings.push(`${name}The indentation was adjusted to that of line ${start + 1}.`);
    }
    changes.push({ start, until, lines: replacement });
  }

  changes.sort((one, other) => one.start - other.start);
  const overlap = changes.find((change, index) => change.start < (changes[index - 1]?.until ?? 0));
  if (overlap) {
    problems.push({
      code: 'EDIT_RANGE_INVALID',
      text: `Two blocks change line ${overlap.start + 1}. Make them one.`,
    });
  }
  if (problems[0]) {
    const said = problems.map((problem) => problem.text).join('\n');
    throw new CodedError(problems[0].code, `Nothing was changed. ${said}`);
  }

  const result: Line[] = [];
  let at = 0;
  for (const change of changes) {
    append(result, lines.slice(at, change.start));
    append(result, change.lines);
    at = change.until;
  }
  append(result, lines.slice(at));
  return { text: joinLines(result, lines), warnings };
}
