// Holds the translated release notes to the English ones: the same versions with as many
// highlights, each a line of its own, and the same text again wherever English repeats one.
import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import process from 'node:process';
import { projectRoot } from './runtime.mjs';

const FOLDER = join(projectRoot, 'resources/release-notes');
const read = (name) => JSON.parse(readFileSync(join(FOLDER, name), 'utf8'));

/** Names the fault of one highlight in a few words; nothing when it is sound. */
function faultOf(text, original, others) {
  if (text === original) return 'is left in English';
  if (text !== text.trim() || /[\n\t]| {2}/.test(text)) return 'has blanks or breaks too many';
  if (!/[.。]$/.test(text)) return 'lacks its full stop';
  if (others.includes(text)) return 'stands twice in this version';
  return undefined;
}

/** One line for every fault in the notes of a language. */
function faultsIn(translation, english) {
  const faults = [];
  if (Object.keys(translation).join() !== english.map(({ version }) => version).join()) {
    faults.push('has other versions than English, or another order');
  }

  const known = new Map();
  for (const { version, highlights } of english) {
    const texts = translation[version] ?? [];
    if (texts.length !== highlights.length) {
      faults.push(`${version}: has ${texts.length} highlights, not ${highlights.length}`);
    }
    for (const [index, text] of texts.entries()) {
      const original = highlights[index];
      const fault = faultOf(text, original, texts.slice(0, index));
      if (fault) faults.push(`${version}: "${text}" ${fault}`);
      if ((known.get(original) ?? text) !== text) {
        faults.push(`${version}: "${text}" is worded otherwise in a newer version`);
      }
      known.set(original, text);
    }
  }
  return faults;
}

const english = read('en.json');
for (const name of readdirSync(FOLDER).filter((file) => file !== 'en.json')) {
  for (const fault of faultsIn(read(name), english)) {
    console.log(`${basename(name, '.json')} ${fault}`);
    process.exitCode = 1;
  }
}
