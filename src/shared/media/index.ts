export {
  type ImageGenerationItem,
  imageGenerationItems,
  imageGenerationPrompts,
  MAX_GENERATED_IMAGES,
} from './image-request.ts';
