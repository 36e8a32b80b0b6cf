/*
 * Packs the arguments of each call into one payload object and returns the promise of `invoke`
 * untouched. Values are not checked here. A missing optional value is treated in one of two ways:
 * some members leave its key out, others send the key holding undefined. Nothing is remembered
 * between calls, so the caller has to hold on to the ids, tokens and urls that later calls need.
 */
import type { NativeMenuAction, WindowControlAction } from '#shared/app';
import type { ProjectMemoryEntry } from '#shared/host';
import type { PastedFile } from '#shared/ipc';
import { invoke } from './invoke.ts';

/** Projects, their files and the built-in browser, and the window around it all. */
export const workspaceRequests = {
  createProjectGroup: (name: string, folders: string[]) =>
    invoke('projectGroupCreate', { name, folders }),
  renameProjectGroup: (groupId: string, name: string) =>
    invoke('projectGroupRename', { groupId, name }),
  // Takes the name along with the folders, so a caller that changes only the folders has to pass
  // the present name too. For the name alone there is `renameProjectGroup`.
  updateProjectGroup: (groupId: string, name: string, folders: string[]) =>
    invoke('projectGroupUpdate', { groupId, name, folders }),
  getProjectGroupMemory: (groupId: string) => invoke('projectGroupMemoryGet', { groupId }),
  saveProjectGroupMemory: (groupId: string, entries: ProjectMemoryEntry[]) =>
    invoke('projectGroupMemorySave', { groupId, entries }),
  getProjectGroupInstructions: (groupId: string) =>
    invoke('projectGroupInstructionsGet', { groupId }),
  saveProjectGroupInstructions: (groupId: string, content: string) =>
    invoke('projectGroupInstructionsSave', { groupId, content }),
  getProjectMemory: (projectPath: string) => invoke('projectMemoryGet', { projectPath }),
  // The entries go out as one list, just as given; nothing is merged with earlier ones here.
  saveProjectMemory: (projectPath: string, entries: ProjectMemoryEntry[]) =>
    invoke('projectMemorySave', { projectPath, entries }),
  cloneProject: (url: string) => invoke('projectClone', { url }),
  /** Clones into a folder. By its id, the clone can be followed and cancelled. */
  cloneProjectInto: (url: string, parentPath: string, id?: string) =>
    invoke('projectCloneCheckout', { url, parentPath, ...(id && { id }) }),
  cancelClone: (id: string) => invoke('projectCloneCancel', { id }),
  removeProject: (path: string) => invoke('projectRemove', { path }),

  importFiles: (sessionId: string, token: string) =>
    invoke('composerImportFiles', { sessionId, token }),
  pasteFiles: (sessionId: string, files: PastedFile[]) =>
    invoke('composerPasteFiles', { sessionId, files }),
  recordClipboardPaste: (text: string) => invoke('clipboardRecordPaste', { text }),

  browserNavigate: (url: string, sessionId: string) =>
    invoke('browserNavigate', { url, sessionId }),
  browserAction: (action: string) => invoke('browserAction', { action }),
  browserSetVisible: (visible: boolean) => invoke('browserSetVisible', { visible }),
  // A missing or empty url sends an empty object, without a `url` key.
  browserOpenExternal: (url?: string) => invoke('browserOpenExternal', url ? { url } : {}),

  /** Paths are within the project; without one, its own folder. */
  fsList: (path?: string | null) => invoke('fsList', { path: path ?? '' }),
  // Spreading undefined or an empty string adds no keys, so `mimeType` is present only when it
  // says something.
  fsRead: (path: string, mimeType?: string) =>
    invoke('fsRead', { path, ...(mimeType && { mimeType }) }),
  // The two optional values are added independently: `fsReadImageDataUrl('a.png', undefined, '2')`
  // sends `{ ref: 'a.png', version: '2' }`.
  fsReadImageDataUrl: (ref: string, mimeType?: string, version?: string) =>
    invoke('fsReadImageDataUrl', {
      ref,
      ...(mimeType && { mimeType }),
      ...(version && { version }),
    }),
  fsVideoSource: (path: string) => invoke('fsVideoSource', { path }),
  // Takes a url, as `fsVideoSave` does, and not the path that `fsVideoSource` is called with.
  fsVideoRelease: (url: string) => invoke('fsVideoRelease', { url }),
  fsVideoSave: (url: string) => invoke('fsVideoSave', { url }),
  fsReveal: (path: string) => invoke('fsReveal', { path }),
  // Unlike in `fsRead`, the `mimeType` key is there even when its value is undefined.
  fsOpen: (path: string, mimeType?: string) => invoke('fsOpen', { path, mimeType }),
  fsResolveRef: (ref: string, sessionId?: string) =>
    invoke('fsResolveRef', { ref, ...(sessionId && { sessionId }) }),

  toggleDevTools: (open?: boolean) => invoke('devtoolsToggle', { open }),
  setWorkPanelReservation: (width: number) => invoke('windowSetWorkPanelReservation', { width }),
  setWorkPanelChatWidth: (width: number) => invoke('windowSetWorkPanelChatWidth', { width }),
  // A null or missing color is passed on as it is, so the difference between the two is kept.
  setWindowBackgroundColor: (theme: 'light' | 'dark', color?: string | null) =>
    invoke('windowSetBackgroundColor', { theme, color }),
  windowControl: (action: WindowControlAction) => invoke('windowControl', { action }),
  setCloseBehavior: (behavior: 'tray' | 'quit') => invoke('closeBehaviorSet', { behavior }),
  nativeMenuAction: (action: NativeMenuAction) => invoke('nativeMenuAction', { action }),
  removeRemoteHost: (hostKey: string) => invoke('remoteHostRemove', { hostKey }),
};
