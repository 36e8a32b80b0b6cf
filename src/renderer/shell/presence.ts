import { type AnimationEvent, useCallback, useEffect, useState } from 'react';
import { focusComposer } from '#renderer/commands';

type Phase = 'entering' | 'exiting' | undefined;

/** Longer than any way in or out: what never tells its end is over then. */
const MAX_MS = 240;

/**
 * Lets a pane of the window come in and go out with an animation, for as long as `isWanted` changes
 * by itself. The pane is drawn while `isPresent`, in a place with `props`.
 */
export function usePresence(isWanted: boolean, className: string) {
  const [last, setLast] = useState<{ isWanted: boolean; phase: Phase }>({
    isWanted,
    phase: undefined,
  });
  let { phase } = last;
  if (last.isWanted !== isWanted) {
    phase = isWanted ? 'entering' : 'exiting';
    setLast({ isWanted, phase });
  }
  const end = useCallback(() => setLast((now) => ({ ...now, phase: undefined })), []);
  useEffect(() => {
    if (!phase) return;
    const timer = setTimeout(end, MAX_MS);
    return () => clearTimeout(timer);
  }, [phase, end]);
  useEffect(() => {
    // The keyboard does not go with the pane. A page over the chat has the way back to the sidebar.
    if (phase !== 'exiting' || !document.querySelector(`.${className} :focus`)) return;
    const wayBack = document.querySelector<HTMLElement>('.main-titlebar button');
    if (wayBack) wayBack.focus();
    else focusComposer();
  }, [phase, className]);
  return {
    isPresent: isWanted || phase === 'exiting',
    isExiting: phase === 'exiting',
    props: {
      className: phase ? `${className} is-${phase}` : className,
      onAnimationEnd: ({ target, currentTarget }: AnimationEvent) => {
        if (target === currentTarget) end();
      },
    },
  };
}
