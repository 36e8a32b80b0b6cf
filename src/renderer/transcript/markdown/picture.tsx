/*
 * Decides how an image reference in a text is shown: as a video, not at all, as a picture from the
 * web, as a picture from the disk, or as plain words. The address is first sorted into web or
 * local, and the local path then serves both to spot pictures that the turn already shows and to
 * read the file. Web and local pictures each fall back to a small chip with a name when there is
 * nothing to draw.
 */
import { type MouseEvent, useContext, useState } from 'react';
import { openFileReference, openLink, resolveWorkspacePath } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { ImageIcon } from '#renderer/kit';
import { legibleName } from '#shared/legible';
import { GeneratedImagePathsContext } from '../generated-image-paths.ts';
import { useLocalImageDataUrl } from './local-pictures.ts';
import { fileMenuItems } from './menus.tsx';
import { decodeAddress, isVideoReference, localFilePath } from './places.ts';
import { MarkdownScopeContext } from './scope.ts';
import { LocalVideo } from './video.tsx';
import { WebMedia } from './web-media.tsx';

export interface MarkdownImageProps {
  src: string;
  alt: string;
  width?: number | undefined;
  height?: number | undefined;
  /** A press follows the link around the picture. */
  isInLink?: boolean;
}

const ATTACHMENT = /^attachments\/[0-9a-f]{64}$/i;

/**
 * Only paths with a drive letter change: "C:\a\b.png" becomes "C:/a/b.png". Elsewhere a backslash
 * may be part of a file's name.
 */
const withSlashes = (path: string) => (/^[a-z]:/i.test(path) ? path.replaceAll('\\', '/') : path);

/** Whether the turn shows the picture elsewhere, under its path in the project or from the root. */
function useIsShownByTurn(path: string | undefined): boolean {
  const shown = useContext(GeneratedImagePathsContext);
  const { workspaceRoot = '' } = useContext(MarkdownScopeContext);
  if (!path) return false;
  // One slash at the end of the root is dropped first, so "/work/app/" and "img/a.png" give
  // "/work/app/img/a.png".
  const fromRoot = `${workspaceRoot.replace(/[\\/]$/, '')}/${path}`;
  return shown.has(withSlashes(path)) || shown.has(withSlashes(fromRoot));
}

export function MarkdownImage(props: MarkdownImageProps) {
  const src = props.src.trim();
  const { alt } = props;
  const { workspaceRoot, baseDir } = useContext(MarkdownScopeContext);
  const isOnWeb = /^https?:/i.test(src);
  const attachment = decodeAddress(src)?.replaceAll('\\', '/') ?? '';
  // A web address gets no path, so it is never hidden as already shown. An attachment's path is
  // kept as it is, without being resolved against the project or `baseDir`.
  const path = isOnWeb
    ? undefined
    : ATTACHMENT.test(attachment)
      ? attachment
      : localFilePath(src, workspaceRoot, baseDir);
  // Being a hook, this has to run before the early returns below.
  const isHidden = useIsShownByTurn(path);

  if (isVideoReference(src)) return <LocalVideo source={src} label={alt} />;
  if (isHidden) return null;
  if (isOnWeb) {
    return (
      <WebMedia url={src} label={alt}>
        {(address) => <WebImage {...props} src={src} address={address} />}
      </WebMedia>
    );
  }
  // Without a usable path the description stands in, or the address itself if that is empty.
  return path ? <LocalImage {...props} path={path} /> : <span>{alt || legibleName(src)}</span>;
}

function WebImage(props: MarkdownImageProps & { address: string }) {
  const { src, address, alt, width, height, isInLink } = props;
  const { t } = useTranslator();
  const [hasFailed, setFailed] = useState(false);
  if (hasFailed) {
    // A press clears the failure, which mounts a new image element and so tries the address again.
    return (
      <button type="button" className="chat-image-chip" onClick={() => setFailed(false)}>
        <ImageIcon size={14} />
        {alt && <span>{legibleName(alt)}</span>}
        <span className="chat-image-host">{t('chat.imagePreview.error')}</span>
      </button>
    );
  }
  const image = (
    <img
      className="chat-image-remote"
      src={address}
      alt={alt}
      width={width}
      height={height}
      referrerPolicy="no-referrer"
      onError={() => setFailed(true)}
    />
  );
  // A button inside the link would be invalid HTML and would open the picture instead of the
  // link's target.
  if (isInLink) return image;
  return (
    <button
      type="button"
      className="chat-image"
      title={t('chat.previewUrl')}
      onClick={() => openLink(src)}
    >
      {image}
    </button>
  );
}

function LocalImage({ path, alt, width, height }: MarkdownImageProps & { path: string }) {
  const { t } = useTranslator();
  const { workspaceRoot, baseDir, openMenu } = useContext(MarkdownScopeContext);
  // Undefined until the file has been read, so the chip shows first and the picture replaces it.
  // The chip stays if reading fails.
  const dataUrl = useLocalImageDataUrl(path);
  const isInProject = resolveWorkspacePath(path, workspaceRoot, baseDir) !== undefined;
  const file = { path, baseDir };
  // A picture from outside the project names its full path on hover, as the text alone wouldn't
  // tell where it comes from.
  const actions = {
    title: dataUrl && !isInProject ? legibleName(path) : t('chat.previewFile'),
    onClick: () => void openFileReference(file),
    onContextMenu: (event: MouseEvent) => openMenu(event, { items: fileMenuItems(file) }),
  };
  return dataUrl ? (
    <button type="button" className="chat-image" {...actions}>
      <img className="chat-image-local" src={dataUrl} alt={alt} width={width} height={height} />
    </button>
  ) : (
    <button type="button" className="chat-image-chip" {...actions}>
      <ImageIcon size={14} />
      <span>{legibleName(alt || path.slice(path.lastIndexOf('/') + 1))}</span>
    </button>
  );
}
