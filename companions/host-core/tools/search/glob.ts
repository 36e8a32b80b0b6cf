/*
 * Builds the tool that finds the files below a folder whose paths fit a pattern. `prepare` locates
 * the folder and states the read access, and the search itself waits for `run`. There the pattern
 * is brought into the folder's own terms, `findFiles` returns the whole sorted list, and the
 * answer names its beginning.
 */
import * as z from 'zod';
import { locate } from '../files/places.ts';
import { createTool, pathArgument, type Tool } from '../tool.ts';
import { checkFolder, labelWithin } from './folder.ts';
import { findFiles, patternWithin } from './ripgrep.ts';

const MAX_FILES = 500;

export const createGlob = (): Tool =>
  createTool({
    name: 'Glob',
    describe: () =>
      [
        'Finds files by their names and paths, in the folder and all folders below it.',
        'Files that .gitignore names are left out. To search what files hold, use Grep.',
      ].join('\n'),
    arguments: z.object({
      pattern: z
        .string()
        .trim()
        .min(1)
        .describe(
          'A pattern such as "*.ts" (anywhere), "src/**/*.test.ts" or "**/{package,tsconfig}.json". One with a slash starts at `path`.',
        ),
      path: pathArgument('The folder to search. Default: the project folder.').default('.'),
    }),

    async prepare({ pattern, path }, { session }) {
      const place = await locate(session, path);
      return {
        access: { kind: 'read', place },
        async run(signal) {
          await checkFolder(place);
          const found = await findFiles(place, patternWithin(place, session, pattern), signal);
          // The cut comes after the sorting, so the first names in order stay. With 620 files
          // found, 500 are named and the last line speaks of 120 more, while `count` remains 620.
          const files = found.slice(0, MAX_FILES).map((file) => labelWithin(place, file));
          const truncated = files.length < found.length;
          const rest = truncated
            ? [`(${found.length - files.length} more. Use a narrower pattern or folder.)`]
            : [];
          return {
            content: [...files, ...rest].join('\n') || 'No file fits.',
            details: { path: place.label, root: place.root, files, count: found.length, truncated },
          };
        },
      };
    },
  });
