import type { ComponentProps, ReactNode } from 'react';
import { useState } from 'react';
import { TooltipButton } from './button.tsx';
import { joinClassNames } from './elements.ts';
import type { Icon } from './icons.tsx';
import { moveFocusByKey } from './list-keys.ts';
import { CheckIcon, MoreIcon } from './named-icons.ts';
import { ListboxPopup, type ListboxPopupProps } from './popup.tsx';

export interface MenuItemProps extends ComponentProps<'button'> {
  icon?: Icon;
  /** A second line that says more. */
  hint?: ReactNode;
  /** At the right edge: a figure, a shortcut, another name. */
  trailing?: ReactNode;
  /** Marks the entry as one of several to choose from; other entries leave it out. */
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
      onMenuKeyDown={onMenuKeyDown ?? moveFocusByKey}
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

export interface MoreMenuProps extends Omit<MenuProps, 'trigger' | 'align'> {
  disabled?: boolean;
  iconSize?: number;
  buttonClassName?: string;
}

/** What else can be done with something: a menu behind three dots, at the right edge. */
export function MoreMenu({ disabled, iconSize, buttonClassName, ...menu }: MoreMenuProps) {
  return (
    <Menu
      {...menu}
      align="end"
      trigger={(trigger) => (
        <TooltipButton
          {...trigger}
          className={joinClassNames('icon-btn', buttonClassName)}
          tooltip={menu.label}
          disabled={disabled}
        >
          <MoreIcon size={iconSize} />
        </TooltipButton>
      )}
    />
  );
}
