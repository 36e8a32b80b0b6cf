import './confirm-menu-item.css';
import { useEffect, useState } from 'react';
import { MenuItem, type MenuItemProps } from './menu.tsx';

const ARMED_CONFIRM_MS = 3200;

/**
 * For buttons that ask for a second press: the value that was pressed first. It is forgotten after
 * `duration` ms, and when another one takes its place.
 */
export function useArmedConfirm<Value extends string>(duration = ARMED_CONFIRM_MS) {
  const [armed, setArmed] = useState<Value | null>(null);
  useEffect(() => {
    if (armed === null) return;
    const timer = setTimeout(() => setArmed(null), duration);
    return () => clearTimeout(timer);
  }, [armed, duration]);
  return { armed, setArmed };
}

export interface ConfirmMenuItemProps extends Omit<MenuItemProps, 'onClick' | 'danger'> {
  /** The text after the first press: "Delete?". */
  question: string;
  onConfirm(): void;
}

/** Deletes, or the like, when it is pressed twice. */
export function ConfirmMenuItem(props: ConfirmMenuItemProps) {
  const { question, onConfirm, children, ...item } = props;
  const { armed, setArmed } = useArmedConfirm<'armed'>();
  const press = () => {
    if (!armed) return setArmed('armed');
    setArmed(null);
    onConfirm();
  };
  return (
    <MenuItem
      {...item}
      danger
      className={armed ? 'is-armed' : undefined}
      data-armed={armed ? true : undefined}
      onClick={press}
    >
      {armed ? question : children}
    </MenuItem>
  );
}
