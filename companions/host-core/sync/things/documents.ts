import { existsSync } from 'node:fs';
import { readdir, realpath, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { readRegularFile } from '#node/files';
import { changeFrontMatter, parseFrontMatter } from '#shared/documents';
import type { Choices } from '../../items/choices.ts';
import type { Documents, ItemDocument } from '../../items/documents.ts';
import type { Members } from '../record.ts';
import type { ProjectIds } from './projects.ts';
import type { FiledThings } from './things.ts';

export interface DocumentThingsOptions {
  prefix: string;
  documents: Documents;
  /** The folder of the documents. */
  folder: string;
  choices: Choices;
  ids: ProjectIds;
  /** The setting of the head that says which tools the document may use. */
  toolsField: string;
  maxBytes: number;
  /** The document of one that is a folder. */
  nameInFolder?: string;
}

const HEAD = 'head:';
const FILE = 'file:';
const MAX_FILES = 50;
const MARKDOWN = /^[^./\\][^/\\\0]{0,127}\.md$/i;

const toolsIn = (text: unknown) =>
  String(text ?? '')
    .split(/[\s,]+/)
    .filter(Boolean);

/** Skills or subagents: the user's documents for all projects, with the Markdown beside them. */
export function documentThings(options: DocumentThingsOptions): FiledThings {
  const { prefix, folder, documents, choices, ids, toolsField, maxBytes, nameInFolder } = options;
  const idOf = (key: string) => key.slice(prefix.length);
  const tools = HEAD + toolsField;

  async function filesBeside(document: ItemDocument): Promise<string[]> {
    if (!nameInFolder || basename(document.path) !== nameInFolder) return [];
    const names = await readdir(dirname(document.path));
    const others = names.filter((name) => name !== nameInFolder && MARKDOWN.test(name));
    return others.sort().slice(0, MAX_FILES);
  }

  /** Nothing for a document that says nothing yet. */
  async function membersOf(document: ItemDocument): Promise<Members | undefined> {
    const { fields, body } = parseFrontMatter(document.text);
    if (!body) return undefined;
    const { enabled, scope } = choices.of(document.id, {});
    const members: Members = { text: body, enabled: enabled !== false, scope: ids.scopeOut(scope) };
    for (const [name, value] of fields) members[HEAD + name] = value;
    for (const name of await filesBeside(document)) {
      const file = await readRegularFile(join(dirname(document.path), name), maxBytes).catch(
        () => undefined,
      );
      if (file?.isWhole) members[FILE + name] = file.bytes.toString();
    }
    return members;
  }

  async function writeBeside(document: ItemDocument, wanted: Members): Promise<void> {
    const own = dirname(await realpath(document.path));
    for (const name of await filesBeside(document)) {
      if (wanted[FILE + name] === undefined) await rm(join(own, name), { force: true });
    }
    const isFolder = nameInFolder !== undefined && basename(document.path) === nameInFolder;
    for (const [member, value] of isFolder ? Object.entries(wanted) : []) {
      const name = member.slice(FILE.length);
      if (!member.startsWith(FILE) || !MARKDOWN.test(name) || name === nameInFolder) continue;
      if (typeof value !== 'string' || Buffer.byteLength(value) > maxBytes) continue;
      const path = join(own, name);
      // A file in the way, or a link to another one, gives way to the new one.
      await rm(path, { force: true });
      await writeFile(path, value, { flag: 'wx', flush: true });
    }
  }

  return {
    label: (key, values) =>
      [values['head:name'] ?? idOf(key), values[tools] && `${toolsField}: ${values[tools]}`]
        .filter(Boolean)
        .join(' · '),
    guarded(wanted, now) {
      const before = toolsIn(now?.[tools]);
      const isWider = toolsIn(wanted[tools]).some((tool) => !before.includes(tool));
      // Without a list, some may use all tools.
      return isWider || (before.length > 0 && !wanted[tools]) ? [tools] : [];
    },
    isHidden: (key) =>
      !existsSync(folder) ||
      existsSync(join(folder, idOf(key))) ||
      existsSync(join(folder, `${idOf(key)}.md`)),
    async read() {
      const found = new Map<string, Members>();
      for (const document of await documents.list({})) {
        const members = await membersOf(document);
        if (members) found.set(prefix + document.id, members);
      }
      return found;
    },
    async find(key) {
      const document = await documents.find(idOf(key), {});
      return document && membersOf(document);
    },
    async write(key, wanted) {
      const id = idOf(key);
      const known = await documents.find(id, {});
      if (!wanted) {
        if (known) await documents.remove(known);
        choices.forget(id, {});
        return;
      }
      const before = known ? [...parseFrontMatter(known.text).fields.keys()] : [];
      const head = Object.entries(wanted).flatMap(([name, value]) =>
        name.startsWith(HEAD) ? [[name.slice(HEAD.length), String(value)]] : [],
      );
      const changes = {
        ...Object.fromEntries(before.map((name) => [name, ''])),
        ...Object.fromEntries(head),
      };
      const text = changeFrontMatter(known?.text ?? '', changes, String(wanted.text ?? ''));
      if (Buffer.byteLength(text) > maxBytes) throw new Error(`longer than ${maxBytes} bytes`);
      const document = known
        ? await documents.change(known, text)
        : await documents.create(id, text, {});
      await writeBeside(document, wanted);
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
