/*
 * Draws a button with the current choice and, in a popup, the options to replace it. The caller
 * owns the value: picking an option closes the list and reports the new value, and the button
 * changes when `value` does. The only state kept here is whether the list is open, which clicks,
 * arrow keys and the popup itself can change.
 */
import { type KeyboardEvent, type ReactNode, useState } from 'react';
import { joinClassNames } from './elements.ts';
import type { Icon } from './icons.tsx';
import { moveFocusByKey } from './list-keys.ts';
import { MenuItem } from './menu.tsx';
import { ListboxPopup, type ListboxPopupProps } from './popup.tsx';
import { SelectButton } from './select-button.tsx';

/**
 * `value` identifies an option and serves as its React key, so it has to be unique in the list;
 * `label` is what the user reads.
 */
export interface SelectOption<Value extends string> {
  value: Value;
  label: string;
  hint?: string;
  trailing?: string;
  icon?: Icon;
  disabled?: boolean;
}

export interface SettingsMenuSelectProps<Value extends string>
  extends Pick<ListboxPopupProps, 'align' | 'className'> {
  value: Value;
  options: readonly SelectOption<Value>[];
  /**
   * `NoInfer` keeps the handler out of the inference, so `Value` comes from `value` and `options`,
   * and a handler that doesn't fit them is a type error.
   */
  onChange(value: NoInfer<Value>): void;
  /** The accessible name. */
  label: string;
  disabled?: boolean;
  /** The last change is still being saved. */
  busy?: boolean;
  /** Makes the button as wide as its place, and the list as wide as the button. */
  fullWidth?: boolean;
  /** Stands before the words of the trigger. */
  leading?: ReactNode;
}

/** One choice of several, for where the native select is too plain: icons, hints, long lists. */
export function SettingsMenuSelect<Value extends string>(props: SettingsMenuSelectProps<Value>) {
  const { value, options, onChange, label, busy, fullWidth, className, align = 'end' } = props;
  const [isOpen, setOpen] = useState(false);
  // Undefined when no option has this value; the button then shows the raw value, and no icon
  // unless `leading` is given.
  const current = options.find((option) => option.value === value);
  const close = () => setOpen(false);
  // Picking the option that is already chosen just closes the list, so `onChange` isn't called
  // without a change.
  const choose = (next: Value) => {
    close();
    if (next !== value) onChange(next);
  };
  // Enter and Space reach a button as a click, but the arrows don't, so they open the list here,
  // as they do on a native select.
  const openByArrow = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
    // Else the arrow would also scroll the page.
    event.preventDefault();
    setOpen(true);
  };
  // While `busy`, the button is disabled too, so no second change can be started from it before
  // the first is saved.
  return (
    <ListboxPopup
      open={isOpen}
      onClose={close}
      label={label}
      align={align}
      matchAnchorWidth={fullWidth}
      className={joinClassNames('settings-menu-select-anchor', fullWidth && 'is-full', className)}
      menuClassName="settings-menu-select-menu"
      onMenuKeyDown={moveFocusByKey}
      trigger={(ref) => (
        <SelectButton
          ref={ref}
          label={label}
          value={current?.label ?? value}
          isOpen={isOpen}
          opens="listbox"
          aria-busy={busy || undefined}
          disabled={props.disabled || busy}
          onClick={() => setOpen(!isOpen)}
          onKeyDown={openByArrow}
        >
          {props.leading ?? (current?.icon && <current.icon />)}
        </SelectButton>
      )}
    >
      {options.map((option) => (
        <MenuItem
          key={option.value}
          role="option"
          className="settings-menu-select-option"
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
