import './step-row.css';
import { type ComponentProps, type ReactNode, useId } from 'react';
import { ChevronIcon, joinClassNames } from '#renderer/kit';
import { useCalmClosing } from '../scrolling/calm-closing.ts';
import { CollapseRail, type DisclosureState, DisclosureVisibilityScope } from './disclosure.tsx';

interface StepBodyProps {
  id: string;
  disclosure: DisclosureState;
  /** Names the rule beside the body, which closes it. */
  collapseLabel: string;
  children: ReactNode;
}

/** The content of an open step. */
export function StepBody({ id, disclosure, collapseLabel, children }: StepBodyProps) {
  const { collapse, bodyRef, bodyEvents, parentVisible } = disclosure;
  useCalmClosing(bodyRef);
  return (
    parentVisible && (
      <div id={id} ref={bodyRef} className="tool-row-body" {...bodyEvents}>
        <CollapseRail label={collapseLabel} onCollapse={collapse} />
        <DisclosureVisibilityScope disclosure={disclosure} open>
          {children}
        </DisclosureVisibilityScope>
      </div>
    )
  );
}

interface StepRowProps extends Omit<ComponentProps<'div'>, 'id'> {
  /** The sign for the kind of step, in the margin. */
  icon: ReactNode;
  /** The step in a word or two. */
  name: ReactNode;
  /** The name for screen readers, where the visible one does not tell the row from others. */
  headerLabel?: string | undefined;
  /** All of what the row has no room for. */
  tooltip?: string | undefined;
  isRunning?: boolean | undefined;
  /** Behind the name. Buttons here work for themselves, anything else opens the row too. */
  summary?: ReactNode;
  disclosure: DisclosureState;
  canOpen?: boolean;
  /** Names the rule beside the open body, which closes it. */
  collapseLabel: string;
  /** The body. It is there while the row is open. */
  children: ReactNode;
}

/** One step of the agent: a line, all of which opens it, and what it opens to. */
export function StepRow(props: StepRowProps) {
  const {
    icon,
    name,
    headerLabel,
    tooltip,
    isRunning = false,
    summary,
    disclosure,
    canOpen = true,
    collapseLabel,
    children,
    className,
    ...rest
  } = props;
  const { open, toggle, titleRef } = disclosure;
  const bodyId = useId();
  const isOpen = open && canOpen;
  return (
    <div {...rest} className={joinClassNames('tool-row', className, isOpen && 'open')}>
      <div className={joinClassNames('tool-row-head', isRunning && 'running')}>
        <span className="tool-row-icon">{icon}</span>
        <button
          ref={titleRef}
          type="button"
          className="tool-row-header"
          aria-label={headerLabel}
          title={tooltip}
          aria-expanded={canOpen ? open : undefined}
          aria-controls={isOpen ? bodyId : undefined}
          disabled={!canOpen}
          onClick={toggle}
        >
          {name}
        </button>
        {summary}
        {canOpen && <ChevronIcon size={13} className="tool-row-caret" aria-hidden="true" />}
      </div>
      {isOpen && (
        <StepBody id={bodyId} disclosure={disclosure} collapseLabel={collapseLabel}>
          {children}
        </StepBody>
      )}
    </div>
  );
}
