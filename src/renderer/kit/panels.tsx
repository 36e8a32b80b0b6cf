import './panels.css';
import { type ComponentProps, type ReactNode, useId } from 'react';
import { joinClassNames } from './elements.ts';
import type { Icon } from './icons.tsx';
import { AlertIcon, ChevronIcon, InfoIcon, SuccessIcon, WarningIcon } from './named-icons.ts';

export function PanelCard({ className, ...props }: ComponentProps<'div'>) {
  return <div {...props} className={joinClassNames('panel-card', className)} />;
}

export interface ListRowProps extends Omit<ComponentProps<'button'>, 'title'> {
  icon?: Icon;
  title: ReactNode;
  /** A second line, or the rest of the first one. */
  detail?: ReactNode;
  /** A time, a badge or a count at the end of the row. */
  trailing?: ReactNode;
  selected?: boolean;
}

/** One thing of a list that opens when pressed. */
export function ListRow(props: ListRowProps) {
  const { icon: Icon, title, detail, trailing, selected = false, className, ...rest } = props;
  return (
    <button
      type="button"
      {...rest}
      className={joinClassNames('list-row', selected && 'active', className)}
      aria-current={selected || undefined}
    >
      {Icon && <Icon />}
      <span className="list-row-text">
        <span className="truncate">{title}</span>
        {detail && <span className="list-row-detail truncate">{detail}</span>}
      </span>
      {trailing && <span className="list-row-trailing">{trailing}</span>}
    </button>
  );
}

export interface DisclosureProps {
  summary: ReactNode;
  open: boolean;
  onToggle(open: boolean): void;
  children: ReactNode;
}

/** A line that opens to what lies behind it. The content is built only while it is open. */
export function Disclosure({ summary, open, onToggle, children }: DisclosureProps) {
  const contentId = useId();
  return (
    <div className="disclosure">
      <button
        type="button"
        className="disclosure-summary"
        aria-expanded={open}
        aria-controls={open ? contentId : undefined}
        onClick={() => onToggle(!open)}
      >
        {summary}
        <ChevronIcon size={14} />
      </button>
      {open && (
        <div id={contentId} className="disclosure-content">
          {children}
        </div>
      )}
    </div>
  );
}

/** Takes the place of an empty list: says why it is empty, and offers the way on. */
export function EmptyState(props: { title: string; children?: ReactNode; action?: ReactNode }) {
  const { title, children, action } = props;
  return (
    <div className="empty-state">
      <h3>{title}</h3>
      {children && <p>{children}</p>}
      {action}
    </div>
  );
}

export type NoticeTone = 'info' | 'success' | 'warning' | 'error';

export const NOTICE_ICONS: Record<NoticeTone, Icon> = {
  info: InfoIcon,
  success: SuccessIcon,
  warning: WarningIcon,
  error: AlertIcon,
};

/** Something to know where it happened. An error says what is safe, and offers what to press. */
export function Notice(props: {
  tone?: NoticeTone;
  title: ReactNode;
  children?: ReactNode;
  actions?: ReactNode;
}) {
  const { tone = 'info', title, children, actions } = props;
  const ToneIcon = NOTICE_ICONS[tone];
  return (
    <div
      className={joinClassNames('notice', `notice-${tone}`)}
      role={tone === 'error' ? 'alert' : 'status'}
    >
      <ToneIcon />
      <div className="notice-text">
        <strong>{title}</strong>
        {children && <p>{children}</p>}
      </div>
      {actions && <div className="notice-actions">{actions}</div>}
    </div>
  );
}
