/*
 * Builds the tool that changes parts of a file by SEARCH and REPLACE blocks. A call first parses
 * its blocks and locates the file, and tries the edit at once where the place is free to read.
 * `run` then applies the same blocks again, through `changeFile`, to the text that the file has by
 * then. The result of the trial is thrown away, so a change made in between is not overwritten
 * with older text.
 */
import * as z from 'zod';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import { parseEditBlocks } from '#shared/host';
import type { ChangeFile } from '../files/changes.ts';
import type { KnownFiles } from '../files/known-files.ts';
import { locate } from '../files/places.ts';
import { readToChange, type TextFile } from '../files/text-file.ts';
import { createTool, pathArgument, type Tool } from '../tool.ts';
import { applyEdits, type EditOutcome } from './apply.ts';

/**
 * The model learns the form of `ops` from this text, so it has to change together with the rules
 * of `parseEditBlocks` and `applyEdits`.
 */
const DESCRIPTION = `Changes parts of a text file. \`ops\` holds one block for each change:

<<<<<<< SEARCH
lines of the file as they are now
=======
lines that take their place
>>>>>>> REPLACE

- SEARCH is made of whole lines, copied exactly from the file with their indentation, without the line numbers that Read shows.
- It must fit one place only: add neighbouring lines where the same lines occur more than once. Keep it short otherwise.
- To insert, repeat a neighbouring line in REPLACE. To delete, leave REPLACE empty.
- Every SEARCH refers to the file as it was before the call. Blocks must not overlap. If one of them fails, nothing is changed.
- Where the file's own lines look like these markers, as in a merge conflict, write all three markers of the block longer: <<<<<<<<< SEARCH, =========, >>>>>>>>> REPLACE.`;

export const createEdit = (known: KnownFiles, changeFile: ChangeFile): Tool =>
  createTool({
    name: 'Edit',
    describe: () => DESCRIPTION,
    arguments: z.object({
      path: pathArgument('The file, relative to the project folder or absolute.'),
      ops: z.string().describe('The blocks, in the form that the description shows.'),
    }),

    // Malformed blocks fail before the path is even looked up. For a place that is not free to
    // read the trial is left out, and the file is first read in `run`.
    async prepare({ path, ops }, caller) {
      const blocks = parseEditBlocks(ops);
      const place = await locate(caller.session, path);
      const apply = (earlier: TextFile) => {
        try {
          return applyEdits(earlier.text, blocks);
        } catch (error) {
          // If the file is still as the caller knew it, the fault lies in the blocks and the error
          // passes unaltered. Otherwise the reason is added below the message, and the code stays
          // the same.
          if (!known.hasChanged(caller, place.path, earlier.bytes)) throw error;
          const why = 'The file has changed since you read it.';
          throw new CodedError(stableCode(error), `${messageOf(error)}\n${why}`);
        }
      };
      // Throws for a missing file and for an edit without effect. In `run` this happens inside
      // `changeFile` before anything is written, so the file stays untouched.
      const edited = (earlier: TextFile | undefined): EditOutcome => {
        if (!earlier) {
          throw new CodedError(
            'NOT_FOUND',
            `${place.label} does not exist. Use Write to make a new file.`,
          );
        }
        const outcome = apply(earlier);
        if (outcome.text !== earlier.text) return outcome;
        throw new CodedError(
          'EDIT_NO_CHANGE',
          `${place.label} stays as it is: REPLACE says the same as SEARCH.`,
        );
      };
      // An edit that can't be made fails before the user is asked.
      if (place.freeToRead) edited(await readToChange(place));

      return {
        access: { kind: 'write', place },
        async run(signal) {
          // `changeFile` hands back no warnings, so the callback leaves them here while it
          // computes the text; they are read after the await.
          let warnings: string[] = [];
          const text = (earlier: TextFile | undefined) => {
            const outcome = edited(earlier);
            warnings = outcome.warnings;
            return outcome.text;
          };
          const change = { operation: 'edit', text } as const;
          const { details } = await changeFile(caller, place, change, signal);
          const places = blocks.length === 1 ? 'one place' : `${blocks.length} places`;
          return {
            content: [`Changed ${place.label} in ${places}.`, ...warnings].join('\n'),
            details: {
              ...details,
              replacements: blocks.length,
              ...(warnings.length > 0 && { warnings }),
            },
          };
        },
      };
    },
  });
