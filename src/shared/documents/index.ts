import { withoutMark } from '#shared/values';

export * from './own.ts';

/** A text document whose head names its settings, between two lines of three hyphens. */
export interface FrontMatter {
  /** By name in lower case. A setting without a value is not there. */
  fields: ReadonlyMap<string, string>;
  /** The document without its head, trimmed. */
  body: string;
}

/** One setting of a head with the lines that it takes. Lines that set nothing have no name. */
interface Setting {
  name: string;
  value: string;
  lines: string[];
}

const HEAD = /^---[ \t]*\r?\n(?:(.*?)\r?\n)??---[ \t]*(?:\r?\n|$)/s;

/** Instead of a value, says that a text of several lines follows. */
const SEVERAL_LINES = /^[|>][-+\d]*$/;

/** Only between double quotes, a backslash begins a sign. */
function unquote(value: string): string {
  const [, quote, text = ''] = /^(["'])(.*)\1$/.exec(value) ?? [];
  if (!quote) return value;
  if (quote === "'") return text.replaceAll("''", "'");
  try {
    return String(JSON.parse(value));
  } catch {
    return text;
  }
}

function joined(first: string, further: readonly string[]): string {
  const lines = further.map((line) => line.trim()).filter(Boolean);
  if (first.startsWith('|')) return lines.join('\n');
  if (first.startsWith('>')) return lines.join(' ');
  // A list with an item a line reads like one in brackets.
  return lines
    .flatMap((line) => (line.startsWith('- ') ? unquote(line.slice(2).trim()) : []))
    .join(', ');
}

function settingsOf(head: string): Setting[] {
  const settings: Setting[] = [];
  let open: Setting | undefined;
  for (const line of head.split(/\r?\n/)) {
    const mayBeList = !open?.value || SEVERAL_LINES.test(open.value);
    if (open && (/^\s/.test(line) || (mayBeList && (line.startsWith('- ') || !line)))) {
      open.lines.push(line);
      continue;
    }
    const colon = line.indexOf(':');
    const isSetting = colon >= 0 && !line.trimStart().startsWith('#');
    const setting = {
      name: isSetting ? line.slice(0, colon).trim().toLowerCase() : '',
      value: isSetting ? line.slice(colon + 1).trim() : '',
      lines: [line],
    };
    settings.push(setting);
    open = setting.name ? setting : undefined;
  }
  return settings;
}

function split(document: string) {
  const text = withoutMark(document);
  const head = HEAD.exec(text);
  return {
    settings: head?.[1] === undefined ? [] : settingsOf(head[1]),
    body: text.slice(head?.[0].length ?? 0).trim(),
  };
}

export function parseFrontMatter(document: string): FrontMatter {
  const { settings, body } = split(document);
  const fields = new Map<string, string>();
  for (const { name, value, lines } of settings) {
    const [, ...further] = lines;
    const isLong = further.length > 0 && (!value || SEVERAL_LINES.test(value));
    // Formatters break a long text without a sign for it.
    const whole = [value, ...further.map((line) => line.trim())].join(' ').trim();
    const read = isLong ? joined(value, further) : unquote(whole).trim();
    if (name && read) fields.set(name, read);
  }
  return { fields, body };
}

/** What YAML takes for something else than a text. Other programs read these heads by its rules. */
const IS_OTHER = /^(?:true|false|null|yes|no|on|off|y|n|~|<<|=|\[.*\]|\{.*\})$|^[-+.]?\d|^[-+]?\./i;
const IS_MARKED = /^[\s"'#&*!|>%@`[\]{},?-]|: |:$| #/;

function written(name: string, value: string): string {
  const line = value.replace(/\s+/g, ' ').trim();
  const isText = name === 'name' || name === 'description';
  if (IS_OTHER.test(line) ? !isText : !IS_MARKED.test(line)) return line;
  return /["\\]/.test(line) && !line.includes("'") ? `'${line}'` : JSON.stringify(line);
}

/**
 * A document with other settings and another text. Settings that are not named stay as somebody has
 * written them; an empty value takes one away.
 */
export function changeFrontMatter(
  document: string,
  changes: Readonly<Record<string, string>>,
  body: string,
): string {
  const { settings } = split(document);
  const known = new Set(settings.map(({ name }) => name));
  const line = (name: string) =>
    changes[name] ? [`${name}: ${written(name, changes[name])}`] : [];
  const head = [
    ...settings.flatMap(({ name, lines }) => (Object.hasOwn(changes, name) ? line(name) : lines)),
    ...Object.keys(changes).flatMap((name) => (known.has(name) ? [] : line(name))),
  ];
  return ['---', ...head, '---', '', body.trim(), ''].join('\n');
}
