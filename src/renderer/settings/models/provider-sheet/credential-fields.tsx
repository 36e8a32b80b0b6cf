/*
 * Draws the part of the provider sheet that names the service and takes its key and API style. The
 * parent holds both values and hears of each edit through a callback. Model discovery is only read
 * here: `ConnectionStatus` turns it into a hint, a progress text, a model count or an error note
 * beside the key field. The result of a separate connection test appears below that field.
 */
import { useTranslator } from '#renderer/foundation';
import { CheckIcon, Field, PasswordInput, SettingsMenuSelect } from '#renderer/kit';
import { TESSARY_BASE_URL } from '#shared/models';
import type { TextKey } from '#shared/texts';
import type { ServiceApiStyle } from '../rules/copies.ts';
import { ServiceMonogram } from '../service-monogram.tsx';
import { isDiscoveryUsable, type ModelDiscovery } from '../use-model-discovery.ts';
import { ModelFetchErrorNote } from './fetch-error-note.tsx';

/**
 * The `Record` type makes the compiler demand a label for each style. The order of the entries
 * matters too, as the menu lists the styles in it.
 */
const API_STYLE_LABEL_KEYS: Record<ServiceApiStyle, TextKey> = {
  chat_completions: 'settings.apiStyleChatCompletions',
  responses: 'settings.apiStyleResponses',
  anthropic_messages: 'settings.apiStyleAnthropic',
};

export interface ServiceCredentialFieldsProps {
  /** The provider has a key already, which is never shown. */
  isEdited: boolean;
  apiKey: string;
  onApiKey(key: string): void;
  apiStyle: ServiceApiStyle;
  onApiStyle(style: ServiceApiStyle): void;
  disabled: boolean;
  /** Absent while there is no key to ask with. */
  discovery: ModelDiscovery | undefined;
  /**
   * Undefined draws nothing, while an object without a `problem` means that the test succeeded.
   */
  testResult: { problem?: string | undefined } | undefined;
}

/** Which service it is, and how it is asked. */
export function ServiceCredentialFields(props: ServiceCredentialFieldsProps) {
  const { isEdited, apiKey, apiStyle, disabled, discovery, testResult } = props;
  const { t } = useTranslator();
  // `Object.keys` is typed as plain strings, so the cast is needed; it holds as long as the table
  // has no keys beyond the styles.
  const styles = Object.keys(API_STYLE_LABEL_KEYS) as ServiceApiStyle[];
  const service = t('settings.presetTessary');
  return (
    <div className="provider-credentials">
      <div className="provider-service">
        <p className="field-label">{t('settings.service')}</p>
        <p className="provider-service-name">
          <ServiceMonogram name={service} />
          {service} <span>{TESSARY_BASE_URL}</span>
        </p>
        <p className="settings-note">{t('settings.platformCredentialHint')}</p>
      </div>
      <div className="provider-access">
        <Field
          label={t('settings.apiKey')}
          aside={<ConnectionStatus discovery={discovery} />}
          {...(isEdited && { hint: t('settings.apiKeyKeepHint') })}
        >
          <PasswordInput
            className="is-code"
            showLabel={t('settings.platformShowToken')}
            hideLabel={t('settings.platformHideToken')}
            placeholder="sk-…"
            autoComplete="off"
            disabled={disabled}
            value={apiKey}
            onChange={(event) => props.onApiKey(event.target.value)}
          />
        </Field>
        {testResult && (
          <p
            className={
              testResult.problem ? 'provider-credential-test is-error' : 'provider-credential-test'
            }
            role="status"
          >
            {testResult.problem ?? t('settings.testOk')}
          </p>
        )}
        <Field label={t('settings.apiStyle')}>
          <SettingsMenuSelect
            fullWidth
            label={t('settings.apiStyle')}
            value={apiStyle}
            options={styles.map((style) => ({
              value: style,
              label: t(API_STYLE_LABEL_KEYS[style]),
            }))}
            disabled={disabled}
            onChange={props.onApiStyle}
          />
        </Field>
      </div>
      <p className="settings-note provider-media-note">{t('settings.platformMediaDefaultsHint')}</p>
    </div>
  );
}

function ConnectionStatus({ discovery }: { discovery: ModelDiscovery | undefined }) {
  const { t } = useTranslator();
  // The order of the tests decides the text, and undefined tells the code below to draw the error
  // note instead.
  const words = () => {
    if (!discovery) return t('settings.connectionKeyHint');
    const { status, source, error, models } = discovery;
    // Comes before the usability test, so that a cached list counts as still being checked,
    // whatever its status, and its count is not presented as the outcome.
    if (status === 'idle' || status === 'loading' || source === 'cache') {
      return t('settings.connectionChecking');
    }
    if (!isDiscoveryUsable(discovery)) return undefined;
    const count = { count: models.length };
    // A usable discovery can still carry an error, which wins over the source. With 12 models, an
    // error gives the text for a missing list, a remote source the ready text and another source
    // the catalog text, each with the count 12.
    if (error) return t('settings.connectionNoModelList', count);
    return t(
      source === 'remote' ? 'settings.connectionReady' : 'settings.connectionCatalog',
      count,
    );
  };
  // Judged apart from the words, so the check mark depends on usability alone and not on which
  // text was picked.
  const isOk = discovery !== undefined && isDiscoveryUsable(discovery);
  const text = words();
  // `words` returns a hint when there is no discovery, so one is present here, and the optional
  // access only satisfies the type checker.
  if (text === undefined) return <ModelFetchErrorNote form="status" error={discovery?.error} />;
  return (
    <span aria-live="polite" className={`provider-connection-status ${isOk ? 'is-ok' : 'is-hint'}`}>
      {isOk && <CheckIcon size={14} />}
      {text}
    </span>
  );
}
