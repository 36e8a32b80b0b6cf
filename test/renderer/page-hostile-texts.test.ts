/*
 * Feeds long, repetitive texts to functions that read what pages, plugins, replies and users
 * supply, and limits the processor time each may take. Small wrappers give functions with other
 * parameters the same form, one text in. The results are ignored, as only the time matters.
 */
import { expect, it } from 'vitest';
import { splitReferences } from '#renderer/commands';
import { isPublicHostname } from '#shared/network';
import { isDeniedFsPath } from '#shared/plugins';
import { createConsoleLog } from '../../src/main/browser/console-log.ts';
import { expandSlashInvocation } from '../../src/main/prompts/templates.ts';
import { pairChangedLines } from '../../src/renderer/kit/code/changed-words.ts';
import { primaryFontFamily } from '../../src/renderer/settings/general/font-families.ts';
import { splitBareAddresses } from '../../src/renderer/transcript/markdown/places.ts';

const throwInPage = (description: string) =>
  createConsoleLog().hear('Runtime.exceptionThrown', {
    exceptionDetails: { exception: { description } },
  });
const runTemplate = (rest: string) =>
  expandSlashInvocation(`/go ${rest}`, [{ name: 'go', content: '$1' }]);

/**
 * Twenty lines are paired with twenty changed ones. At 1,000 characters a line, half of them
 * replaced, both the choice of pairs and the comparison of words have much to do.
 */
const compareLines = (text: string) =>
  pairChangedLines(Array(20).fill(text), Array(20).fill(text.replaceAll('.', '!')));

/** Each would keep its whole program waiting for minutes if its time grew with the text's square. */
it.each<[string, (text: string) => unknown, string]>([
  ['an error in a page', throwInPage, '\n'.repeat(300_000)],
  ['a host that a page asks for', isPublicHostname, `a${'.'.repeat(300_000)}a`],
  ["a plugin's path", isDeniedFsPath, `a${' '.repeat(300_000)}a`],
  ['the words behind a command', runTemplate, `a${' '.repeat(300_000)}a`],
  ['a mention in a prompt', splitReferences, `@a${'.'.repeat(300_000)}a`],
  ['mail addresses in a reply', splitBareAddresses, '+a'.repeat(150_000)],
  ['a change of dense lines', compareLines, '.,'.repeat(500)],
  ['a stored font', primaryFontFamily, `'${'\\a'.repeat(40)}`],
])('is done with %s before anyone notices', (_, read, text) => {
  // Processor time does not grow while other programs hold the machine, unlike the clock. It is
  // counted in microseconds, so the limit is two seconds.
  const begun = process.cpuUsage();
  read(text);
  expect(process.cpuUsage(begun).user).toBeLessThan(2_000_000);
});
