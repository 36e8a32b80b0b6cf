/** The files that a conversation speaks of, and how pages show them. */
export interface FileRequests {
  /** Finds the file that a text means, in the projects, the session's own folder and attachments. */
  fsResolveRef(request: { ref: string; sessionId?: string }): { match: ChatFileRefMatch | null };
  /** Shows a file in the system's file manager. */
  fsReveal(request: { path: string }): { ok: boolean };
  /** With the `version` that the page has, a picture that is still the same is not sent again. */
  fsReadImageDataUrl(request: { ref: string; mimeType?: string; version?: string }): ImageAnswer;
  /** Lends an address that plays a file of the disk, until it is released or the page goes. */
  fsVideoSource(request: { path: string }): VideoSource;
  fsVideoRelease(request: { url: string }): unknown;
  /** Lets the user save a copy of what such an address plays. */
  fsVideoSave(request: { url: string }): { canceled: boolean };
}

export interface ChatFileRefMatch {
  root: 'workspace' | 'scratch' | 'attachments';
  relativePath: string;
  absolutePath: string;
  /** The folder of the project that the file lies in. */
  projectRoot?: { path: string; name: string; primary: boolean };
}

export type ImageAnswer =
  | { kind: 'image'; dataUrl: string; size: number; version: string }
  | { kind: 'unchanged' }
  | { kind: 'missing' | 'tooLarge' | 'notImage'; errorCode: string; size?: number };

export interface VideoSource {
  url: string;
  name: string;
  mimeType: string;
}
