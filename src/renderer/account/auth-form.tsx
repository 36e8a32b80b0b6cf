/*
 * Renders one form for three steps: signing in, registering, and entering the code of a second
 * factor. The caller owns the mode, the snapshot says whether a second factor is due, and the two
 * together make the step that decides which fields are shown, cleared and focused. A submit checks
 * the fields first and then passes its calls to run, whose busy flag comes back as a prop and
 * disables the fields. Because disabled fields lose focus, useFieldFocus puts it back afterwards.
 */
import './auth-form.css';
import { type FormEvent, type RefObject, useEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  ActionButton,
  Button,
  Checkbox,
  DialogActions,
  Field,
  Input,
  PasswordInput,
} from '#renderer/kit';
import type { AccountSnapshot } from '#shared/account';
import { AccountAlert } from './alert.tsx';
import { LegalDocument, LegalLinks, useLegalText } from './legal-text.tsx';
import type { RunAccountAction } from './state/platform-account.ts';

export type AuthMode = 'login' | 'register';

export interface AccountAuthFormProps {
  mode: AuthMode;
  snapshot: AccountSnapshot;
  busy: boolean;
  run: RunAccountAction;
  switchMode(mode: AuthMode): void;
  /** The form is one of several steps, and leads to the next. */
  guided?: boolean;
}

const TEXTS = {
  plain: {
    login: { title: 'account.login', action: 'account.login' },
    register: { title: 'account.register', action: 'account.register' },
  },
  guided: {
    login: { title: 'account.onboarding.loginTitle', action: 'account.onboarding.loginContinue' },
    register: {
      title: 'account.onboarding.registerTitle',
      action: 'account.onboarding.registerContinue',
    },
  },
} as const;
/**
 * Replaces the texts of both modes, guided or not, while a code is asked for.
 */
const SECOND_FACTOR = { title: 'account.twoFactor', action: 'account.verify' } as const;

/**
 * Looked up by the current mode, it gives the label of the button that leads to the other one.
 */
const OTHER_MODE = { login: 'account.toRegister', register: 'account.toLogin' } as const;

const RESEND_SECONDS = 60;

/** Counts down to nothing, a second at a time. */
function useCountdown() {
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    // Each value sets one timer for the next: 60 becomes 59 after a second, and so on to 0, where
    // no timer is set. Setting a new value midway cancels the pending timer, so two never count at
    // once.
    if (seconds === 0) return;
    const timer = setTimeout(() => setSeconds(seconds - 1), 1000);
    return () => clearTimeout(timer);
  }, [seconds]);
  return [seconds, setSeconds] as const;
}

interface FieldFocus {
  busy: boolean;
  /** The current step. When it changes, focus goes to the field that is expected. */
  step: string;
  /** The name of the field that is filled in next. */
  expected: string;
}

/** Keeps the keyboard where one goes on typing. */
function useFieldFocus(form: RefObject<HTMLFormElement | null>, focus: FieldFocus): void {
  const { busy, step, expected } = focus;
  const shownStep = useRef('');
  useEffect(() => {
    // A step is recorded only when the form is idle, since a disabled field can't take focus; a
    // step that changes during a request is handled when the request ends. The ref starts empty,
    // which matches no step, so the first idle render sets the focus too.
    if (busy || shownStep.current === step) return;
    shownStep.current = step;
    form.current?.querySelector<HTMLElement>(`[name="${expected}"]`)?.focus();
  }, [form, busy, step, expected]);

  const wasBusy = useRef(false);
  useEffect(() => {
    const isBack = wasBusy.current && !busy;
    wasBusy.current = busy;
    // After a refusal, focus returns to the invalid field: the fields were disabled meanwhile and
    // lost it.
    const isLost = isBack && !form.current?.contains(document.activeElement);
    // This effect is declared after the one for steps and so runs after it: if that one has just
    // focused a field, focus is inside the form and stays there. Otherwise the first invalid field
    // gets it, such as the password, which a submit has emptied and which is required.
    if (isLost) form.current?.querySelector<HTMLElement>('input:invalid')?.focus();
  }, [form, busy]);
}

/** Signs in, registers, and asks for the second factor. What is typed is kept in its fields alone. */
export function AccountAuthForm(props: AccountAuthFormProps) {
  const { mode, snapshot, busy, run, switchMode, guided = false } = props;
  const { features, twoFactorRequired, sessionPersistent, loadError } = snapshot;
  const { t } = useTranslator();
  const form = useRef<HTMLFormElement>(null);
  const [username, setUsername] = useState('');
  const [password, setPassword] = useState('');
  const [email, setEmail] = useState('');
  const [code, setCode] = useState('');
  const [acceptedTerms, setAcceptedTerms] = useState(false);
  const legal = useLegalText(run);
  const [status, setStatus] = useState<'' | 'account.registered' | 'account.codeSent'>('');
  const [isCodeSent, setCodeSent] = useState(false);
  const [problem, setProblem] = useState('');
  /** The sign-in that waits for its code is given up for another one. */
  const [isStartingOver, setStartingOver] = useState(false);
  // The snapshot may go on demanding a code after the user has chosen to start over, so the local
  // flag outranks it.
  const isSecondFactor = twoFactorRequired && !isStartingOver;
  // Not reset with the step below, so changing the mode and back doesn't shorten the wait for
  // another code.
  const [resendAfter, setResendAfter] = useCountdown();

  const isRegistering = mode === 'register' && !isSecondFactor;
  // The same field and state serve the code of a second factor and the one that confirms an email
  // address; the step change keeps them from mixing.
  const hasCode = isSecondFactor || (isRegistering && features.emailVerification);
  const hasTerms = isRegistering && (features.agreementRequired || features.privacyRequired);

  // Passwords and codes that were typed for one step are cleared for the next.
  const step = `${mode} ${isSecondFactor}`;
  const [shownStep, setShownStep] = useState(step);
  // Setting state while rendering makes React render again before the fields do, so a password
  // from the last step never reaches the fields of the next. Recording the step first is what ends
  // the repetition. The username and email are kept.
  if (step !== shownStep) {
    setShownStep(step);
    setPassword('');
    setCode('');
    setStatus('');
    setProblem('');
    setCodeSent(false);
  }

  // Whether a code was sent is part of the step given to the focus hook. When it is, 'register
  // false false' becomes 'register false true', and focus moves on to the code field.
  const expected = isSecondFactor || (isRegistering && isCodeSent) ? 'code' : 'username';
  useFieldFocus(form, { busy, step: `${step} ${isCodeSent}`, expected });

  const usernameLabel = t(isRegistering ? 'account.username' : 'account.usernameOrEmail');
  // The checkbox is recognised by its type, as it has no name here. A name that isn't in the table
  // falls back to the password label.
  const problemWith = ({ name, type }: HTMLInputElement): string => {
    if (type === 'checkbox') return t('account.termsNeeded');
    if (isRegistering && name === 'password') return t('account.onboarding.passwordHint');
    const label = { username: usernameLabel, email: t('account.email'), code: t('account.code') };
    const field = label[name as keyof typeof label] ?? t('account.password');
    return t('account.checkField', { field });
  };

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (busy || features.challengeRequired) return;
    // The form has noValidate, so the browser neither stops the submit nor shows its own messages,
    // but :invalid still matches. The first match in document order is focused and explained.
    const wrong = form.current?.querySelector<HTMLInputElement>('input:invalid');
    wrong?.focus();
    setProblem(wrong ? problemWith(wrong) : '');
    if (wrong) return;
    // Clears the field for the next attempt only: the calls below still use the code and password
    // of the render in which the form was submitted.
    setCode('');
    if (isSecondFactor) {
      void run((api) => api.verifyTwoFactor({ code }));
      return;
    }
    setPassword('');
    setStatus('');
    // Registering and signing in are one action. A refused registration returns its own result,
    // and no sign-in is tried.
    void run(async (api) => {
      if (isRegistering) {
        const result = await api.register({ username, password, email, code, acceptedTerms });
        if (!result.ok) return result;
        setStatus('account.registered');
        // Asks for the sign-in mode before the login call, so that if the login is refused, the
        // next submit signs in and doesn't register again.
        if (guided) switchMode('login');
      }
      const result = await api.login({ username, password });
      // A new sign-in can need a code as well. Without this, the flag from starting over would go
      // on hiding the code field.
      if (result.ok && result.value.twoFactorRequired) setStartingOver(false);
      return result;
    });
  };
  const sendCode = () =>
    run(async (api) => {
      const result = await api.verifyEmail({ email });
      // Only a success starts the countdown that blocks the button, so after a refusal the code
      // can be requested again at once.
      if (result.ok) {
        setResendAfter(RESEND_SECONDS);
        setCodeSent(true);
        setStatus('account.codeSent');
      }
      return result;
    });
  // Closes the document first, then returns focus to the links it was opened from, so that the
  // keyboard goes on there.
  const closeLegal = () => {
    legal.close();
    form.current?.querySelector<HTMLElement>('.account-auth-legal > button')?.focus();
  };

  // The offer may be unknown for want of a connection; then the service is asked at the press.
  const isOffered =
    Boolean(loadError) ||
    (isRegistering
      ? features.register && features.passwordRegister
      : isSecondFactor || features.passwordLogin);
  // Spread into the fields: a guided form gets placeholders, a plain one gets no such prop.
  const guidance = (hint: string) => (guided ? { placeholder: hint } : {});
  const texts = isSecondFactor ? SECOND_FACTOR : TEXTS[guided ? 'guided' : 'plain'][mode];

  // The limits depend on the mode. Registering takes a name of up to 20 characters and a password
  // of 8 to 20; signing in takes up to 100, since an email address may stand there too, and a
  // password of 1 to 128.
  return (
    <form ref={form} className="account-auth on-margin" noValidate onSubmit={submit}>
      <h3 className="account-heading" tabIndex={-1}>
        {t(texts.title)}
      </h3>
      {features.challengeRequired && <AccountAlert text={t('account.challengeRequired')} />}
      {!sessionPersistent && <p className="account-note">{t('account.memorySession')}</p>}
      {!isSecondFactor && (
        <>
          <Field label={usernameLabel}>
            <Input
              name="username"
              autoComplete="username"
              required
              maxLength={isRegistering ? 20 : 100}
              {...guidance(usernameLabel)}
              disabled={busy}
              value={username}
              onChange={(event) => setUsername(event.target.value)}
            />
          </Field>
          <Field label={t('account.password')}>
            <PasswordInput
              name="password"
              autoComplete={isRegistering ? 'new-password' : 'current-password'}
              required
              minLength={isRegistering ? 8 : 1}
              maxLength={isRegistering ? 20 : 128}
              {...guidance(
                t(isRegistering ? 'account.onboarding.passwordHint' : 'account.password'),
              )}
              showLabel={t('settings.configSync.showPassword')}
              hideLabel={t('settings.configSync.hidePassword')}
              disabled={busy}
              value={password}
              onChange={(event) => setPassword(event.target.value)}
            />
          </Field>
        </>
      )}
      {isRegistering && (
        <Field label={t('account.email')}>
          <div className="account-auth-email">
            <Input
              name="email"
              type="email"
              autoComplete="email"
              required
              maxLength={50}
              {...guidance(t('account.onboarding.emailHint'))}
              disabled={busy}
              value={email}
              onChange={(event) => setEmail(event.target.value)}
            />
            {features.emailVerification && (
              <Button
                disabled={busy || resendAfter > 0 || !email || features.challengeRequired}
                onClick={sendCode}
              >
                {resendAfter > 0
                  ? t('account.resendAfter', { seconds: resendAfter })
                  : t('account.sendCode')}
              </Button>
            )}
          </div>
        </Field>
      )}
      {hasCode && (
        <Field label={t('account.code')}>
          <Input
            name="code"
            autoComplete="one-time-code"
            required
            maxLength={100}
            {...guidance(t('account.onboarding.codeHint'))}
            disabled={busy}
            value={code}
            onChange={(event) => setCode(event.target.value)}
          />
        </Field>
      )}
      {status && (
        <p className="account-note" role="status">
          {t(status)}
        </p>
      )}
      {hasTerms && (
        <>
          <Checkbox
            label={t('account.acceptTerms')}
            required
            disabled={busy}
            checked={acceptedTerms}
            onChange={(event) => setAcceptedTerms(event.target.checked)}
          />
          <LegalLinks busy={busy} onShow={legal.show} />
        </>
      )}
      {problem && <AccountAlert text={problem} />}
      <DialogActions
        aside={
          <ActionButton
            className="account-auth-switch"
            disabled={busy}
            onClick={() => {
              // Starting over leaves the mode as it is, so the fields of that mode return.
              // Otherwise the caller is asked for the other mode.
              if (isSecondFactor) setStartingOver(true);
              else switchMode(isRegistering ? 'login' : 'register');
            }}
          >
            {t(isSecondFactor ? 'account.startOver' : OTHER_MODE[mode])}
          </ActionButton>
        }
      >
        <Button
          variant="primary"
          type="submit"
          busy={busy}
          disabled={features.challengeRequired || !isOffered}
        >
          {t(busy ? 'account.working' : texts.action)}
        </Button>
      </DialogActions>
      {legal.shown && <LegalDocument legal={legal.shown} onClose={closeLegal} />}
    </form>
  );
}
