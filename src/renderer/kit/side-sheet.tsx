import './side-sheet.css';
import { type ReactNode, useEffect, useReducer, useRef } from 'react';
import { Dialog, type DialogProps } from './dialog.tsx';
import { joinClassNames } from './elements.ts';

export interface SideSheetProps extends DialogProps {
  /**
   * `false` closes the sheet with a movement; a sheet that is no longer rendered is gone at once.
   */
  open?: boolean;
  /** Draws the rule, for what one reads; a form has none. */
  hasRule?: boolean;
  /** Stands between the title and the part that scrolls. */
  lead?: ReactNode;
  /** The buttons at its end, the one that acts last. */
  footer?: ReactNode;
}

/** The duration of the closing movement. */
const CLOSING_MS = 120;

/** Details or a form at the right side of the window. All but its header and footer scrolls. */
export function SideSheet(props: SideSheetProps) {
  const { open = true } = props;
  // While the sheet closes, it still shows its last content, whatever the caller has left of it.
  const last = useRef<SideSheetProps>(undefined);
  if (open) last.current = props;
  const [, leave] = useReducer((times: number) => times + 1, 0);
  useEffect(() => {
    if (open) return;
    const timer = setTimeout(() => {
      last.current = undefined;
      leave();
    }, CLOSING_MS);
    return () => clearTimeout(timer);
  }, [open]);

  const shown = last.current;
  if (!shown) return null;
  const { hasRule, lead, footer, children, className, open: _, ...dialog } = shown;
  return (
    <Dialog
      {...dialog}
      className={joinClassNames(
        'side-sheet',
        hasRule && 'has-rule',
        !open && 'is-closing',
        className,
      )}
    >
      {lead}
      <div className="side-sheet-body">{children}</div>
      {footer && <footer className="side-sheet-footer">{footer}</footer>}
    </Dialog>
  );
}
