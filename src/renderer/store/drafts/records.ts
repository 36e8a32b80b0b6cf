/** A file that a draft names. With a `token`, that text stands for it in the draft. */
export interface DraftFileReference {
  /** Absolute, or within the project. */
  path: string;
  name: string;
  kind?: 'image' | 'file';
  mimeType?: string;
  token?: string;
  /** Its copy is still being made: it can't be sent yet. */
  isSaving?: boolean;
}

export interface DraftText {
  text: string;
  fileReferences: DraftFileReference[];
}

/** What a composer holds before it is sent. */
export interface ComposerDraft extends DraftText {
  /** Where one was writing; its end without it. */
  caret?: number;
  /** The project that it was written in: paths may lie within it. */
  workspacePath?: string;
}
