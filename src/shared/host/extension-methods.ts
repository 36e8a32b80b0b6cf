import type { ScopedItem } from '#shared/projects';

/** A skill, subagent or server that the user keeps. Where it is active stands in `scope`. */
interface UserItem extends ScopedItem {
  id: string;
  name: string;
}

export interface UserSkill extends UserItem {
  description?: string;
  /** Its document. */
  path: string;
}

export interface UserSubagent extends UserItem {
  /** Its document: a head with the settings, then the instructions. */
  path: string;
}

/** What the user's own extensions add in a project; null asks for those that need none. */
export interface ExtensionMethods {
  'skills.active': (params: { projectPath: string | null }) => { skills: UserSkill[] };
  /** Also answers a skill that is not active in the project. */
  'skills.read': (params: { id: string; projectPath: string | null }) => {
    skill?: UserSkill;
    /** The document without its head. */
    body?: string;
  };
  'agents.active': (params: { projectPath: string | null }) => { subagents: UserSubagent[] };
  /** The names of the built-in subagents that the user switched off. */
  'agents.disabledBuiltins': () => { disabled: string[] };
}
