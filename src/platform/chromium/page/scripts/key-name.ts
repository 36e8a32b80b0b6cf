import type { KeyCombination } from '../../../contract/pages.ts';

/** The same text for the same keys. Runs in pages as source text, too. */
export function keyName({ code, alt, control, meta, shift }: KeyCombination): string {
  return [alt && 'Alt', control && 'Control', meta && 'Meta', shift && 'Shift', code]
    .filter(Boolean)
    .join('+');
}
