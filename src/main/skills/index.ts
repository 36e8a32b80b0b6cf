export { type BuiltinSkills, createBuiltinSkills } from './builtin.ts';
export { createSkillTool } from './skill-tool.ts';
