/*
 * Compares the fixed list of default titles with the interface texts, so a new translation of
 * either title fails here until the list has it.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { isDefaultSessionTitle } from './default-titles.ts';

it('knows what a new session is called in every language', () => {
  const folder = 'resources/texts';
  const locales = readdirSync(folder).filter((name) => name.endsWith('.json'));
  const titles = locales.flatMap((name) => {
    const texts = JSON.parse(readFileSync(`${folder}/${name}`, 'utf8'));
    return [texts['chat.untitledTask'], texts['nav.newChat']];
  });
  // A missing text is caught separately, since isDefaultSessionTitle takes undefined for an
  // unnamed session.
  expect(titles.filter((title) => !title || !isDefaultSessionTitle(title))).toEqual([]);
  expect(isDefaultSessionTitle(' NEW TASK ')).toBe(true);
  expect(isDefaultSessionTitle('New task list')).toBe(false);
});
