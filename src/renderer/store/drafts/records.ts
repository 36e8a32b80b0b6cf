/** A file that a draft names. With a `token`, that text stands for it in the draft. */
export interface ComposerFileReference {
  /** Absolute, or within the project. */
  path: string;
  name: string;
  kind?: 'image' | 'file';
  mimeType?: string;
  token?: string;
  /** True while the file's copy is still being made: it can't be sent yet. */
  isSaving?: boolean;
}

export interface DraftText {
  text: string;
  fileReferences: ComposerFileReference[];
}

/** The content of a composer before it is sent. */
export interface ComposerDraft extends DraftText {
  /** The last place of the caret; without it, the end. */
  caret?: number;
  /** The project that it was written in: paths may lie within it. */
  workspacePath?: string;
  /** The last stop, when all that stands there was put back by stops and nobody has touched it. */
  returnedAt?: number | undefined;
  /** Set on a prompt that has left its field. */
  sent?: SentTo;
}

export interface SentTo {
  /** The draft that the text goes back to. */
  field: string;
  /** Absent until a new task has its session. */
  sessionId?: string | undefined;
  /** Nobody could say yet what has become of the prompt, so its text stands in the field again. */
  isBack?: true;
}
