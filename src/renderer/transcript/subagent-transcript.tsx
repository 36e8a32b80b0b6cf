/*
 * Shows what one subagent was asked and did, taken from the messages of the active session.
 * `buildSubagentView` picks the tasks of the delegation out of these messages, and each becomes a
 * section with its steps. The list follows them as they change, and the disabled field below says
 * that nothing can be written here.
 */
import './subagent-transcript.css';
import { useMemo } from 'react';
import { useTranslator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import { legible } from '#shared/legible';
import { buildSubagentView } from './projection/delegates.ts';
import { FollowedRows } from './scrolling/followed-rows.tsx';
import { SearchTargetContext } from './search/search-target.ts';
import { DisclosureStateProvider, SubagentSteps } from './tools/index.ts';
import { useTranscriptData } from './use-transcript-data.ts';

/** The task and the work of a subagent, to be read. Only the main agent talks to it. */
export function SubagentTranscriptTab({ delegationId }: { delegationId: string }) {
  const { t } = useTranslator();
  const sessionId = useAppStore((state) => state.activeSessionId ?? '');
  const focus = useAppStore((state) => state.transcriptViews[sessionId]?.focus ?? null);
  const { messages } = useTranscriptData(sessionId);
  // Keeps the same array until the messages or the delegation change, as it is also what `follows`
  // is given.
  const tasks = useMemo(() => buildSubagentView(messages, delegationId), [messages, delegationId]);
  // The key mounts everything anew for another delegation, so no opened step carries over. The
  // focus goes two ways: by context to the rows, and as `target` to the list.
  return (
    <DisclosureStateProvider key={delegationId}>
      <SearchTargetContext value={focus}>
        <FollowedRows
          className="subagent-transcript"
          role="log"
          aria-live="polite"
          aria-label={t('panel.subagent')}
          follows={tasks}
          target={focus}
        >
          {tasks.map(({ callId, task, steps }) => (
            <section key={callId}>
              <div className="subagent-transcript-task">
                {legible(task) || t('panel.subagentTaskEmpty')}
              </div>
              <SubagentSteps items={steps} />
            </section>
          ))}
          {tasks.length === 0 && <p role="status">{t('panel.subagentEmpty')}</p>}
        </FollowedRows>
      </SearchTargetContext>
      <textarea
        className="subagent-transcript-input"
        rows={2}
        disabled
        aria-label={t('panel.subagentReadOnly')}
        placeholder={t('panel.subagentReadOnly')}
      />
    </DisclosureStateProvider>
  );
}
