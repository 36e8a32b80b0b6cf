/*
 * Stacks what waits for the user above the prompt field and shares one composer state with all of
 * it through a provider. The plan proposal, the first pending question and the queued prompts are
 * looked up by the session's id and drawn when present. A pending permission is not drawn here,
 * but it counts when deciding where the focus goes. Height, travel and kept focus work on the same
 * dock element through one ref.
 */
import './composer-dock.css';
import { memo, type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { focusComposer } from '#renderer/commands';
import { useKeptFocus } from '#renderer/kit';
import {
  firstPendingAsk,
  firstPendingPermission,
  remainingPendingAskCount,
  useAppStore,
} from '#renderer/store';
import { Composer } from '../composer.tsx';
import { ComposerProvider, useComposerState } from '../state/composer-context.ts';
import { AskToolCard } from './ask-tool-card.tsx';
import { useComposerTravel } from './composer-travel.ts';
import { ComposerNotes } from './notes.tsx';
import { PlanApprovalBar } from './plan-approval-bar.tsx';
import { QueuedPrompts } from './queued-prompts.tsx';

export interface ComposerDockProps {
  /** Home: there is no conversation above it yet. */
  variant?: 'home' | 'docked';
  /** Messages of the chat, above the composer. */
  children?: ReactNode;
}

/** Tells the page how much of it the dock takes: what lies over the conversation keeps clear of it. */
function useDockHeight() {
  const dock = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = dock.current;
    if (!element) return;
    // The last height written, so that a change in width alone does not set the property on the
    // root again.
    let published = 0;
    const sizes = new ResizeObserver(() => {
      const height = Math.round(element.offsetHeight);
      if (height === published) return;
      published = height;
      document.documentElement.style.setProperty('--composer-dock-height', `${height}px`);
    });
    // Observing reports the size once at the start, so the first height needs no call of its own.
    sizes.observe(element);
    return () => sizes.disconnect();
  }, []);
  return dock;
}

/** The composer, with everything that waits for the user's answer above it. */
export const ComposerDock = memo(function ComposerDock(props: ComposerDockProps) {
  const { variant = 'docked', children } = props;
  const composer = useComposerState(variant);
  const dock = useDockHeight();
  useComposerTravel(dock, variant === 'home');
  useKeptFocus(dock, { rows: 'li', byKeys: true, otherwise: focusComposer });
  const sessionId = composer.session?.id;
  const checkpoint = useAppStore((state) => state.planCheckpoints[sessionId ?? '']);
  // A stored checkpoint is not enough: the bar shows while the composer state says that approval
  // is pending.
  const proposal = composer.approvalPending ? checkpoint : undefined;
  const ask = useAppStore((state) => firstPendingAsk(state.pendingAsks, sessionId));
  const queued = useAppStore((state) => remainingPendingAskCount(state.pendingAsks, sessionId));
  const queue = useAppStore((state) => state.queuedPrompts[sessionId ?? '']);
  const permission = useAppStore((state) =>
    firstPendingPermission(state.pendingPermissions, sessionId),
  );
  // One id stands for whatever is open. When a permission is answered and a question still waits,
  // the id changes but stays set, so the focus is not pulled to the composer in between.
  const awaited = permission?.requestId ?? ask?.requestId ?? proposal?.id;
  // After an answer, focus returns to the composer.
  useEffect(() => {
    // The focus falls to the body when the focused button disappears with its card. If it is
    // elsewhere, the user has put it there and it is left alone. The effect also runs at mount,
    // when nothing may be awaited yet.
    if (!awaited && document.activeElement === document.body) focusComposer();
  }, [awaited]);
  return (
    <ComposerProvider value={composer}>
      <div
        ref={dock}
        className={`composer-dock composer-dock-${variant}`}
        data-composer-dock={variant}
      >
        {children}
        {proposal && <PlanApprovalBar key={proposal.id} proposal={proposal} />}
        {ask && <AskToolCard key={ask.requestId} request={ask} queued={queued} />}
        {queue && <QueuedPrompts items={queue} />}
        <ComposerNotes />
        <Composer key={sessionId} />
      </div>
    </ComposerProvider>
  );
});
