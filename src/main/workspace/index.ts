export { resolveLocalFile } from './local-file.ts';
export { createProjectGroups } from './project-groups.ts';
