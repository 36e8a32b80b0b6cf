import './scheduled.css';
import { useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import {
  Button,
  Dialog,
  DialogActions,
  EmptyState,
  ListPage,
  Notice,
  Skeleton,
  TabBar,
} from '#renderer/kit';
import type { ScheduledTask, ScheduledTaskInput } from '#shared/host';
import { RunRow } from './run-row.tsx';
import { TaskForm } from './task-form.tsx';
import { TaskRow } from './task-row.tsx';
import { useTasks } from './use-tasks.ts';

const TABS = ['tasks', 'runs'] as const;

/** The task whose form is open; "new" for one that is still to be made. */
type Edited = ScheduledTask | 'new' | undefined;

function DeleteTask(props: { task: ScheduledTask; onClose(): void; onDelete(): void }) {
  const { t } = useTranslator();
  const { task, onClose, onDelete } = props;
  return (
    <Dialog title={t('scheduled.delete')} initialFocus="dialog" onClose={onClose}>
      <p>{t('scheduled.deleteConfirm', { title: task.title })}</p>
      <DialogActions>
        <Button variant="ghost" onClick={onClose}>
          {t('scheduled.cancel')}
        </Button>
        <Button variant="danger" onClick={onDelete}>
          {t('scheduled.delete')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/** Prompts that the agent gets by itself, again and again. */
export function ScheduledPage() {
  const { t } = useTranslator();
  const { lists, error, isBusy, load, act } = useTasks();
  const [tab, setTab] = useState<(typeof TABS)[number]>('tasks');
  const [edited, setEdited] = useState<Edited>();
  const [deleted, setDeleted] = useState<ScheduledTask>();
  const { tasks = [], runs = [], projects = [] } = lists ?? {};

  const edit = (task: Edited) => {
    setTab('tasks');
    setEdited(task);
  };
  const save = async (input: ScheduledTaskInput) => {
    const isSaved = await act(() =>
      typeof edited === 'object'
        ? api.updateScheduled({ ...input, id: edited.id })
        : api.createScheduled(input),
    );
    if (isSaved) setEdited(undefined);
  };
  const run = async ({ id }: ScheduledTask) => {
    if (await act(() => api.executeScheduled(id))) setTab('runs');
  };
  const isEditing = edited !== undefined;
  return (
    <ListPage
      title={t('scheduled.title')}
      description={t('scheduled.description')}
      actions={
        <Button
          variant={isEditing || tab === 'runs' ? 'secondary' : 'primary'}
          disabled={isBusy}
          onClick={() => edit('new')}
        >
          {t('scheduled.create')}
        </Button>
      }
      tabs={
        <TabBar
          label={t('scheduled.title')}
          tabs={TABS.map((id) => ({
            id,
            label: t(`scheduled.${id}`),
            count: id === 'tasks' ? lists && tasks.length : undefined,
          }))}
          active={tab}
          onSelect={(id) => setTab(TABS.find((known) => known === id) ?? 'tasks')}
        />
      }
    >
      {error && (
        <Notice
          tone="error"
          title={error}
          actions={
            <Button size="sm" onClick={load}>
              {t('scheduled.retry')}
            </Button>
          }
        />
      )}
      {!lists && !error && <Skeleton lines={4} />}
      {tab === 'tasks' && isEditing && (
        <TaskForm
          key={typeof edited === 'object' ? edited.id : 'new'}
          task={typeof edited === 'object' ? edited : undefined}
          projects={projects}
          isBusy={isBusy}
          onSave={save}
          onCancel={() => setEdited(undefined)}
        />
      )}
      {tab === 'tasks' && lists && tasks.length === 0 && !isEditing && (
        <EmptyState title={t('scheduled.emptyTitle')} />
      )}
      {tab === 'tasks' && (
        <ul>
          {tasks
            .filter(
              (task) => task !== edited && (typeof edited !== 'object' || task.id !== edited.id),
            )
            .map((task) => (
              <TaskRow
                key={task.id}
                task={task}
                run={runs.find(({ taskId, status }) => taskId === task.id && status === 'running')}
                isBusy={isBusy}
                onRun={() => run(task)}
                onEdit={() => edit(task)}
                onToggle={() =>
                  act(() => api.updateScheduled({ id: task.id, enabled: !task.enabled }))
                }
                onDelete={() => setDeleted(task)}
              />
            ))}
        </ul>
      )}
      {tab === 'runs' && lists && (
        <>
          <p className="list-page-details">
            {t(runs.length > 0 ? 'scheduled.historyHint' : 'scheduled.emptyRuns')}
          </p>
          <ul>
            {runs.map((one) => (
              <RunRow
                key={one.id}
                run={one}
                title={tasks.find(({ id }) => id === one.taskId)?.title}
              />
            ))}
          </ul>
        </>
      )}
      {deleted && (
        <DeleteTask
          task={deleted}
          onClose={() => setDeleted(undefined)}
          onDelete={() => {
            setDeleted(undefined);
            void act(() => api.deleteScheduled(deleted.id));
          }}
        />
      )}
    </ListPage>
  );
}
