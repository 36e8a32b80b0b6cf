import './dialog.css';
import {
  type CSSProperties,
  type FormEvent,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useId,
  useRef,
} from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, TooltipButton } from './button.tsx';
import { joinClassNames } from './elements.ts';
import { useKeptFocus } from './kept-focus.ts';
import { CloseIcon } from './named-icons.ts';
import { portalToBody, useEscape, useModalPresence, useOverlayPresence } from './overlays.tsx';
import { FIELDS, keepTabInside } from './tab-stops.ts';

export interface DialogProps {
  title: ReactNode;
  description?: ReactNode;
  /**
   * "large" and "form" have a size of their own, with a `DialogBody` that scrolls. A form lies on
   * the page's paper. Default: as high as what is in it, and narrow.
   */
  size?: 'small' | 'large' | 'form';
  /** Buttons at the end of the header. Those of a form take the place of the close button. */
  headerActions?: ReactNode;
  /** The text of a closing button, where a cross would not say enough. */
  closeText?: string;
  /** What the cross is called, where "Close" could mean more than this dialog. */
  closeLabel?: string | undefined;
  /** Leaves out the header and the room around the content; the title is for screen readers. */
  bare?: boolean;
  /** Something is being saved or deleted: the dialog can't be left until that has ended. */
  busy?: boolean;
  /**
   * Escape or a press beside the dialog would lose what was typed, or leave a question unanswered:
   * only its buttons close it.
   */
  staysOpen?: boolean;
  /** A press beside the dialog never closes it, as for one that is read along with another window. */
  ignoresPressBeside?: boolean;
  /** Escape, the close button, or a press beside the dialog. */
  onClose(): void;
  children: ReactNode;
  /** The element id; title and description get it with "-title" and "-description" behind it. */
  id?: string;
  className?: string;
  style?: CSSProperties;
  /** The first focus: in the first field, or on the dialog where a press can destroy. */
  initialFocus?: 'field' | 'dialog';
  /** Puts the dialog into the page: into the body, unless it is given. */
  portal?: typeof portalToBody;
}

/** A modal dialog. It gives the focus back to what had it before. */
export function Dialog(props: DialogProps) {
  const { portal = portalToBody } = props;
  return portal(<OpenDialog {...props} />);
}

function OpenDialog(props: DialogProps) {
  const { description, busy = false, onClose, initialFocus = 'field' } = props;
  const { size = 'small', bare = false, staysOpen = false } = props;
  const ownId = useId();
  const id = props.id ?? ownId;
  const dialog = useRef<HTMLDialogElement>(null);
  const leave = () => {
    if (!busy && !staysOpen) onClose();
  };

  useModalPresence();
  useOverlayPresence();
  const isTopmost = useEscape(true, leave);

  useEffect(() => {
    let focusedBefore = document.activeElement;
    const takeFocus = () => {
      const field = dialog.current?.querySelector<HTMLElement>(FIELDS);
      (initialFocus === 'field' && field ? field : dialog.current)?.focus();
    };
    // At once: fast hands write on.
    takeFocus();
    const frame = requestAnimationFrame(() => {
      const { activeElement } = document;
      if (dialog.current?.contains(activeElement)) return;
      // A menu that has made way for the dialog has given the focus back meanwhile.
      if (activeElement !== document.body) focusedBefore = activeElement;
      takeFocus();
    });
    return () => {
      cancelAnimationFrame(frame);
      if (focusedBefore instanceof HTMLElement && focusedBefore.isConnected) focusedBefore.focus();
    };
  }, [initialFocus]);

  useKeptFocus(dialog, { rows: 'li', otherwise: () => dialog.current?.focus() });
  // A control that is disabled while something is saved loses the focus, which must stay in the
  // dialog.
  useEffect(() => {
    const { activeElement: rested } = document;
    if (!busy || !(rested === document.body || rested?.matches(':disabled'))) return;
    const element = dialog.current;
    element?.focus();
    return () => {
      if (document.activeElement === element) (rested as HTMLElement).focus();
    };
  }, [busy]);

  const pressBeside = (event: MouseEvent) => {
    if (event.target !== event.currentTarget) return;
    // The press would take the keyboard out of the dialog.
    event.preventDefault();
    // A menu that is open in the dialog closes by itself with this press; the dialog stays.
    if (isTopmost() && !props.ignoresPressBeside && !isFilledIn.current) leave();
  };
  // What was filled in would be lost. What somebody has searched for would not.
  const isFilledIn = useRef(false);
  const rememberInput = ({ currentTarget, target }: FormEvent) => {
    const isSearch = bare || (target instanceof HTMLInputElement && target.type === 'search');
    if (!isSearch && currentTarget.contains(target as Node)) isFilledIn.current = true;
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard leaves a dialog with Escape
    <div className="dialog-backdrop no-drag" onMouseDown={pressBeside}>
      {/* The dialog is not modal by the browser's means: toasts have to stay in reach, and above it. */}
      <dialog
        open
        ref={dialog}
        id={id}
        aria-modal="true"
        aria-labelledby={`${id}-title`}
        aria-describedby={description ? `${id}-description` : undefined}
        aria-busy={busy || undefined}
        tabIndex={-1}
        style={props.style}
        className={joinClassNames(
          'dialog beyond-themes',
          size === 'form' ? 'is-form' : 'on-margin',
          size === 'large' && 'is-large',
          bare && 'is-bare',
          props.className,
        )}
        onKeyDown={keepTabInside}
        onInput={rememberInput}
      >
        <DialogHeader {...props} id={`${id}-title`} />
        {description && (
          <p id={`${id}-description`} className="dialog-description">
            {description}
          </p>
        )}
        {props.children}
      </dialog>
    </div>
  );
}

function DialogHeader(props: DialogProps & { id: string }) {
  const { id, title, size, headerActions, closeText, closeLabel, busy, bare, onClose } = props;
  const { t } = useTranslator();
  if (bare) {
    return (
      <h2 id={id} className="sr-only">
        {title}
      </h2>
    );
  }
  return (
    <header className="dialog-header">
      <h2 id={id}>{title}</h2>
      {headerActions}
      {closeText && (
        <Button variant="ghost" disabled={busy} onClick={onClose}>
          {closeText}
        </Button>
      )}
      {!closeText && !(size === 'form' && headerActions) && (
        <TooltipButton
          className="icon-btn"
          tooltip={closeLabel ?? t('common.close')}
          disabled={busy}
          onClick={onClose}
        >
          <CloseIcon />
        </TooltipButton>
      )}
    </header>
  );
}

/** The part of a dialog that scrolls, below a hairline. */
export function DialogBody(props: { hasRule?: boolean; children: ReactNode }) {
  return (
    <div className={joinClassNames('dialog-body', props.hasRule && 'has-rule')}>
      {props.children}
    </div>
  );
}

/** The buttons at the end of a dialog, the one that acts last. `aside` stands at the other end. */
export function DialogActions({ aside, children }: { aside?: ReactNode; children: ReactNode }) {
  return (
    <footer className="dialog-actions">
      {aside && <div className="dialog-actions-aside">{aside}</div>}
      {children}
    </footer>
  );
}
