export {
  createTexts,
  type TextKey,
  type TextPiece,
  type Texts,
  type TextValues,
  type TranslatedLocale,
  type Translation,
  translationsFor,
} from './texts.ts';
