export { type BuiltinSkills, createBuiltinSkills } from './builtin.ts';
export { registerSkillsIpc } from './requests.ts';
export { createSkillTool } from './skill-tool.ts';
