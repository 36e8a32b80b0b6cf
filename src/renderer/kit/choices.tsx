import './choices.css';
import type { ComponentProps, KeyboardEvent, MouseEvent, ReactNode } from 'react';
import { joinClassNames } from './elements.ts';
import type { Icon } from './icons.tsx';
import { moveChoiceByKey } from './list-keys.ts';

export interface CheckboxProps extends Omit<ComponentProps<'input'>, 'type'> {
  label: ReactNode;
}

export function Checkbox({ label, className, ...props }: CheckboxProps) {
  return (
    <label className={joinClassNames('ui-checkbox', className)}>
      <input {...props} type="checkbox" />
      <span>{label}</span>
    </label>
  );
}

export interface SettingsToggleProps {
  checked: boolean;
  /** The accessible name. */
  label: string;
  /** The last change is still being saved. */
  busy?: boolean;
  disabled?: boolean;
  /** The caller flips the value. */
  onChange(event: MouseEvent<HTMLButtonElement>): void;
}

export function SettingsToggle({ checked, label, busy, disabled, onChange }: SettingsToggleProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      aria-label={label}
      aria-busy={busy || undefined}
      className={joinClassNames('settings-toggle', checked && 'on', busy && 'is-busy')}
      disabled={disabled || busy}
      onClick={onChange}
    >
      <span className="settings-toggle-thumb" />
    </button>
  );
}

export interface Segment<Value extends string> {
  value: Value;
  label: string;
  icon?: Icon;
  /** How many there are. */
  count?: number;
  /** The tab's element id; else made of the group's label and the value. */
  id?: string;
  /** The id of the panel that a tab shows. */
  controls?: string;
}

export interface SegmentedControlProps<Value extends string> {
  value: Value;
  options: readonly Segment<Value>[];
  /** The accessible name of the group. */
  label: string;
  role?: 'radiogroup' | 'tablist' | 'group' | 'toolbar';
  itemClassName?: string;
  disabled?: boolean;
  onChange(value: NoInfer<Value>): void;
}

export function SegmentedControl<Value extends string>(props: SegmentedControlProps<Value>) {
  const { value, options, label, role = 'radiogroup', onChange } = props;
  const isChoice = role === 'radiogroup' || role === 'tablist';
  const isListed = options.some((option) => option.value === value);

  /** A choice is one stop of the Tab key; the arrows choose within it. */
  const moveChoice = (event: KeyboardEvent<HTMLDivElement>) => {
    const chosen = isChoice ? options[moveChoiceByKey(event) ?? -1] : undefined;
    if (chosen) onChange(chosen.value);
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the type allows roles of groups only
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: and each of them takes a name
    <div className="settings-segment" role={role} aria-label={label} onKeyDown={moveChoice}>
      {options.map((option, index) => {
        const isActive = option.value === value;
        const isTabStop = !isChoice || isActive || (!isListed && index === 0);
        return (
          <button
            key={option.value}
            type="button"
            className={joinClassNames(
              'settings-segment-item',
              isActive && 'active',
              props.itemClassName,
            )}
            disabled={props.disabled}
            tabIndex={isTabStop ? undefined : -1}
            {...segmentRole(role, option, isActive, label)}
            onClick={() => onChange(option.value)}
          >
            {option.icon && <option.icon size={14} />}
            {option.label}
            {option.count !== undefined && <span className="tabular"> {option.count}</span>}
          </button>
        );
      })}
    </div>
  );
}

function segmentRole(
  group: string,
  { value, id, controls }: Segment<string>,
  isActive: boolean,
  label: string,
) {
  if (group === 'tablist') {
    return {
      role: 'tab',
      id: id ?? `${label}-tab-${value}`,
      'aria-controls': controls,
      'aria-selected': isActive,
    };
  }
  return group === 'radiogroup'
    ? { role: 'radio', 'aria-checked': isActive }
    : { 'aria-pressed': isActive };
}
