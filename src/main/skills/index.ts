/** A skill as the agent reads it. */
export interface SkillDocument {
  id: string;
  name: string;
  body: string;
  /** Its document: what it refers to lies beside it. */
  location: string;
}

/** The skills that come with the application. */
export interface BuiltinSkills {
  /** Those on offer in a project; some only to who writes plugins there. */
  list(project: {
    workspacePath?: string;
    pluginPaths: string[];
  }): Promise<{ id: string; name: string; description?: string }[]>;
  /** Nothing for the id of another skill. */
  load(id: string): Promise<SkillDocument | null>;
}

/** Until their documents are written, there are none. */
export function createBuiltinSkills(): BuiltinSkills {
  return { list: async () => [], load: async () => null };
}
