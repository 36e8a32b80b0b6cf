import { lstat, readdir, realpath, rename, rm, rmdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { changeFrontMatter, parseFrontMatter } from '#shared/documents';
import { onceReleased } from '#shared/files';
import type { ConfigSyncHindrance } from '#shared/host';
import type { Choices } from '../../items/choices.ts';
import type { Documents, ItemDocument } from '../../items/documents.ts';
import { contentOf, type ReplaceUnchanged } from '../../tools/files/replace.ts';
import { isSame, type Members } from '../record.ts';
import { chosenHere } from './chosen-here.ts';
import { isOtherName, isSomethingAt, missingFrom, nameOfFolder, readShared } from './places.ts';
import type { ProjectIds } from './projects.ts';
import { AWAY, type FiledThings, type Standing, UNREADABLE } from './things.ts';

export interface DocumentThingsOptions {
  prefix: string;
  documents: Documents;
  /** The folder of the documents. */
  folder: string;
  choices: Choices;
  ids: ProjectIds;
  /** The setting of the head that says which tools the document may use. */
  toolsField: string;
  /** The tools of one that names none. They can do no harm. */
  usualTools: readonly string[];
  maxBytes: number;
  replaceUnchanged: ReplaceUnchanged;
  /** The document of one that is a folder. */
  nameInFolder?: string;
}

const HEAD = 'head:';
const FILE = 'file:';
/** Of a folder, all Markdown travels or none. */
const MAX_FILES = 1000;
const MARKDOWN = /^[^./\\][^/\\\0]{0,127}\.md$/i;

const removeFile = (path: string) => onceReleased(() => rm(path, { force: true }));

const toolsIn = (text: unknown) =>
  String(text ?? '')
    .split(/[\s,]+/)
    .filter(Boolean);

/** Skills or subagents: the user's documents for all projects, with the Markdown beside them. */
export function documentThings(options: DocumentThingsOptions): FiledThings {
  const { prefix, folder, documents, choices, ids, maxBytes, nameInFolder } = options;
  const { toolsField, usualTools, replaceUnchanged } = options;
  const idOf = (key: string) => key.slice(prefix.length);
  const tools = HEAD + toolsField;
  const isFolder = ({ path }: ItemDocument) => basename(path) === nameInFolder;

  async function filesBeside(document: ItemDocument): Promise<string[]> {
    if (!isFolder(document)) return [];
    const names = await readdir(dirname(document.path));
    return names.filter((name) => name !== nameInFolder && MARKDOWN.test(name)).sort();
  }

  async function standingOf(document: ItemDocument, known: Members | undefined): Promise<Standing> {
    const { fields, body } = parseFrontMatter(document.text);
    // It says nothing yet: somebody is writing it. Or it was written in an older encoding.
    if (!body || document.text.includes('\ufffd')) return UNREADABLE;
    const files = await filesBeside(document);
    if (files.length > MAX_FILES) return { is: 'closed', why: 'tooLong' };
    const { enabled, scope } = choices.of(document.id, {});
    const members: Members = {
      text: body,
      enabled: enabled !== false,
      scope: ids.scopeOut(scope, known?.scope),
    };
    for (const [name, value] of fields) members[HEAD + name] = value;
    const withheld: Record<string, ConfigSyncHindrance> = {};
    for (const name of files) {
      const file = await readShared(join(dirname(document.path), name), maxBytes);
      if ('text' in file) members[FILE + name] = file.text;
      else withheld[FILE + name] = file.why;
    }
    return { is: 'here', members, withheld, from: nameOfFolder(folder) };
  }

  /** Only what was compared with the record goes or changes. */
  async function writeBeside(own: string, wanted: Members, now: Standing): Promise<void> {
    const { members: before = {}, withheld = {} } = now.is === 'here' ? now : {};
    for (const member of new Set([...Object.keys(before), ...Object.keys(wanted)])) {
      const name = member.slice(FILE.length);
      const value = wanted[member];
      if (!member.startsWith(FILE) || !MARKDOWN.test(name) || name === nameInFolder) continue;
      if (Object.hasOwn(withheld, member) || isSame(value, before[member])) continue;
      const path = join(own, name);
      if (value === undefined) {
        await removeFile(path);
        continue;
      }
      if (typeof value !== 'string' || Buffer.byteLength(value) > maxBytes) continue;
      // A file that nobody has compared may have come a moment ago.
      if (before[member] === undefined && isSomethingAt(path)) continue;
      // A link gives way: what it leads to may be anybody's.
      const entry = await lstat(path).catch(() => undefined);
      if (entry?.isSymbolicLink()) await rm(path);
      const earlier = entry?.isFile() ? Buffer.from(String(before[member])) : null;
      await replaceUnchanged(path, earlier, Buffer.from(value));
    }
  }

  /** Takes away what others have deleted. What they never had stays. */
  async function remove(document: ItemDocument, now: Standing): Promise<void> {
    if (!isFolder(document)) {
      await documents.remove(document);
      return;
    }
    // Of a link, only the link goes.
    const own = dirname(document.path);
    if ((await realpath(own)) !== join(await realpath(dirname(own)), basename(own))) {
      await documents.remove(document);
      return;
    }
    // The document goes first: where it can't go now, all else of the skill stays, too.
    await removeFile(document.path);
    await writeBeside(own, {}, now);
    if ((await readdir(own)).length === 0) await rmdir(own);
  }

  async function create(id: string, text: string): Promise<ItemDocument> {
    const own = join(folder, id);
    const path = join(own, nameInFolder ?? '');
    // Others had deleted it, and something that they never had was left.
    if (!nameInFolder || !isSomethingAt(own) || isSomethingAt(path)) {
      return documents.create(id, text, {});
    }
    if (await isOtherName(folder, id)) {
      const left = (await readdir(folder)).find(
        (name) => nameOfFolder(join(folder, name)) === nameOfFolder(own),
      );
      if (left) await rename(join(folder, left), own);
    }
    await replaceUnchanged(path, null, Buffer.from(text));
    return { id, path, text };
  }

  return {
    label: (key, values) =>
      [values['head:name'] ?? idOf(key), values[tools] && `${toolsField}: ${values[tools]}`]
        .filter(Boolean)
        .join(' · '),
    guarded(wanted, now) {
      const before = toolsIn(now?.[tools]);
      const allowed = new Set([...before, ...usualTools]);
      const isWider = toolsIn(wanted[tools]).some((tool) => !allowed.has(tool));
      // Without a list, a skill may use all tools.
      const isFree = usualTools.length === 0 && before.length > 0 && !wanted[tools];
      return isWider || isFree ? [tools] : [];
    },
    lacks: () => undefined,
    place: () => nameOfFolder(folder),
    async read(known) {
      const all: [string, Standing][] = [];
      for (const document of await documents.list({})) {
        const key = prefix + document.id;
        all.push([key, await standingOf(document, known(key))]);
      }
      return all;
    },
    async look(key, known) {
      const id = idOf(key);
      const document = await documents.find(id, {});
      if (document && (await isOtherName(folder, basename(documents.sourceOf(document))))) {
        return { ...missingFrom(folder), isTaken: true };
      }
      if (document) return standingOf(document, known(key));
      const own = join(folder, id);
      const isFile = isSomethingAt(`${own}.md`);
      if (isFile || (nameInFolder && isSomethingAt(join(own, nameInFolder)))) return UNREADABLE;
      // A folder without its document: somebody is at work there, or others had deleted it.
      if (isSomethingAt(own)) return nameOfFolder(own) ? AWAY : UNREADABLE;
      return choices.of(id, {}).isElsewhere ? AWAY : missingFrom(folder);
    },
    ...chosenHere(choices, ids, idOf),
    async write(key, wanted, now) {
      const id = idOf(key);
      const known = await documents.find(id, {});
      if (!wanted) {
        if (known) await remove(known, now);
        choices.forget(id, {});
        return;
      }
      const before = now.is === 'here' ? now.members : {};
      // Other programs read the head, too: what did not change stays as somebody has written it.
      const head = [...new Set([...Object.keys(before), ...Object.keys(wanted)])].flatMap((name) =>
        name.startsWith(HEAD) && !isSame(before[name], wanted[name])
          ? [[name.slice(HEAD.length), String(wanted[name] ?? '')]]
          : [],
      );
      if (!known || head.length > 0 || before.text !== wanted.text) {
        const body = String(wanted.text ?? '');
        const text = changeFrontMatter(known?.text ?? '', Object.fromEntries(head), body);
        if (Buffer.byteLength(text) > maxBytes) throw new Error(`longer than ${maxBytes} bytes`);
        if (known) {
          const path = await realpath(known.path);
          await replaceUnchanged(path, (await contentOf(path)) ?? null, Buffer.from(text));
        } else await create(id, text);
      }
      const document = await documents.find(id, {});
      if (document && isFolder(document)) {
        await writeBeside(dirname(await realpath(document.path)), wanted, now);
      }
      const { scope } = choices.of(id, {});
      choices.change(
        id,
        {},
        {
          enabled: wanted.enabled !== false,
          scope: ids.scopeIn(wanted.scope, scope),
        },
      );
    },
  };
}
