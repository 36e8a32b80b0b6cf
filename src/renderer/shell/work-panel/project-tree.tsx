/*
 * Keeps and draws the tree of the project's files, reading each folder only when it is needed.
 * useProjectTree holds the open folders and the listings read so far, apart from each other;
 * ProjectTree joins the two into items at each render. A folder can therefore be open before its
 * listing is there, and shows a loading note until then. Paths are relative, and the empty path is
 * the project itself.
 */
import { useCallback, useEffect, useEffectEvent, useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { FileIcon, FolderIcon, OpenFolderIcon, Tree, type TreeItem } from '#renderer/kit';
import type { DirEntry } from '#shared/ipc';
import { legibleName } from '#shared/legible';
import { useDiskMoment } from './use-disk-moment.ts';

interface Listing {
  entries: readonly DirEntry[];
  isFailed?: boolean;
}

/**
 * Never rejects: a failed read becomes a listing of its own, so load needs no catch and the tree
 * can show the error in that folder.
 */
const listFolder = (path: string): Promise<Listing> =>
  api.fsList(path).catch(() => ({ entries: [], isFailed: true }));

const joined = (folder: string, name: string) => (folder ? `${folder}/${name}` : name);

/** The folders on the way to a file, from the top down. */
function foldersAbove(path: string): string[] {
  // The last part is dropped: "src/lib/a.ts" gives "src" and "src/lib". With a slash at the end,
  // as in "src/lib/", the folder itself is included.
  const names = path.split('/').slice(0, -1);
  return names.map((_, index) => names.slice(0, index + 1).join('/'));
}

/** Which folders of the project are open, and what is in them. Paths begin at the project's own. */
export function useProjectTree(hasProject: boolean) {
  const [listings, setListings] = useState<ReadonlyMap<string, Listing>>(new Map());
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());

  const load = useCallback(async (path: string) => {
    const listing = await listFolder(path);
    // Several folders may be read at once and end in any order, so each adds itself to the newest
    // map instead of one captured earlier.
    setListings((known) => new Map(known).set(path, listing));
  }, []);
  const moment = useDiskMoment();
  // An effect event sees the folders that are open now without making the effect depend on them;
  // otherwise each toggle would read all open folders again.
  const readAll = useEffectEvent(() => {
    for (const folder of ['', ...expanded]) void load(folder);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: at another moment, there may be other files
  useEffect(() => {
    if (hasProject) readAll();
  }, [hasProject, moment]);

  /** Opens the folders that lead to a file. */
  const reveal = useCallback(
    (path: string) => {
      const folders = foldersAbove(path);
      setExpanded((known) => new Set([...known, ...folders]));
      for (const folder of folders) void load(folder);
    },
    [load],
  );
  const toggle = (path: string) => {
    // The set is copied, since React would not notice a change to the same one. delete returns
    // false for a closed folder, which is then opened and read.
    const next = new Set(expanded);
    // An opened folder shows its earlier entries until they were read anew.
    if (!next.delete(path)) {
      next.add(path);
      void load(path);
    }
    setExpanded(next);
  };
  return { listings, expanded, reveal, toggle };
}

export interface ProjectTreeProps {
  tree: ReturnType<typeof useProjectTree>;
  isHidden: boolean;
  onSelect(path: string): void;
}

export function ProjectTree({ tree, isHidden, onSelect }: ProjectTreeProps) {
  const { t } = useTranslator();
  const { listings, expanded, toggle } = tree;

  const itemsOf = (folder: string): TreeItem[] => {
    const { entries, isFailed } = listings.get(folder) ?? {};
    // The slash at the end keeps the note's id, such as "src/", apart from that of the folder's
    // own row, "src".
    const note = (label: string) => [{ id: `${folder}/`, label, isNote: true }];
    if (!entries) return note(t('panel.files.loading'));
    if (isFailed) return note(t('panel.files.error'));
    if (entries.length === 0) return note(t('panel.files.empty'));
    return entries.map(({ name, kind }) => {
      const id = joined(folder, name);
      const label = legibleName(name);
      const tooltip = legibleName(id);
      if (kind === 'file') return { id, label, tooltip, icon: FileIcon };
      const isOpen = expanded.has(id);
      const icon = isOpen ? OpenFolderIcon : FolderIcon;
      // Only open folders are descended into, so listings kept from closed ones cost nothing here.
      return { id, label, tooltip, icon, children: isOpen ? itemsOf(id) : [] };
    });
  };
  return (
    <div className="project-tree" hidden={isHidden} data-scroll-owner="">
      <Tree
        label={t('panel.tabs.file')}
        items={itemsOf('')}
        expanded={expanded}
        onToggle={({ id }) => toggle(id)}
        onSelect={({ id }) => onSelect(id)}
      />
    </div>
  );
}
