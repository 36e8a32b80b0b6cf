/*
 * Draws menu entries from props alone: the caller holds the state, and each entry only calls back.
 * The flags say how the project stands now, so an entry offers the opposite: with pinned true it
 * reads 'project.unpin'.
 */
import { useTranslator } from '#renderer/foundation';
import {
  ArchiveIcon,
  CloseIcon,
  ConfirmMenuItem,
  DeleteIcon,
  MenuItem,
  PinIcon,
  RestoreIcon,
  UnpinIcon,
} from '#renderer/kit';

export interface ProjectMenuItemsProps {
  pinned: boolean;
  archived: boolean;
  onPin(): void;
  onArchive(): void;
  /**
   * Called from onConfirm of its entry, not from onClick like the others.
   */
  onDelete(): void;
  /** Absent for a project that isn't open. */
  onClose?: (() => void) | undefined;
}

/** The last entries of every project menu: pinning, archiving and deleting. */
export function ProjectMenuItems(props: ProjectMenuItemsProps) {
  const { pinned, archived, onPin, onArchive, onDelete, onClose } = props;
  const { t } = useTranslator();
  // A fragment adds no element of its own, so the entries stand directly among those of the
  // surrounding menu.
  return (
    <>
      <MenuItem
        icon={pinned ? UnpinIcon : PinIcon}
        data-action="toggle-project-pin"
        onClick={onPin}
      >
        {t(pinned ? 'project.unpin' : 'project.pin')}
      </MenuItem>
      <MenuItem
        icon={archived ? RestoreIcon : ArchiveIcon}
        data-action="toggle-project-archive"
        onClick={onArchive}
      >
        {t(archived ? 'project.restore' : 'project.archive')}
      </MenuItem>
      <ConfirmMenuItem
        icon={DeleteIcon}
        question={t('project.deleteMenuConfirm')}
        data-action="delete-project"
        onConfirm={onDelete}
      >
        {t('project.delete')}
      </ConfirmMenuItem>
      {onClose && (
        <MenuItem icon={CloseIcon} onClick={onClose}>
          {t('project.close')}
        </MenuItem>
      )}
    </>
  );
}
