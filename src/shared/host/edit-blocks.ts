import { CodedError } from '#shared/errors';

/** One change: these whole lines of the file become those. */
export interface EditBlock {
  search: string[];
  replace: string[];
}

const OPENING = /^(<{7,}) ?SEARCH$/;
const CLOSING = /^(>{7,}) ?REPLACE$/;

const EXAMPLE = ['<<<<<<< SEARCH', 'lines as they are', '=======', 'lines as they become'].join(
  '\n',
);

const unreadable = (line: number, problem: string) =>
  new CodedError(
    'EDIT_PARSE_FAILED',
    `Line ${line} of \`ops\`: ${problem} Nothing was changed. Each change looks like this:\n${EXAMPLE}\n>>>>>>> REPLACE`,
  );

/**
 * Reads the text that describes a file's changes. A block's three markers have the same length, so
 * that longer ones can carry lines that look like markers themselves. Whatever could be read in
 * two ways is refused.
 */
export function parseEditBlocks(ops: string): EditBlock[] {
  const blocks: EditBlock[] = [];
  let block: EditBlock | undefined;
  let part: string[] | undefined;
  let length = 0;

  const lines = ops.split(/\r?\n/);
  lines.forEach((line, index) => {
    const text = line.trimEnd();
    const opening = OPENING.exec(text)?.[1];
    const closing = CLOSING.exec(text)?.[1];
    const longer = () =>
      `If the file's own lines look like markers, write all three markers of this block with ${length + 2} characters.`;

    if (!block || !part) {
      if (opening) {
        length = opening.length;
        part = [];
        block = { search: part, replace: [] };
      } else if (text && !text.startsWith('```')) {
        throw unreadable(index + 1, 'A line stands outside of any block.');
      }
    } else if (opening?.length === length) {
      throw unreadable(index + 1, `A block begins before the last one ended. ${longer()}`);
    } else if (text === '='.repeat(length)) {
      if (part === block.replace) {
        throw unreadable(index + 1, `A block has two dividing lines. ${longer()}`);
      }
      part = block.replace;
    } else if (closing?.length === length) {
      if (part === block.search) {
        throw unreadable(index + 1, 'The block has no dividing line of equals signs.');
      }
      blocks.push(block);
      block = undefined;
    } else {
      part.push(line);
    }
  });

  if (block) throw unreadable(lines.length, 'The last block has no end.');
  if (blocks.length === 0) throw unreadable(1, 'There is no block.');
  return blocks;
}
