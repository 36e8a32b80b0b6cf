/*
 * Builds the tool that searches the lines of files for a regular expression. A run settles the
 * folder and targets, gets arguments and a filter from `scopeOf`, and hands them to a collector
 * that gives `search` a callback for each line of output. Asked for paths only, it answers the
 * files that match; otherwise it gathers lines. When those pass a limit, a second search counts
 * matches for each file: with several files the answer is these counts, with one file it is the
 * lines gathered so far.
 */
import { basename, dirname } from 'node:path';
import * as z from 'zod';
import { requireRegularFile } from '#node/files';
import type { ToolResultDetails } from '#shared/host';
import { locate, type Place } from '../files/places.ts';
import { createTool, pathArgument, type Tool, type ToolOutput, wholeNumber } from '../tool.ts';
import { labelWithin } from './folder.ts';
import { patternWithin, scopeOf, search } from './ripgrep.ts';

const MAX_LINES = 400;
const MAX_CHARS = 40_000;
const MAX_LINE_CHARS = 400;
const MAX_FILES = 500;
/** Of a search that matches too much. */
const MAX_COUNTED_FILES = 40;

interface FoundLine {
  number: number;
  text: string;
  /** False for a line that only stands near a match. */
  isMatch: boolean;
}

/** "path NUL number : text"; a line near a match has a hyphen for the colon. */
function parseLine(line: string): { file: string; found: FoundLine } | undefined {
  const [, file, number, sign, text] = /^([^\0]*)\0(\d+)([:-])(.*)$/s.exec(line) ?? [];
  if (file === undefined || text === undefined) return undefined;
  return { file, found: { number: Number(number), text, isMatch: sign === ':' } };
}

/** Lines that don't follow one another are told apart by a row of dashes. */
const printed = (lines: readonly FoundLine[]) =>
  lines.flatMap(({ number, text, isMatch }, index) => {
    // The first line is compared with its own number, so no dashes ever stand before it.
    const before = lines[index - 1]?.number ?? number;
    const line = `${number}${isMatch ? ':' : '-'}${text}`;
    const isApart = number > before + 1 && lines.some((other) => !other.isMatch);
    return isApart ? ['--', line] : [line];
  });

/**
 * The matching lines of each file. Files are searched side by side, so when there are too many lines
 * it is chance which files they are from, unless there is only one.
 */
async function findLines(
  folder: string,
  args: readonly string[],
  includes: (file: string) => boolean,
  signal: AbortSignal,
) {
  const files = new Map<string, FoundLine[]>();
  let lines = 0;
  let chars = 0;
  const onLine = (line: string) => {
    const parsed = parseLine(line);
    if (!parsed || !includes(parsed.file)) return true;
    lines += 1;
    chars += line.length;
    // The line that passes a limit is counted but not kept. So 400 lines are a complete answer,
    // and the 401st ends the search and leaves the counters above the limit, which is how
    // `truncated` is known afterwards.
    if (lines > MAX_LINES || chars > MAX_CHARS) return false;
    const found = files.get(parsed.file) ?? [];
    files.set(parsed.file, found);
    found.push(parsed.found);
    return true;
  };
  const form = ['--null', '--with-filename', '--no-heading', '--line-number'];
  // With the preview, ripgrep shows the beginning of a line that is too long; without it, the text
  // would be left out.
  const width = [`--max-columns=${MAX_LINE_CHARS}`, '--max-columns-preview'];
  await search(folder, [...form, ...width, ...args], onLine, signal);
  const truncated = lines > MAX_LINES || chars > MAX_CHARS;
  return { truncated, files: [...files].sort(([one], [other]) => (one < other ? -1 : 1)) };
}

/** How many lines match in each file, the most first. */
async function countLines(
  folder: string,
  args: readonly string[],
  includes: (file: string) => boolean,
  signal: AbortSignal,
) {
  const counts: { file: string; count: number }[] = [];
  const onLine = (line: string) => {
    // Here a row is the path, NUL and the number of matching lines, with no line number or text.
    const [file = '', count] = line.split('\0');
    if (includes(file)) counts.push({ file, count: Number(count) });
    return true;
  };
  await search(folder, ['--count', '--null', '--with-filename', ...args], onLine, signal);
  return counts.sort((one, other) => other.count - one.count || (one.file < other.file ? -1 : 1));
}

async function findFilesWith(
  folder: string,
  args: readonly string[],
  includes: (file: string) => boolean,
  signal: AbortSignal,
) {
  const files: string[] = [];
  const onLine = (file: string) => {
    if (includes(file)) files.push(file);
    return true;
  };
  await search(folder, ['--files-with-matches', ...args], onLine, signal);
  return files.sort();
}

/** A search in one file runs in the file's folder. */
async function targetOf(place: Place): Promise<{ base: Place; targets: string[] }> {
  // The leading `./` also keeps a file named `-` from being read as standard input. `base` takes
  // over everything else of the place, `isFolder` included, so ask `place` and not `base` whether
  // a folder was named. For `src/a.ts` the label becomes `src`, and `labelWithin` joins both
  // again.
  if (place.isFolder) return { base: place, targets: ['./'] };
  await requireRegularFile(place.path);
  const base = { ...place, path: dirname(place.path), label: dirname(place.label) };
  return { base, targets: [`./${basename(place.path)}`] };
}

const NARROWER = 'Use a narrower pattern, folder or file name.';

/** Names the files with the most matches, in place of an incomplete list of lines. */
function tooMany(
  found: readonly { file: string; count: number }[],
  label: (file: string) => string,
  about: ToolResultDetails,
  context: number | undefined,
): ToolOutput {
  // The sum covers all files found, though at most 40 of them are listed, so the first sentence of
  // the answer stays true when the list is cut.
  const lines = found.reduce((sum, { count }) => sum + count, 0);
  const counts = found
    .slice(0, MAX_COUNTED_FILES)
    .map(({ file, count }) => ({ path: label(file), count }));
  const much = context ? 'too much to show with their `context`' : 'too many to show';
  const where = counts.length < found.length ? 'Most are in:' : 'They are in:';
  return {
    content: [
      `${lines} lines in ${found.length} files match, ${much}. ${where}`,
      ...counts.map(({ path, count }) => `${count}\t${path}`),
      'Search again in one of them, or with a narrower pattern.',
    ].join('\n'),
    details: { ...about, counts, count: lines, truncated: true },
  };
}

export const createGrep = (): Tool =>
  createTool({
    name: 'Grep',
    describe: () =>
      [
        'Searches the lines of text files for a regular expression, in the folder and all folders below it.',
        'Answers the lines under the path of their file, each after its number. Files that .gitignore names are left out, unless `path` names their folder.',
        'The expressions have neither look-around nor back-references. Escape brackets, braces, dots and parentheses that stand for themselves.',
      ].join('\n'),
    arguments: z.object({
      pattern: z.string().min(1).describe('The regular expression, such as "function \\w+\\(".'),
      path: pathArgument('The folder or file to search. Default: the project folder.').default('.'),
      glob: z
        .string()
        .trim()
        .min(1)
        .optional()
        .describe('Search only files that fit this pattern, such as "*.ts" or "src/**/*.css".'),
      ignoreCase: z.boolean().optional().describe('Let capital and small letters be the same.'),
      context: wholeNumber(0, 20)
        .optional()
        .describe('How many lines to show before and after each match.'),
      filesOnly: z.boolean().optional().describe('Answer only the paths of the files that match.'),
    }),

    async prepare({ pattern, path, glob, ignoreCase, context, filesOnly }, { session }) {
      const place = await locate(session, path);
      return {
        access: { kind: 'read', place },
        async run(signal) {
          const { base, targets } = await targetOf(place);
          // A glob counts only for a folder; with a single file it is dropped.
          const fitting = place.isFolder && glob ? patternWithin(place, session, glob) : undefined;
          const { args, includes } = await scopeOf(base, fitting, signal);
          // `--regexp` takes the next argument as the pattern even if it begins with a hyphen, and
          // `--` does the same for the targets.
          const options = [
            ...args,
            ...(ignoreCase ? ['--ignore-case'] : []),
            '--regexp',
            pattern,
            '--',
            ...targets,
          ];
          // Results begin with `./` because the targets do, but the filter from `scopeOf` knows
          // files without it. Unless it is removed, a search with a glob would find nothing.
          const plain = (file: string) => file.replace(/^\.\//, '');
          const isIncluded = (file: string) => includes(plain(file));
          const label = (file: string) => labelWithin(base, plain(file));
          const about = { path: place.label, root: place.root };

          if (filesOnly) {
            const found = await findFilesWith(base.path, options, isIncluded, signal);
            const files = found.slice(0, MAX_FILES).map(label);
            const left = found.length - files.length;
            const said = left > 0 ? [...files, `(${left} more. ${NARROWER})`] : files;
            return {
              content: said.join('\n') || 'No file matches.',
              details: { ...about, files, count: found.length, truncated: left > 0 },
            };
          }
          // A context of 0 is the same as none. `options` itself stays without context for the
          // count below.
          const around = context ? [`--context=${context}`, ...options] : options;
          const { files, truncated } = await findLines(base.path, around, isIncluded, signal);
          if (truncated) {
            // The first search stopped early, so it can't tell how many files match. This one runs
            // to its end.
            const found = await countLines(base.path, options, isIncluded, signal);
            if (found.length > 1) return tooMany(found, label, about, context);
          }
          // Lines of context appear in the text but not in `matches`, so `count` is the number of
          // matching lines shown, not of all there are when the answer is cut.
          const matches = files.flatMap(([file, lines]) =>
            lines
              .filter(({ isMatch }) => isMatch)
              .map(({ number, text }) => ({ path: label(file), line: number, text })),
          );
          const said = files.map(([file, lines]) => [label(file), ...printed(lines)].join('\n'));
          if (truncated) said.push('(More lines follow that match. Use a narrower pattern.)');
          return {
            content: said.join('\n\n') || 'No line matches.',
            details: { ...about, matches, count: matches.length, truncated },
          };
        },
      };
    },
  });
