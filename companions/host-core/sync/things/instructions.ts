import { statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename } from 'node:path';
import { readRegularFile, replaceFile } from '#node/files';
import type { Core } from '../../core.ts';
import type { ProjectGroups } from '../../projects/groups.ts';
import type { Members } from '../record.ts';
import { settingRows } from './application.ts';
import type { ProjectIds } from './projects.ts';
import { beginningOf, type FiledThings } from './things.ts';

const PREFIX = 'instructions:';
const GLOBAL = `${PREFIX}global`;
const TEMPLATE = `${PREFIX}template`;
const MAX_BYTES = 512 * 1024;

const QUIETLY = { throwIfNoEntry: false } as const;

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT';

/** The user's standing instructions. A project's own file stays with the project. */
export function instructionThings(
  { database }: Core,
  { ids, groups, file }: { ids: ProjectIds; groups: ProjectGroups; file: string },
): FiledThings {
  const settings = settingRows(database);
  const idOf = (key: string) => key.slice(PREFIX.length);

  async function readFile(): Promise<Members | undefined> {
    const found = await readRegularFile(file, MAX_BYTES).catch((error) => {
      if (isMissing(error)) return undefined;
      throw error;
    });
    return found?.isWhole && found.bytes.length > 0 ? { text: found.bytes.toString() } : undefined;
  }

  const writeWhole = (text: string) => replaceFile(file, text);

  function template(): Members | undefined {
    const isOwn = settings.read('promptEnhancementCustomTemplate');
    const text = settings.read('promptEnhancementUserTemplate');
    if (isOwn === undefined && text === undefined) return undefined;
    return { ...(isOwn !== undefined && { isOwn }), ...(text !== undefined && { text }) };
  }

  function ofGroup(groupId: string): Members | undefined {
    const { content } = groups.handlers['project.group.instructions.get']({ groupId });
    return content ? { text: content } : undefined;
  }

  async function find(key: string): Promise<Members | undefined> {
    if (key === GLOBAL) return readFile();
    if (key === TEMPLATE) return template();
    const group = ids.find(idOf(key))?.group;
    return group ? ofGroup(group) : undefined;
  }

  return {
    label: (key, { text = '' }) =>
      key === GLOBAL ? basename(file) : (ids.find(idOf(key))?.name ?? beginningOf(String(text))),
    missing(key) {
      if (key === GLOBAL || key === TEMPLATE || ids.find(idOf(key))) return undefined;
      return { project: idOf(key) };
    },
    isHidden: (key) => key === GLOBAL && (statSync(file, QUIETLY)?.size ?? 0) > MAX_BYTES,
    async read() {
      const grouped = ids.list().flatMap(({ id, group }) => (group ? PREFIX + id : []));
      const found = new Map<string, Members>();
      for (const key of [GLOBAL, TEMPLATE, ...grouped]) {
        const members = await find(key);
        if (members) found.set(key, members);
      }
      return found;
    },
    find,
    async write(key, wanted) {
      const text = typeof wanted?.text === 'string' ? wanted.text : undefined;
      if (key === GLOBAL) return text ? writeWhole(text) : rm(file, { force: true });
      if (key === TEMPLATE) {
        settings.write('promptEnhancementCustomTemplate', wanted?.isOwn);
        settings.write('promptEnhancementUserTemplate', text);
        return;
      }
      const groupId = ids.find(idOf(key))?.group;
      if (!groupId) return;
      groups.handlers['project.group.instructions.set']({ groupId, content: text ?? '' });
    },
  };
}
