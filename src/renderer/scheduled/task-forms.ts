import { create } from 'zustand';
import type { ScheduledTask } from '#shared/host';
import type { TaskDraft } from './task-draft.ts';

interface TaskForms {
  /** The form on the page, with the task that it edits; none for a new one. */
  open?: { task: ScheduledTask | undefined } | undefined;
  /** What the user has changed in each form and not saved. */
  written: Record<string, Partial<TaskDraft>>;
}

/** The forms of tasks, kept while another page is shown. */
export const useTaskForms = create<TaskForms>()(() => ({ written: {} }));

/** The name of a task's form. */
export const formOf = (task: ScheduledTask | undefined) => task?.id ?? 'new';

export const openForm = (task: ScheduledTask | undefined) =>
  useTaskForms.setState({ open: { task } });

export const writeInForm = (task: ScheduledTask | undefined, part: Partial<TaskDraft>) =>
  useTaskForms.setState(({ written }) => {
    const form = formOf(task);
    return { written: { ...written, [form]: { ...written[form], ...part } } };
  });

/** Closes a form, and forgets what was written in it. */
export const closeForm = (task: ScheduledTask | undefined) =>
  useTaskForms.setState(({ open, written }) => {
    const { [formOf(task)]: _, ...others } = written;
    return { open: open && formOf(open.task) === formOf(task) ? undefined : open, written: others };
  });
