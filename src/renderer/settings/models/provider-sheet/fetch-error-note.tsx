import { useTranslator } from '#renderer/foundation';
import { classifyModelFetchError } from '../rules/fetch-failures.ts';

const CLASSES = {
  placeholder: 'provider-models-placeholder is-error',
  status: 'provider-connection-status is-error',
  banner: 'provider-models-note is-error',
};

export interface ModelFetchErrorNoteProps {
  error: string | undefined;
  /** The place of the note: instead of the list, beside the key, or above a list that is older. */
  form: keyof typeof CLASSES;
}

/** Why the models of a service could not be read. */
export function ModelFetchErrorNote({ error, form }: ModelFetchErrorNoteProps) {
  const { t } = useTranslator();
  const { summaryKey, summaryParams, detail } = classifyModelFetchError(error);
  return (
    <span role="alert" className={CLASSES[form]}>
      {t(summaryKey, { ...summaryParams })}
      {detail && <span className="provider-models-detail"> {detail}</span>}
      {form === 'placeholder' && <span> {t('settings.modelsFetchHint')}</span>}
    </span>
  );
}
