/*
 * Runs `validateSpeechSettings` over two tables: values that it refuses, with the exact message,
 * and values that it accepts, with what is stored.
 */
import { expect, it } from 'vitest';
import { validateSpeechSettings } from './index.ts';

/**
 * Valid apart from the blanks around `p`, which let the second table show the trimming.
 */
const binding = { providerId: ' p ', modelId: 'm', protocol: 'openai_audio' };
/**
 * One key over the limit of 16. The keys and values are invalid too, so the message shows that
 * counting comes first.
 */
const many = Object.fromEntries(Array.from({ length: 17 }, (_, n) => [`${n}`, 5]));

it.each([
  ['text', 'speech must be an object'],
  [{ transcribe: [] }, 'speech.transcribe must be an object'],
  [{ transcribe: {} }, 'speech.transcribe.protocol is required'],
  [{ transcribe: { protocol: 'p'.repeat(65) } }, 'speech.transcribe.protocol is too long'],
  [{ transcribe: { protocol: 'Openai' } }, 'speech.transcribe.protocol is invalid'],
  [{ synthesize: { ...binding, extra: 'x' } }, 'speech.synthesize.extra must be an object'],
  [{ synthesize: { ...binding, extra: many } }, 'speech.synthesize.extra has too many keys'],
  [{ synthesize: { ...binding, extra: { _a: 'x' } } }, 'speech.synthesize.extra key is invalid'],
  [{ synthesize: { ...binding, extra: { a: ' ' } } }, 'speech.synthesize.extra.a is required'],
  [
    { synthesize: { ...binding, voice: 5, modelId: '' } },
    'speech.synthesize.voice must be a string',
  ],
  [{ synthesize: { ...binding, format: 'f'.repeat(33) } }, 'speech.synthesize.format is too long'],
  [{ synthesize: { protocol: 'x' } }, 'speech.synthesize.providerId is required'],
])('refuses %j: %s', (value, message) => {
  expect(() => validateSpeechSettings(value)).toThrow(
    expect.objectContaining({ errorCode: 'INVALID_ARGUMENT', message }),
  );
});

// A role set to null counts as unset, an unknown member is ignored and a blank voice disappears,
// while an empty `extra` stays.
it.each([
  [undefined, undefined],
  [{ transcribe: null, other: 5 }, undefined],
  [
    { synthesize: { ...binding, voice: ' ', path: ' /x ', extra: {} }, transcribe: null },
    { synthesize: { ...binding, providerId: 'p', path: '/x', extra: {} } },
  ],
])('stores %j as %j', (value, stored) => {
  expect(validateSpeechSettings(value)).toEqual(stored);
});
