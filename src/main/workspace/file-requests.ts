/*
 * Registers the handlers through which pages list, read, open and reveal files, see a project's
 * changes and pull requests, and add files to a prompt. Most of them first work out the project on
 * screen, and those that take a path build from it the roots that the path is checked against.
 * Adding picked files takes two requests: the dialog leaves its paths here and answers a token,
 * and the import hands that token back. Pasted files come with their content and are saved at
 * once. What a page sends is checked at run time where its declared type alone wouldn't hold.
 */
import { join } from 'node:path';
import {
  type ApplicationAppearanceState,
  askAgain,
  type Backends,
  type IpcRegistrar,
  type MainWindowState,
  showInFolder,
} from '#main/core';
import type { Dialogs, RequestSender, SystemShell } from '#platform';
import { CodedError } from '#shared/errors';
import type { PastedFile } from '#shared/ipc';
import { trimmed } from '#shared/values';
import { importComposerFiles, saveComposerPasteFiles } from './files/composer-files.ts';
import { getWorkspaceFileIndex } from './files/file-index.ts';
import { loneRoot, resolveChatFileRef } from './files/file-references.ts';
import { listDir } from './files/list-dir.ts';
import { createFileOpener } from './files/open-file.ts';
import {
  needsWorkspace,
  type OpenableRoots,
  readOpenableFile,
  readOpenableImage,
  resolveRealOpenablePath,
} from './files/openable-files.ts';
import { PickedFiles } from './files/picked-files.ts';
import { listPullRequests } from './git/pull-requests.ts';
import { collectWorkspaceDiff } from './git/workspace-diff.ts';
import type { ProjectGroups } from './project-groups.ts';
import { registerVideoPreviewIpc, type VideoPreviewIpcOptions } from './video-requests.ts';

/** Remembers what was pasted lately. */
export interface ClipboardHistory {
  recordText(text: string): void;
  /** Takes the pictures among them, and the texts that only became files for their length. */
  recordPastedClipboardFiles(files: readonly PastedFile[]): void;
}

export interface FileIpcOptions {
  registrar: Pick<IpcRegistrar, 'handle' | 'handleWithEvent' | 'assertMainWindowSender'>;
  backends: Backends;
  dialogs: Pick<Dialogs, 'open' | 'messageBox' | 'save'>;
  schemes: VideoPreviewIpcOptions['schemes'];
  system: Pick<SystemShell, 'openPath' | 'showItemInFolder'>;
  state: Pick<MainWindowState, 'mainWindow'> & Pick<ApplicationAppearanceState, 'updaterLocale'>;
  dataDir: string;
  groups: Pick<ProjectGroups, 'workspaceRootsFor' | 'projectFolderPaths'>;
  currentWorkspacePath(): string | null;
  clipboardHistory: ClipboardHistory;
}

const invalid = (message: string) => new CodedError('INVALID_ARGUMENT', message);

const IMAGES = {
  name: 'Images',
  extensions: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'heic', 'tif', 'tiff'],
};

/** Answers what pages ask of files: to show them, to find them, and to add them to a prompt. */
export function registerFileIpc(options: FileIpcOptions): void {
  const { registrar, backends, dialogs, system, state, dataDir, groups, clipboardHistory } =
    options;
  const openFile = createFileOpener({ dialogs, system, state, dataDir });

  /** The project on screen; none also while host-core is away. */
  async function workspaceRoot(): Promise<string | null> {
    // Asked first, because it needs no call to the host.
    const current = options.currentWorkspacePath();
    if (current) return current;
    const answer = await backends
      .getHost()
      ?.call('workspace.get')
      .catch(() => undefined);
    // No host, a failed call and no open project all end as null, so callers have one case to
    // handle.
    return answer?.workspace?.path ?? null;
  }

  async function openableRoots(): Promise<OpenableRoots> {
    const workspace = await workspaceRoot();
    // The scratch folder is among the roots with or without a project.
    const others = [join(dataDir, 'scratch'), ...groups.projectFolderPaths(workspace)];
    return { workspace, dataDir, others };
  }

  /** The same for a path that may say nothing without a project. */
  async function rootsFor(path: string): Promise<OpenableRoots> {
    const roots = await openableRoots();
    // Tells the page that a project is missing, before the path could be refused for lying outside
    // the roots.
    if (!roots.workspace && needsWorkspace(path)) throw invalid('workspace required');
    return roots;
  }

  async function sessionScratchRoot(sessionId: unknown): Promise<string | undefined> {
    const id = trimmed(sessionId);
    // A blank id makes this falsy as well, so the host isn't asked about it.
    const host = id && backends.getHost();
    if (!host) return undefined;
    // A failure becomes undefined, so a reference can still be looked up in the other places.
    const answer = await host
      .call('session.getScratchPath', { sessionId: id })
      .catch(() => undefined);
    return trimmed(answer?.path);
  }

  // The roots are worked out anew for each path, so a change of project counts from the next
  // request on.
  registerVideoPreviewIpc(options, async (path) =>
    resolveRealOpenablePath(path, await openableRoots()),
  );
  registrar.handle('fsIndex', async () => {
    const root = await workspaceRoot();
    // Without a project the answer is an empty index, whereas listing a folder below is an error
    // then.
    return root ? getWorkspaceFileIndex(root) : { entries: [], truncated: false };
  });
  registrar.handle('fsList', async ({ path }) => {
    const root = await workspaceRoot();
    if (!root) throw invalid('workspace required');
    return { entries: await listDir(root, String(path ?? '')) };
  });
  registrar.handle('workspaceDiff', async (request) => {
    const root = await workspaceRoot();
    return root ? collectWorkspaceDiff(root, request) : { repo: false, clean: true, files: [] };
  });
  registrar.handle('pullsList', async () => {
    // Asks the host directly instead of through workspaceRoot, so a failed call reaches the page
    // as a failure and doesn't pass for NO_WORKSPACE.
    const { workspace } = await backends.host().call('workspace.get');
    return workspace?.path
      ? listPullRequests(workspace.path)
      : { pulls: [], error: 'NO_WORKSPACE' };
  });
  registrar.handle('fsRead', async ({ path, mimeType }) =>
    readOpenableFile(path, await rootsFor(path), mimeType),
  );
  registrar.handle('fsReveal', async ({ path }) => {
    const place = await resolveRealOpenablePath(path, await rootsFor(path));
    if (!place) throw invalid('path outside allowed roots');
    await showInFolder(system, place);
    return { ok: true };
  });
  registrar.handle('fsOpen', async ({ path, mimeType }) => {
    // Takes the roots without the check for a project, so a path that needs one gets the same
    // refusal as any other that doesn't resolve.
    const place = await resolveRealOpenablePath(path, await openableRoots());
    if (!place) throw invalid('path is not openable');
    return { ok: await openFile(place, mimeType) };
  });
  registrar.handle('fsReadImageDataUrl', async ({ ref, mimeType, version }) =>
    readOpenableImage(ref, await openableRoots(), mimeType, version),
  );
  registrar.handle('fsResolveRef', async ({ ref, sessionId }) => {
    // A blank reference is answered before the host is asked anything.
    if (!trimmed(ref)) return { match: null };
    const root = await workspaceRoot();
    // The group's roots if it names them, else the project alone, else none. An empty list from
    // the group stays empty, since ?? replaces only null and undefined.
    const project = groups.workspaceRootsFor(root).roots ?? (root ? [loneRoot(root)] : []);
    const scratch = await sessionScratchRoot(sessionId);
    return {
      match: await resolveChatFileRef(ref, {
        project,
        scratch,
        scratches: join(dataDir, 'scratch'),
        attachments: join(dataDir, 'attachments'),
      }),
    };
  });

  // Shared by both pickers and the import. The page that picked is passed both when paths are
  // remembered and when they are taken.
  const picked = new PickedFiles();
  // One flag for all pages: while a dialog is open, a further request is answered as cancelled and
  // doesn't wait its turn.
  let isPicking = false;

  async function openComposerPicker({ page }: RequestSender, filters?: (typeof IMAGES)[]) {
    const canceled = { token: null, canceled: true };
    if (isPicking) return canceled;
    // Set before the first await; otherwise a second request could get past the check while the
    // dialog is still opening.
    isPicking = true;
    try {
      // The dialog belongs to the main window only if that window's page asked; for another page
      // it gets no window.
      const window = state.mainWindow?.page === page ? state.mainWindow : undefined;
      const { paths } = await dialogs.open(
        { choose: 'file', multiple: true, ...(filters && { filters }) },
        window,
      );
      return paths.length > 0 ? { token: picked.remember(paths, page), canceled: false } : canceled;
    } finally {
      // Also runs when the dialog fails. Without it, no picker would open again until the
      // application restarts.
      isPicking = false;
    }
  }

  async function requireSession(given: unknown): Promise<string> {
    const id = trimmed(given);
    if (!id) throw invalid('session required');
    // Only whether the session exists matters here, so a single message is enough.
    const { session } = await askAgain(backends, async () =>
      backends.host().call('session.get', { id, messageLimit: 1 }),
    );
    if (!session) throw new CodedError('NOT_FOUND', 'session not found');
    // The trimmed id, which callers must use in place of the one they were given.
    return id;
  }

  registrar.handleWithEvent('composerPickFiles', (sender) => openComposerPicker(sender));
  registrar.handleWithEvent('composerPickPhotos', (sender) => openComposerPicker(sender, [IMAGES]));
  registrar.handleWithEvent('composerImportFiles', async ({ page }, { sessionId, token }) => {
    // Comes before the token is used, so an unknown session fails without touching the picked
    // paths.
    const id = await requireSession(sessionId);
    return { files: await importComposerFiles(dataDir, id, picked.take(token, page)) };
  });
  registrar.handleWithEvent('composerPasteFiles', async (sender, { sessionId, files }) => {
    registrar.assertMainWindowSender(sender);
    const id = await requireSession(sessionId);
    if (!Array.isArray(files)) throw invalid('files must be an array');
    const saved = await saveComposerPasteFiles(dataDir, id, files);
    // Comes after saving, so a paste that is refused or can't be written isn't put into the
    // history.
    clipboardHistory.recordPastedClipboardFiles(files);
    return { files: saved };
  });
  registrar.handleWithEvent('clipboardRecordPaste', (sender, { text }) => {
    registrar.assertMainWindowSender(sender);
    if (typeof text !== 'string') throw invalid('text must be a string');
    clipboardHistory.recordText(text);
    return { ok: true };
  });
}
