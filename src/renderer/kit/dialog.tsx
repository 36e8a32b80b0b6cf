import './dialog.css';
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef } from 'react';
import { useTranslator } from '#renderer/foundation';
import { TooltipButton } from './button.tsx';
import { joinClassNames } from './elements.ts';
import { CloseIcon } from './icons.tsx';
import { portalToBody, useEscape, useModalPresence, useOverlayPresence } from './overlays.tsx';

export interface DialogProps {
  title: ReactNode;
  description?: ReactNode;
  /** Something is being saved or deleted: the dialog can't be left until that has ended. */
  busy?: boolean;
  /** Escape, the close button, or a press beside the dialog. */
  onClose(): void;
  children: ReactNode;
  /** The element id; title and description get it with "-title" and "-description" behind it. */
  id?: string;
  className?: string;
  /** Where the keyboard starts: in the first field, or on the dialog where a press can destroy. */
  initialFocus?: 'field' | 'dialog';
}

const FIELDS = 'input:not(:disabled), textarea:not(:disabled), select:not(:disabled)';
const STOPS = `${FIELDS}, button:not(:disabled), a[href], [tabindex="0"]`;

/** A modal dialog. It gives the focus back to what had it before. */
export function Dialog(props: DialogProps) {
  return portalToBody(<OpenDialog {...props} />);
}

function OpenDialog(props: DialogProps) {
  const { title, description, busy = false, onClose, initialFocus = 'field' } = props;
  const ownId = useId();
  const id = props.id ?? ownId;
  const dialog = useRef<HTMLDivElement>(null);
  const { t } = useTranslator();
  const closeUnlessBusy = () => {
    if (!busy) onClose();
  };

  useModalPresence();
  useOverlayPresence();
  useEscape(true, closeUnlessBusy);

  useEffect(() => {
    const focusedBefore = document.activeElement;
    const frame = requestAnimationFrame(() => {
      const field = dialog.current?.querySelector<HTMLElement>(FIELDS);
      (initialFocus === 'field' && field ? field : dialog.current)?.focus();
    });
    return () => {
      cancelAnimationFrame(frame);
      if (focusedBefore instanceof HTMLElement && focusedBefore.isConnected) focusedBefore.focus();
    };
  }, [initialFocus]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard leaves a dialog with Escape
    <div
      className="dialog-backdrop no-drag"
      onMouseDown={(event) => event.target === event.currentTarget && closeUnlessBusy()}
    >
      <div
        ref={dialog}
        id={id}
        role="dialog"
        aria-modal="true"
        aria-labelledby={`${id}-title`}
        aria-describedby={description ? `${id}-description` : undefined}
        aria-busy={busy || undefined}
        tabIndex={-1}
        className={joinClassNames('dialog', props.className)}
        onKeyDown={keepFocusInside}
      >
        <header className="dialog-header">
          <h2 id={`${id}-title`}>{title}</h2>
          <TooltipButton
            className="icon-btn"
            tooltip={t('common.close')}
            disabled={busy}
            onClick={onClose}
          >
            <CloseIcon />
          </TooltipButton>
        </header>
        {description && (
          <p id={`${id}-description`} className="dialog-description">
            {description}
          </p>
        )}
        {props.children}
      </div>
    </div>
  );
}

/** The buttons at the end of a dialog, the one that acts last. */
export function DialogActions({ children }: { children: ReactNode }) {
  return <footer className="dialog-actions">{children}</footer>;
}

/** From the last stop of the Tab key to the first one, and back. */
function keepFocusInside(event: KeyboardEvent<HTMLDivElement>) {
  if (event.key !== 'Tab') return;
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(STOPS)].filter(
    (element) => element.tabIndex >= 0,
  );
  const first = stops[0];
  const last = stops.at(-1);
  const { activeElement } = document;
  const leaves = event.shiftKey
    ? activeElement === first || activeElement === event.currentTarget
    : activeElement === last;
  if (!leaves) return;
  event.preventDefault();
  (event.shiftKey ? last : first)?.focus();
}
