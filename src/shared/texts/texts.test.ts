/*
 * Checks how texts are found, counted, filled and cut into pieces, using the English texts, and
 * then how a translation falls back to other languages.
 */
import { describe, expect, it } from 'vitest';
import { textsIn } from '#shared/translations';
import { createTexts } from './index.ts';

const { text, find, pieces } = textsIn('en');

describe('a text', () => {
  it('has its values filled in as they are, each only once', () => {
    // Each value looks like the other's placeholder, and "$&" would be expanded if it were used as
    // a replacement string.
    const values = { name: '{operation} $& "x"', operation: '{name}' };
    expect(text('pluginDesktopConsent.message', values)).toBe(
      '{operation} $& "x" wants to run {name}',
    );
    expect(text('updates.downloading', { percent: 7 })).toContain('7%');
  });

  // English counts 0 as plural, hence "0 steps".
  it.each([
    ['chat.resultSteps', 1, '1 step'],
    ['chat.resultSteps', 0, '0 steps'],
    ['chat.processingSteps', 1, '1 step'],
    ['chat.processingSteps', 2, '2 steps'],
    ['askTool.queued', 3, '3 more prompts are waiting'],
  ] as const)('%s of %d reads "%s"', (key, count, expected) => {
    expect(text(key, { count })).toBe(expected);
  });

  // Keys are looked up whole, so a point does not lead into a nested object.
  it('keeps names with points apart from the names they begin with', () => {
    expect(find('plugins.permissions.fs.read')).not.toBe(
      find('plugins.permissions.fs.read.workspace'),
    );
  });

  it('is missing where its key was put together from an unknown value', () => {
    expect(find('errors.NO_SUCH_CODE')).toBeUndefined();
    // Every object inherits `toString`; the lookup accepts own members only.
    expect(find('toString')).toBeUndefined();
  });

  // The template is split at its tags before values go in, so this value cannot close one.
  it('comes in pieces, whose values are never read as tags', () => {
    expect(pieces('permission.allowPrompt', { tool: '</highlight>' })).toEqual([
      { text: 'Allow ' },
      { text: '</highlight>', value: 'tool', tag: 'highlight' },
      { text: ' to run?' },
    ]);
  });
});

describe('a translation', () => {
  it('falls back to English, by the rules of English', () => {
    const korean = createTexts('ko', [{ 'tray.quit': 'Tessary 종료' }]);
    expect(korean.text('tray.quit')).toBe('Tessary 종료');
    expect(korean.text('chat.resultSteps', { count: 1 })).toBe('1 step');
  });

  // Spanish puts a million into the form "many". Without a "_many" text, "_other" is tried before
  // the bare key.
  it('uses its usual plural where the language has one that no text serves', () => {
    const spanish = createTexts('es', [
      { 'chat.processTools': 'una', 'chat.processTools_other': 'varias' },
    ]);
    expect(spanish.text('chat.processTools', { count: 1_000_000 })).toBe('varias');
  });

  it('gives readers of Traditional Chinese the Simplified text before the English one', () => {
    expect(textsIn('zh-TW').text('phone.title')).toBe(textsIn('zh-CN').text('phone.title'));
  });
});
