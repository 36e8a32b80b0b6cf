/*
 * Builds the tool that shows a file to the model as numbered lines or as a picture. `prepare`
 * finds the place and states the access needed, while the bytes are read in `run`. There the text
 * is split, narrowed by `offset` and `limit`, and cut to size by `page`. What was shown is noted
 * in the shared `KnownFiles`, on which the right to write over a file later depends.
 */
import * as z from 'zod';
import { pictureType } from '#shared/media';
import { cutText } from '#shared/values';
import { createTool, pathArgument, type Tool, wholeNumber } from '../tool.ts';
import type { KnownFiles } from './known-files.ts';
import { pictureOf } from './picture.ts';
import { locate } from './places.ts';
import { readWholeFile, textOf } from './text-file.ts';

const MAX_LINES = 2000;
const MAX_LINE_CHARS = 2000;
const MAX_CHARS = 60_000;

/** The lines of a text; the line break at its end doesn't begin another one. */
function linesOf(text: string): string[] {
  // An empty text splits into one empty string, which is dropped as well, so an empty file has no
  // lines.
  const lines = text.split(/\r?\n/);
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

/** As many of the lines as one answer can hold, long ones cut. */
function page(lines: string[]) {
  const shown: string[] = [];
  let chars = 0;
  let cut = false;
  for (const line of lines.slice(0, MAX_LINES)) {
    const start = cutText(line, MAX_LINE_CHARS);
    const rest = line.length - start.length;
    const text = rest > 0 ? `${start}… [${rest} more characters]` : line;
    // The 1 is for the line break. Lines of 1,999 characters thus count 2,000 each: 30 of them
    // fill the 60,000, and the 31st is left out.
    chars += text.length + 1;
    if (chars > MAX_CHARS && shown.length > 0) break;
    cut ||= rest > 0;
    shown.push(text);
  }
  return { shown, cut: cut || shown.length < lines.length };
}

export const createRead = (known: KnownFiles): Tool =>
  createTool({
    name: 'Read',
    describe: () =>
      [
        'Reads a text file or, if you can see, a picture. Each line is shown as its number, a tab and the line itself; number and tab are no part of the file.',
        `One call shows up to ${MAX_LINES} lines. For the rest of a long file, or for a place that a search found, pass \`offset\` and \`limit\`.`,
        'Read a file before you change it. To see what is in a folder, use Glob.',
      ].join('\n'),
    arguments: z.object({
      path: pathArgument('The file, relative to the project folder or absolute.'),
      offset: wholeNumber(0, 1e9).optional().describe('Number of the first line to show.'),
      limit: wholeNumber(1, 1e9).optional().describe('How many lines to show at most.'),
    }),

    async prepare({ path, offset, limit = Number.POSITIVE_INFINITY }, caller) {
      const { session, supportsVision } = caller;
      const place = await locate(session, path);
      // `offset` counts from 1 and `first` from 0; offsets 0 and 1 both start at the top.
      const first = Math.max(0, (offset ?? 1) - 1);
      return {
        access: { kind: 'read', place },
        async run() {
          const bytes = await readWholeFile(place);
          const about = { path: place.label, root: place.root, fileBytes: bytes.length };
          const mimeType = supportsVision && pictureType(bytes);
          if (mimeType) {
            return {
              content: `${place.label} is a picture (${mimeType}, ${bytes.length} bytes).`,
              pictures: [pictureOf(place, mimeType, bytes)],
              details: about,
            };
          }
          const lines = linesOf(textOf(place, bytes).text);
          const { shown, cut } = page(lines.slice(first, first + limit));
          const end = first + shown.length;
          // The whole file counts as seen only from its first line to its last with none
          // shortened. The fingerprint covers all bytes even after a partial look, so a later
          // change still shows.
          known.note(caller, place.path, bytes, first === 0 && end === lines.length && !cut);

          const answer = shown.map((line, index) => `${first + index + 1}\t${line}`);
          if (lines.length === 0) answer.push('(The file is empty.)');
          else if (shown.length === 0) answer.push(`(The file has only ${lines.length} lines.)`);
          else if (end < lines.length) {
            // A call that asked for these lines alone needs no hint at the next ones.
            const next = shown.length === limit ? '' : ` Go on with offset ${end + 1}.`;
            answer.push(`(Lines ${first + 1} to ${end} of ${lines.length}.${next})`);
          }
          // Unlike the argument, `offset` counts from 0 here. `truncated` tells of cuts made by
          // `page`, not of lines that `limit` left out.
          return {
            content: answer.join('\n'),
            details: {
              ...about,
              content: shown.join('\n'),
              offset: first,
              lineCount: shown.length,
              truncated: cut,
            },
          };
        },
      };
    },
  });
