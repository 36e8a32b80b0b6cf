export {
  ImagePreviewHost,
  type ImagePreviewOptions,
  openImagePreview,
  type PreviewImage,
} from './image-preview-host.tsx';
export { ImageStrip } from './image-strip.tsx';
