export {
  type ImageGenerationItem,
  imageGenerationItems,
  imageGenerationPrompts,
} from './image-request.ts';
export { pictureType } from './picture-type.ts';

/** The largest image that travels to a model with a request. Others reach it as files only. */
export const MAX_INLINE_IMAGE_BYTES = 10_000_000;
