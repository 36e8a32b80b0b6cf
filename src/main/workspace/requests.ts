/*
 * Builds the project, record and clone commands and binds them to the names that pages call,
 * together with the command palette, the composer and the file requests. The parts share one
 * folder picker and one set of options. The current workspace path is handed around as a function
 * and read when a request arrives, so the answers follow a change of project without registering
 * again.
 */
import { askAgain, type Ends } from '#main/core';
import { type CloneCommandOptions, createCloneCommands } from './clone-commands.ts';
import type { CommandPalette } from './command-palette.ts';
import type { ComposerCommandService } from './composer-commands.ts';
import { type FileIpcOptions, registerFileIpc } from './file-requests.ts';
import { createProjectFolderPicker, type FolderPickerOptions } from './folder-picker.ts';
import { createProjectRecords } from './project-records.ts';
import { createProjectCommands, type ProjectCommandOptions } from './projects.ts';

/**
 * Gathers what the parts need into one object. What is made in here, the folder picker, is left
 * out.
 */
export interface WorkspaceIpcOptions
  extends Omit<FolderPickerOptions, 'dialogs'>,
    Omit<ProjectCommandOptions, 'pickFolders' | 'system' | 'groups'>,
    Omit<CloneCommandOptions, 'pickFolders'>,
    Omit<FileIpcOptions, 'dialogs' | 'state' | 'system' | 'groups'> {
  /**
   * More than one part needs these under the same name, each a different slice, so the caller must
   * supply an object that satisfies both.
   */
  dialogs: FolderPickerOptions['dialogs'] & FileIpcOptions['dialogs'];
  system: ProjectCommandOptions['system'] & FileIpcOptions['system'];
  groups: ProjectCommandOptions['groups'] & FileIpcOptions['groups'];
  ends: Pick<Ends, 'add'>;
  composer: Pick<ComposerCommandService, 'buildComposerCommands'>;
  palette: CommandPalette;
}

/** Registers the requests about projects, and what the composer asks of them. */
export function registerWorkspaceIpc(options: WorkspaceIpcOptions): void {
  const { registrar, backends, composer, palette, currentWorkspacePath } = options;
  const { dialogs, state, logger, network, sendToRenderer, ends } = options;
  // One for all: there is one dialog at a time.
  const pickFolders = createProjectFolderPicker({ dialogs, state, logger });
  // The shared picker goes in beside the options, which do not carry one themselves.
  const projects = createProjectCommands({ ...options, pickFolders });
  const records = createProjectRecords(backends);
  const clones = createCloneCommands({
    network,
    sendToRenderer,
    pickFolders,
    currentWorkspacePath,
  });
  ends.add('settling running turns', clones.cancelAll);

  registrar.handle('projectGet', projects.get);
  registrar.handle('projectList', projects.list);
  // Passed as a function, so that askAgain starts the call itself; a plain projects.set(path)
  // would already be running when askAgain got it.
  registrar.handle('projectSet', (path) => askAgain(backends, () => projects.set(path)));
  registrar.handle('projectClear', () => askAgain(backends, projects.clear));
  registrar.handle('projectOpen', projects.open);
  registrar.handle('projectPickFolders', projects.pickFolders);
  registrar.handle('projectRemove', projects.remove);
  registrar.handle('projectOpenFolder', projects.openFolder);
  registrar.handle('projectGroupList', projects.listGroups);
  registrar.handle('projectGroupCreate', projects.createGroup);
  registrar.handle('projectGroupUpdate', projects.updateGroup);
  registrar.handle('projectClone', clones.clone);
  registrar.handle('projectCloneCheckout', clones.checkout);
  registrar.handle('projectCloneCancel', clones.cancel);

  registrar.handle('projectGroupRename', projects.renameGroup);
  registrar.handle('projectMemoryGet', records.getMemory);
  registrar.handle('projectMemorySave', records.saveMemory);
  registrar.handle('projectGroupMemoryGet', records.getGroupMemory);
  registrar.handle('projectGroupMemorySave', records.saveGroupMemory);
  registrar.handle('projectGroupInstructionsGet', records.getGroupInstructions);
  registrar.handle('projectGroupInstructionsSave', records.saveGroupInstructions);

  // Goes to host-core as it came, without checks on this side.
  registrar.handle('workspaceReviewRollback', (request) =>
    backends.host().call('review.rollback', request),
  );
  // A page may leave the request out; host-core then gets an empty object.
  registrar.handle('statsGetTokenUsageHistory', (request) =>
    backends.host().call('stats.getTokenUsageHistory', request ?? {}),
  );
  // Gets the options whole and registers its own requests.
  registerFileIpc(options);
  // Whatever the page sends is made into text, and null or nothing becomes the empty query.
  registrar.handle('commandPaletteSearch', (query) => ({
    commands: palette.search(String(query ?? ''), currentWorkspacePath()),
  }));
  // The run is awaited, so a command that fails rejects the request, and "ok" is told only after
  // it has finished.
  registrar.handle('commandPaletteExecute', async (commandId) => {
    await palette.execute(commandId, currentWorkspacePath());
    return { ok: true, commandId };
  });
  registrar.handle('composerCommands', async () => ({
    commands: await composer.buildComposerCommands(currentWorkspacePath()),
  }));
}
