export { CodeBlock, type CodeBlockProps } from './code-block.tsx';
export { CodeSheet, type CodeSheetProps } from './code-sheet.tsx';
export { DiffSheet, type DiffSheetProps } from './diff-sheet.tsx';
export { HighlightedCode } from './highlighted-code.tsx';
export { languageForPath, resolveHighlightLanguage } from './languages.ts';
