/*
 * Checks one value against the declared type of a plugin setting and gives back the end of an
 * error sentence, or undefined when the value fits. The caller puts the setting's key in front, so
 * each message must read on from there. Nothing is converted on the way: the text '1' does not fit
 * a select whose option is the number 1.
 */
import { isAllowedKeybinding, isReservedKeybinding, normalizeKeybinding } from '#shared/keys';
import type { PluginSettingContribution } from '#shared/plugins';

function hasJsonText(value: unknown): boolean {
  try {
    // A function, a symbol or undefined gives undefined here instead of text, while a cycle or a
    // BigInt throws. Both mean that nothing could be stored.
    return JSON.stringify(value) !== undefined;
  } catch {
    return false;
  }
}

function shortcutError(value: unknown, platform: string): string | undefined {
  if (typeof value !== 'string') return 'must be a shortcut';
  const isFree =
    normalizeKeybinding(value) !== null &&
    isAllowedKeybinding(value) &&
    !isReservedKeybinding(value, platform);
  return isFree ? undefined : 'has an invalid shortcut';
}

/** Why the user can't give a setting the value; nothing when they can. */
export function validateSettingValue(
  setting: PluginSettingContribution,
  value: unknown,
  platform: string,
): string | undefined {
  const unless = (isRight: boolean, message: string) => (isRight ? undefined : message);
  switch (setting.type) {
    case 'string':
      return unless(typeof value === 'string', 'must be a string');
    case 'number':
      return unless(Number.isFinite(value), 'must be a finite number');
    case 'boolean':
      return unless(typeof value === 'boolean', 'must be a boolean');
    case 'json':
      return unless(hasJsonText(value), 'must be JSON serializable');
    case 'select':
      return unless(
        setting.enum.some((option) => option.value === value),
        'has an invalid option',
      );
    case 'shortcut':
      return shortcutError(value, platform);
  }
}
