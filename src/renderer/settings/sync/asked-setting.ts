/*
 * Puts into words what an approval asks for, so that the user reads the same names as on the
 * settings pages. A preference with a known wording becomes a label with its value, a task becomes
 * several lines, and anything else keeps its own label.
 */
import type { Translation } from '#renderer/foundation';
import { timesOf } from '#renderer/scheduled';
import type { ConfigSyncApproval } from '#shared/host';
import { legible } from '#shared/legible';
import type { TextKey } from '#shared/texts';
import { record } from '#shared/values';
import { PERMISSION_MODES } from '../ai/permission-modes.ts';

interface Wording {
  name: TextKey;
  /** The names of its choices. Without one, the value speaks for itself. */
  choices?: Readonly<Record<string, TextKey>>;
}

/** The preferences that take effect only when the user allows them, as their own pages call them. */
const WORDINGS: Readonly<Record<string, Wording>> = {
  defaultPermissionMode: { name: 'settings.permissionMode', choices: PERMISSION_MODES },
  networkPolicy: {
    name: 'settings.networkRelaxedMode',
    choices: { relaxed: 'scheduled.enabled', strict: 'scheduled.disabled' },
  },
  pluginMarketSource: {
    name: 'settings.marketProviderTitle',
    choices: {
      official: 'settings.marketProviderOfficial',
      github: 'settings.marketProviderGithub',
      mirror: 'settings.marketProviderMirror',
      custom: 'settings.marketProviderCustom',
    },
  },
  pluginMarketCustomUrl: { name: 'settings.marketCustomUrl' },
};

/**
 * Gives undefined for a preference without a wording, which lets approvalName fall back to the
 * label.
 */
function settingName(
  { name, value }: NonNullable<ConfigSyncApproval['setting']>,
  t: Translation['t'],
): string | undefined {
  const { name: nameKey, choices } = WORDINGS[name] ?? {};
  // Accepts a bare value as well as an object with a mode: 'strict' and { mode: 'strict' } both
  // give 'strict'. Null and undefined end up as an empty string.
  const chosen = String(record(value)?.mode ?? value ?? '');
  // The value comes from synced data. Without hasOwn, one like 'toString' would find an inherited
  // function instead of a text key.
  const choice = choices && Object.hasOwn(choices, chosen) ? choices[chosen] : undefined;
  return (
    nameKey &&
    t('common.labelled', { label: t(nameKey), value: choice ? t(choice) : legible(chosen) })
  );
}

/** Names what waits for the user. */
export function approvalName(
  { label, setting, task }: ConfigSyncApproval,
  translation: Pick<Translation, 't' | 'language'>,
): string {
  const { t } = translation;
  if (!task) return (setting && settingName(setting, t)) ?? legible(label);
  const { permissionMode: value } = task;
  // Worded like the default permission mode, as both share the same choices. A task without a mode
  // simply has one line less.
  const mode = value && settingName({ name: 'defaultPermissionMode', value }, t);
  return [legible(label), timesOf(task, translation), mode].filter(Boolean).join('\n');
}
