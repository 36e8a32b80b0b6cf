/*
 * Checks that tokenizing reuses finished lines, stops at its deadline and goes on from there, and
 * that a loaded grammar is quick on its first line. The engine and the loaded languages are state
 * of the module, so the order of loading and tokenizing matters here.
 */
import process from 'node:process';
import { expect, it } from 'vitest';
import { loadHighlightLanguage, tokenizeIncrementally } from './highlighter.ts';

it('tokenizes only what comes after the first changed line, and goes on where it stopped', async () => {
  const tokenize = (code: string, previous?: ReturnType<typeof tokenizeIncrementally>, end = 1e9) =>
    tokenizeIncrementally(
      previous,
      { code, lang: 'javascript', theme: 'one-light' },
      { deadline: performance.now() + end },
    );
  // Has to come before the load: without a loaded grammar there is no result at all.
  expect(tokenize('let a;')).toBeUndefined();
  await loadHighlightLanguage('JS');

  const first = tokenize('/* open\nstill */ let a;');
  const keyword = { content: 'let', color: 'var(--ds-code-keyword)' };
  expect(first?.tokens[1]).toContainEqual(expect.objectContaining(keyword));

  const longer = tokenize('/* open\nstill */ let a;\nlet b;', first);
  // Compares identity, not content: an unchanged line must keep the very same array.
  expect(longer?.tokens[1]).toBe(first?.tokens[1]);
  expect(tokenize('/* open\nstill */ let a;\nlet b;', longer)).toBe(longer);

  // The deadline has already passed, so each call does just one line, and three lines take three
  // calls.
  let part = tokenize('1;\n2;\n3;', undefined, -1);
  expect(part).toMatchObject({ lines: ['1;'], isComplete: false });
  while (part && !part.isComplete) part = tokenize('1;\n2;\n3;', part, -1);
  expect(part?.tokens).toHaveLength(3);
});

it('has its patterns ready before the first line, also where the text around it has wide signs', async () => {
  await loadHighlightLanguage('cpp');
  const text = '→ template <typename T> auto twice(T&& x) { return std::move(x); }';
  // The processor's time: a busy machine may need longer by the clock.
  const begun = process.cpuUsage();
  const code = tokenizeIncrementally(
    undefined,
    { code: text.slice(2), lang: 'cpp', theme: 'one-light' },
    { deadline: Number.POSITIVE_INFINITY },
  );
  const { user } = process.cpuUsage(begun);
  expect(code?.tokens[0]?.length).toBeGreaterThan(5);
  // Counted in microseconds, so the limit is half a second.
  expect(user).toBeLessThan(500_000);
});
