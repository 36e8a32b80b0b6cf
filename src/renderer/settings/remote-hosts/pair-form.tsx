/*
 * Collects a label, an address and a pairing token, and hands `add` a function that sends them to
 * the host API. `form` keeps what was typed, while the trimmed values, worked out at each draw,
 * decide whether it can be sent and are what is sent.
 */
import type { FormEvent } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { Button, Field, Input } from '#renderer/kit';
import { trimmed } from '#shared/values';
import type { AddHostProps } from './use-adding.ts';
import { useHostForm } from './use-host-form.ts';

/**
 * Both the starting value and what the form goes back to after a success.
 */
const EMPTY_PAIR_FORM = { url: '', pairingToken: '', label: '' };

/** Pairs with a program that runs already. */
export function PairForm({ isBusy, add }: AddHostProps) {
  const { t } = useTranslator();
  const { form, setForm, textField } = useHostForm(EMPTY_PAIR_FORM, isBusy);
  const url = trimmed(form.url);
  const pairingToken = trimmed(form.pairingToken);
  const label = trimmed(form.label);

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // The same test as on the button, for a submit event that comes another way. It also leaves
    // `url`, `pairingToken` and `label` as plain strings for the call.
    if (!url || !pairingToken || !label || isBusy) return;
    // `add` shows the toast, reloads the list and answers false on a failure, so there is no error
    // to catch here.
    const isAdded = await add('pair', () => api.pairRemoteHost({ url, pairingToken, label }));
    // After a failure everything typed stays, so that it can be corrected and sent again.
    if (isAdded) setForm(EMPTY_PAIR_FORM);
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
        <Field label={t('settings.remoteHosts.fieldUrl')}>
          <Input
            {...textField('url')}
            inputMode="url"
            placeholder={t('settings.remoteHosts.fieldUrlPlaceholder')}
          />
        </Field>
      </div>
      <Field label={t('settings.remoteHosts.fieldPairingToken')}>
        <Input
          {...textField('pairingToken')}
          type="password"
          autoComplete="new-password"
          placeholder={t('settings.remoteHosts.fieldPairingTokenPlaceholder')}
        />
      </Field>
      <Button
        type="submit"
        variant="primary"
        busy={isBusy}
        disabled={!url || !pairingToken || !label || isBusy}
      >
        {t(isBusy ? 'settings.remoteHosts.pairing' : 'settings.remoteHosts.pair')}
      </Button>
    </form>
  );
}
