import './fields.css';
import {
  type ComponentProps,
  createContext,
  type KeyboardEvent,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { ActionButton, HelpIcon } from './button.tsx';
import { joinClassNames } from './elements.ts';
import { AlertIcon, HideIcon, ShowIcon } from './named-icons.ts';

/** Fields hold names, paths and commands: nothing may correct them. */
const AS_TYPED = { spellCheck: false, autoCorrect: 'off', autoCapitalize: 'off' } as const;

/** The name that a field hands to its controls. The field's label points to the first of them. */
interface FieldNaming {
  name: { 'aria-labelledby'?: string; 'aria-describedby'?: string | undefined };
  /** A control is there, until the returned function is called. */
  join(id: string): () => void;
}

const FieldName = createContext<FieldNaming>({ name: {}, join: () => () => {} });

function useFieldName(id: string | undefined) {
  const ownId = useId();
  const { name, join } = useContext(FieldName);
  const used = id ?? ownId;
  useLayoutEffect(() => join(used), [join, used]);
  return { ...name, id: used };
}

export function Input({ className, ...props }: ComponentProps<'input'>) {
  return (
    <input
      {...useFieldName(props.id)}
      {...AS_TYPED}
      {...props}
      className={joinClassNames('field-input', className)}
    />
  );
}

export function Textarea({ className, ...props }: ComponentProps<'textarea'>) {
  return (
    <textarea
      {...useFieldName(props.id)}
      {...AS_TYPED}
      {...props}
      className={joinClassNames('field-textarea', className)}
    />
  );
}

export function Select({ className, ...props }: ComponentProps<'select'>) {
  return (
    <select
      {...useFieldName(props.id)}
      {...props}
      className={joinClassNames('field-select', className)}
    />
  );
}

/** Enter saves, too. The keyboard stays there. */
function saveOnEnter({ key, currentTarget }: KeyboardEvent<HTMLInputElement>): void {
  if (key !== 'Enter') return;
  currentTarget.blur();
  currentTarget.focus();
}

/**
 * For fields that are saved when they are left: by the Tab key, or because a shortcut has led to another
 * page. The browser does not tell of the latter. Spread the answer over each of them.
 */
export function useSavedWhenLeft(save: () => void) {
  const isWrittenIn = useRef(false);
  const saveNow = useEffectEvent(save);
  useEffect(
    () => () => {
      if (isWrittenIn.current) saveNow();
    },
    [],
  );
  return {
    onInput() {
      isWrittenIn.current = true;
    },
    onBlur() {
      isWrittenIn.current = false;
      save();
    },
    onKeyDown: saveOnEnter,
  };
}

export interface PasswordInputProps extends Omit<ComponentProps<'input'>, 'type'> {
  showLabel: string;
  hideLabel: string;
  /** The present value is no secret: it shows until the user hides it, or writes another. */
  isPublic?: boolean;
}

export function PasswordInput(given: PasswordInputProps) {
  const { showLabel, hideLabel, isPublic = false, disabled, ...props } = given;
  const [choice, setRevealed] = useState<boolean>();
  const isRevealed = choice ?? isPublic;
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

export interface FieldProps {
  label: string;
  /** Help behind a question mark. */
  hint?: string;
  /** At the end of the name's line: how much has been typed, or what became of it. */
  aside?: ReactNode;
  /** A line below. */
  note?: ReactNode;
  children: ReactNode;
}

/** A control with its name above it; or several, which then are a group of that name. */
export function Field({ label, hint, aside, note, children }: FieldProps) {
  const id = useId();
  // A press on the name leads to the first of them.
  const [controls, setControls] = useState<readonly string[]>([]);
  const hasNote = note !== undefined;
  const naming = useMemo<FieldNaming>(
    () => ({
      name: {
        'aria-labelledby': `${id}-name`,
        ...(hasNote && { 'aria-describedby': `${id}-note` }),
      },
      join(control) {
        setControls((others) => [...others, control]);
        return () => setControls((all) => all.filter((other) => other !== control));
      },
    }),
    [id, hasNote],
  );
  return (
    <div
      className="field"
      {...(controls.length !== 1 && { role: 'group', 'aria-labelledby': `${id}-name` })}
    >
      <div className="field-label">
        <label id={`${id}-name`} htmlFor={controls[0]}>
          {label}
        </label>
        {hint && <HelpIcon label={hint} />}
        {aside && <span className="field-aside">{aside}</span>}
      </div>
      <FieldName value={naming}>{children}</FieldName>
      {hasNote && (
        <p className="field-note" id={`${id}-note`}>
          {note}
        </p>
      )}
    </div>
  );
}

/** The error of an entry. Its field names it by `aria-describedby` and is `aria-invalid`. */
export function FieldError({ id, children }: { id: string; children: ReactNode }) {
  return (
    <p className="field-error" id={id} role="alert">
      <AlertIcon size={14} />
      {children}
    </p>
  );
}
