import { randomUUID } from 'node:crypto';
import {
  chmod,
  cp,
  lstat,
  mkdir,
  readdir,
  realpath,
  rename,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative } from 'node:path';
import { readRegularFile, replaceFile } from '#node/files';
import { CodedError } from '#shared/errors';
import { onceReleased } from '#shared/files';
import { createPackageNameCheck } from '#shared/plugins';
import type { Place } from '#shared/projects';

export interface DocumentKind {
  /** Their folder below ".agents". */
  folder: string;
  ending: '.md' | '.json';
  /** The document of one that is a folder, with other files beside it. New ones are such folders. */
  nameInFolder?: string;
  /** Other users of the machine must not read them. */
  isPrivate?: boolean;
}

export interface ItemDocument {
  /** The name of its file without the ending, or of its folder. */
  id: string;
  path: string;
  text: string;
}

/** The documents of one kind, which people may also write by hand. */
export interface Documents {
  /** In the order of their ids. What can't be read is not there. */
  list(place: Place): Promise<ItemDocument[]>;
  find(id: string, place: Place): Promise<ItemDocument | undefined>;
  /** Fails for an id that is taken. */
  create(id: string, text: string, place: Place): Promise<ItemDocument>;
  change(document: ItemDocument, text: string): Promise<ItemDocument>;
  /** Takes a copy of what lies elsewhere, or a link to it. */
  take(path: string, id: string, place: Place, how: 'copy' | 'link'): Promise<ItemDocument>;
  remove(document: ItemDocument): Promise<void>;
  /** All that belongs to one: its file, or its folder. */
  sourceOf(document: ItemDocument): string;
  /** The id itself, or with a number behind it while that is taken. */
  freeId(id: string, place: Place): Promise<string>;
}

const MAX_BYTES = 1024 * 1024;
/**
 * Most files that come along with an imported document: a folder picked by mistake may hold a whole
 * disk.
 */
const MAX_TAKEN_FILES = 1000;
const MAX_TAKEN_BYTES = 64 * 1024 * 1024;
/** Most files read at once: a system lets a program open only so many. */
const READ_AT_ONCE = 32;

/** Part of a path: neither hidden nor leading elsewhere. */
const isId = (id: string) => /^[^./\\][^/\\]{0,127}$/.test(id) && !id.includes('\0');

/** Windows keeps some names for devices, and writes others beside the file that they seem to name. */
const canBeWritten = (name: string) =>
  process.platform !== 'win32' || createPackageNameCheck()(name) === undefined;

/**
 * Whether a path leads through a link. A project's author could choose with one which of the user's
 * files is read or written, so documents of projects never lie behind links.
 */
async function isBehindLink(root: string, path: string): Promise<boolean> {
  const [folder, real] = await Promise.all([realpath(root), realpath(path)]);
  return real !== join(folder, relative(root, path));
}

async function copyPlainFiles(source: string, target: string): Promise<void> {
  let files = 0;
  let bytes = 0;
  await cp(source, target, {
    recursive: true,
    async filter(path) {
      const entry = await lstat(path);
      if (entry.isDirectory()) return true;
      if (!entry.isFile()) return false;
      files += 1;
      bytes += entry.size;
      if (files <= MAX_TAKEN_FILES && bytes <= MAX_TAKEN_BYTES) return true;
      throw new CodedError('LIMIT_EXCEEDED', `${source} holds too many files`);
    },
  });
}

/** `agentsFolder` has those for all projects; those of a project lie in its folder ".agents". */
export function createDocuments(kind: DocumentKind, agentsFolder: string): Documents {
  const { ending, nameInFolder } = kind;
  /** Every prompt wants all of them, and so does every letter behind a slash. */
  const texts = new Map<string, { state: string; text: string | undefined }>();

  function rootOf({ level, projectPath }: Place): { root?: string; folder: string } {
    if (level !== 'project') return { folder: join(agentsFolder, kind.folder) };
    if (!projectPath || !isAbsolute(projectPath)) {
      throw new CodedError('INVALID_ARGUMENT', 'the path of the project is missing');
    }
    return { root: projectPath, folder: join(projectPath, '.agents', kind.folder) };
  }

  /** Nothing for what is too long for a document. */
  async function read(path: string): Promise<string | undefined> {
    const { mtimeNs, ctimeNs, size, ino } = await stat(path, { bigint: true });
    const state = [mtimeNs, ctimeNs, size, ino].join();
    const known = texts.get(path);
    if (known?.state === state) return known.text;
    const { bytes, isWhole } = await readRegularFile(path, MAX_BYTES);
    const text = isWhole ? new TextDecoder().decode(bytes) : undefined;
    texts.set(path, { state, text });
    return text;
  }

  async function readFrom(place: Place, name: string): Promise<ItemDocument | undefined> {
    const { root, folder } = rootOf(place);
    const isFile = name.endsWith(ending);
    const id = isFile ? name.slice(0, -ending.length) : name;
    if (!isId(id) || (!isFile && !nameInFolder)) return undefined;
    const path = join(folder, name, isFile ? '' : (nameInFolder ?? ''));
    try {
      if (root && (await isBehindLink(root, path))) return undefined;
      const text = await read(path);
      return text === undefined ? undefined : { id, path, text };
    } catch {
      return undefined;
    }
  }

  async function find(id: string, place: Place) {
    return (nameInFolder && (await readFrom(place, id))) || readFrom(place, id + ending);
  }

  /** Makes the folder where something new goes. */
  async function openFolder(place: Place): Promise<string> {
    const { root, folder } = rootOf(place);
    if (root) {
      // Else the folders would be made behind the link already.
      for (const path of [dirname(folder), folder]) {
        const entry = await lstat(path).catch(() => undefined);
        if (!entry || entry.isDirectory()) continue;
        throw new CodedError('PATH_OUTSIDE_WORKSPACE', `${path} is no folder of the project`);
      }
      // The project itself may be gone.
      await stat(root);
    }
    await mkdir(folder, { recursive: true });
    if (!root) await close();
    return folder;
  }

  /** Keeps others out of the user's own folder, whoever has written the files in it. */
  async function close(): Promise<void> {
    if (kind.isPrivate) await chmod(join(agentsFolder, kind.folder), 0o700).catch(() => {});
  }
  // It may be older than this.
  void close();

  async function isTaken(id: string, place: Place): Promise<boolean> {
    const { folder } = rootOf(place);
    const entries = [id, id + ending].map((name) => lstat(join(folder, name)));
    return (await Promise.allSettled(entries)).some(({ status }) => status === 'fulfilled');
  }

  async function requireFree(
    id: string,
    place: Place,
    refusal: 'NAME_TAKEN' | 'SKILL_THERE' = 'NAME_TAKEN',
  ): Promise<void> {
    if (!isId(id) || !canBeWritten(id)) {
      throw new CodedError('INVALID_ARGUMENT', `"${id}" can't be the name of a file`);
    }
    if (await isTaken(id, place)) {
      throw new CodedError(refusal, `"${id}" already exists`, { place: id });
    }
  }

  const sourceOf = ({ path }: ItemDocument) =>
    basename(path) === nameInFolder ? dirname(path) : path;

  async function taken(id: string, place: Place, target: string): Promise<ItemDocument> {
    const document = await find(id, place);
    if (document) return document;
    await rm(target, { recursive: true, force: true });
    throw new CodedError('NO_SKILL_THERE', 'that is neither a document nor a folder with one');
  }

  return {
    async list(place) {
      const { folder } = rootOf(place);
      const names = await readdir(folder).catch(() => []);
      const documents = new Map<string, ItemDocument>();
      for (let index = 0; index < names.length; index += READ_AT_ONCE) {
        const some = names.slice(index, index + READ_AT_ONCE);
        for (const document of await Promise.all(some.map((name) => readFrom(place, name)))) {
          // Of a file and a folder with one name, the folder counts, as in `find`.
          const isFile = document && basename(document.path) !== nameInFolder;
          if (document && !(isFile && documents.has(document.id))) {
            documents.set(document.id, document);
          }
        }
      }
      return [...documents.values()].sort((left, right) => (left.id < right.id ? -1 : 1));
    },

    find,

    async create(id, text, place) {
      await requireFree(id, place);
      const folder = await openFolder(place);
      const path = nameInFolder ? join(folder, id, nameInFolder) : join(folder, id + ending);
      if (nameInFolder) await mkdir(dirname(path));
      const mode = kind.isPrivate ? 0o600 : undefined;
      const document = { id, path, text };
      try {
        await writeFile(path, text, { flag: 'wx', flush: true, mode });
      } catch (error) {
        // What a full disk has left would keep the name taken. A file that was there is another's.
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') {
          await rm(sourceOf(document), { recursive: true, force: true });
        }
        throw error;
      }
      return document;
    },

    async change(document, text) {
      // One that is gone meanwhile must not come back.
      await replaceFile(await realpath(document.path), text);
      return { ...document, text };
    },

    async take(path, id, place, how) {
      // Nobody has chosen the name: it is that of the file or folder.
      await requireFree(id, place, 'SKILL_THERE');
      const source = await realpath(path);
      const isFolder = (await stat(source)).isDirectory();
      const folder = await openFolder(place);
      const target = join(folder, isFolder ? id : id + ending);
      if (how === 'link') {
        // Windows lets everybody make this kind of link to a folder.
        await symlink(source, target, isFolder ? 'junction' : 'file');
        return taken(id, place, target);
      }
      const draft = join(folder, `.${randomUUID()}.tmp`);
      try {
        await copyPlainFiles(source, draft);
        await onceReleased(() => rename(draft, target));
      } catch (error) {
        await rm(draft, { recursive: true, force: true });
        throw error;
      }
      return taken(id, place, target);
    },

    sourceOf,

    async remove(document) {
      // Of a link, only the link goes.
      await rm(sourceOf(document), { recursive: true, force: true, maxRetries: 5 });
    },

    async freeId(id, place) {
      let free = id;
      for (let number = 2; await isTaken(free, place); number += 1) {
        // No id grows beyond what its kind may have.
        free = `${id.slice(0, 60)}-${number}`;
      }
      return free;
    },
  };
}
