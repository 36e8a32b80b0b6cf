import { record } from '#shared/values';

/** A tool's remark about its answer, as opposed to the answer. */
const NOTE = /^\(.*\)$/;
const NUMBERED = /^\s*\d+(?:→|\t)/;
const NOTHING = /^(?:no \w+ (?:fits|match|found)|nothing|the folder is empty|no output)/i;
const REFUSAL =
  /\b(?:error|failed|there is no|no such|not exist|not found|does not allow|denied|did not answer|answered none|is a folder|unavailable|exited|cannot|can't|must|stopped|read it|nothing was changed)\b/i;

/** Whether a tool, other than a command, tells that it could not do its work. */
export function hasFailed(result: string): boolean {
  const [first = ''] = result.split('\n');
  return !NUMBERED.test(first) && !/^(?:wrote|changed) /i.test(first) && REFUSAL.test(first);
}

/** A file's text without the line numbers that a reading tool puts before each line. */
export function fileLines(result: string): string[] {
  const lines = result.split('\n');
  if (lines.every((line) => NOTE.test(line))) return [];
  return lines.some((line) => NUMBERED.test(line))
    ? lines.filter((line) => NUMBERED.test(line)).map((line) => line.replace(NUMBERED, ''))
    : lines;
}

const count = (amount: number, one: string, many = `${one}s`) =>
  `${amount} ${amount === 1 ? one : many}`;

export const code = (text: string) => `\`${text}\``;

function enumerate(names: string[], most: number): string {
  const shown = names.slice(0, most).map(code);
  const rest = names.length - shown.length;
  if (rest > 0) return `${shown.join(', ')} and ${rest} more`;
  const last = shown.pop() ?? '';
  return shown.length > 0 ? `${shown.join(', ')} and ${last}` : last;
}

/** The first words of a failure, for the end of a sentence. */
export function reasonOf(result: string): string {
  const [first = ''] = result.trim().split('\n');
  return first.replace(/[.\s]*$/, '').slice(0, 200) || 'no reason given';
}

export function describeFile(path: string, result: string): string {
  const lines = fileLines(result);
  if (lines.length === 0) return `${code(path)} is empty.`;
  const size = `${code(path)} has ${count(lines.length, 'line')}.`;
  const about = path.endsWith('package.json') && describePackage(lines.join('\n'));
  if (about) return `${size} ${about}`;
  const first = lines.find((line) => /\p{L}{3}/u.test(line))?.trim();
  return first ? `${size} It begins with “${first.replace(/^#+ /, '').slice(0, 120)}”.` : size;
}

function describePackage(text: string): string | undefined {
  try {
    const fields = record(JSON.parse(text));
    const scripts = Object.keys(record(fields?.scripts) ?? {});
    const packages = Object.keys(record(fields?.dependencies) ?? {});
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

/** The lines that are part of an answer. */
const entriesOf = (result: string) =>
  result.split('\n').filter((line) => line.trim() && !NOTE.test(line) && !NOTHING.test(line));

export function describeFolder(path: string, result: string): string {
  const entries = entriesOf(result);
  const folder = path === '.' ? 'The project folder' : code(path);
  if (entries.length === 0) return `${folder} is empty.`;
  return `${folder} holds ${count(entries.length, 'entry', 'entries')}: ${enumerate(entries, 8)}.`;
}

export function describeFiles(pattern: string, result: string): string {
  const files = entriesOf(result);
  if (files.length === 0) return `No file fits ${code(pattern)}.`;
  return `${count(files.length, 'file fits', 'files fit')} ${code(pattern)}: ${enumerate(files, 8)}.`;
}

/** Matches stand under the path of their file, or each has it in front. */
export function describeMatches(text: string, result: string): string {
  const lines = entriesOf(result);
  const matches = lines.filter((line) => /^(?:[^\s:]+:)?\d+:/.test(line));
  const files = lines.flatMap((line) => {
    const inFront = /^([^\s:]+):\d+:/.exec(line)?.[1];
    return inFront ?? (/^(?:\d+[:-]|--)/.test(line) ? [] : line);
  });
  if (matches.length === 0) return `I did not find ${code(text)}.`;
  const where = enumerate([...new Set(files)], 5);
  return `${code(text)} stands in ${count(matches.length, 'line')}${where && ` of ${where}`}.`;
}

/** Tells how a command ended, and what it printed last, where the outcome usually is. */
export function describeRun(command: string, result: string): string {
  if (/does not allow|did not answer whether/.test(result)) {
    return `${code(command)} was not run: ${reasonOf(result)}.`;
  }
  const end = /^The command ((?:ended with|was ended|was stopped) .*)$/m.exec(result);
  const lines = entriesOf(result).filter((line) => line !== end?.[0]);
  const outcome = `${code(command)} ${end?.[1] ?? 'has finished.'}`;
  if (lines.length === 0) return `${outcome} It printed nothing.`;
  return `${outcome} The end of what it printed:\n\n\`\`\`text\n${lines.slice(-8).join('\n')}\n\`\`\``;
}

/** The answers that the user chose, without the questions that the tool repeats. */
export function describeAnswers(result: string): string {
  const answers = result.split('\n').flatMap((line) => /^→\s*(.+)/.exec(line)?.[1] ?? []);
  return `Thank you: ${answers.join('; ') || result.trim()}.`;
}
