/*
 * Shows the pictures of a draft as small tiles that open a preview or are taken out again. The
 * list comes from the draft's file references, so a picture whose copy is still being made already
 * has its tile, with a spinner and without a preview. Each tile reads its own image data once the
 * file is saved, and the preview reads through the same function when it asks for a picture.
 * Removing goes through the draft, and the tile disappears with the reference.
 */
import './image-attachments.css';
import { useEffect, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { focusComposer } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import {
  ActionButton,
  CloseIcon,
  ImageIcon,
  openImagePreview,
  type PreviewImage,
  Spinner,
} from '#renderer/kit';
import { type ComposerFileReference, isImageReference, useDrafts } from '#renderer/store';
import { legibleName } from '#shared/legible';
import { removeAttachment } from '../editor/file-actions.ts';

/**
 * An answer of another kind becomes undefined, while a failed call still rejects, so callers have
 * to handle both.
 */
async function readImage({ path, mimeType }: ComposerFileReference): Promise<string | undefined> {
  const image = await api.fsReadImageDataUrl(path, mimeType);
  return image.kind === 'image' ? image.dataUrl : undefined;
}

/**
 * The path serves as the id, which is what `selectedId` is matched with when a tile is opened.
 */
const previewOf = (file: ComposerFileReference): PreviewImage => ({
  id: file.path,
  name: legibleName(file.name),
  fileName: file.name,
  read: () => readImage(file),
});

interface ImageAttachmentProps {
  image: ComposerFileReference;
  disabled: boolean;
  onOpen(): void;
  onRemove(): void;
}

function ImageAttachment({ image, disabled, onOpen, onRemove }: ImageAttachmentProps) {
  const { t } = useTranslator();
  const { isSaving } = image;
  const [name, path] = [legibleName(image.name), legibleName(image.path)];
  const [address, setAddress] = useState<string>();
  useEffect(() => {
    // A picture being saved has an empty path, so there is nothing to read yet. The saved
    // reference that replaces it runs the effect again.
    if (isSaving) return;
    let isCurrent = true;
    // A late answer for an earlier reference or a removed tile is dropped. When reading fails, the
    // icon simply stays.
    readImage(image).then(
      (read) => isCurrent && setAddress(read),
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [image, isSaving]);
  const removeLabel = t('chat.removeFileReference', { name });
  return (
    <div className="composer-image-attachment">
      <button
        type="button"
        className="composer-image-attachment-open"
        title={name}
        aria-label={`${name} — ${path}`}
        disabled={isSaving}
        // The keyboard stays in the field.
        onMouseDown={(event) => event.preventDefault()}
        onClick={onOpen}
      >
        {isSaving ? <Spinner size={14} /> : <ImageIcon />}
        {address && (
          <img src={address} alt="" draggable={false} onError={() => setAddress(undefined)} />
        )}
      </button>
      <ActionButton
        className="composer-image-attachment-remove"
        visibleLabel={t('common.remove')}
        aria-label={removeLabel}
        title={removeLabel}
        disabled={disabled}
        onMouseDown={(event) => event.preventDefault()}
        onClick={onRemove}
      >
        <CloseIcon size={11} />
      </ActionButton>
    </div>
  );
}

/** The pictures that go along with a prompt. */
export function ImageAttachments({ draftKey, disabled }: { draftKey: string; disabled: boolean }) {
  // `filter` makes a new array each time; the shallow comparison keeps changes elsewhere in the
  // drafts from drawing the tiles again.
  const images = useDrafts(
    useShallow((drafts) => (drafts[draftKey]?.fileReferences ?? []).filter(isImageReference)),
  );
  // Closes the preview opened last, when the draft changes or the component goes.
  const closePreview = useRef<() => void>(undefined);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it belongs to the draft on screen
  useEffect(() => () => closePreview.current?.(), [draftKey]);
  if (images.length === 0) return null;
  return (
    <div className="composer-image-attachments">
      {images.map((image, index) => (
        <ImageAttachment
          key={image.path || `saving-${index}`}
          image={image}
          disabled={disabled}
          onOpen={() => {
            // Pictures still being saved are left out, as they have no path to be read or selected
            // by.
            const saved = images.filter(({ isSaving }) => !isSaving);
            closePreview.current = openImagePreview({
              images: saved.map(previewOf),
              selectedId: image.path,
            });
          }}
          onRemove={() => {
            removeAttachment(draftKey, image);
            focusComposer();
          }}
        />
      ))}
    </div>
  );
}
