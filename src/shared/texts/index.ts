export {
  createTexts,
  type TextKey,
  type TextPiece,
  type Texts,
  type TextValues,
  type Translation,
} from './texts.ts';
export { textsIn } from './translations.ts';
