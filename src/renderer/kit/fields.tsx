import './fields.css';
import {
  type ComponentProps,
  createContext,
  type ReactNode,
  useContext,
  useId,
  useMemo,
  useState,
} from 'react';
import { ActionButton, HelpIcon } from './button.tsx';
import { joinClassNames } from './elements.ts';
import { AlertIcon, HideIcon, ShowIcon } from './icons.tsx';

/** What is typed here are names, paths and commands: nothing may correct them. */
const AS_TYPED = { spellCheck: false, autoCorrect: 'off', autoCapitalize: 'off' } as const;

/** What ties a control to the name that its field gives it. */
const FieldName = createContext<{ id?: string; 'aria-labelledby'?: string }>({});

export function Input({ className, ...props }: ComponentProps<'input'>) {
  return (
    <input
      {...useContext(FieldName)}
      {...AS_TYPED}
      {...props}
      className={joinClassNames('field-input', className)}
    />
  );
}

export function Textarea({ className, ...props }: ComponentProps<'textarea'>) {
  return (
    <textarea
      {...useContext(FieldName)}
      {...AS_TYPED}
      {...props}
      className={joinClassNames('field-textarea', className)}
    />
  );
}

export function Select({ className, ...props }: ComponentProps<'select'>) {
  return (
    <select
      {...useContext(FieldName)}
      {...props}
      className={joinClassNames('field-select', className)}
    />
  );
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
  const { label, hint, children } = props;
  const id = useId();
  // By itself, a label names the first control in it, and counts the help among the name.
  const name = useMemo(() => (hint ? { id, 'aria-labelledby': `${id}-name` } : {}), [hint, id]);
  return (
    <label className="field" htmlFor={name.id}>
      <span className="field-label">
        <span id={name['aria-labelledby']}>{label}</span>
        {hint && <HelpIcon label={hint} />}
      </span>
      <FieldName value={name}>{children}</FieldName>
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
