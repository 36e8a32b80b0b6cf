/*
 * Connects request names to the project commands, which are built once from the same options. It
 * also passes review rollbacks on to host-core and answers the composer's question for its
 * commands.
 */
import type { IpcRegistrar } from '#main/core';
import type { Composer } from './composer.ts';
import { createProjectCommands, type ProjectCommandOptions } from './projects.ts';

/**
 * Extends the options of the project commands, so the folder picker has to be supplied by the
 * caller.
 */
export interface WorkspaceIpcOptions extends ProjectCommandOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  composer: Pick<Composer, 'buildComposerCommands'>;
}

/** Registers the requests about projects, and what the composer asks of them. */
export function registerWorkspaceIpc(options: WorkspaceIpcOptions): void {
  const { registrar, backends, composer, getCurrentWorkspacePath } = options;
  const projects = createProjectCommands(options);

  // The methods are handed over loose. That works because they reach each other and their state
  // through the closure; a method that used "this" would break here.
  registrar.handle('projectGet', projects.get);
  registrar.handle('projectList', projects.list);
  registrar.handle('projectSet', projects.set);
  registrar.handle('projectClear', projects.clear);
  registrar.handle('projectOpen', projects.open);
  registrar.handle('projectPickFolders', projects.pickFolders);
  registrar.handle('projectRemove', projects.remove);
  registrar.handle('projectOpenFolder', projects.openFolder);
  registrar.handle('projectGroupList', projects.listGroups);
  registrar.handle('projectGroupCreate', projects.createGroup);

  // The host is asked for when a request comes, not at registration.
  registrar.handle('workspaceReviewRollback', (request) =>
    backends.host().call('review.rollback', request),
  );
  registrar.handle('composerCommands', async () => ({
    commands: await composer.buildComposerCommands(getCurrentWorkspacePath()),
  }));
}
