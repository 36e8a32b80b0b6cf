/*
 * Runs git clones for pages, either into a folder picked in a dialog or straight into one that the
 * request names, and lets them be stopped. Both ways meet in one helper, which enters the clone in
 * a shared map until it settles. Cancelling looks in that map, aborts the controller and then
 * waits for the clone to end. Progress reaches the renderer for clones that came with an id.
 */
import { homedir } from 'node:os';
import { basename, dirname } from 'node:path';
import type { SendToRenderer } from '#main/core';
import { CodedError } from '#shared/errors';
import type { RequestArgs } from '#shared/ipc';
import { trimmed } from '#shared/values';
import { type CloneOptions, createClone } from './clone.ts';
import type { FolderChoice } from './folder-picker.ts';
import { withGitBranch } from './git-branch.ts';

export interface CloneCommandOptions extends CloneOptions {
  sendToRenderer: SendToRenderer;
  pickFolders(choice: FolderChoice): Promise<string[]>;
  currentWorkspacePath(): string | null;
}

/** The pages' commands for clones, with those that are under way. */
export function createCloneCommands(options: CloneCommandOptions) {
  const { sendToRenderer, pickFolders, currentWorkspacePath } = options;
  const cloneGitRepository = createClone(options);
  // Keyed by controller, so that clones without an id, or with the same one, keep entries of their
  // own.
  const running = new Map<AbortController, { id: string | undefined; ended: Promise<unknown> }>();

  async function cloneInto(url: string, parentPath: string, id?: string): Promise<string> {
    const cancelling = new AbortController();
    const cloning = cloneGitRepository({
      url,
      parentPath,
      signal: cancelling.signal,
      onProgress: (share) => id && sendToRenderer('projectCloneProgress', { id, share }),
    });
    // `ended` swallows the rejection, so waiting for a cancelled clone doesn't throw; its caller
    // still gets the error through `cloning`.
    running.set(cancelling, { id, ended: cloning.catch(() => {}) });
    try {
      return await cloning;
    } finally {
      running.delete(cancelling);
    }
  }

  return {
    async clone(request: RequestArgs<'projectClone'>[0]) {
      // Most people keep their projects side by side.
      const current = currentWorkspacePath();
      // With /home/a/notes open, the dialog starts in /home/a.
      const defaultPath = current ? dirname(current) : homedir();
      const [parentPath] = await pickFolders({ defaultPath });
      if (!parentPath) return { workspace: null, canceled: true };
      const path = await cloneInto(request?.url, parentPath);
      return {
        workspace: await withGitBranch({ path, name: basename(path) }),
        canceled: false,
      };
    },

    async checkout(request: RequestArgs<'projectCloneCheckout'>[0]) {
      const url = trimmed(request?.url);
      const parentPath = trimmed(request?.parentPath);
      if (!url || !parentPath) {
        throw new CodedError('INVALID_ARGUMENT', 'repository URL and parent folder required');
      }
      const path = await cloneInto(url, parentPath, trimmed(request.id));
      return { path, name: basename(path) };
    },

    async cancel(request: RequestArgs<'projectCloneCancel'>[0]) {
      // A clone without an id never matches, not even a request that lacks one too.
      const found = [...running].find(([, { id }]) => id !== undefined && id === request?.id);
      found?.[0].abort();
      // By then the clone has also tried to remove its unfinished folder.
      await found?.[1].ended;
      return { ok: found !== undefined };
    },

    /** For when the application quits. */
    async cancelAll() {
      for (const cancelling of running.keys()) cancelling.abort();
      await Promise.all([...running.values()].map(({ ended }) => ended));
    },
  };
}
