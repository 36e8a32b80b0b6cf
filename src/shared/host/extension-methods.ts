import type { ActivationScope, Place } from '#shared/projects';

/** A skill or subagent of the user: a document that they may also write by hand. */
interface UserItem {
  id: string;
  name: string;
  description?: string;
  /** Its document: a head with the settings, then the text for the model. */
  path: string;
  enabled: boolean;
  /** One that is kept with a project is active there, whatever was asked for. */
  scope: ActivationScope;
}

export interface UserSkill extends UserItem {
  source?: 'imported';
}

/** The settings in a subagent's document; those that it leaves out follow the session. */
export interface SubagentSettings {
  /** Names of tools, and "inherit" for those of the parent. */
  tools?: string[];
  /** "provider/model", as are the next. */
  model?: string;
  fallbackModels?: string[];
  /** A level of `SUBAGENT_THINKING_LEVELS`. */
  thinkingLevel?: string;
  maxTokens?: number;
}

export interface UserSubagent extends UserItem, SubagentSettings {}

interface ItemInput {
  name: string;
  description: string;
  /** The document without its head. */
  body: string;
  enabled?: boolean;
  scope?: ActivationScope;
}

/** A new skill gets its id from its name, unless it brings one. */
export type SkillInput = ItemInput & { id?: string } & Place;
export type SubagentInput = ItemInput & SubagentSettings;

/** A change to a record. Absent members stay as they are. */
type Change<Input> = Partial<Omit<Input, 'id'>>;

/** The user's own skills and subagents. A change counts from the next prompt on. */
export interface ExtensionMethods {
  'skills.list': (params?: Place) => { skills: UserSkill[] };
  /** Those that are active in a project, each id once; null asks for those that need none. */
  'skills.active': (params: { projectPath: string | null }) => { skills: UserSkill[] };
  /**
   * Also answers a skill that is not active in the project. Without a level, the project's own is
   * looked for first.
   */
  'skills.read': (params: { id: string; level?: Place['level']; projectPath?: string | null }) => {
    skill?: UserSkill;
    /** The document without its head. */
    body?: string;
  };
  /** Fails with "NAME_TAKEN" for an id that is taken: "… already exists". */
  'skills.create': (params: { skill: SkillInput }) => { skill: UserSkill };
  'skills.update': (params: { id: string; skill: Change<SkillInput> }) => { skill: UserSkill };
  /** Takes over a document, or a folder with a "SKILL.md". */
  'skills.import': (
    params: {
      path: string;
      shape?: 'file' | 'dir';
      /** Whether the original is copied, or goes on being the skill. "copy" when absent. */
      mode?: 'copy' | 'link';
      id?: string;
      name?: string;
      description?: string;
    } & Place,
  ) => { skill: UserSkill };
  'skills.remove': (params: { id: string } & Place) => { ok: boolean };
  'skills.setEnabled': (params: { id: string; enabled: boolean } & Place) => { skill: UserSkill };
  'skills.setScope': (params: { id: string; scope: ActivationScope }) => { skill: UserSkill };
  /** Under a new id where the old one is taken. */
  'skills.transfer': (params: { id: string; from: Place; to: Place }) => { skill: UserSkill };

  'agents.list': () => { subagents: UserSubagent[] };
  'agents.active': (params: { projectPath: string | null }) => { subagents: UserSubagent[] };
  /** Without an answer for an id that is unknown. */
  'agents.read': (params: { id: string }) => { subagent?: UserSubagent; body?: string };
  /** Fails with "NAME_TAKEN" for a name that is taken: "… already exists". */
  'agents.create': (params: { subagent: SubagentInput }) => { subagent: UserSubagent };
  'agents.update': (params: { id: string; subagent: Change<SubagentInput> }) => {
    subagent: UserSubagent;
  };
  'agents.remove': (params: { id: string }) => { ok: boolean };
  'agents.setEnabled': (params: { id: string; enabled: boolean }) => { subagent: UserSubagent };
  'agents.setScope': (params: { id: string; scope: ActivationScope }) => {
    subagent: UserSubagent;
  };
  /** Of a built-in subagent, by its name. */
  'agents.setBuiltinEnabled': (params: { id: string; enabled: boolean }) => { ok: boolean };
  /** The names of the built-in subagents that the user switched off. */
  'agents.disabledBuiltins': () => { disabled: string[] };
}
