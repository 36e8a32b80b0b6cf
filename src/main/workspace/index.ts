export { createProjectGroups } from './project-groups.ts';
