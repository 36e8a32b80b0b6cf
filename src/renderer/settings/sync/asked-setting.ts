import type { Translation } from '#renderer/foundation';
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

/** Names what waits for the user. */
export function approvalName({ label, setting }: ConfigSyncApproval, t: Translation['t']): string {
  const { name, choices } = WORDINGS[setting?.name ?? ''] ?? {};
  if (!setting || !name) return legible(label);
  const value = String(record(setting.value)?.mode ?? setting.value ?? '');
  const choice = choices && Object.hasOwn(choices, value) ? choices[value] : undefined;
  return t('common.labelled', { label: t(name), value: choice ? t(choice) : legible(value) });
}
