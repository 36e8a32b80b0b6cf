import { searchable } from '#shared/search';

/** Keys that follow each other faster than this write one text. */
const PAUSE_MS = 700;

interface Typing {
  text: string;
  /** The same, letter by letter as it was typed. */
  written: string;
  at: number;
  /** The place that had the focus before. */
  from: number;
  isName: boolean;
}
let typing: Typing = {
  text: '',
  written: '',
  at: Number.NEGATIVE_INFINITY,
  from: -1,
  isName: true,
};

type Key = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'timeStamp'>;

/**
 * The place of the entry in a menu or list whose name somebody types; the same letter again goes on to
 * the next one. Whoever writes on without having seen the menu writes no entry's name: the focus goes
 * back to where it was, and neither blanks nor Enter press anything. Nothing when the key is no typing.
 */
export function placeByTyping(
  event: Key,
  names: readonly string[],
  current: number,
): number | undefined {
  const { key, timeStamp: at } = event;
  const isFresh = at - typing.at > PAUSE_MS;
  if (key === 'Enter') return isFresh || typing.isName ? undefined : typing.from;
  if (key.length !== 1 || event.ctrlKey || event.metaKey || event.altKey) return undefined;
  if (isFresh && key === ' ') return undefined;

  const from = isFresh ? current : typing.from;
  const text = (isFresh ? '' : typing.text) + searchable(key);
  const isOneLetter = [...text].every((letter) => letter === text[0]);
  const wanted = isOneLetter ? text.slice(0, 1) : text;
  const first = isOneLetter ? current + 1 : Math.max(0, current);
  const order = names.map((_, offset) => (first + offset) % names.length);
  const found = order.find((place) => searchable(names[place]?.trim() ?? '').startsWith(wanted));
  const written = (isFresh ? '' : typing.written) + key;
  typing = { text, written, at, from, isName: found !== undefined };
  return found ?? from;
}

/**
 * Hands a text that names no entry to the field in which somebody was writing when the menu opened:
 * they write on. True when the field has it.
 */
export function writeOn(event: Key, field: HTMLElement | null | undefined): boolean {
  const isStray = typing.at === event.timeStamp && !typing.isName;
  if (!isStray || !field?.matches('input, textarea, [contenteditable]')) return false;
  field.focus();
  return document.execCommand('insertText', false, typing.written);
}
