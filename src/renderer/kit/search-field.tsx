import './search-field.css';
import type { ComponentProps } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ActionButton } from './button.tsx';
import { joinClassNames } from './elements.ts';
import { CloseIcon, SearchIcon } from './named-icons.ts';

export interface SearchFieldProps extends Omit<ComponentProps<'input'>, 'onChange' | 'type'> {
  value: string;
  onChange(value: string): void;
  /** The accessible name; the placeholder unless it is given. */
  label?: string;
  /** Leaves out the box, at the top of a menu or dialog: a line parts the field from the list. */
  isBare?: boolean;
}

/** Finds something in the list below it. Escape empties it before it does anything else. */
export function SearchField(props: SearchFieldProps) {
  const { value, onChange, label, isBare, className, onKeyDown, ...input } = props;
  const { t } = useTranslator();
  return (
    <div className={joinClassNames('search-field', isBare && 'is-bare', className)}>
      <SearchIcon />
      <input
        {...input}
        type="search"
        aria-label={label ?? input.placeholder}
        spellCheck={false}
        autoComplete="off"
        autoCorrect="off"
        autoCapitalize="off"
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          onKeyDown?.(event);
          if (event.key !== 'Escape' || value === '' || event.defaultPrevented) return;
          event.preventDefault();
          event.stopPropagation();
          // While a word is being composed, Escape takes back only that.
          if (!event.nativeEvent.isComposing) onChange('');
        }}
      />
      {value !== '' && !isBare && (
        <ActionButton
          className="search-field-clear"
          aria-label={t('project.clearSearch')}
          tabIndex={-1}
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => onChange('')}
        >
          <CloseIcon size={14} />
        </ActionButton>
      )}
    </div>
  );
}
