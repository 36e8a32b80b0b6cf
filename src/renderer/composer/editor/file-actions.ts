import { showErrorToast } from '#renderer/commands';
import { api, translator } from '#renderer/foundation';
import {
  type ComposerFileReference,
  changeDraft,
  fileOfToken,
  getDraft,
  replaceInDraft,
  useAppStore,
} from '#renderer/store';
import { isAbsolutePath } from '#shared/composer';
import type { TextKey } from '#shared/texts';
import { foreignText } from './draft-editor.ts';

/** Puts a text in the place of a file's chip; does nothing when that is gone. */
function replaceFile(key: string, token: string, text: string): void {
  const start = getDraft(key).text.indexOf(token);
  if (token && start >= 0) replaceInDraft(key, { start, end: start + 1 }, text);
}

export function removeChipByToken(key: string, token: string): void {
  replaceFile(key, token, '');
}

/** Takes out a picture, or another file that does not stand in the text. */
export function removeAttachment(key: string, file: ComposerFileReference): void {
  const { fileReferences } = getDraft(key);
  changeDraft(key, { fileReferences: fileReferences.filter((other) => other !== file) });
}

/** Paths within one project mean nothing in another: their files leave the draft with it. */
export function leaveProject(key: string, projectPath: string | undefined): void {
  const { workspacePath, fileReferences } = getDraft(key);
  if (!workspacePath || workspacePath === projectPath) return;
  for (const file of fileReferences) {
    if (isAbsolutePath(file.path) || file.isSaving) continue;
    if (file.token) removeChipByToken(key, file.token);
    else removeAttachment(key, file);
  }
  changeDraft(key, { workspacePath: projectPath });
}

const UNREADABLE: Record<string, TextKey> = {
  tooLarge: 'panel.files.tooLarge',
  binary: 'panel.files.binary',
};

/** Puts the text of a file in the place of its chip. */
export async function expandTextReference(key: string, token: string): Promise<void> {
  const file = fileOfToken(token);
  if (!file) return;
  try {
    const { kind, content } = await api.fsRead(file.path, file.mimeType);
    if (kind === 'text' && content !== undefined) replaceFile(key, token, foreignText(content));
    else {
      const text = translator.t(UNREADABLE[kind] ?? 'panel.files.error');
      useAppStore.getState().showToast(text, { variant: 'error' });
    }
  } catch (error) {
    showErrorToast(error);
  }
}
