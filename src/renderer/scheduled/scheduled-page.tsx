/*
 * Shows scheduled tasks and their runs on two tabs, and lets the user create, edit, run, switch
 * and delete tasks. useTasks supplies the lists and act(), through which each change is sent; a
 * form closes, or the tab changes, only when act() reports success. Which form is open comes from
 * useTaskForms, while the tab and the task about to be deleted are state of the page.
 */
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
import { ScheduledTaskForm } from './task-form.tsx';
import { closeForm, formOf, openForm, useTaskForms } from './task-forms.ts';
import { TaskRow } from './task-row.tsx';
import { useTasks } from './use-tasks.ts';

/**
 * The ids also complete the text keys, as in 'scheduled.runs', so a new tab needs a text of that
 * name.
 */
const TABS = ['tasks', 'runs'] as const;

/**
 * Only asks. Both ways out report to the page, which closes the dialog and sends the request.
 */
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
  // The task being edited is left out of the list, since the form stands in for its row. The form
  // for a new task has no id, so no row is hidden then.
  const form = useTaskForms((state) => state.open);
  const [deleted, setDeleted] = useState<ScheduledTask>();
  // The defaults keep the code below free of checks, but they make "not loaded" look like "empty".
  // That is why the empty state, the count and the runs also test `lists`: without it, the page
  // would claim that there are no tasks while it still loads.
  const { tasks = [], runs = [], projects = [] } = lists ?? {};

  // The form is drawn on the tasks tab only, so that tab has to be chosen too when the user starts
  // from the runs. Without a task the form is for a new one.
  const edit = (task?: ScheduledTask) => {
    setTab('tasks');
    openForm(task);
  };
  // A task means an update under its id, none means a new one. If act() reports a failure, the
  // form stays open with what the user has typed.
  const save = async (task: ScheduledTask | undefined, input: ScheduledTaskInput) => {
    const isSaved = await act(() =>
      task ? api.updateScheduled({ ...input, id: task.id }) : api.createScheduled(input),
    );
    if (isSaved) closeForm(task);
  };
  const run = async ({ id }: ScheduledTask) => {
    // Moves to the runs only after a successful start; otherwise the user stays with the tasks.
    if (await act(() => api.executeScheduled(id))) setTab('runs');
  };
  return (
    <ListPage
      title={t('scheduled.title')}
      description={t('scheduled.description')}
      actions={
        <Button
          variant={form || tab === 'runs' ? 'secondary' : 'primary'}
          disabled={isBusy}
          onClick={() => edit()}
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
      {tab === 'tasks' && form && (
        <ScheduledTaskForm
          key={formOf(form.task)}
          task={form.task}
          projects={projects}
          isBusy={isBusy}
          onSave={(input) => save(form.task, input)}
          onCancel={() => closeForm(form.task)}
        />
      )}
      {tab === 'tasks' && lists && tasks.length === 0 && !form && (
        <EmptyState title={t('scheduled.emptyTitle')} />
      )}
      {tab === 'tasks' && (
        <ul>
          {tasks
            .filter(({ id }) => id !== form?.task?.id)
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
            // Closes the dialog before the request, so it cannot be confirmed twice. The constant
            // `deleted` still holds the task in this closure, so its id can be read on the next
            // line.
            setDeleted(undefined);
            void act(() => api.deleteScheduled(deleted.id));
          }}
        />
      )}
    </ListPage>
  );
}
