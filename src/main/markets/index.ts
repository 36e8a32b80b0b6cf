export { createFileFetches, type FileFetches } from './file-fetches.ts';
