import './scheduled.css';
import { useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { Button, Dialog, DialogActions, EmptyState, Notice, Skeleton } from '#renderer/kit';
import type { ScheduledTask, ScheduledTaskInput } from '#shared/host';
import { RunRow } from './run-row.tsx';
import { TaskForm } from './task-form.tsx';
import { TaskRow } from './task-row.tsx';
import { useTasks } from './use-tasks.ts';

type Tab = 'tasks' | 'runs';

/** The task whose form is open; "new" for one that is still to be made. */
type Edited = ScheduledTask | 'new' | undefined;

function Tabs(props: { tab: Tab; count: number | undefined; onChange(tab: Tab): void }) {
  const { t } = useTranslator();
  const { tab, count, onChange } = props;
  return (
    <div className="scheduled-tabs">
      {(['tasks', 'runs'] as const).map((value) => (
        <button
          key={value}
          type="button"
          aria-pressed={value === tab}
          onClick={() => onChange(value)}
        >
          {t(`scheduled.${value}`)}
          {value === 'tasks' && count !== undefined && <span className="tabular">{count}</span>}
        </button>
      ))}
    </div>
  );
}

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
  const [tab, setTab] = useState<Tab>('tasks');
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
    <div className="scheduled-page">
      <header>
        <h1>{t('scheduled.title')}</h1>
        <Button
          variant={isEditing || tab === 'runs' ? 'secondary' : 'primary'}
          disabled={isBusy}
          onClick={() => edit('new')}
        >
          {t('scheduled.create')}
        </Button>
        <p>{t('scheduled.description')}</p>
      </header>
      <Tabs tab={tab} count={lists && tasks.length} onChange={setTab} />
      <div className="scheduled-list">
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
                  run={runs.find(
                    ({ taskId, status }) => taskId === task.id && status === 'running',
                  )}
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
            <p className="scheduled-hint">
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
      </div>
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
    </div>
  );
}
