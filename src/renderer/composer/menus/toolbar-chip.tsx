import './toolbar-chip.css';
import type { ReactNode } from 'react';
import {
  ChevronDownIcon,
  joinClassNames,
  TooltipButton,
  type TooltipButtonProps,
} from '#renderer/kit';

export interface ToolbarChipProps extends Omit<TooltipButtonProps, 'children'> {
  icon?: ReactNode;
  /** Given up first where there is little room. */
  detail?: ReactNode;
  /** True for a button that may lose its words where there is little room. */
  isFoldable?: boolean;
  opensMenu?: boolean;
  children: ReactNode;
}

/** A control in the row under the composer's field: what is chosen, in words. */
export function ToolbarChip(props: ToolbarChipProps) {
  const { icon, detail, isFoldable, opensMenu, className, children, ...button } = props;
  const { tooltip, ariaLabel = tooltip } = button;
  return (
    <TooltipButton
      {...button}
      // An open menu needs no tooltip.
      tooltip={button['aria-expanded'] ? '' : tooltip}
      ariaLabel={ariaLabel}
      className={joinClassNames('toolbar-chip', isFoldable && 'is-foldable', className)}
    >
      {icon}
      <span className="toolbar-chip-label truncate">{children}</span>
      {detail && <span className="toolbar-chip-detail">· {detail}</span>}
      {opensMenu && <ChevronDownIcon size={12} />}
    </TooltipButton>
  );
}
