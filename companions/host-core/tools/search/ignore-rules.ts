/** One line of a .gitignore file. The last one that fits a path decides. */
export interface IgnoreRule {
  /** False for a line that takes back what others ignore. */
  ignores: boolean;
  /** Whether the line means this path, given by its names from the file's own folder on. */
  fits(path: readonly string[], isFolder: boolean): boolean;
}

/** Stands for any number of characters in a name, or of folders in a path. */
const ANY = Symbol('any');

/**
 * Whether the items are what the pattern says. Only the latest ANY is ever tried again, so no
 * pattern takes longer than its length times that of the items: the patterns come from strangers,
 * and expressions that step back through all of them could take years.
 */
function fits<Sign, Item>(
  pattern: readonly (Sign | typeof ANY)[],
  items: ArrayLike<Item>,
  same: (sign: Sign, item: Item) => boolean,
): boolean {
  let at = 0;
  let afterAny: number | undefined;
  let resume = 0;
  for (let index = 0; index < items.length; ) {
    const sign = pattern[at];
    if (sign === ANY) {
      at += 1;
      afterAny = at;
      resume = index;
    } else if (at < pattern.length && same(sign as Sign, items[index] as Item)) {
      at += 1;
      index += 1;
    } else if (afterAny !== undefined) {
      at = afterAny;
      resume += 1;
      index = resume;
    } else return false;
  }
  while (pattern[at] === ANY) at += 1;
  return at === pattern.length;
}

type Sign = (letter: string) => boolean;
type Name = (Sign | typeof ANY)[];

const isLetter =
  (wanted: string): Sign =>
  (letter) =>
    letter === wanted;

/** The set that begins at a bracket, and where it ends; nothing when it has no end. */
function setAt(text: string, start: number): { sign: Sign; end: number } | undefined {
  const negated = /[!^]/.test(text.charAt(start + 1));
  const ranges: [string, string][] = [];
  const first = start + (negated ? 2 : 1);
  for (let at = first; at < text.length; at += 1) {
    if (text[at] === ']' && at > first) {
      const holds = (letter: string) => ranges.some(([from, to]) => from <= letter && letter <= to);
      return { sign: (letter) => holds(letter) !== negated, end: at };
    }
    if (text[at] === '\\') at += 1;
    const from = text.charAt(at);
    const isRange = text[at + 1] === '-' && at + 2 < text.length && text[at + 2] !== ']';
    if (isRange) at += text[at + 2] === '\\' ? 3 : 2;
    ranges.push([from, text.charAt(at)]);
  }
  return undefined;
}

function nameOf(text: string): Name {
  const name: Name = [];
  // Once a bracket has no end, those after it have none either.
  let hasSets = true;
  for (let at = 0; at < text.length; at += 1) {
    const letter = text.charAt(at);
    if (letter === '[' && hasSets) {
      const set = setAt(text, at);
      if (set) {
        name.push(set.sign);
        at = set.end;
        continue;
      }
      hasSets = false;
    }
    if (letter === '*') name.push(ANY);
    else if (letter === '?') name.push(() => true);
    else if (letter === '\\') {
      at += 1;
      name.push(isLetter(text.charAt(at)));
    } else name.push(isLetter(letter));
  }
  return name;
}

function ruleOf(line: string): IgnoreRule | undefined {
  if (line.startsWith('#')) return undefined;
  const ignores = !line.startsWith('!');
  // Blanks at the end count only behind a backslash.
  const text = line.slice(ignores ? 0 : 1).trimEnd();
  const onlyFolders = text.endsWith('/');
  const pattern = onlyFolders ? text.slice(0, -1) : text.replace(/\\$/, '\\ ');
  if (!pattern) return undefined;
  // A slash within the pattern ties it to the file's own folder.
  const names = pattern.replace(/^\//, '').split('/');
  const path: (Name | typeof ANY)[] = pattern.includes('/') ? [] : [ANY];
  for (const [index, name] of names.entries()) {
    const isAnyWay = /^\*\*+$/.test(name);
    path.push(isAnyWay ? ANY : nameOf(name));
    // At the end it means all that is in the folder, not the folder.
    if (isAnyWay && index === names.length - 1) path.push([ANY]);
  }
  return {
    ignores,
    fits: (given, isFolder) =>
      (isFolder || !onlyFolders) &&
      fits(path, given, (name, part: string) => fits(name, part, same)),
  };
}

const same = (sign: Sign, letter: string) => sign(letter);

/** The rules of a .gitignore file, in its order. */
export const ignoreRules = (text: string): IgnoreRule[] =>
  text.split(/\r?\n/).flatMap((line) => ruleOf(line) ?? []);
