import {
  type AppState,
  type ComposerFileReference,
  fileKind,
  sessionInView,
} from '#renderer/store';
import { fileReferenceName, formatFileInsert } from '#shared/composer';
import { withoutEnd } from '#shared/values';

/** A file for a draft. Its kind is told by its path when nothing else tells it. */
export function makeFileReference(
  path: string,
  { name, kind, mimeType }: Partial<ComposerFileReference> = {},
): ComposerFileReference {
  return {
    path,
    name: fileReferenceName(path, name),
    kind: fileKind({ path, kind }),
    ...(mimeType && { mimeType }),
  };
}

/** Files whose text can take the place of their chip. */
export function isTextReference({ name, mimeType = '' }: ComposerFileReference): boolean {
  return mimeType.toLowerCase() === 'text/plain' || /\.txt$/i.test(name);
}

/** How a draft mentions a folder that was dropped into it. */
export function directoryToken(path: string): string {
  const insert = formatFileInsert(withoutEnd(path, '\\/'), 'dir');
  return /\s/.test(path) ? `${insert}"` : insert;
}

/** The project that the next prompt is for. */
export function projectOfPrompt({
  sessions,
  workspace,
  ...view
}: Pick<AppState, 'sessions' | 'selectingSessionId' | 'activeSessionId' | 'workspace'>):
  | string
  | undefined {
  const session = sessions.find(({ id }) => id === sessionInView(view));
  return session ? session.projectPath : workspace?.path;
}
