import { type MouseEvent, useState } from 'react';
import { showError } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  ArchiveIcon,
  BranchIcon,
  Button,
  CloseIcon,
  ContextMenu,
  type ContextMenuItem,
  DeleteIcon,
  Dialog,
  DialogActions,
  EditIcon,
  PinIcon,
  RestoreIcon,
  UnpinIcon,
  useContextMenu,
} from '#renderer/kit';
import { isProjectPinned, type SessionRow, useAppStore } from '#renderer/store';

/** Asks once, and names what goes. */
function DeleteDialog({ session, onClose }: { session: SessionRow; onClose(): void }) {
  const { t } = useTranslator();
  const [isBusy, setBusy] = useState(false);
  const remove = async () => {
    setBusy(true);
    try {
      await useAppStore.getState().deleteSession(session.id);
    } catch (error) {
      showError(error);
    }
    onClose();
  };
  return (
    <Dialog
      title={t('nav.deleteTaskConfirm')}
      description={session.title || t('chat.untitledTask')}
      busy={isBusy}
      onClose={onClose}
      initialFocus="dialog"
    >
      <DialogActions>
        <Button variant="ghost" disabled={isBusy} onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button variant="danger" busy={isBusy} onClick={remove}>
          {t('nav.deleteTask')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/** What can be done with a session or a project, behind the right button or the menu key. */
export function useSessionMenu(onRename: (sessionId: string) => void) {
  const { t } = useTranslator();
  const { contextMenu, openContextMenu, closeContextMenu } = useContextMenu();
  const [doomed, setDoomed] = useState<SessionRow>();
  const store = useAppStore.getState;

  const itemsFor = ({ id, pinned, archived, ...session }: SessionRow): ContextMenuItem[] => [
    {
      id: 'pin',
      label: t(pinned ? 'nav.unpinTask' : 'nav.pinTask'),
      icon: pinned ? <UnpinIcon size={14} /> : <PinIcon size={14} />,
      onSelect: () => store().toggleSessionPinned(id),
    },
    {
      id: 'rename',
      label: t('nav.renameTask'),
      icon: <EditIcon size={14} />,
      onSelect: () => onRename(id),
    },
    {
      id: 'branch',
      label: t('nav.createBranch'),
      icon: <BranchIcon size={14} />,
      disabled: store().runningSessions[id],
      onSelect: () => void store().forkSession(id).catch(showError),
    },
    {
      id: 'archive',
      label: t(archived ? 'nav.restoreTask' : 'nav.archiveTask'),
      icon: archived ? <RestoreIcon size={14} /> : <ArchiveIcon size={14} />,
      onSelect: () => store().toggleSessionArchived(id),
    },
    {
      id: 'delete',
      label: t('nav.deleteTask'),
      icon: <DeleteIcon size={14} />,
      danger: true,
      separatorBefore: true,
      onSelect: () => setDoomed({ id, pinned, archived, ...session }),
    },
  ];

  const projectItems = (path: string): ContextMenuItem[] => {
    const isPinned = isProjectPinned(path, store().projectMeta);
    return [
      {
        id: 'pin',
        label: t(isPinned ? 'project.unpin' : 'project.pin'),
        icon: isPinned ? <UnpinIcon size={14} /> : <PinIcon size={14} />,
        onSelect: () => store().toggleProjectPinned(path),
      },
      {
        id: 'close',
        label: t('project.close'),
        icon: <CloseIcon size={14} />,
        onSelect: () => void store().closeProjectPath(path).catch(showError),
      },
    ];
  };

  return {
    /** For whatever holds rows of sessions and projects. */
    openSessionMenu(event: MouseEvent) {
      const row = (event.target as Element).closest<HTMLElement>('[data-session], [data-project]');
      const { session: sessionId, project = '' } = row?.dataset ?? {};
      if (project) openContextMenu(event, { label: project, items: projectItems(project) });
      const session = store().sessions.find(({ id }) => id === sessionId);
      if (session) {
        openContextMenu(event, { label: t('nav.sessionActions'), items: itemsFor(session) });
      }
    },
    sessionMenu: (
      <>
        <ContextMenu state={contextMenu} onClose={closeContextMenu} />
        {doomed && <DeleteDialog session={doomed} onClose={() => setDoomed(undefined)} />}
      </>
    ),
  };
}
