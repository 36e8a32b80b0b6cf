/*
 * Checks which paths the rules of a .gitignore text ignore, and that a long unclosed set is read
 * quickly.
 */
import { expect, it } from 'vitest';
import { ignoreRules } from './ignore-rules.ts';

it.each([
  ['*.log', ['a.log', 'src/a.log'], ['a.log.txt']],
  ['/build', ['build'], ['src/build']],
  ['build/', ['build/', 'src/build/'], ['build']],
  ['src/*.js', ['src/a.js'], ['a.js', 'src/deep/a.js']],
  ['**/gen/x', ['gen/x', 'src/deep/gen/x'], ['x']],
  ['src/**/x', ['src/x', 'src/deep/er/x'], ['x']],
  ['src/**', ['src/x'], ['src/']],
  ['[a-c]?[!0-9]', ['bxx'], ['dxx', 'bx1']],
  ['*\n!keep', ['x'], ['keep']],
  ['\\#a\\*  \r\n#b', ['#a*'], ['#ab', '#b']],
  ['x\\ ', ['x '], ['x']],
])('%j ignores what Git ignores', (text, ignored, others) => {
  const rules = ignoreRules(text);
  const isIgnored = (path: string) => {
    const names = path.replace(/\/$/, '').split('/');
    return rules.findLast((rule) => rule.fits(names, path.endsWith('/')))?.ignores ?? false;
  };
  // One comparison shows both mistakes: a path missing from the result and one too many.
  expect([...ignored, ...others].filter(isIgnored)).toEqual(ignored);
});

it('is done with a line of open brackets before anyone notices', () => {
  // Processor time, in microseconds, doesn't grow while other programs hold up the test; the limit
  // below is two seconds.
  const begun = process.cpuUsage();
  expect(ignoreRules('['.repeat(60_000))).toHaveLength(1);
  expect(process.cpuUsage(begun).user).toBeLessThan(2_000_000);
});
