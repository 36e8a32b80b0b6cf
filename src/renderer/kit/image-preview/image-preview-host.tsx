import { lazy, type ReactNode, Suspense } from 'react';
import { create } from 'zustand';

export interface PreviewImage {
  /** Unique among those that are shown together. */
  id: string;
  name: string;
  /** The picture's data as an address; nothing, or a failure, for one that can't be shown. */
  read(): Promise<string | undefined>;
  /** The name for saving. Without it, the picture can't be saved from here. */
  fileName?: string;
}

export interface ImagePreviewOptions {
  images: readonly PreviewImage[];
  /** The one to begin with. */
  selectedId: string;
  onSelect?(id: string): void;
  /** Draws an image small. With it, all of them stand in a row above the one in view. */
  drawSmall?(image: PreviewImage): ReactNode;
  /** More that can be done with the image in view, as buttons. */
  actions?(image: PreviewImage): ReactNode;
  onClose?(): void;
}

/** The open picture. Every opening makes a new object. */
const usePreview = create<{ preview: ImagePreviewOptions | null }>()(() => ({ preview: null }));

/**
 * Shows pictures large, above everything, and gives the focus back afterwards. Answers how to close
 * them, for when what they belong to leaves the screen.
 */
export function openImagePreview(options: ImagePreviewOptions): () => void {
  const preview = { ...options };
  usePreview.setState({ preview });
  return () => close(preview);
}

function close(preview: ImagePreviewOptions): void {
  if (usePreview.getState().preview !== preview) return;
  usePreview.setState({ preview: null });
  preview.onClose?.();
}

/** The viewer is loaded when the first picture is opened. */
const ImagePreview = lazy(() => import('./image-preview.tsx'));

/** The one place of a window where pictures are shown large. */
export function ImagePreviewHost() {
  const preview = usePreview((state) => state.preview);
  if (!preview) return null;
  return (
    <Suspense>
      <ImagePreview preview={preview} onClose={() => close(preview)} />
    </Suspense>
  );
}
