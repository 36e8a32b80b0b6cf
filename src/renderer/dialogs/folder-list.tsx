/*
 * Shows the folders of a project as a list that its owner controls: each change is handed to
 * onChange as a new list, and the rows follow the props. Folders from the picker are merged in
 * without duplicates, while removing filters by the exact path. The name display of a row also
 * serves the create dialog, for the place of a clone.
 */
import './folder-list.css';
import { useTranslator } from '#renderer/foundation';
import { Button, CloseIcon, FolderIcon, PlusIcon, TooltipButton } from '#renderer/kit';
import { pathBaseName, shortFolderLabel, withFolders } from './project-names.ts';
import { useFolderPicker } from './use-folder-picker.ts';

/** A folder by its name, and by the folder that it lies in. */
export function FolderName({ path }: { path: string }) {
  // bdi isolates the direction of each name, so that one in a right-to-left script does not
  // reorder the text beside it.
  return (
    <>
      <FolderIcon />
      <bdi className="truncate">{pathBaseName(path)}</bdi>
      <bdi className="folder-place truncate">{shortFolderLabel(path)}</bdi>
    </>
  );
}

export interface FolderListProps {
  folders: readonly string[];
  /**
   * Gets the complete new list, not just what was added or removed.
   */
  onChange(folders: string[]): void;
  /**
   * Matched with ===, so it has to be spelled exactly as in the list. Undefined marks no row.
   */
  primary: string | undefined;
  /** The primary folder stays what it is. */
  isPrimaryLocked?: boolean;
  disabled: boolean;
}

/** The folders of a project, to add to and to take from. */
export function FolderList(props: FolderListProps) {
  const { folders, onChange, primary, isPrimaryLocked = false, disabled } = props;
  const { t } = useTranslator();
  const { isPicking, pick } = useFolderPicker();
  return (
    <section
      className="folder-list"
      aria-label={t('project.createFoldersLabel')}
      aria-busy={isPicking}
    >
      <header className="folder-list-header">
        {t('project.createFoldersLabel')}
        <span>{folders.length}</span>
        <Button
          variant="ghost"
          size="sm"
          disabled={disabled || isPicking}
          onClick={() => pick((added) => onChange(withFolders(folders, added)))}
        >
          <PlusIcon size={14} />
          {t('project.createAddFolder')}
        </Button>
      </header>
      <ul>
        {folders.map((path) => {
          const isPrimary = path === primary;
          // Locking affects the primary row alone; the others can still be removed unless the
          // whole list is disabled.
          const isLocked = isPrimary && isPrimaryLocked;
          // Includes the folder's name, as the buttons of all rows would otherwise sound the same
          // to a screen reader.
          const remove = t('common.labelled', {
            label: t('project.createRemoveFolder'),
            value: pathBaseName(path),
          });
          // The path as key relies on no path being listed twice, which withFolders ensures for
          // added folders.
          return (
            <li key={path} className="folder-row" title={path}>
              <FolderName path={path} />
              {isPrimary && <span className="folder-tag">{t('project.createPrimary')}</span>}
              <TooltipButton
                className="icon-btn"
                tooltip={
                  isLocked ? t('project.editPrimaryLocked') : t('project.createRemoveFolder')
                }
                ariaLabel={remove}
                disabled={disabled || isLocked}
                onClick={() => onChange(folders.filter((other) => other !== path))}
              >
                <CloseIcon size={14} />
              </TooltipButton>
            </li>
          );
        })}
      </ul>
    </section>
  );
}
