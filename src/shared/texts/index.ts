export {
  createTexts,
  type TextKey,
  type TextPiece,
  type Texts,
  type TextValues,
  type ToldCode,
  type TranslatedLocale,
  type Translation,
  translationsFor,
} from './texts.ts';
