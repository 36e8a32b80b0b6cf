/** A file that a draft names. With a `token`, that text stands for it in the draft. */
export interface DraftFileReference {
  /** Absolute, or within the project. */
  path: string;
  name: string;
  kind?: 'image' | 'file';
  mimeType?: string;
  token?: string;
}

export interface DraftText {
  text: string;
  fileReferences: DraftFileReference[];
}

/** What a composer holds before it is sent. */
export interface ComposerDraft extends DraftText {
  /** The project that it was written in. */
  workspacePath?: string;
}

/** A file as the composer itself keeps it; `sessionId` is empty on the home screen. */
export interface ComposerFileReference extends DraftFileReference {
  id: string;
  sessionId: string;
}
