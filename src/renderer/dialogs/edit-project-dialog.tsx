/*
 * Edits the name and the folders of a project that is known by its path. The dialog first reads
 * the groups and looks for the one that holds this path, and saving rests until that is done.
 * Saving then updates the group that was found, or creates one if there was none. The saved group
 * goes to onSaved, and the dialog closes only after success.
 */
import { type FormEvent, useEffect, useState } from 'react';
import { showErrorToast, useTask } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { Button, Dialog, DialogActions } from '#renderer/kit';
import { sameFolder } from '#renderer/store';
import type { ProjectGroup } from '#shared/host';
import { FolderList } from './folder-list.tsx';
import { ProjectNameField } from './project-name-field.tsx';
import { mapProjectGroupError } from './project-names.ts';

export interface ProjectEditDialogProps {
  project: { path: string; name: string };
  onClose(): void;
  onSaved(group: ProjectGroup): void;
}

/**
 * Compares with sameFolder instead of ===, so that /a/b/ also finds a group that lists /a/b.
 */
const holds = ({ primaryPath, roots }: ProjectGroup, path: string) =>
  [primaryPath, ...roots.map((root) => root.path)].some((root) => sameFolder(root, path));

/** The name of a project, and the folders that belong to it. */
export function ProjectEditDialog({ project, onClose, onSaved }: ProjectEditDialogProps) {
  const { path } = project;
  const { t } = useTranslator();
  const [name, setName] = useState(project.name);
  // Stays the starting list when no group is found, so a new group begins with the opened folder.
  const [folders, setFolders] = useState([path]);
  /**
   * The project's group; nothing while it is being read, and 'new' for a folder that was only
   * opened.
   */
  const [group, setGroup] = useState<ProjectGroup | 'new'>();
  const { isBusy: isSaving, run } = useTask();
  useEffect(() => {
    // Turns false when the path changes or the dialog goes, so that a late answer neither sets
    // state nor shows an error.
    let isWanted = true;
    const load = async () => {
      const { groups } = await api.listProjectGroups();
      if (!isWanted) return;
      const found = groups.find((one) => holds(one, path));
      setGroup(found ?? 'new');
      if (!found) return;
      // The order matters because folders[0] is shown as the locked primary folder. Roots at
      // positions 1 and 0 are put as 0, 1.
      setFolders(found.roots.toSorted((a, b) => a.position - b.position).map((root) => root.path));
    };
    // After a failed read the group stays undefined: nothing can be saved, but the dialog can
    // still be closed.
    load().catch((error) => isWanted && showErrorToast(error));
    return () => {
      isWanted = false;
    };
  }, [path]);

  // The folders rest until the group is read, as the loaded list would overwrite changes made
  // before. The name can be edited meanwhile, since loading does not touch it.
  const isResting = isSaving || !group;
  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (isResting || !name.trim()) return;
    const isSaved = await run(async () => {
      try {
        const saved =
          group === 'new'
            ? await api.createProjectGroup(name.trim(), folders)
            : await api.updateProjectGroup(group.id, name.trim(), folders);
        onSaved(saved.group);
      } catch (error) {
        throw mapProjectGroupError(error);
      }
    });
    if (isSaved) onClose();
  };
  return (
    <Dialog
      title={t('project.editTitle')}
      description={t('project.editDescription')}
      busy={isSaving}
      onClose={onClose}
    >
      <form className="dialog-form" onSubmit={save}>
        <ProjectNameField name={name} disabled={isSaving} onChange={setName} />
        <FolderList
          folders={folders}
          primary={folders[0]}
          isPrimaryLocked
          disabled={isResting}
          onChange={setFolders}
        />
        <DialogActions>
          <Button variant="ghost" disabled={isSaving} onClick={onClose}>
            {t('project.editCancel')}
          </Button>
          <Button variant="primary" type="submit" busy={isSaving} disabled={!group || !name.trim()}>
            {t(isSaving ? 'project.editSaving' : 'project.editAction')}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}
