export { FileElsewhere } from './file-elsewhere.tsx';
export { useLocalImageDataUrl } from './local-pictures.ts';
export { Markdown } from './markdown.tsx';
export { fileMenuItems } from './menus.tsx';
export { isVideoReference } from './places.ts';
export { useVerifiedReferences } from './verified-references.ts';
export { DiskVideo } from './video.tsx';
