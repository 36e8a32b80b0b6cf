/*
 * Offers a form that makes a project from folders on this computer or from a cloned git
 * repository. The form keeps what the user entered in state and derives the clone target, the name
 * and the readiness from it on each render. Submitting runs the matching store function as one
 * task. A clone also gets a fresh id, which ties progress events and cancelling to that one run,
 * and a cancelled clone is not treated as a failure.
 */
import { type FormEvent, useEffect, useState } from 'react';
import { focusComposer, showErrorToast, useTask } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import {
  Button,
  Dialog,
  DialogActions,
  Field,
  FolderIcon,
  Input,
  ProgressBar,
  SegmentedControl,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { ErrorCodes } from '#shared/errors';
import { isRelaxedNetworkPolicy } from '#shared/network';
import { parseGitCloneUrl } from '#shared/projects';
import { record } from '#shared/values';
import { FolderList, FolderName } from './folder-list.tsx';
import { ProjectNameField } from './project-name-field.tsx';
import { defaultProjectName, mapProjectGroupError } from './project-names.ts';
import { useFolderPicker } from './use-folder-picker.ts';

/** A clone under way, by which it can be followed and ended. */
function useClone() {
  // Set only while a clone runs, so it is the running flag as well as the key for progress and
  // cancelling.
  const [id, setId] = useState<string>();
  const [share, setShare] = useState<number>();
  useEffect(() => {
    if (!id) return;
    // The returned function ends the subscription, so React drops the listener when the id changes
    // or the dialog goes.
    return api.onCloneProgress((progress) => {
      // An event with another id, such as a late one from an earlier clone, must not move this
      // bar.
      if (progress.id === id) setShare(progress.share);
    });
  }, [id]);
  return {
    isRunning: id !== undefined,
    share,
    async run(clone: (id: string) => Promise<void>) {
      const next = crypto.randomUUID();
      // A second try would otherwise begin with the share that the last one had reached.
      setShare(undefined);
      setId(next);
      try {
        await clone(next);
      } finally {
        // Runs after success, failure and cancelling alike. If the id stayed, the cancel button
        // would go on cancelling a finished clone instead of closing the dialog.
        setId(undefined);
      }
    },
    // Does nothing when no clone runs. It leaves the id alone: the clone counts as running until
    // its own promise settles, and a failed cancel shows a toast.
    cancel: () => void (id && api.cancelClone(id).catch(showErrorToast)),
  };
}

/** A new project: of folders that are there, or of a repository that is cloned for it. */
export function CreateProjectDialog() {
  const { t } = useTranslator();
  const [source, setSource] = useState<'local' | 'git'>('local');
  const [folders, setFolders] = useState<readonly string[]>([]);
  const [url, setUrl] = useState('');
  const [parent, setParent] = useState<string>();
  // Undefined means that the user has not touched the name. An emptied field is '' instead and
  // stays empty on screen, because ?? replaces only null and undefined.
  const [typedName, setTypedName] = useState<string>();
  const { isBusy: isSaving, run } = useTask();
  const clone = useClone();
  const settings = useAppStore((state) => state.settings);
  const { closeProjectDialog, createProjectFromFolders, createProjectFromGit } =
    useAppStore.getState();

  const isGit = source === 'git';
  const allowInsecureHttp = isRelaxedNetworkPolicy(settings);
  // Without a target the address cannot be used yet, and the form is not ready. Whether insecure
  // http is accepted follows the network policy in the settings.
  const target = parseGitCloneUrl(url, { allowInsecureHttp });
  // The first folder is the primary one, so removing it makes the next in the list primary.
  const [primary] = folders;
  // The suggested name follows the chosen folder until the user writes another one.
  const defaultName = defaultProjectName(source, folders, target?.name);
  const shownName = typedName ?? defaultName;
  // A name of nothing but spaces falls back to the suggestion: with the folder /work/notes, two
  // typed spaces still create 'notes'.
  const name = shownName.trim() || defaultName;
  const isReady = name !== '' && (isGit ? Boolean(target && parent) : folders.length > 0);

  const create = async () => {
    // isReady has already required both values; testing them again narrows their types for
    // TypeScript.
    if (isGit && target && parent) {
      await clone.run((cloneId) =>
        createProjectFromGit({ name, url: target.url, parentPath: parent, cloneId }),
      );
    } else if (primary) {
      await createProjectFromFolders({ name, folders: [...folders], primaryPath: primary });
    }
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!isReady) return;
    void run(async () => {
      try {
        await create();
        focusComposer();
      } catch (error) {
        // Cancelling makes the clone reject with this code. Swallowing it here lets the task end
        // without an error, and the composer gets no focus because create has thrown before that
        // line.
        const isCanceled = record(error)?.code === ErrorCodes.TOOL_ABORTED;
        if (!isCanceled) throw mapProjectGroupError(error);
      }
    });
  };
  const action = isGit
    ? t(isSaving ? 'project.cloning' : 'project.cloneAction')
    : t(isSaving ? 'project.createSaving' : 'project.createAction');
  // The cancel button has two uses: while a clone runs it ends the clone, otherwise it closes the
  // dialog. It is disabled while a project is being created from folders, which has no way to be
  // cancelled here.
  return (
    <Dialog title={t('project.createTitle')} busy={isSaving} onClose={closeProjectDialog}>
      <form className="dialog-form" onSubmit={submit}>
        <ProjectNameField name={shownName} disabled={isSaving} onChange={setTypedName} />
        <Field label={t('project.createSourceLabel')}>
          <SegmentedControl
            label={t('project.createSourceLabel')}
            value={source}
            disabled={isSaving}
            options={[
              { value: 'local', label: t('project.createComputer') },
              { value: 'git', label: t('project.createSourceGit') },
            ]}
            onChange={setSource}
          />
        </Field>
        {isGit ? (
          <>
            <Field
              label={t('project.createRepositoryLabel')}
              note={
                target
                  ? t('project.cloneDestHint', { name: target.name })
                  : t('project.cloneUrlHint')
              }
            >
              <Input
                value={url}
                placeholder={t('project.cloneUrlPlaceholder')}
                disabled={isSaving}
                onChange={(event) => setUrl(event.target.value)}
              />
            </Field>
            <ClonePlace parent={parent} onChange={setParent} disabled={isSaving} />
          </>
        ) : (
          <FolderList
            folders={folders}
            primary={primary}
            disabled={isSaving}
            onChange={setFolders}
          />
        )}
        {clone.isRunning && <ProgressBar label={t('project.cloning')} value={clone.share} />}
        <DialogActions>
          <Button
            variant="ghost"
            disabled={isSaving && !clone.isRunning}
            onClick={clone.isRunning ? clone.cancel : closeProjectDialog}
          >
            {t('project.createCancel')}
          </Button>
          <Button variant="primary" type="submit" busy={isSaving} disabled={!isReady}>
            {action}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}

interface ClonePlaceProps {
  parent: string | undefined;
  onChange(parent: string | undefined): void;
  disabled: boolean;
}

/**
 * Chooses the folder that is passed on as parentPath. The picker may return several folders, of
 * which the first is taken. A cancelled or empty pick never reaches onChange, so an earlier choice
 * stays.
 */
function ClonePlace({ parent, onChange, disabled }: ClonePlaceProps) {
  const { t } = useTranslator();
  const { isPicking, pick } = useFolderPicker();
  return (
    <div className="folder-row" title={parent} aria-busy={isPicking}>
      {parent ? (
        <FolderName path={parent} />
      ) : (
        <>
          <FolderIcon />
          <span className="folder-place">{t('project.createLocationHint')}</span>
        </>
      )}
      <Button disabled={disabled || isPicking} onClick={() => pick(([folder]) => onChange(folder))}>
        {t('project.createChooseLocation')}
      </Button>
    </div>
  );
}
