// Holds the translations in resources/texts to the English texts they stand for. A language that
// has a file in resources/texts/rules is finished: there, no text may be missing either.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import process from 'node:process';
import { pathToFileURL } from 'node:url';
import { projectRoot } from './runtime.mjs';

const FOLDER = join(projectRoot, 'resources/texts');
const read = (...path) => JSON.parse(readFileSync(join(FOLDER, ...path), 'utf8'));

/** Sections that only English and Simplified Chinese have; the others show one of these two. */
const SHARED = /^(?:asr|phone|notice|account|accountKeys)\./;

const marksOf = (text) => (text.match(/\{+\w+\}+|<\/?highlight>/g) ?? []).sort().join(' ');
const edgesOf = (text) => [/^\s*/, /\s*$/].map((edge) => edge.exec(text)[0]).join('|');

/**
 * Names the fault of one text in a few words; nothing when it is sound. A term may ask for "...".
 */
function faultOf(locale, key, text, english, term = '') {
  const original = english[key];
  if (original === undefined) return 'is no text of the application';
  if (text === original) return 'says the same as English: leave it out';
  if (edgesOf(text) !== edgesOf(original)) {
    return 'begins or ends with other blanks than in English';
  }
  if (text.includes('...') && !term.includes('...')) return 'has three points in place of "…"';
  const wanted = wantedMarks(locale, key, original, english);
  return wanted.includes(marksOf(text)) ? undefined : `needs the marks ${wanted[0] || 'none'}`;
}

/**
 * The marks that a translation needs. Other languages may give a number where English writes "1".
 */
function wantedMarks(locale, key, original, english) {
  const own = marksOf(original);
  if (!key.endsWith('_one')) return [own];
  const counted = marksOf(english[key.replace(/_one$/, '_other')] ?? original);
  // In these two the singular also stands for none, and may say so where no other form counts.
  return ['fr', 'pt-BR'].includes(locale) ? [counted, counted || '{{count}}'] : [own, counted];
}

/** The forms of one counted text: all of them are translated, or none. */
function halfPlurals(translation, english, kept) {
  const has = (key) => key in translation || kept.has(key);
  return Object.keys(english)
    .filter((key) => key.endsWith('_other'))
    .map((other) => [other.replace(/_other$/, ''), other.replace(/_other$/, '_one'), other])
    .map((forms) => forms.filter((form) => form in english))
    .filter((forms) => forms.some((form) => form in translation) && !forms.every(has))
    .map((forms) => `${forms.find((form) => !has(form))}: is missing beside its other forms`);
}

/** One line for every fault in the texts of a language. */
export function faultsIn(locale, translation, english, rules) {
  const kept = new Set(rules?.english);
  const faults = Object.entries(translation)
    .map(([key, text]) => [key, faultOf(locale, key, text, english, rules?.terms?.[key])])
    .filter(([, fault]) => fault)
    .map(([key, fault]) => `${key}: ${fault}`);
  faults.push(...halfPlurals(translation, english, kept));
  if (!rules) return faults;

  for (const [key, term] of Object.entries(rules.terms ?? {})) {
    const text = translation[key] ?? english[key] ?? '';
    if (!text.toLowerCase().includes(term.toLowerCase())) faults.push(`${key}: lacks "${term}"`);
  }
  // Such as "du" where users are called "Sie", and the texts that say it on purpose.
  const { words, except = [] } = rules.otherAddress ?? {};
  for (const [key, text] of Object.entries(translation)) {
    const [word] = (words && text.match(new RegExp(words, 'iu'))) ?? [];
    if (word && !except.includes(key)) faults.push(`${key}: addresses the user as "${word}"`);
  }
  const own = Object.keys(english).filter((key) => locale === 'zh-CN' || !SHARED.test(key));
  for (const key of own) {
    if (!(key in translation) && !kept.has(key)) faults.push(`${key}: is not translated`);
    if (key in translation && kept.has(key)) faults.push(`${key}: is to stay in English`);
  }
  return faults;
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  const english = read('en.json');
  const chosen = process.argv.slice(2);
  const locales = readdirSync(FOLDER)
    .filter((name) => name.endsWith('.json') && name !== 'en.json')
    .map((name) => basename(name, '.json'));
  for (const locale of locales.filter((id) => chosen.length === 0 || chosen.includes(id))) {
    const hasRules = existsSync(join(FOLDER, 'rules', `${locale}.json`));
    const rules = hasRules ? read('rules', `${locale}.json`) : undefined;
    for (const fault of faultsIn(locale, read(`${locale}.json`), english, rules)) {
      console.log(`${locale} ${fault}`);
      process.exitCode = 1;
    }
  }
}
