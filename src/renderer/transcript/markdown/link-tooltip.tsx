/*
 * Pointer and focus events that bubble up to the text's element pick the closest ancestor with
 * `data-goal`, and a single bubble is mounted for it. That bubble hands the link to the kit's
 * tooltip hook as its anchor and passes the link's own leave and blur events on to the hook.
 */
import { type RefObject, useEffect, useState } from 'react';
import { TooltipBubble, useTooltip } from '#renderer/kit';

const linkAt = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-goal]') : null;

/** Shows where the links of a text lead. One tooltip serves them all, as there may be hundreds. */
export function LinkTooltip({ text }: { text: RefObject<HTMLElement | null> }) {
  const [link, setLink] = useState<HTMLElement | null>(null);
  useEffect(() => {
    const element = text.current;
    const choose = ({ target }: Event) => setLink(linkAt(target));
    // `pointerover` and `focusin` bubble, unlike `pointerenter` and `focus`, so this pair also
    // hears links that are drawn later.
    element?.addEventListener('pointerover', choose);
    element?.addEventListener('focusin', choose);
    return () => {
      element?.removeEventListener('pointerover', choose);
      element?.removeEventListener('focusin', choose);
    };
  }, [text]);
  return link && <Bubble key={link.dataset.goal} link={link} />;
}

function Bubble({ link }: { link: HTMLElement }) {
  const { dataset } = link;
  const goal = dataset.goal ?? '';
  const { anchorRef, position, onPointerEnter, onPointerLeave, onFocus, onBlur } = useTooltip(goal);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the tooltip's functions act on the latest state
  useEffect(() => {
    anchorRef(link);
    // The pointer came in before this listener existed, so its entry is reported by hand.
    if (link.matches(':hover')) onPointerEnter();
    onFocus();
    link.addEventListener('pointerleave', onPointerLeave);
    link.addEventListener('blur', onBlur);
    return () => {
      link.removeEventListener('pointerleave', onPointerLeave);
      link.removeEventListener('blur', onBlur);
    };
  }, [link]);
  return position && <TooltipBubble label={goal} position={position} />;
}
