export {
  type ImageGenerationItem,
  imageGenerationItems,
  imageGenerationPrompts,
} from './image-request.ts';
export { pictureType } from './picture-type.ts';

/** The largest image that travels to a model with a request. Others reach it as files only. */
export const MAX_INLINE_IMAGE_BYTES = 10_000_000;

/** The shapes in which the service makes pictures and films. */
export const IMAGE_RATIOS = ['1:1', '16:9', '9:16', '4:3', '3:4', '3:2', '2:3', '21:9'];
export const VIDEO_RATIOS = ['adaptive', '21:9', '16:9', '4:3', '1:1', '3:4', '9:16'];
