/** The place of something that the user keeps: for all projects, or with one of them. */
export interface Place {
  /** "global" when absent. */
  level?: 'global' | 'project';
  /** Says nothing at the level "global". */
  projectPath?: string;
}
