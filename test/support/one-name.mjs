// Loaded before a program that shall find files as on macOS and Windows: "Report" and "report" are one
// name there, and so are the two ways to write "ü".
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { basename, dirname, join } from 'node:path';

const { readdirSync } = fs;
const plain = (name) => name.normalize('NFC').toLowerCase();

/** The path as the disk has it. */
function actual(path) {
  if (typeof path !== 'string' || !path.includes('/agents/')) return path;
  const folder = actual(dirname(path));
  const name = basename(path);
  let names = [];
  try {
    names = readdirSync(folder);
  } catch {}
  const same = (one) => plain(one) === plain(name);
  return join(folder, names.includes(name) ? name : (names.find(same) ?? name));
}

/** Something that is renamed gets the new name just as it is written. */
const renamed = (path) => join(actual(dirname(path)), basename(path));

for (const functions of [fs, fs.promises]) {
  for (const [name, work] of Object.entries(functions)) {
    if (!/^(access|chmod|lstat|mkdir|open|readFile|readdir|rm|rmdir|stat|writeFile)/.test(name)) {
      continue;
    }
    functions[name] = Object.assign(
      (path, ...others) => work.call(functions, actual(path), ...others),
      work,
    );
  }
  const { rename, realpath } = functions;
  functions.rename = (from, to, ...others) => rename(actual(from), renamed(to), ...others);
  functions.realpath = Object.assign(
    (path, ...others) => realpath(actual(path), ...others),
    realpath,
  );
}
syncBuiltinESMExports();
