/*
 * Offers three sorts of instruction text as things under one kind of key: a file on disk, a
 * template kept in two settings rows, and the instructions of project groups. `look` turns a key
 * into its standing, `read` does so for each key that can exist here, and `write` carries a wanted
 * state back to the place the key stands for. The file needs the most care, as others may be
 * writing it: a replacement is given the text that was last seen, so that the two can be compared.
 */
import { realpath, rm, stat } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { onceReleased } from '#shared/files';
import type { Core } from '../../core.ts';
import type { ProjectGroups } from '../../projects/groups.ts';
import type { ReplaceUnchanged } from '../../tools/files/replace.ts';
import type { Members } from '../record.ts';
import { settingRows } from './application.ts';
import { isSomethingAt, missingFrom, nameOfFolder, readShared } from './places.ts';
import type { ProjectIds } from './projects.ts';
import {
  AWAY,
  beginningOf,
  type FiledThings,
  found,
  MISSING,
  type Standing,
  UNREADABLE,
} from './things.ts';

const PREFIX = 'instructions:';
const GLOBAL = `${PREFIX}global`;
const TEMPLATE = `${PREFIX}template`;
const MAX_BYTES = 512 * 1024;
/** A file that stays empty for so long was left so. */
const WRITING_MS = 60_000;

/** The user's standing instructions. A project's own file stays with the project. */
export function instructionThings(
  { database }: Core,
  {
    ids,
    groups,
    file,
    replaceUnchanged,
  }: { ids: ProjectIds; groups: ProjectGroups; file: string; replaceUnchanged: ReplaceUnchanged },
): FiledThings {
  const settings = settingRows(database);
  const idOf = (key: string) => key.slice(PREFIX.length);

  async function lookAtFile(): Promise<Standing> {
    // A link that leads nowhere still counts as something, so it ends as closed and not as
    // missing.
    if (!isSomethingAt(file)) return missingFrom(dirname(file));
    const read = await readShared(file, MAX_BYTES);
    if ('why' in read) return { is: 'closed', why: read.why };
    if (!read.text) {
      // Emptied 20 seconds ago, the file is UNREADABLE for now; after 90 seconds it counts as
      // missing.
      const { mtimeMs } = await stat(file);
      // Whoever writes it anew empties it first.
      return Date.now() - mtimeMs < WRITING_MS ? UNREADABLE : missingFrom(dirname(file));
    }
    return found({ text: read.text }, nameOfFolder(dirname(file)));
  }

  async function writeFile(text: string, now: Standing): Promise<void> {
    // An empty file was not `here`, so the text expected in it is the empty one. `null` is for a
    // path where nothing lies at all.
    const before = now.is === 'here' ? String(now.members.text) : '';
    // A link is followed first, so that the file behind it is replaced and the link stays.
    const path = isSomethingAt(file) ? await realpath(file) : undefined;
    await replaceUnchanged(path ?? file, path ? Buffer.from(before) : null, Buffer.from(text));
  }

  function template(): Members | undefined {
    const isOwn = settings.read('promptEnhancementCustomTemplate');
    const text = settings.read('promptEnhancementUserTemplate');
    // Either row alone is enough, and the members then name just that one.
    if (isOwn === undefined && text === undefined) return undefined;
    return { ...(isOwn !== undefined && { isOwn }), ...(text !== undefined && { text }) };
  }

  function ofGroup(groupId: string): Members | undefined {
    const { content } = groups.handlers['project.group.instructions.get']({ groupId });
    return content ? { text: content } : undefined;
  }

  async function look(key: string): Promise<Standing> {
    if (key === GLOBAL) return lookAtFile();
    if (key === TEMPLATE) return found(template());
    const group = ids.find(idOf(key))?.group;
    return group ? found(ofGroup(group)) : MISSING;
  }

  return {
    label: (key, { text = '' }) =>
      key === GLOBAL ? basename(file) : (ids.find(idOf(key))?.name ?? beginningOf(String(text))),
    place: () => nameOfFolder(dirname(file)),
    // Only a project of several folders has instructions of its own here.
    lacks(key) {
      // `undefined` means that nothing is lacking. An unknown project is named by its id, while a
      // known one of a single folder gives an empty object, as there is no project to name.
      if (key === GLOBAL || key === TEMPLATE) return undefined;
      const bound = ids.find(idOf(key));
      if (!bound) return { project: idOf(key) };
      return bound.group ? undefined : {};
    },
    async read() {
      const grouped = ids.list().flatMap(({ id, group }) => (group ? PREFIX + id : []));
      const all = [GLOBAL, TEMPLATE, ...grouped];
      const standings = await Promise.all(all.map(look));
      return all.flatMap((key, index): [string, Standing][] => {
        // `Promise.all` keeps the order of `all`, so the index leads from a key to its standing.
        const standing = standings[index] ?? AWAY;
        return standing.is === 'here' || standing.is === 'closed' ? [[key, standing]] : [];
      });
    },
    look,
    async write(key, wanted, now) {
      const text = typeof wanted?.text === 'string' ? wanted.text : undefined;
      // An empty text fails this test as well, so it removes the file just as a missing `wanted`
      // does.
      if (key === GLOBAL && text) return writeFile(text, now);
      if (key === GLOBAL) return onceReleased(() => rm(file, { force: true }));
      if (key === TEMPLATE) {
        settings.write('promptEnhancementCustomTemplate', wanted?.isOwn);
        settings.write('promptEnhancementUserTemplate', text);
        return;
      }
      // A project that is unknown here or has one folder is passed over in silence.
      const groupId = ids.find(idOf(key))?.group;
      if (!groupId) return;
      groups.handlers['project.group.instructions.set']({ groupId, content: text ?? '' });
    },
  };
}
