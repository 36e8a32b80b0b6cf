/** The members of dropped or pasted data that are looked at. */
interface Transfer {
  files?: ArrayLike<File>;
  items?: ArrayLike<Pick<DataTransferItem, 'kind' | 'getAsFile'>>;
}

/** Some sources tell their files only one by one. */
export function dataTransferFiles({ files, items }: Transfer): File[] {
  if (files?.length) return Array.from(files);
  return Array.from(items ?? []).flatMap((item) =>
    item.kind === 'file' ? (item.getAsFile() ?? []) : [],
  );
}

/** Whether there are files to drop; what they are is told only once they are dropped. */
export function hasDroppedFiles({ files, items }: Transfer): boolean {
  return Boolean(files?.length) || Array.from(items ?? []).some(({ kind }) => kind === 'file');
}

export function isDirectoryDrop(
  item: { webkitGetAsEntry?(): { isDirectory: boolean } | null } | undefined,
  file: Pick<File, 'type'>,
): boolean {
  return (
    item?.webkitGetAsEntry?.()?.isDirectory === true || file.type === 'application/x-directory'
  );
}

/**
 * Whether pictures came along with a pasted text, as from a page or a document: then only the text
 * is meant.
 */
export function isTextWithImagesPaste(
  text: string,
  files: readonly File[],
  pathOf: (file: File) => string | null,
): boolean {
  return (
    text.trim() !== '' &&
    files.length > 0 &&
    files.every((file) => file.type.startsWith('image/') && !pathOf(file))
  );
}

export interface DroppedItem {
  file: File;
  /** The path on this machine; nothing for content that comes from a page. */
  path: string | null;
  isDirectory: boolean;
}

type Dropped = Pick<DataTransfer, 'files' | 'items'>;

/** The dropped files, each once, in their order. Folders count only where they have a place. */
export function filesFromDataTransfer(
  { files, items }: Dropped,
  pathOf: (file: File) => string | null,
): DroppedItem[] {
  const given = Array.from(items).filter(({ kind }) => kind === 'file');
  const all =
    given.length > 0
      ? given.map((item, index) => ({ item, file: item.getAsFile() ?? files[index] }))
      : Array.from(files, (file) => ({ item: undefined, file }));
  const taken = new Set<File | string>();
  return all.flatMap(({ item, file }) => {
    if (!file || taken.has(file)) return [];
    const path = pathOf(file);
    const isDirectory = isDirectoryDrop(item, file);
    if (path === null ? isDirectory : taken.has(path)) return [];
    taken.add(file).add(path ?? file);
    return { file, path, isDirectory };
  });
}
