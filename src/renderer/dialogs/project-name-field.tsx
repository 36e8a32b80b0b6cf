/*
 * Shows the input for a project's name beside a count of its length, while the value stays with
 * the dialog that uses it.
 */
import { useTranslator } from '#renderer/foundation';
import { Field, Input } from '#renderer/kit';
import { MAX_PROJECT_NAME_LENGTH } from '#renderer/store';
import { NameLength } from './name-length.tsx';

export interface ProjectNameFieldProps {
  name: string;
  disabled: boolean;
  onChange(name: string): void;
}

/**
 * The count and maxLength both measure UTF-16 code units, so they agree: an emoji counts as two in
 * each.
 */
export function ProjectNameField({ name, disabled, onChange }: ProjectNameFieldProps) {
  const { t } = useTranslator();
  return (
    <Field
      label={t('project.createNameLabel')}
      aside={<NameLength length={name.length} limit={MAX_PROJECT_NAME_LENGTH} />}
    >
      <Input
        value={name}
        maxLength={MAX_PROJECT_NAME_LENGTH}
        disabled={disabled}
        onChange={({ target }) => onChange(target.value)}
      />
    </Field>
  );
}
