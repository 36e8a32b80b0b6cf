/*
 * Gathers neighbouring steps under one row that can be opened, with their number and a short
 * summary. The caller owns the disclosure and the step rows; this code only decides whether a
 * heading is needed and what it says.
 */
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { StepsIcon } from '#renderer/kit';
import { legibleName } from '#shared/legible';
import type { ActivityItem } from '../projection/entries.ts';
import { activityPreview, activitySummary } from './activity.ts';
import { CallPreview } from './call-line.tsx';
import type { DisclosureState } from './disclosure.tsx';
import { StepRow } from './step-row.tsx';

interface ProcessActivityGroupProps {
  /** The steps that can be seen. */
  items: readonly ActivityItem[];
  /**
   * Marks the row as running, but lights it only while the group is closed.
   */
  active: boolean;
  disclosure: DisclosureState;
  /** The rows of the steps. */
  children: ReactNode;
}

/**
 * A tool call has a preview of its own; other steps give a plain text, which is made legible
 * first.
 */
function StepPreview({ step }: { step: ActivityItem }) {
  if (step.kind === 'tool') return <CallPreview message={step.message} />;
  return <bdi className="tool-row-summary truncate">{legibleName(activityPreview(step))}</bdi>;
}

/** Several steps behind one line. A single one stands by itself. */
export function ProcessActivityGroup(props: ProcessActivityGroupProps) {
  const { items, active, disclosure, children } = props;
  const { t } = useTranslator();
  // No steps draw nothing, and a single one is drawn without a heading, whatever the disclosure
  // says.
  if (items.length < 2) return items.length > 0 && children;
  const { label, count, tools, thinking } = activitySummary(items);
  // The preview needs exactly one step besides thinking: two thoughts and one call show that call,
  // two calls show none.
  const [step, second] = items.filter(({ kind }) => kind !== 'thinking');
  return (
    <StepRow
      className="process-activity-group"
      data-lit={(active && !disclosure.open) || undefined}
      icon={<StepsIcon size={15} />}
      name={t(label, { count })}
      isRunning={active}
      summary={
        <>
          {step && !second && !disclosure.open && <StepPreview step={step} />}
          {tools > 0 && thinking > 0 && (
            <span className="tool-row-detail">{t('chat.activityIncludesThinking')}</span>
          )}
          {active && <span className="tool-row-detail">{t('chat.running')}</span>}
        </>
      }
      disclosure={disclosure}
      collapseLabel={t('chat.collapseActivityGroup')}
    >
      {children}
    </StepRow>
  );
}
