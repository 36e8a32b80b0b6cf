import { useTranslator } from '#renderer/foundation';
import { SegmentedControl, SettingsRow, SettingsToggle } from '#renderer/kit';
import type { AppSettings } from '#shared/settings';
import type { TextKey } from '#shared/texts';
import { useSetting } from './use-setting.ts';

interface RowProps<Name extends keyof AppSettings> {
  name: Name;
  title: TextKey;
  description?: TextKey;
}

/** The settings that hold such a value. */
type NameOf<Value> = {
  [Name in keyof AppSettings]-?: NonNullable<AppSettings[Name]> extends Value ? Name : never;
}[keyof AppSettings];

/** The choices in their order, as controls take them. */
export const optionsOf = <Value extends string>(
  texts: Record<Value, TextKey>,
  t: (key: TextKey) => string,
): { value: Value; label: string }[] =>
  (Object.keys(texts) as Value[]).map((value) => ({ value, label: t(texts[value]) }));

/** Something that is on or off; `isOnByDefault` as long as nothing else is stored. */
export function ToggleRow(props: RowProps<NameOf<boolean>> & { isOnByDefault?: boolean }) {
  const { name, title, description, isOnByDefault = false } = props;
  const { t } = useTranslator();
  const { value = isOnByDefault, problem, change } = useSetting(name);
  return (
    <SettingsRow titleKey={title} description={description && t(description)} problem={problem}>
      <SettingsToggle label={t(title)} checked={value} onChange={() => change(!value)} />
    </SettingsRow>
  );
}

/** A row with a few choices, all of them in sight. The first one holds until another is stored. */
export function ChoiceRow<Name extends NameOf<string>>(
  props: RowProps<Name> & { choices: Record<NonNullable<AppSettings[Name]>, TextKey> },
) {
  const { name, title, description, choices } = props;
  const { t } = useTranslator();
  const { value, problem, change } = useSetting(name);
  const options = optionsOf(choices, t);
  const shown = options.find((option) => option.value === value) ?? options[0];
  return (
    <SettingsRow titleKey={title} description={description && t(description)} problem={problem}>
      {shown && (
        <SegmentedControl
          label={t(title)}
          value={shown.value}
          options={options}
          onChange={change}
        />
      )}
    </SettingsRow>
  );
}
