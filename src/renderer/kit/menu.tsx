import type { ComponentProps, KeyboardEvent, ReactNode } from 'react';
import { useState } from 'react';
import { joinClassNames } from './elements.ts';
import { CheckIcon, ChevronDownIcon, type Icon } from './icons.tsx';
import { moveFocusByKey } from './list-keys.ts';
import { ListboxPopup, type ListboxPopupProps } from './popup.tsx';

export interface MenuItemProps extends ComponentProps<'button'> {
  icon?: Icon;
  /** A second line that says more. */
  hint?: ReactNode;
  /** At the right edge: a figure, a shortcut, another name. */
  trailing?: ReactNode;
  /** For a choice among its like; anything else leaves it out. */
  checked?: boolean;
  danger?: boolean;
}

/** One row of a menu or of a list to choose from. */
export function MenuItem(props: MenuItemProps) {
  const { icon: Icon, hint, trailing, checked, danger, className, role, ...rest } = props;
  const isOption = role === 'option';
  return (
    <button
      type="button"
      tabIndex={-1}
      role={role ?? (checked === undefined ? 'menuitem' : 'menuitemradio')}
      {...(isOption ? { 'aria-selected': checked } : { 'aria-checked': checked })}
      {...rest}
      className={joinClassNames('menu-item', danger && 'danger', className)}
    >
      <span className="menu-item-mark">{Icon ? <Icon /> : checked && <CheckIcon size={14} />}</span>
      <span className="menu-item-text">
        <span className="truncate">{rest.children}</span>
        {hint && <span className="menu-item-hint">{hint}</span>}
      </span>
      {trailing && <span className="menu-item-trailing">{trailing}</span>}
      {Icon && checked && <CheckIcon size={14} />}
    </button>
  );
}

export function MenuSeparator() {
  return <hr className="menu-separator" />;
}

/** Says what the items below it have in common. */
export function MenuHeading({ children }: { children: ReactNode }) {
  return <p className="menu-heading">{children}</p>;
}

type MenuProps = Omit<ListboxPopupProps, 'open' | 'onClose' | 'trigger' | 'role' | 'children'> & {
  /** Draws the trigger; it spreads the given props over its button. */
  trigger(props: MenuTriggerProps): ReactNode;
  /** The items; `close` ends the menu, as every choice does. */
  children: (close: () => void) => ReactNode;
};

export interface MenuTriggerProps extends Pick<ComponentProps<'button'>, 'ref' | 'onClick'> {
  'aria-haspopup': 'menu';
  'aria-expanded': boolean;
}

/** A menu behind a button, driven by the arrow keys. */
export function Menu({ trigger, children, onMenuKeyDown, ...popup }: MenuProps) {
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    <ListboxPopup
      {...popup}
      role="menu"
      open={isOpen}
      onClose={close}
      onMenuKeyDown={onMenuKeyDown ?? closingWithTab(close)}
      trigger={(ref) =>
        trigger({
          ref,
          onClick: () => setOpen(!isOpen),
          'aria-haspopup': 'menu',
          'aria-expanded': isOpen,
        })
      }
    >
      {children(close)}
    </ListboxPopup>
  );
}

/** Tab leaves a menu for where its trigger stands. */
function closingWithTab(close: () => void) {
  return (event: KeyboardEvent<HTMLDivElement>) => {
    if (moveFocusByKey(event) || event.key !== 'Tab') return;
    event.preventDefault();
    close();
  };
}

export interface SelectOption<Value extends string> {
  value: Value;
  label: string;
  hint?: string;
  trailing?: string;
  icon?: Icon;
  disabled?: boolean;
}

export interface SelectMenuProps<Value extends string> {
  value: Value;
  options: readonly SelectOption<Value>[];
  onChange(value: NoInfer<Value>): void;
  /** The accessible name. */
  label: string;
  disabled?: boolean;
  className?: string;
}

/** One choice of several, for where the native select is too plain: icons, hints, long lists. */
export function SelectMenu<Value extends string>(props: SelectMenuProps<Value>) {
  const { value, options, onChange, label, disabled, className } = props;
  const [isOpen, setOpen] = useState(false);
  const current = options.find((option) => option.value === value);
  const close = () => setOpen(false);
  const choose = (next: Value) => {
    close();
    if (next !== value) onChange(next);
  };
  const openByArrow = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
    event.preventDefault();
    setOpen(true);
  };
  return (
    <ListboxPopup
      open={isOpen}
      onClose={close}
      label={label}
      className={className}
      onMenuKeyDown={closingWithTab(close)}
      trigger={(ref) => (
        <button
          ref={ref}
          type="button"
          className="select-menu-trigger"
          aria-haspopup="listbox"
          aria-expanded={isOpen}
          aria-label={`${label}: ${current?.label ?? value}`}
          disabled={disabled}
          onClick={() => setOpen(!isOpen)}
          onKeyDown={openByArrow}
        >
          {current?.icon && <current.icon />}
          <span className="truncate">{current?.label ?? value}</span>
          <ChevronDownIcon size={14} />
        </button>
      )}
    >
      {options.map((option) => (
        <MenuItem
          key={option.value}
          role="option"
          icon={option.icon}
          hint={option.hint}
          trailing={option.trailing}
          checked={option.value === value}
          disabled={option.disabled}
          onClick={() => choose(option.value)}
        >
          {option.label}
        </MenuItem>
      ))}
    </ListboxPopup>
  );
}
