// The licences of the packages that are in our programs: each wants its text to go with every copy.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { projectRoot } from './runtime.mjs';

const FILES = /^(?:licen[cs]e|copying|notice)\b/i;
const LINE = `\n${'-'.repeat(80)}\n\n`;

/** The folder of the package that a file belongs to; nothing for our own. */
const packageOf = (path) => /^(?:.*\/)?node_modules\/(?:@[^/]+\/)?[^/]+/.exec(path)?.[0];

/** The bundler, and the folders of the packages from which it has taken something so far. */
export function notePackages(bundler) {
  const packages = new Set();
  return {
    packages,
    async bundle(options) {
      const result = await bundler({ ...options, metafile: true });
      for (const path of Object.keys(result.metafile.inputs)) {
        const folder = packageOf(path);
        if (folder) packages.add(folder);
      }
      return result;
    },
  };
}

async function readPackage(folder) {
  const path = join(projectRoot, folder);
  const manifest = JSON.parse(await readFile(join(path, 'package.json'), 'utf8'));
  const files = (await readdir(path)).filter((name) => FILES.test(name)).sort();
  const texts = await Promise.all(files.map((name) => readFile(join(path, name), 'utf8')));
  return { ...manifest, text: texts.map((text) => text.trim()).join('\n\n') };
}

/** The words with which a licence begins, below who holds the rights. */
const BEGINNINGS = { MIT: 'Permission is hereby granted', 'Apache-2.0': 'Apache License' };

/** Some packages only name their licence. Others have its words, the shortest text nothing else. */
function wordsFor({ name, license, author }, all) {
  const beginning = BEGINNINGS[license];
  const [words] = all
    .filter(({ text }) => beginning && text.includes(beginning))
    .map(({ text }) => text.slice(text.indexOf(beginning)))
    .sort((left, right) => left.length - right.length);
  if (!words) throw new Error(`${name} has no text of its licence (${license})`);
  return `Copyright (c) ${author?.name ?? author}\n\n${words}`;
}

/** The licences of these packages in one text. The same words stand there once. */
export async function licencesOf(packages) {
  const all = await Promise.all([...packages].sort().map(readPackage));
  const texts = new Map();
  for (const one of all) {
    const text = one.text || wordsFor(one, all);
    const words = text.replace(/\s+/g, ' ');
    const { names = [] } = texts.get(words) ?? {};
    texts.set(words, { text, names: [...names, `${one.name} ${one.version}`] });
  }
  return [...texts.values()]
    .map(({ text, names }) => `${names.join('\n')}\n\n${text}\n`)
    .join(LINE);
}
