import type { ComponentProps, CSSProperties } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ChevronDownIcon } from './named-icons.ts';

export interface SelectButtonProps extends Omit<ComponentProps<'button'>, 'value'> {
  /** The name of the choice. */
  label: string;
  /** The chosen value. */
  value: string;
  valueStyle?: CSSProperties | undefined;
  isOpen: boolean;
  opens: 'listbox' | 'dialog';
}

/** Shows a choice, and opens the list of the others. Its children stand before the words. */
export function SelectButton(props: SelectButtonProps) {
  const { label, value, valueStyle, isOpen, opens, children, ...rest } = props;
  const { t } = useTranslator();
  return (
    <button
      type="button"
      className="settings-menu-select-trigger"
      aria-haspopup={opens}
      aria-expanded={isOpen}
      aria-label={t('common.labelled', { label, value })}
      {...rest}
    >
      {children}
      <span className="truncate" style={valueStyle}>
        {value}
      </span>
      <ChevronDownIcon size={14} />
    </button>
  );
}
