import process from 'node:process';
import { isDeepStrictEqual } from 'node:util';
import type { KeyCombination } from '#platform';

const isMac = process.platform === 'darwin';
const alone = { alt: false, control: false, meta: false, shift: false };
const command = { ...alone, [isMac ? 'meta' : 'control']: true };
const alt = { ...alone, alt: true };

/** What people press in a browser while its page has the keyboard. "address" is the address bar. */
const KEYS: readonly {
  key: KeyCombination;
  action: 'back' | 'forward' | 'reload' | 'address';
}[] = [
  { key: { ...alone, code: 'F5' }, action: 'reload' },
  { key: { ...command, code: 'KeyR' }, action: 'reload' },
  { key: { ...command, code: 'KeyL' }, action: 'address' },
  { key: { ...alt, code: 'ArrowLeft' }, action: 'back' },
  { key: { ...alt, code: 'ArrowRight' }, action: 'forward' },
];

/** On macOS, Alt and an arrow move through words. */
export const PAGE_KEYS = KEYS.map(({ key }) => key).filter(({ alt }) => !(alt && isMac));

export const actionOf = (pressed: KeyCombination) =>
  KEYS.find(({ key }) => isDeepStrictEqual(key, pressed))?.action;
