/*
 * Builds the tool that writes a whole text file. `prepare` locates the path, refuses device names
 * and, where reading is free, tries the write out on the present content so that errors come
 * early. `run` then hands the change to `changeFile`. Both use the same `text` function, which
 * ties the check of what the agent has read in `KnownFiles` to the making of the new text.
 */
import * as z from 'zod';
import { CodedError } from '#shared/errors';
import { isDeviceName } from '#shared/files';
import { splitLines, usualLineEnd } from '../edit/lines.ts';
import { type Caller, createTool, pathArgument, type Tool } from '../tool.ts';
import type { ChangeFile } from './changes.ts';
import type { KnownFiles } from './known-files.ts';
import { locate, type Place } from './places.ts';
import { readToChange, type TextFile } from './text-file.ts';

/** Refuses to write over content that the agent has not seen. */
function checkKnown(known: KnownFiles, caller: Caller, place: Place, earlier: TextFile) {
  // An empty file holds nothing that could be lost, so it needs no earlier read.
  if (earlier.bytes.length === 0) return;
  const knowledge = known.knowledge(caller, place.path, earlier.bytes);
  if (knowledge === 'outdated') {
    throw new CodedError(
      'EDIT_TAG_MISMATCH',
      `${place.label} has changed since you read it. Read it again, then write it with those changes kept.`,
    );
  }
  if (knowledge === 'partial') {
    throw new CodedError(
      'EDIT_LINES_UNSEEN',
      `${place.label} exists, and you have not seen all of it. Read it first, or change a part of it with Edit.`,
    );
  }
}

/** Refuses names that Windows takes for devices: nobody could open or delete such a file again. */
function refuseDeviceName({ path }: Place) {
  // Every part of the path is tested, folders included, so `C:\work\nul\a.txt` is refused for its
  // `nul`.
  const name = process.platform === 'win32' && path.split(/[\\/]/).find(isDeviceName);
  if (!name) return;
  const message = `Windows takes "${name}" for a device and not for a file. Choose another name.`;
  throw new CodedError('INVALID_ARGUMENT', message);
}

/** Gives the new text the line breaks that the file has. */
function withLineEndsOf(earlier: TextFile | undefined, content: string): string {
  // A new file keeps the line breaks of `content` as given. The optional `\r` in the pattern keeps
  // a break that is already `\r\n` from getting a second one.
  const isWindows = earlier && usualLineEnd(splitLines(earlier.text)) === '\r\n';
  return isWindows ? content.replace(/\r?\n/g, '\r\n') : content;
}

export const createWrite = (known: KnownFiles, changeFile: ChangeFile): Tool =>
  createTool({
    name: 'Write',
    describe: () =>
      [
        'Writes a whole text file: a new one, with the folders it needs, or in place of what a file holds.',
        'A file that exists must have been read first. To change parts of a file, use Edit: it is shorter and safer.',
      ].join('\n'),
    arguments: z.object({
      path: pathArgument('The file, relative to the project folder or absolute.'),
      content: z.string().describe('All that the file will hold.'),
    }),

    async prepare({ path, content }, caller) {
      const place = await locate(caller.session, path);
      refuseDeviceName(place);
      // The content to be replaced is passed in and not remembered, so the check applies to
      // whatever bytes the caller has just read.
      const text = (earlier: TextFile | undefined) => {
        if (earlier) checkKnown(known, caller, place, earlier);
        return withLineEndsOf(earlier, content);
      };
      // Stays undefined for a place that may not be read without asking: whether a file exists
      // there is not looked up here.
      let effect: 'makes' | 'replaces' | undefined;
      // A write that can't be done fails before the user is asked.
      if (place.freeToRead) {
        const earlier = await readToChange(place);
        // Called for its errors alone; the text it returns is dropped.
        text(earlier);
        effect = earlier ? 'replaces' : 'makes';
      }

      return {
        access: { kind: 'write', place, effect },
        async run(signal) {
          const change = { operation: 'write', text } as const;
          // `text` goes along as a function, not as the result worked out in `prepare`, since the
          // file may have changed while the user was asked.
          const { changed, details } = await changeFile(caller, place, change, signal);
          const said = changed
            ? `Wrote ${place.label} (${details.bytes} bytes).`
            : `${place.label} holds exactly this already.`;
          return { content: said, details };
        },
      };
    },
  });
