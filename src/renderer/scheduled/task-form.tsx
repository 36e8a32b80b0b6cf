/*
 * Renders the form that creates or edits a scheduled task. What it shows is put together at each
 * render from a starting draft, taken once on mount, and the user's unsaved changes, which live in
 * the useTaskForms store under the task's id and so outlast the form itself. The fields report
 * partial drafts through one function that writes to that store, and the store's change brings the
 * next render. Submitting hands onSave an input built from the draft and the names of the touched
 * fields. The form never clears the written changes; that is the work of closeForm.
 */
import { type FormEvent, type ReactNode, useId, useState } from 'react';
import { PermissionModeMenu } from '#renderer/composer';
import { useTranslator } from '#renderer/foundation';
import { Button, EditIcon, FolderIcon, Input, SettingsMenuSelect } from '#renderer/kit';
import { projectOptions, useAppStore } from '#renderer/store';
import type { ScheduledTask, ScheduledTaskInput, WorkspaceRecord } from '#shared/host';
import type { TextKey } from '#shared/texts';
import { type Cadence, draftOf, isComplete, type TaskDraft, taskInput } from './task-draft.ts';
import { formOf, useTaskForms, writeInForm } from './task-forms.ts';
import { ScheduledModelMenu } from './task-model-menu.tsx';
import { WeekdayPicker } from './weekday-picker.tsx';

/**
 * The order here is the order of the cadence menu. A cadence without a text fails to compile, and
 * the task rows and timesOf take their wording from this table too.
 */
export const CADENCE_KEYS = {
  manual: 'scheduled.cadenceManual',
  hourly: 'scheduled.cadenceHourly',
  daily: 'scheduled.cadenceDaily',
  weekly: 'scheduled.cadenceWeekly',
} as const satisfies Record<Cadence, TextKey>;

/**
 * The keys are matched as text against the draft's time, so they need the two-digit hours that a
 * time field yields: '9:00' would never match '09:00'.
 */
const PRESET_TIMES = {
  '09:00': 'scheduled.morning',
  '14:00': 'scheduled.afternoon',
  '19:00': 'scheduled.evening',
  '22:00': 'scheduled.night',
} as const satisfies Record<string, TextKey>;

/**
 * Keeps the order of the table: an entry daily: 'scheduled.cadenceDaily' becomes the value 'daily'
 * with its translated label.
 */
const optionsOf = (texts: Record<string, TextKey>, t: (key: TextKey) => string) =>
  Object.entries(texts).map(([value, key]) => ({ value, label: t(key) }));

function ProjectSelect(props: {
  value: string;
  projects: readonly WorkspaceRecord[];
  disabled: boolean;
  onChange(path: string): void;
}) {
  const { value, projects, disabled, onChange } = props;
  const { t } = useTranslator();
  const current = useAppStore((state) => state.workspace?.path ?? '');
  const options = projectOptions([value, current], projects).map(({ path, name }) => ({
    value: path,
    label: name,
    icon: FolderIcon,
  }));
  // Shown when there is nothing to choose from. Its empty value matches a draft without a folder,
  // and it is disabled so that it can't be picked as one.
  const none = { value: '', label: t('settings.noProjects'), icon: FolderIcon, disabled: true };
  return (
    <SettingsMenuSelect
      align="start"
      className="task-form-project"
      label={t('settings.selectProject')}
      value={value}
      options={options.length > 0 ? options : [none]}
      disabled={disabled || options.length === 0}
      onChange={onChange}
    />
  );
}

interface ScheduledExecutionToolbarProps {
  draft: TaskDraft;
  projects: readonly WorkspaceRecord[];
  disabled: boolean;
  /**
   * Takes just the fields that changed. Passing a whole draft would mark every field as touched by
   * the user.
   */
  onChange(part: Partial<TaskDraft>): void;
}

/** Where a task runs, with which permissions, and by which model. */
function ScheduledExecutionToolbar(props: ScheduledExecutionToolbarProps) {
  const { draft, projects, disabled, onChange } = props;
  return (
    <div className="task-form-toolbar">
      <ProjectSelect
        value={draft.workspacePath}
        projects={projects}
        disabled={disabled}
        onChange={(workspacePath) => onChange({ workspacePath })}
      />
      <PermissionModeMenu
        mode="agent"
        composerPermissionMode={draft.permissionMode}
        controlsBlocked={disabled}
        onSelect={(permissionMode) => onChange({ permissionMode })}
      />
      <ScheduledModelMenu
        value={draft.model}
        disabled={disabled}
        onChange={(model) => onChange({ model })}
      />
    </div>
  );
}

/**
 * The caption is hidden from screen readers because the controls placed inside carry the same text
 * as their own label, which would otherwise be read twice.
 */
function Labelled({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="task-form-field">
      <span aria-hidden="true">{label}</span>
      {children}
    </div>
  );
}

/** When the task runs, in words, and what that depends on. */
function Hints({ draft }: { draft: TaskDraft }) {
  const { t } = useTranslator();
  // A weekly task without days can't say when it runs, so its hint turns into a request to choose
  // one. That paragraph is a live region, so the switch is announced.
  const { cadence, weekdays, permissionMode } = draft;
  return (
    <div className="task-form-hints">
      {permissionMode === 'auto' && <p role="status">{t('scheduled.autoPermissionHint')}</p>}
      {cadence === 'hourly' && <p>{t('scheduled.hourlyHint')}</p>}
      {cadence === 'weekly' && (
        <p aria-live="polite">
          {t(weekdays.length > 0 ? 'scheduled.weekdaysHint' : 'scheduled.selectDay')}
        </p>
      )}
      <p>{t('scheduled.localTimeHint')}</p>
    </div>
  );
}

export interface ScheduledTaskFormProps {
  /** The task that is edited; none for a new one. */
  task: ScheduledTask | undefined;
  /**
   * The first one is the fallback folder when no workspace is open.
   */
  projects: readonly WorkspaceRecord[];
  /**
   * Disables the menus, the time field and both buttons, and makes a submit return without saving.
   */
  isBusy: boolean;
  /**
   * Called only with input from a complete draft, and not while isBusy is set.
   */
  onSave(input: ScheduledTaskInput): void;
  onCancel(): void;
}

/** Writes a task in its place in the list: its name as a heading, its instruction as a prompt. */
export function ScheduledTaskForm({
  task,
  projects,
  isBusy,
  onSave,
  onCancel,
}: ScheduledTaskFormProps) {
  const { t } = useTranslator();
  const captionId = useId();
  // Undefined until the first change. A task with the id 'a1' reads the entry 'a1', a new one
  // reads 'new', so each form sees only its own changes.
  const written = useTaskForms((state) => state.written[formOf(task)]);
  // Runs once per mount and reads the store without subscribing, so later changes of settings or
  // workspace don't shift the defaults under the user. It also means that the start belongs to the
  // task of the first render: to show another task, the form has to be mounted anew.
  const [start] = useState(() => {
    const { settings, workspace } = useAppStore.getState();
    const { defaultProviderId: providerId, defaultModelId: modelId } = settings ?? {};
    const workspacePath = workspace?.path ?? projects[0]?.path ?? '';
    return draftOf(task, { workspacePath, model: { providerId, modelId } });
  });
  // The form may stand there before any project is known.
  const current = useAppStore((state) => state.workspace?.path);
  // Unlike the start, this follows the store and the props, and so picks up a project that becomes
  // known later.
  const known = current ?? projects[0]?.path ?? '';
  // Later parts win: what the user wrote covers the start. With an empty starting path and
  // '/work/a' as the first project to arrive, the draft gets '/work/a', yet the path doesn't count
  // as written.
  const draft = { ...start, workspacePath: start.workspacePath || known, ...written };
  const change = (part: Partial<TaskDraft>) => writeInForm(task, part);
  const { title, prompt, cadence, time, weekdays } = draft;
  // Only decides what is shown. The time stays in the draft, so going from daily to hourly and
  // back brings the same time again.
  const isAtTime = cadence === 'daily' || cadence === 'weekly';
  const times = optionsOf(PRESET_TIMES, t);
  // The menu needs an option for the current value: '07:30' adds a fifth, custom entry, while
  // '14:00' leaves the four presets as they are.
  if (!(time in PRESET_TIMES)) {
    times.push({ value: time, label: t('scheduled.customTime', { time }) });
  }
  const save = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // The same condition as on the submit button, held here again so that no other way of
    // submitting gets past it.
    if (isBusy || !isComplete(draft)) return;
    // The set names what was written since the form was opened: { title: 'Report' } gives just
    // 'title'. A field that was changed and then changed back is still in it, and an untouched
    // form gives an empty set.
    onSave(taskInput(draft, task, new Set(Object.keys(written ?? {}) as (keyof TaskDraft)[])));
  };

  // The time menu and the time field edit the same value: choosing a preset fills the field, and a
  // typed 07:30 appears in the menu as the custom entry.
  return (
    <form
      className="task-form list-page-row"
      aria-labelledby={captionId}
      aria-busy={isBusy}
      onSubmit={save}
    >
      <span className="list-page-mark">
        <EditIcon size={15} />
      </span>
      <h3 id={captionId} className="task-form-caption">
        {t(task ? 'scheduled.edit' : 'scheduled.create')}
      </h3>
      <input
        className="task-form-title"
        aria-label={t('nav.newTask')}
        placeholder={t('nav.newTask')}
        maxLength={80}
        required
        // biome-ignore lint/a11y/noAutofocus: the user has just asked for this form
        autoFocus
        value={title}
        onChange={(event) => change({ title: event.target.value })}
      />
      <div className="task-form-prompt">
        <textarea
          aria-label={t('scheduled.prompt')}
          placeholder={t('scheduled.promptPlaceholder')}
          rows={4}
          required
          value={prompt}
          onChange={(event) => change({ prompt: event.target.value })}
        />
        <ScheduledExecutionToolbar
          draft={draft}
          projects={projects}
          disabled={isBusy}
          onChange={change}
        />
      </div>
      <div className="task-form-times">
        <Labelled label={t('scheduled.cadence')}>
          <SettingsMenuSelect
            align="start"
            label={t('scheduled.cadence')}
            value={cadence as string}
            options={optionsOf(CADENCE_KEYS, t)}
            disabled={isBusy}
            onChange={(value) => change({ cadence: value as Cadence })}
          />
        </Labelled>
        {isAtTime && (
          <Labelled label={t('scheduled.time')}>
            <div className="task-form-time">
              <SettingsMenuSelect
                align="start"
                label={t('scheduled.time')}
                value={time}
                options={times}
                disabled={isBusy}
                onChange={(value) => change({ time: value })}
              />
              <Input
                type="time"
                aria-label={t('scheduled.time')}
                required
                disabled={isBusy}
                value={time}
                // While a part of it is missing, there is no time.
                onChange={({ target }) => target.value && change({ time: target.value })}
              />
            </div>
          </Labelled>
        )}
        {cadence === 'weekly' && (
          <Labelled label={t('scheduled.weekday')}>
            <WeekdayPicker
              value={weekdays}
              disabled={isBusy}
              onChange={(value) => change({ weekdays: value })}
            />
          </Labelled>
        )}
      </div>
      <div className="task-form-end">
        <Hints draft={draft} />
        <Button variant="ghost" disabled={isBusy} onClick={onCancel}>
          {t('scheduled.cancel')}
        </Button>
        <Button type="submit" variant="primary" disabled={isBusy || !isComplete(draft)}>
          {t('scheduled.save')}
        </Button>
      </div>
    </form>
  );
}
