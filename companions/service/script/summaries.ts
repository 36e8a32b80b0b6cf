import { record } from '#shared/values';
import type { Result } from './turn.ts';

/** A file's text without the line numbers that a reading tool puts before each line. */
export function plainLines(text: string): string[] {
  const lines = text.replace(/\n$/, '').split('\n');
  const numbered = /^\s*\d+(?:→|\t|: ?|\| ?)/;
  return lines.filter((line) => line.trim()).every((line) => numbered.test(line))
    ? lines.map((line) => line.replace(numbered, ''))
    : lines;
}

export const count = (amount: number, one: string, many = `${one}s`) =>
  `${amount} ${amount === 1 ? one : many}`;

export const code = (text: string) => `\`${text}\``;

function enumerate(names: string[], most: number): string {
  const shown = names.slice(0, most).map(code);
  const rest = names.length - shown.length;
  if (rest > 0) return `${shown.join(', ')} and ${rest} more`;
  const last = shown.pop() ?? '';
  return shown.length > 0 ? `${shown.join(', ')} and ${last}` : last;
}

/** The first words of a failure, for a sentence. */
export const reasonOf = ({ text }: Result) =>
  (text.trim().split('\n')[0] ?? '').replace(/[.\s]*$/, '').slice(0, 200) || 'no reason given';

export function describeFile(path: string, result: Result): string {
  const lines = plainLines(result.text);
  const size = `${code(path)} has ${count(lines.length, 'line')}.`;
  if (path.endsWith('package.json')) {
    const about = describePackage(lines.join('\n'));
    if (about) return `${size} ${about}`;
  }
  const first = lines.find((line) => /\p{L}{3}/u.test(line))?.trim();
  return first ? `${size} It begins with “${first.replace(/^#+ /, '').slice(0, 120)}”.` : size;
}

function describePackage(text: string): string | undefined {
  try {
    const fields = record(JSON.parse(text));
    const scripts = Object.keys(record(fields?.scripts) ?? {});
    const packages = Object.keys({ ...record(fields?.dependencies) });
    return [
      `It describes **${fields?.name ?? 'a package without a name'}**, version ${fields?.version ?? 'unknown'}.`,
      scripts.length > 0 ? `Its scripts are ${enumerate(scripts, 8)}.` : 'It has no scripts.',
      packages.length > 0 ? `It depends on ${enumerate(packages, 5)}.` : '',
    ]
      .filter(Boolean)
      .join(' ');
  } catch {
    return undefined;
  }
}

const entriesOf = (text: string) => text.split('\n').filter((line) => line.trim());

export function describeList(what: string, result: Result): string {
  const entries = entriesOf(result.text).map((line) => line.trim());
  return entries.length > 0
    ? `${what}: ${count(entries.length, 'entry', 'entries')}, among them ${enumerate(entries, 8)}.`
    : `${what}: nothing there.`;
}

export function describeMatches(text: string, result: Result): string {
  const lines = entriesOf(result.text);
  const files = new Set(lines.flatMap((line) => /^(.+?):\d+[:-]/.exec(line)?.[1] ?? []));
  if (lines.length === 0 || /^no (?:matches|files|results)/i.test(result.text)) {
    return `I found no ${code(text)}.`;
  }
  const where = files.size > 0 ? ` in ${enumerate([...files], 5)}` : '';
  return `${code(text)} comes up ${count(lines.length, 'time')}${where}.`;
}

/** What a command printed last, where the outcome usually is. */
export function describeRun(command: string, result: Result): string {
  const lines = entriesOf(result.text);
  const outcome = result.failed
    ? `${code(command)} did not succeed.`
    : `${code(command)} has finished.`;
  if (lines.length === 0) return `${outcome} It printed nothing.`;
  return `${outcome} The end of what it printed:\n\n\`\`\`text\n${lines.slice(-8).join('\n')}\n\`\`\``;
}
