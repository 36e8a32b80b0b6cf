/*
 * Shows files in a message of the user: as a chip with an icon and a name, or as the picture
 * itself. An attached picture is first looked up as a data URL, and as long as there is none the
 * same chip takes its place. Both forms share one context menu, built from the path alone.
 */
import type { ComponentProps } from 'react';
import { useTranslator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { MessageAttachment } from '#shared/chat';
import { legibleName } from '#shared/legible';
import { useTranscriptContextMenu } from '../context-menu.tsx';
import { fileMenuItems, useLocalImageDataUrl } from '../markdown/index.ts';
import { fileIconFor } from './file-icons.ts';

export interface FileChipProps extends Omit<ComponentProps<'button'>, 'name'> {
  name: string;
  path: string;
  kind?: 'image' | 'file';
  mimeType?: string | undefined;
  onOpen(path: string, mimeType?: string): void;
}

/** Opens the menu of a file. */
function useFileMenu(path: string) {
  const openMenu = useTranscriptContextMenu();
  return (event: React.MouseEvent) =>
    openMenu(event, { label: legibleName(path), items: fileMenuItems({ path }) });
}

/** A file within the words of the user, to be opened. */
export function FileChip(props: FileChipProps) {
  // What remains in `rest`, such as the `data-source-*` attributes, is spread before the chip's
  // own props. A caller can therefore add attributes but not replace the class, title, label or
  // handlers set after it.
  const { name, path, kind, mimeType, onOpen, ...rest } = props;
  const { t } = useTranslator();
  const Picture = fileIconFor(name, kind);
  // Either the path or the name may show that it is a web page: "INDEX.HTM" counts,
  // "index.html.txt" does not. This changes the title only, not what a click does.
  const isPage = /\.html?$/i.test(path) || /\.html?$/i.test(name);
  const [shownName, shownPath] = [legibleName(name), legibleName(path)];
  return (
    <button
      type="button"
      {...rest}
      className="composer-chip chat-file-chip"
      title={`${t(isPage ? 'chat.previewUrl' : 'chat.openFile')} — ${shownPath}`}
      aria-label={`${shownName} — ${shownPath}`}
      onClick={() => onOpen(path, mimeType)}
      onContextMenu={useFileMenu(path)}
    >
      <Picture size={13} className="composer-chip-icon" aria-hidden="true" />
      <bdi className="composer-chip-name">{shownName}</bdi>
    </button>
  );
}

interface AttachmentImageProps {
  attachment: MessageAttachment;
  onOpenFile(path: string, mimeType?: string): void;
}

/** A picture that was sent along; its name where it cannot be shown. */
export function AttachmentImage({ attachment, onOpenFile }: AttachmentImageProps) {
  const { name, ref, mimeType } = attachment;
  const dataUrl = useLocalImageDataUrl(ref, mimeType);
  // Called before the early return, as hooks must run in the same order whether or not the picture
  // has arrived.
  const openMenu = useFileMenu(ref);
  if (!dataUrl) {
    return <FileChip kind="image" name={name} path={ref} mimeType={mimeType} onOpen={onOpenFile} />;
  }
  return (
    <button
      type="button"
      className="message-attachment-image"
      title={`${legibleName(name)} — ${legibleName(ref)}`}
      onClick={() => useAppStore.getState().openFileInWorkPanel(ref, mimeType)}
      onContextMenu={openMenu}
    >
      <img src={dataUrl} alt={legibleName(name)} draggable={false} />
    </button>
  );
}
