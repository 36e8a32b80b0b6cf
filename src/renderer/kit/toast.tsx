/*
 * Shows short messages that go away by themselves or when somebody closes them. Closing takes two
 * steps: the countdown, the action or the close button only sets the closing state, and the end of
 * the "toast-out" animation then reports the id through onDismiss. The owner of the list has to
 * drop the toast at that point, since nothing here removes it.
 */
import './toast.css';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, TooltipButton } from './button.tsx';
import { joinClassNames } from './elements.ts';
import { useFloating } from './floating.ts';
import { CloseIcon } from './named-icons.ts';
import { useAnyModalOpen } from './overlays.tsx';
import { NOTICE_ICONS, type NoticeTone } from './panels.tsx';

export interface Toast {
  id: number;
  message: string;
  variant: NoticeTone;
  /** How long it stays, in ms, not counting the time under the pointer; 0 until it is closed. */
  duration: number;
  /** An action that answers the message. It closes the toast. */
  action?: { label: string; run(): void };
}

/** Runs out once `duration` has passed, not counting the time between pause and resume. */
function useCountdown(duration: number, onEnd: () => void) {
  // Milliseconds still to run, brought up to date only by a pause: a toast of 5000 ms that is
  // entered after 2000 ms keeps 3000 for the next resume.
  const remaining = useRef(duration);
  // Undefined while the countdown stands still, which makes a second pause in a row harmless.
  const running = useRef<{ timer: ReturnType<typeof setTimeout>; since: number }>(undefined);
  const pause = () => {
    if (!running.current) return;
    clearTimeout(running.current.timer);
    remaining.current -= performance.now() - running.current.since;
    running.current = undefined;
  };
  const resume = () => {
    // A second timer would overwrite the first one here, and pause could then no longer clear it.
    if (duration === 0 || running.current) return;
    const timer = setTimeout(onEnd, Math.max(remaining.current, 0));
    running.current = { timer, since: performance.now() };
  };
  return { pause, resume };
}

export function ToastItem({ item, onDismiss }: { item: Toast; onDismiss(id: number): void }) {
  const { t } = useTranslator();
  // Never goes back to false. The toast stays mounted until its animation ends, so without a
  // "toast-out" animation onDismiss would not be called.
  const [isClosing, setClosing] = useState(false);
  const toast = useRef<HTMLDivElement>(null);
  useFloating(toast);
  const { pause, resume } = useCountdown(item.duration, () => setClosing(true));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the countdown begins with the toast
  useEffect(() => {
    resume();
    // Clears the timer on unmount; should React run the effect again, the countdown goes on with
    // what is left.
    return pause;
  }, []);
  const VariantIcon = NOTICE_ICONS[item.variant];
  // The role "alert" makes screen readers speak up at once, while "status" waits for a pause.
  const isUrgent = item.variant === 'error' || item.variant === 'warning';
  return (
    <div
      ref={toast}
      role={isUrgent ? 'alert' : 'status'}
      className={joinClassNames(
        'toast',
        item.variant,
        item.duration === 0 && 'lasting',
        isClosing && 'closing',
      )}
      onPointerEnter={pause}
      onPointerLeave={() => !isClosing && resume()}
      onAnimationEnd={({ animationName }) => animationName === 'toast-out' && onDismiss(item.id)}
    >
      <VariantIcon />
      <span className="selectable">{item.message}</span>
      {item.action && (
        <Button
          size="sm"
          disabled={isClosing}
          onClick={() => {
            // Comes before the action: the button is disabled from the next render on, and the
            // toast closes even if the action throws.
            setClosing(true);
            item.action?.run();
          }}
        >
          {item.action.label}
        </Button>
      )}
      <TooltipButton
        className="icon-btn"
        tooltip={t('toast.dismiss')}
        onClick={() => setClosing(true)}
      >
        <CloseIcon size={14} />
      </TooltipButton>
    </div>
  );
}

export interface ToastViewportProps {
  toasts: readonly Toast[];
  onDismiss(id: number): void;
  /** Content that stands below the toasts, and stays. */
  children?: ReactNode;
}

export function ToastViewport(props: ToastViewportProps) {
  const isOverDialog = useAnyModalOpen();
  return (
    <section
      className={joinClassNames('toast-viewport', isOverDialog && 'is-over-dialog')}
      aria-live="polite"
    >
      {props.toasts.map((toast) => (
        <ToastItem key={toast.id} item={toast} onDismiss={props.onDismiss} />
      ))}
      {props.children}
    </section>
  );
}
