/*
 * Draws what a media call has left behind: its pictures, a film, the failures, and a hint where
 * the settings come first. Everything shown is read anew from the message's result on each render.
 * The one piece of shared state is the selected path in `Gallery`: the large card, the strip and
 * the opened viewer all take their picture from it or set it. A picture's path is its identity
 * throughout, while its index serves only for names and numbers.
 */
import './generated-images.css';
import { useState } from 'react';
import { openFileReference } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import {
  Button,
  DownloadIcon,
  FolderIcon,
  ImageStrip,
  openImagePreview,
  ReadIcon,
  StatusMark,
  saveFile,
  TooltipButton,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import { DiskVideo, FileElsewhere, useLocalImageDataUrl } from '../markdown/index.ts';
import { useOtherMachine } from '../session.ts';
import {
  type FailedImage,
  failedImagesOf,
  filmOf,
  type GeneratedImage,
  generatedImageFileName,
  generatedImagesOf,
  imageFailureText,
  isMediaCall,
  needsImageSetup,
} from './generated-image-list.ts';

/**
 * An answer of another kind becomes undefined; a rejected call isn't caught here and reaches
 * whoever called `read`.
 */
async function readImage({ path, mimeType }: GeneratedImage): Promise<string | undefined> {
  const answer = await api.fsReadImageDataUrl(path, mimeType);
  return answer.kind === 'image' ? answer.dataUrl : undefined;
}

function SetupHint() {
  const { t } = useTranslator();
  const { setSettingsTab, setSettingsAnchor } = useAppStore.getState();
  return (
    <p className="generated-images-hint">
      {t('settings.imageModelSetupHint')}
      <Button
        variant="ghost"
        size="sm"
        onClick={() => {
          setSettingsTab('agent');
          setSettingsAnchor('settings.imageModel');
        }}
      >
        {t('settings.configureImageModel')}
      </Button>
    </p>
  );
}

function GeneratedImageCard({ image, onOpen }: { image: GeneratedImage; onOpen(): void }) {
  const { t } = useTranslator();
  const dataUrl = useLocalImageDataUrl(image.path, image.mimeType);
  const name = t('settings.generatedImage', { index: image.index + 1 });
  // Undefined until the data is there, and also for a kind without a known extension, such as
  // "data:image/gif;base64,". Such a picture is still shown, but gets no download button. A PNG at
  // index 1 is saved as "generated-image-2.png".
  const fileName = dataUrl && generatedImageFileName(dataUrl, image.index);
  return (
    <figure className="generated-image-card">
      <TooltipButton className="generated-image-preview" tooltip={name} onClick={onOpen}>
        {dataUrl ? <img src={dataUrl} alt={name} /> : t('settings.imagePreviewUnavailable')}
      </TooltipButton>
      {dataUrl && fileName && (
        <button
          type="button"
          className="generated-image-download"
          onClick={() => saveFile(dataUrl, fileName)}
        >
          <DownloadIcon size={14} />
          {t('settings.downloadGeneratedImage')}
        </button>
      )}
    </figure>
  );
}

function GeneratedImageThumb({ image }: { image: GeneratedImage }) {
  const dataUrl = useLocalImageDataUrl(image.path, image.mimeType);
  // The picture's number, counted from 1, takes its place while there is no data.
  return dataUrl ? <img src={dataUrl} alt="" /> : image.index + 1;
}

/** The actions for a picture that is shown large. */
function ViewerActions({ image, onOpenFile }: { image: GeneratedImage; onOpenFile(): void }) {
  const { t } = useTranslator();
  const reveal = async () => {
    try {
      await api.fsReveal(image.path);
    } catch {
      // The viewer stays as it is when the folder can't be shown; the user learns of it from the
      // toast alone.
      const text = t('settings.imageRevealFailed');
      useAppStore.getState().showToast(text, { variant: 'error' });
    }
  };
  return (
    <>
      <TooltipButton className="icon-btn" tooltip={t('chat.previewFile')} onClick={onOpenFile}>
        <ReadIcon />
      </TooltipButton>
      <TooltipButton
        className="icon-btn"
        tooltip={t('settings.revealGeneratedImage')}
        onClick={reveal}
      >
        <FolderIcon />
      </TooltipButton>
    </>
  );
}

function Gallery({ images }: { images: readonly GeneratedImage[] }) {
  const { t } = useTranslator();
  const [selectedPath, setSelectedPath] = useState('');
  const [first] = images;
  // The state begins as '', which is no picture's path, so the first one is shown until the user
  // selects another. The same happens when the selected path is no longer among the images.
  const selected = images.find(({ path }) => path === selectedPath) ?? first;
  // Holds for an empty list, as when each picture has failed. It has to stand after the hooks,
  // whose order must not change between renders.
  if (!selected) return null;
  // The number comes from the place among all that were asked for, not from the place in this
  // list: if the second of three failed, the names carry 1 and 3.
  const shown = images.map((image) => ({
    id: image.path,
    name: t('settings.generatedImage', { index: image.index + 1 }),
    fileName: image.path.split(/[\\/]/).at(-1) ?? image.path,
    // Only a function is handed over, so building this list reads no file.
    read: () => readImage(image),
  }));
  // The strip and the viewer give back only an id, so the picture, with its MIME type, is looked
  // up again here.
  const byPath = new Map(images.map((image) => [image.path, image]));
  const drawSmall = ({ id }: { id: string }) => {
    const image = byPath.get(id);
    return image && <GeneratedImageThumb image={image} />;
  };
  const open = () => {
    // `close` exists only once `openImagePreview` has returned. That is enough as long as it is
    // called from a click; calling it directly inside `actions` or `drawSmall` could reach it too
    // early and throw.
    const close = openImagePreview({
      images: shown,
      selectedId: selected.path,
      onSelect: setSelectedPath,
      drawSmall,
      actions({ id }) {
        const image = byPath.get(id);
        const openFile = () => {
          close();
          void openFileReference({ path: id, mimeType: image?.mimeType });
        };
        return image && <ViewerActions image={image} onOpenFile={openFile} />;
      },
    });
  };
  return (
    <div className="generated-image-set">
      <GeneratedImageCard image={selected} onOpen={open} />
      {images.length > 1 && (
        <ImageStrip
          images={shown}
          selectedId={selected.path}
          onSelect={setSelectedPath}
          draw={drawSmall}
        />
      )}
    </div>
  );
}

function FailedImageLine({ index, errorCode }: FailedImage) {
  const { t } = useTranslator();
  // The first matching beginning in the table decides, so the bare "IMAGE" at its end catches the
  // codes that no longer entry covers. Without a code there is no reason, and the line shows just
  // the number of the picture.
  const reason = imageFailureText(errorCode);
  return (
    <p className="generated-image-failure" role="status">
      <StatusMark status="failed" label={t('chat.toolFailed')} />
      {t('settings.imageGenerationFailed', { index: index + 1 })} {reason && t(reason)}{' '}
      <code>{errorCode}</code>
    </p>
  );
}

/**
 * The pictures or the film that a call has made, and what became of those that it has not; or
 * nothing.
 */
export function GeneratedImages({ message }: { message: TranscriptMessage }) {
  const { t } = useTranslator();
  // When this is set, the pictures are listed by path with the machine's name instead of being
  // read from this disk.
  const machine = useOtherMachine();
  if (!isMediaCall(message) || message.toolStatus === 'running') return null;
  const images = generatedImagesOf(message);
  const failed = failedImagesOf(message);
  const film = filmOf(message);
  const needsSetup = needsImageSetup(message);
  // A media call can also end with nothing to show, and then no empty section is left in the
  // transcript. Pictures, failures, a film or the need for a setup are each enough to draw it.
  if (images.length + failed.length === 0 && !film && !needsSetup) return null;
  return (
    <section className="generated-images" aria-label={t('settings.imageModel')}>
      {needsSetup && <SetupHint />}
      {machine ? (
        images.map(({ path }) => <FileElsewhere key={path} path={path} machine={machine} />)
      ) : (
        <Gallery images={images} />
      )}
      {film && <DiskVideo path={film} />}
      {failed.map((image) => (
        <FailedImageLine key={image.index} {...image} />
      ))}
    </section>
  );
}
