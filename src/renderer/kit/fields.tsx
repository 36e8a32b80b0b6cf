import './fields.css';
import { type ComponentProps, type ReactNode, useState } from 'react';
import { ActionButton, HelpIcon } from './button.tsx';
import { joinClassNames } from './elements.ts';
import { AlertIcon, HideIcon, ShowIcon } from './icons.tsx';

/** What is typed here are names, paths and commands: nothing may correct them. */
const AS_TYPED = { spellCheck: false, autoCorrect: 'off', autoCapitalize: 'off' } as const;

export function Input({ className, ...props }: ComponentProps<'input'>) {
  return <input {...AS_TYPED} {...props} className={joinClassNames('field-input', className)} />;
}

export function Textarea({ className, ...props }: ComponentProps<'textarea'>) {
  return (
    <textarea {...AS_TYPED} {...props} className={joinClassNames('field-textarea', className)} />
  );
}

export function Select({ className, ...props }: ComponentProps<'select'>) {
  return <select {...props} className={joinClassNames('field-select', className)} />;
}

export interface PasswordInputProps extends Omit<ComponentProps<'input'>, 'type'> {
  showLabel: string;
  hideLabel: string;
}

export function PasswordInput({ showLabel, hideLabel, disabled, ...props }: PasswordInputProps) {
  const [isRevealed, setRevealed] = useState(false);
  return (
    <div className="password-input">
      <Input {...props} disabled={disabled} type={isRevealed ? 'text' : 'password'} />
      <ActionButton
        className="password-input-toggle"
        aria-label={isRevealed ? hideLabel : showLabel}
        aria-pressed={isRevealed}
        disabled={disabled}
        onClick={() => setRevealed(!isRevealed)}
      >
        {isRevealed ? <HideIcon /> : <ShowIcon />}
      </ActionButton>
    </div>
  );
}

/** A control with its name above it. */
export function Field(props: { label: string; hint?: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is the child
    <label className="field">
      <span className="field-label">
        {props.label}
        {props.hint && <HelpIcon label={props.hint} />}
      </span>
      {props.children}
    </label>
  );
}

/** What is wrong with an entry. Its field names it by `aria-describedby` and is `aria-invalid`. */
export function FieldError({ id, children }: { id: string; children: ReactNode }) {
  return (
    <p className="field-error" id={id} role="alert">
      <AlertIcon size={14} />
      {children}
    </p>
  );
}
