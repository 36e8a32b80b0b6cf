/*
 * Turns the activity of a run into one translated line. Waiting for subagents and retrying build
 * their text from the activity's details, while the other known phases look up a fixed key. The
 * current time is passed in for the retry countdown, so a caller has to ask again for the seconds
 * to go down.
 */
import type { Translation } from '#renderer/foundation';
import { PROVIDER_RETRY_MAX_RETRIES, type RunActivity } from '#shared/chat';
import type { TextKey } from '#shared/texts';
import { TOOL_RUNNING_LABEL_KEYS, toolKind } from './tool-names.ts';

type Texts = Pick<Translation, 't'>;
type Agent = NonNullable<RunActivity['agents']>[number];

const PHASE_TEXTS: Partial<Record<RunActivity['phase'], TextKey>> = {
  starting: 'chat.startingTurn',
  'waiting-model': 'chat.waitingForModel',
  preparing: 'chat.preparingNextRequest',
  compacting: 'chat.compactingContext',
  recovering: 'chat.recoveringTurn',
};

/**
 * Thinking and waiting win over the tool name, which may still be set from earlier. Without a name
 * the result is empty, and the callers filter it out.
 */
function subagentPhaseLabel({ lastPhase, lastToolName }: Agent, { t }: Texts): string | undefined {
  if (lastPhase === 'thinking') return t('chat.thinking');
  if (lastPhase === 'waiting-model') return t('chat.waitingForModel');
  return lastToolName && t(TOOL_RUNNING_LABEL_KEYS[toolKind(lastToolName)]);
}

/** Tells which subagents the agent waits for, and what each is busy with. */
export function waitingForSubagentsText(activity: RunActivity, texts: Texts): string {
  // The count falls back to the length of the list, but a given count may differ from the agents
  // listed.
  const { agents = [], subagentCount = agents.length } = activity;
  const [first] = agents;
  if (first && agents.length === 1) {
    const name = texts.t('chat.waitingForSubagentNamed', { name: first.name });
    return [name, subagentPhaseLabel(first, texts)].filter(Boolean).join(' · ');
  }
  const waiting = texts.t('chat.waitingForSubagents', { count: subagentCount });
  const busy = agents.map((agent) =>
    [agent.name, subagentPhaseLabel(agent, texts)].filter(Boolean).join(' '),
  );
  return busy.length > 0 ? `${waiting} · ${busy.join(', ')}` : waiting;
}

/** How long until the model is asked again. */
export function retryDelaySeconds({ retryDelayMs = 0, since }: RunActivity, now: number): number {
  // A delay of 5000 ms that began 1200 ms ago leaves 3800 ms, shown as 4 seconds. The inner limit
  // keeps a start in the future from lengthening the wait, the outer one stops at 0 once the delay
  // has passed.
  return Math.max(0, Math.ceil((retryDelayMs - Math.max(0, now - since)) / 1000));
}

/** The phase of a run in a line; nothing for a phase that is not known here. */
export function runPhaseText(
  activity: RunActivity,
  texts: Texts,
  now = Date.now(),
): string | undefined {
  if (activity.phase === 'waiting-subagents') return waitingForSubagentsText(activity, texts);
  if (activity.phase === 'retrying') {
    return texts.t('chat.retryingModel', {
      delaySeconds: retryDelaySeconds(activity, now),
      attempt: activity.attempt ?? 1,
      maxAttempts: activity.infinite ? '∞' : PROVIDER_RETRY_MAX_RETRIES,
    });
  }
  const key = PHASE_TEXTS[activity.phase];
  return key && texts.t(key);
}
