/*
 * Builds the tool that lists the entries of a single folder. A run reads the folder, takes out
 * hidden entries and the `.git` folder, sorts the names and then sets aside those that .gitignore
 * names. The answer shows the first of the rest and ends with how many were cut and how many
 * ignored.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import * as z from 'zod';
import { locate } from '../files/places.ts';
import { createTool, pathArgument, type Tool } from '../tool.ts';
import { checkFolder, labelWithin } from './folder.ts';
import { ignoredIn } from './gitignore.ts';

const MAX_ENTRIES = 500;

export const createList = (): Tool =>
  createTool({
    name: 'List',
    describe: () =>
      [
        'Lists what is in one folder; the names of folders end in a slash.',
        'Entries that .gitignore names are only counted. To find files in the folders below, use Glob.',
      ].join('\n'),
    arguments: z.object({
      path: pathArgument('The folder. Default: the project folder.').default('.'),
    }),

    async prepare({ path }, { session }) {
      const place = await locate(session, path);
      return {
        access: { kind: 'read', place },
        async run() {
          await checkFolder(place);
          const entries = await readdir(place.path, { withFileTypes: true });
          // The slash must be there before `isIgnored` runs, which tells folders by it. A `.git`
          // that is a file has none and stays in the list.
          const names = entries
            .filter(({ name }) => !place.hidden.includes(join(place.path, name)))
            .map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name))
            .filter((name) => name !== '.git/')
            .sort();
          const isIgnored = await ignoredIn(place.path);
          const visible = names.filter((name) => !isIgnored(name));
          const shown = visible.slice(0, MAX_ENTRIES);

          const said = [...shown];
          const [next] = visible.slice(shown.length);
          // The first name left out gives the example: if it is `src/`, the pattern is `/s*`.
          // Spreading the string keeps a character of two code units whole.
          if (next) {
            const pattern = `/${[...next][0]}*`;
            said.push(
              `(${visible.length - shown.length} more. Glob finds them, with a pattern such as "${pattern}".)`,
            );
          }
          // Hidden entries were gone before `names` was made, so this number doesn't reveal them.
          if (visible.length < names.length) {
            said.push(`(${names.length - visible.length} ignored by .gitignore.)`);
          }
          return {
            content: said.join('\n') || 'The folder is empty.',
            details: {
              path: place.label,
              root: place.root,
              files: shown.map((name) => labelWithin(place, name)),
              count: visible.length,
              truncated: shown.length < visible.length,
            },
          };
        },
      };
    },
  });
