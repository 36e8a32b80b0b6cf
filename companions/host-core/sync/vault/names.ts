import { randomBytes } from 'node:crypto';

const LETTERS = 'abcdefghijklmnopqrstuvwxyz234567';

/** A name that says nothing and that nobody draws twice. */
export const randomName = (length = 26): string =>
  Array.from(randomBytes(length), (byte) => LETTERS[byte % 32]).join('');

export const isVaultName = (name: string): boolean => /^[a-z2-7]{26}$/.test(name);
