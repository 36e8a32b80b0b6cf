/*
 * Collects the login for another machine and hands `add` a function that asks the host API to set
 * it up. The way of logging in decides which secret field is drawn, what counts as complete and
 * what is sent. Typed values live in `form`; they are trimmed for sending, except the password.
 */
import type { FormEvent } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { Button, Field, Input, PasswordInput, SegmentedControl } from '#renderer/kit';
import { trimmed } from '#shared/values';
import type { AddHostProps } from './use-adding.ts';
import { useHostForm } from './use-host-form.ts';

/**
 * `port` is text while it is typed. The cast on `auth` keeps its type from widening to any string.
 */
const EMPTY_SSH_FORM = {
  label: '',
  host: '',
  user: '',
  port: '',
  auth: 'key' as 'key' | 'password',
  identityFile: '',
  password: '',
};

/** Installs the program on a machine that the user can log in to. */
export function SshForm({ isBusy, add }: AddHostProps) {
  const { t } = useTranslator();
  const { form, setForm, textField } = useHostForm(EMPTY_SSH_FORM, isBusy);
  const { auth, password } = form;
  const hasPassword = auth === 'password';
  const label = trimmed(form.label);
  const host = trimmed(form.host);
  // The password is tested as typed, because blanks may belong to it: a single space counts as
  // one. With a key, neither the user, the port nor the identity file is needed.
  const isWhole = label !== undefined && host !== undefined && (!hasPassword || password !== '');

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!isWhole || isBusy) return;
    const user = trimmed(form.user);
    const port = trimmed(form.port);
    // A path typed before switching to the password stays in the form, but is not sent along.
    const identityFile = hasPassword ? undefined : trimmed(form.identityFile);
    // Spreading undefined or false adds nothing, so an optional value that was left empty is
    // missing from the request instead of being sent empty. A typed port of "2222" goes out as the
    // number 2222.
    const isAdded = await add('ssh', () =>
      api.bootstrapRemoteHost({
        label,
        host,
        ...(user && { user }),
        ...(port && { port: Number(port) }),
        ...(identityFile && { identityFile }),
        ...(hasPassword && { password }),
      }),
    );
    // Empties the password too and puts the choice back to the key. A failed attempt leaves the
    // form as it was typed.
    if (isAdded) setForm(EMPTY_SSH_FORM);
  };

  return (
    <form className="remote-host-form on-margin" onSubmit={(event) => void submit(event)}>
      <div className="remote-host-pair">
        <Field label={t('settings.remoteHosts.fieldLabel')}>
          <Input
            {...textField('label')}
            placeholder={t('settings.remoteHosts.fieldLabelPlaceholder')}
          />
        </Field>
        <Field label={t('settings.remoteHosts.sshHost')}>
          <Input
            {...textField('host')}
            placeholder={t('settings.remoteHosts.sshHostPlaceholder')}
          />
        </Field>
      </div>
      <div className="remote-host-pair has-narrow-end">
        <Field label={t('settings.remoteHosts.sshUser')}>
          <Input {...textField('user')} />
        </Field>
        <Field label={t('settings.remoteHosts.sshPort')}>
          <Input {...textField('port')} inputMode="numeric" />
        </Field>
      </div>
      <Field label={t('settings.remoteHosts.sshAuthMode')}>
        <SegmentedControl
          label={t('settings.remoteHosts.sshAuthMode')}
          value={auth}
          disabled={isBusy}
          options={[
            { value: 'key', label: t('settings.remoteHosts.sshAuthKey') },
            { value: 'password', label: t('settings.remoteHosts.sshAuthPassword') },
          ]}
          onChange={(chosen) =>
            setForm((now) => ({
              ...now,
              auth: chosen,
              // A password that is not used should not stay in the page.
              password: chosen === 'key' ? '' : now.password,
            }))
          }
        />
      </Field>
      {hasPassword ? (
        <Field label={t('settings.remoteHosts.sshPassword')}>
          <PasswordInput
            {...textField('password')}
            autoComplete="new-password"
            placeholder={t('settings.remoteHosts.sshPasswordPlaceholder')}
            showLabel={t('settings.remoteHosts.sshShowPassword')}
            hideLabel={t('settings.remoteHosts.sshHidePassword')}
          />
        </Field>
      ) : (
        <Field label={t('settings.remoteHosts.sshIdentityFile')}>
          <Input {...textField('identityFile')} />
        </Field>
      )}
      <Button type="submit" variant="primary" busy={isBusy} disabled={!isWhole || isBusy}>
        {t(isBusy ? 'settings.remoteHosts.sshRunning' : 'settings.remoteHosts.sshAction')}
      </Button>
    </form>
  );
}
