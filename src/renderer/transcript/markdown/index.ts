export { useLocalImageDataUrl } from './local-pictures.ts';
export { Markdown, type MarkdownProps } from './markdown.tsx';
export { fileMenuItems } from './menus.tsx';
export { useVerifiedReferences } from './verified-references.ts';
export { LocalVideo } from './video.tsx';
