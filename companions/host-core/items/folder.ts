import { CodedError } from '#shared/errors';
import {
  type ActivationScope,
  isActiveInProject,
  type Place,
  resolveScope,
} from '#shared/projects';
import type { Choice, Choices } from './choices.ts';
import type { Documents, ItemDocument } from './documents.ts';

/** Something that the user keeps, with what its document says. */
export type Item<Content> = Content & {
  id: string;
  path: string;
  enabled: boolean;
  scope: ActivationScope;
};

export interface ItemFolderOptions<Content> {
  /** The word for an item in errors. */
  name: string;
  documents: Documents;
  choices: Choices;
  /** Nothing for a document of something else. What it says counts before the choice. */
  read(document: ItemDocument, choice: Choice, place: Place): Content | undefined;
  /** One has gone to another place, or for good. */
  onMoved?(id: string, from: Place, to?: { id: string; place: Place }): void;
}

/**
 * Skills, subagents or servers of the user, at two levels: for all projects, and with one of them.
 * What the user has chosen lies in the store; all else lies in the documents.
 */
export interface ItemFolder<Content> {
  list(place: Place): Promise<Item<Content>[]>;
  /** Documents that lie among the others and describe nothing of the kind. */
  misfits(place: Place): Promise<ItemDocument[]>;
  /** Those that work in a project, each id once: the project's own comes first. */
  active(projectPath: string | null): Promise<Item<Content>[]>;
  find(id: string, place: Place): Promise<Item<Content> | undefined>;
  /** Fails for an id that is unknown. */
  get(id: string, place: Place): Promise<Item<Content>>;
  /** Fails for an id that is taken. */
  create(id: string, text: string, place: Place, choice?: Choice): Promise<Item<Content>>;
  /** Writes the document anew from what it says now. */
  change(
    id: string,
    place: Place,
    write: (document: ItemDocument) => string,
    choice?: Choice,
  ): Promise<Item<Content>>;
  choose(id: string, place: Place, choice: Choice): Promise<Item<Content>>;
  /** Copies or links what lies elsewhere. */
  take(
    path: string,
    id: string,
    place: Place,
    options: { how: 'copy' | 'link'; choice?: Choice },
  ): Promise<Item<Content>>;
  /** Under a new id where the old one is taken. */
  move(id: string, from: Place, to: Place): Promise<Item<Content>>;
  /** False for one that is not there. */
  remove(id: string, place: Place): Promise<boolean>;
}

const scopeAt = ({ level, projectPath }: Place, { scope }: Choice): ActivationScope =>
  resolveScope(level === 'project' ? { mode: 'projects', projects: [projectPath] } : scope);

export function createItemFolder<Content extends object>(
  options: ItemFolderOptions<Content>,
): ItemFolder<Content> {
  const { name, documents, choices, read, onMoved } = options;

  function itemOf(document: ItemDocument, place: Place): Item<Content> | undefined {
    const { id, path } = document;
    const choice = choices.of(id, place);
    const content = read(document, choice, place);
    if (!content) return undefined;
    const chosen = { enabled: choice.enabled !== false, scope: scopeAt(place, choice) };
    return { id, path, ...chosen, ...content };
  }

  async function documentOf(id: string, place: Place): Promise<ItemDocument> {
    const document = await documents.find(id, place);
    if (document) return document;
    throw new CodedError('NOT_FOUND', `unknown ${name}: ${id}`);
  }

  function known(document: ItemDocument, place: Place): Item<Content> {
    const item = itemOf(document, place);
    if (item) return item;
    throw new CodedError('INVALID_ARGUMENT', `${document.path} describes no ${name}`);
  }

  async function list(place: Place): Promise<Item<Content>[]> {
    const found = await documents.list(place);
    return found.flatMap((document) => itemOf(document, place) ?? []);
  }

  return {
    list,

    async misfits(place) {
      const found = await documents.list(place);
      return found.filter((document) => !itemOf(document, place));
    },

    async active(projectPath) {
      const [own, others] = await Promise.all([
        projectPath ? list({ level: 'project', projectPath }) : [],
        list({ level: 'global' }),
      ]);
      const active = new Map<string, Item<Content>>();
      for (const item of [...own, ...others]) {
        if (!active.has(item.id) && isActiveInProject(item, projectPath)) active.set(item.id, item);
      }
      // The model is sent this list before everything else: its order never changes.
      return [...active.values()].sort((left, right) => (left.id < right.id ? -1 : 1));
    },

    async find(id, place) {
      const document = await documents.find(id, place);
      return document && itemOf(document, place);
    },

    get: async (id, place) => known(await documentOf(id, place), place),

    async create(id, text, place, choice) {
      const document = await documents.create(id, text, place);
      // Choices about one that somebody has deleted by hand.
      choices.forget(id, place);
      if (choice) choices.change(id, place, choice);
      return known(document, place);
    },

    async change(id, place, write, choice) {
      const document = await documentOf(id, place);
      const text = write(document);
      const changed = text === document.text ? document : await documents.change(document, text);
      if (choice) choices.change(id, place, choice);
      return known(changed, place);
    },

    async choose(id, place, choice) {
      const document = await documentOf(id, place);
      choices.change(id, place, choice);
      return known(document, place);
    },

    async take(path, id, place, { how, choice }) {
      const document = await documents.take(path, id, place, how);
      choices.forget(id, place);
      if (choice) choices.change(id, place, choice);
      try {
        return known(document, place);
      } catch (error) {
        await documents.remove(document);
        throw error;
      }
    },

    async move(id, from, to) {
      const document = await documentOf(id, from);
      const free = await documents.freeId(id, to);
      const moved = await documents.take(documents.sourceOf(document), free, to, 'copy');
      onMoved?.(id, from, { id: free, place: to });
      const { enabled, source } = choices.of(id, from);
      choices.forget(free, to);
      choices.change(free, to, { enabled, source });
      // Noted before: whoever looks for it meanwhile must not take it for deleted.
      const isElsewhere = to.level === 'project';
      choices.change(id, from, { isElsewhere });
      await documents.remove(document);
      choices.forget(id, from);
      if (isElsewhere) choices.change(id, from, { isElsewhere });
      return known(moved, to);
    },

    async remove(id, place) {
      const document = await documents.find(id, place);
      if (!document) return false;
      await documents.remove(document);
      onMoved?.(id, place);
      choices.forget(id, place);
      return true;
    },
  };
}
