export { type BuiltinSkills, createBuiltinSkills } from './builtin.ts';
export { registerSkillIpc } from './requests.ts';
export { createSkillTool } from './skill-tool.ts';
