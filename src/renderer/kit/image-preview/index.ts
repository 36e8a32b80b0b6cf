export {
  ImagePreviewHost,
  type ImagePreviewOptions,
  openImagePreview,
  type PreviewImage,
} from './image-preview-host.tsx';
