import './button.css';
import { Children, type ComponentProps, isValidElement, type ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { assignRef, joinClassNames } from './elements.ts';
import { Spinner } from './loading.tsx';
import { HelpMarkIcon } from './named-icons.ts';
import { TooltipBubble, useTooltip } from './tooltip.tsx';

type ButtonElementProps = ComponentProps<'button'>;

/** Whether a button's content says its name to those who see it: text or a picture, no icon. */
export function hasVisibleLabel(children: ReactNode): boolean {
  return Children.toArray(children).some((child) => {
    if (typeof child === 'string') return child.trim() !== '';
    if (typeof child === 'number') return true;
    if (!isValidElement<ComponentProps<'span'>>(child) || child.type === 'svg') return false;
    const { className, children: inner, 'aria-hidden': hidden } = child.props;
    if (hidden === true || hidden === 'true') return false;
    if (className?.split(/\s+/).includes('sr-only')) return false;
    return ['img', 'canvas', 'video'].includes(String(child.type)) || hasVisibleLabel(inner);
  });
}

export interface ActionButtonProps extends ButtonElementProps {
  /** The name to show where an icon alone is not enough; else the accessible name. */
  visibleLabel?: string | undefined;
}

/** A button whose icon always carries its name, as text that a style sheet can show. */
export function ActionButton({ visibleLabel, className, children, ...props }: ActionButtonProps) {
  const label = visibleLabel ?? props['aria-label'] ?? props.title;
  const isLabeled = Boolean(label) && !hasVisibleLabel(children);
  return (
    <button
      type="button"
      className={joinClassNames(className, isLabeled && 'ui-labeled-action')}
      {...props}
    >
      {children}
      {isLabeled && (
        <span className="ui-action-label" aria-hidden="true">
          {label}
        </span>
      )}
    </button>
  );
}

export interface ButtonProps extends ActionButtonProps {
  /** "danger" is for what cannot be taken back. */
  variant?: 'primary' | 'secondary' | 'ghost' | 'danger';
  size?: 'md' | 'sm';
  /** The button's action is under way: the button shows that, and takes no second press. */
  busy?: boolean;
}

export function Button(props: ButtonProps) {
  const { variant = 'secondary', size = 'md', busy = false, className, disabled, ...rest } = props;
  return (
    <ActionButton
      {...rest}
      className={joinClassNames(
        'btn',
        `btn-${variant}`,
        size === 'sm' && 'px-2.5 py-1 text-xs',
        className,
      )}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
    >
      {busy && <Spinner size={14} />}
      {rest.children}
    </ActionButton>
  );
}

export interface TooltipButtonProps extends ActionButtonProps {
  tooltip: string;
  /** The accessible name, where it differs from the tooltip. */
  ariaLabel?: string | undefined;
  tooltipDelayMs?: number;
  tooltipHideDelayMs?: number;
  tooltipClassName?: string;
  /** The tooltip is all there is behind the button: a press opens it. */
  opensTooltip?: boolean;
}

export function TooltipButton({
  tooltip: text,
  ariaLabel,
  tooltipDelayMs,
  tooltipHideDelayMs,
  tooltipClassName,
  opensTooltip = false,
  ref,
  ...props
}: TooltipButtonProps) {
  const tooltip = useTooltip(text, props.disabled, tooltipDelayMs, true, tooltipHideDelayMs);
  return (
    <>
      <ActionButton
        {...props}
        ref={(element) => {
          tooltip.anchorRef(element);
          assignRef(ref, element);
        }}
        aria-label={ariaLabel ?? text}
        onPointerEnter={(event) => {
          tooltip.onPointerEnter();
          props.onPointerEnter?.(event);
        }}
        onPointerLeave={(event) => {
          tooltip.onPointerLeave();
          props.onPointerLeave?.(event);
        }}
        onFocus={(event) => {
          tooltip.onFocus();
          props.onFocus?.(event);
        }}
        onBlur={(event) => {
          tooltip.onBlur();
          props.onBlur?.(event);
        }}
        onPointerDown={(event) => {
          if (!opensTooltip) tooltip.dismiss();
          props.onPointerDown?.(event);
        }}
        onClick={(event) => {
          if (opensTooltip) tooltip.reveal();
          else tooltip.dismiss();
          props.onClick?.(event);
        }}
      />
      {tooltip.position && (
        <TooltipBubble label={text} position={tooltip.position} className={tooltipClassName} />
      )}
    </>
  );
}

/** A sentence of help behind a question mark. */
export function HelpIcon({ label, className }: { label: string; className?: string }) {
  const { t } = useTranslator();
  return (
    <TooltipButton
      className={joinClassNames('ui-help-icon', className)}
      tooltip={label}
      tooltipClassName="ui-tooltip-help"
      opensTooltip
      visibleLabel={t('menu.help')}
    >
      <HelpMarkIcon size={13} />
    </TooltipButton>
  );
}
