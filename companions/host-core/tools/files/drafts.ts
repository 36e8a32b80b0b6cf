import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { removeLeftover } from '#node/files';
import { messageOf } from '#shared/errors';

/**
 * Names for the new contents of files, which lie beside them until they are whole. A draft that was
 * left by a crash is removed at the next start, or the agent would commit it one day.
 */
export interface Drafts {
  /** Names a draft for the new content of a file. */
  begin(file: string): string;
  /** Removes the draft, unless it has taken the place of its file. */
  end(draft: string): Promise<void>;
}

const nameOf = (id: string) => `.${id}.tmp`;

/** Each draft has a note in the folder, called like the draft, that says where it lies. */
export function createDrafts(folder: string): Drafts {
  for (const id of existsSync(folder) ? readdirSync(folder) : []) {
    const note = join(folder, id);
    const draft = readFileSync(note, 'utf8');
    const removed = basename(draft) === nameOf(id) ? rm(draft, { force: true }) : Promise.resolve();
    removed
      .then(() => rm(note, { force: true }))
      .catch((error) => console.error(`warning: a draft was left: ${messageOf(error)}`));
  }

  return {
    begin(file) {
      const id = randomUUID();
      const draft = join(dirname(file), nameOf(id));
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, id), draft);
      return draft;
    },
    async end(draft) {
      const note = join(folder, basename(draft).slice(1, -'.tmp'.length));
      // One that another program holds open goes at the next start, by its note.
      if (await removeLeftover(draft)) await removeLeftover(note);
    },
  };
}
