/*
 * Draws one scheduled task as a row of the list, with its state, its actions, its instruction and
 * a line of details. The row keeps no state: presses go to the callbacks, and a run under way
 * comes in as a prop. While there is such a run, the mark shows its status and deleting is
 * blocked, and once the run has a session, the button that starts the task gives way to one that
 * opens the conversation.
 */
import { Clock, Hand, Pause, Play } from 'lucide-react';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  DeleteIcon,
  EditIcon,
  joinClassNames,
  StatusMark,
  scaledIcon,
  TooltipButton,
} from '#renderer/kit';
import type { ScheduledRun, ScheduledTask } from '#shared/host';
import { openRun } from './run-row.tsx';
import { useRunState } from './run-state.ts';
import { CADENCE_KEYS } from './task-form.tsx';

/**
 * The icons are made once, outside the components. Made during a render, they would be new
 * component types each time, and React would mount them anew.
 */
const ClockIcon = scaledIcon(Clock);
const HandIcon = scaledIcon(Hand);
const PauseIcon = scaledIcon(Pause);
const PlayIcon = scaledIcon(Play);

export interface TaskRowProps {
  task: ScheduledTask;
  /** The run that is under way. */
  run: ScheduledRun | undefined;
  /**
   * Blocks starting, editing, pausing and deleting, but not opening a result.
   */
  isBusy: boolean;
  onRun(): void;
  onEdit(): void;
  onToggle(): void;
  onDelete(): void;
}

/** The state of a task's run; a press shows the conversation. */
function RunMark({ run }: { run: ScheduledRun }) {
  // A component of its own, since useRunState needs a run and a hook can't be called conditionally
  // in the row.
  const { t } = useTranslator();
  const { status, textKey } = useRunState(run);
  return <StatusMark status={status} label={t(textKey)} />;
}

function useDetails(task: ScheduledTask): string {
  const { t, language } = useTranslator();
  const { cadence, enabled, schedule, nextRunAt, workspacePath } = task;
  const next = () => {
    // A paused task shows no next run, even if a time for it is still stored.
    if (schedule && enabled && nextRunAt) {
      const value = new Date(nextRunAt).toLocaleString(language);
      return t('common.labelled', { label: t('scheduled.nextRun'), value });
    }
    // An enabled daily task without a schedule gets the legacy hint; with a schedule but no next
    // time, it says that there is no next run.
    const isOlder = enabled && cadence !== 'manual' && !schedule;
    return t(isOlder ? 'scheduled.legacyHint' : 'scheduled.noNextRun');
  };
  // The filter drops the false that an enabled task puts first, and an empty folder, so no
  // separator is left dangling.
  return [!enabled && t('scheduled.disabled'), t(CADENCE_KEYS[cadence]), next(), workspacePath]
    .filter(Boolean)
    .join(' · ');
}

export function TaskRow({ task, run, isBusy, ...actions }: TaskRowProps) {
  const { t } = useTranslator();
  const { title, prompt, enabled, cadence } = task;
  const details = useDetails(task);
  const RestingIcon = cadence === 'manual' ? HandIcon : ClockIcon;
  // Pausing outranks the cadence: a disabled manual task shows the pause icon, not the hand.
  const KindIcon = enabled ? RestingIcon : PauseIcon;
  // A run may not have a session yet. The start button then stays in place, disabled.
  const sessionId = run?.sessionId;
  return (
    <li className={joinClassNames('list-page-row', !enabled && 'is-paused')}>
      <span className="list-page-mark">{run ? <RunMark run={run} /> : <KindIcon size={15} />}</span>
      <div className="list-page-head">
        <h3 className="truncate">{title}</h3>
        {run && <span className="list-page-state">{t('scheduled.statusRunning')}</span>}
        <span className="list-page-actions">
          {sessionId ? (
            <Button size="sm" variant="ghost" onClick={() => openRun(sessionId)}>
              {t('scheduled.openResult')}
            </Button>
          ) : (
            <Button size="sm" variant="ghost" disabled={isBusy || !!run} onClick={actions.onRun}>
              <PlayIcon size={14} />
              {t('scheduled.runNow')}
            </Button>
          )}
          <TooltipButton
            className="icon-btn"
            tooltip={t('scheduled.edit')}
            disabled={isBusy}
            onClick={actions.onEdit}
          >
            <EditIcon size={15} />
          </TooltipButton>
          <TooltipButton
            className="icon-btn"
            tooltip={t(enabled ? 'scheduled.pause' : 'scheduled.resume')}
            disabled={isBusy}
            onClick={actions.onToggle}
          >
            {enabled ? <PauseIcon size={15} /> : <PlayIcon size={15} />}
          </TooltipButton>
          <TooltipButton
            className="icon-btn"
            tooltip={t('scheduled.delete')}
            disabled={isBusy || !!run}
            onClick={actions.onDelete}
          >
            <DeleteIcon size={15} />
          </TooltipButton>
        </span>
      </div>
      <p className="scheduled-prompt">{prompt}</p>
      <p className="list-page-details truncate" title={details}>
        {details}
      </p>
    </li>
  );
}
