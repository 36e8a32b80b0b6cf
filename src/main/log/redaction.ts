import { homedir } from 'node:os';

/** A folder whose path the log writes as its label. */
export interface RedactionRoot {
  path: string;
  label: string;
}

export interface RedactionOptions {
  roots?: RedactionRoot[];
  /** Longer texts are cut, with a marker that says by how much. */
  maxStringChars?: number;
}

export const MAX_MESSAGE_CHARS = 512;
export const REDACTED = '***REDACTED***';
const LOCAL_PATH = '<local-path>';
/** Far more than is ever written. To search a text takes up to half a second for a million characters. */
const MAX_SEARCHED_CHARS = 16 * 1024;

const home = homedir();
export const DEFAULT_ROOTS: RedactionRoot[] = home === '/' ? [] : [{ path: home, label: '<home>' }];

// biome-ignore lint/suspicious/noControlCharactersInRegex: the escape character is what we look for.
const ANSI_ESCAPE = /\u001b\[[0-?]*[ -/]*[@-~]/g;

export function stripAnsi(text: string): string {
  return text.replace(ANSI_ESCAPE, '');
}

/** `omitted` is how much of the text had been left out before. */
export function truncateText(text: string, maxChars: number, omitted = 0): string {
  const cut = text.length + omitted - maxChars;
  return cut > 0 ? `${text.slice(0, maxChars)}…[truncated ${cut} chars]` : text;
}

const SECRET_WORDS =
  'token|secret|passw(?:or)?d|passphrase|credentials?|(?:api|private|access|encryption)[ _-]?key';

/** A record's member of such a name is never written, whatever its value. */
export const SECRET_MEMBER = new RegExp(
  `${SECRET_WORDS}|authorization|cookie|x-auth-|^auth$|(?:^|[_-])(?:pass|pwd)$`,
  'i',
);

/**
 * Patterns of secrets, and the text that replaces them. The order counts: a token behind "Bearer"
 * must be gone before the header's own rule looks at the line.
 */
const SECRETS: [pattern: RegExp, replacement: string][] = [
  [/:\/\/[^\s/:@"]+:(?:(?!:\/\/)[^\s@"])*@/g, '://***:***@'],
  // A token may stand alone before the host.
  [/(https?:\/\/)[^\s/:@"?#]+@/gi, '$1***@'],
  [/\b(bearer|basic)\s+[\w+/=.-]{8,}/gi, `$1 ${REDACTED}`],
  // These headers hold several words, so all that follows belongs to them, up to a closing quote
  // when the value is quoted.
  [
    /((?:authorization|cookie|x-auth-[a-z]{1,20})(?:\\*["'])?\s*[:=]\s*)(?:(\\*["'])(?:(?!\2)(?:\\+.|.))*|[^\s"'\\].*)/gi,
    `$1$2${REDACTED}`,
  ],
  [
    new RegExp(
      `((?:${SECRET_WORDS})(?:\\\\*["'])?\\s*[:=]\\s*)` +
        `(?:(\\\\*["'])(?:(?!\\2)(?:\\\\+.|.))*|[^\\s,;&}"'\\\\]+)`,
      'gi',
    ),
    `$1$2${REDACTED}`,
  ],
  // Short names of a password. Prose has a colon behind them, and "PWD" may be a folder.
  [
    /((?<![a-z0-9])(?:pass|pwd)(?:\\*["']\s*[:=]|\s*=)\s*)(?![/~]|[a-z]:[\\/])(?:(\\*["'])(?:(?!\2)(?:\\+.|.))*|[^\s,;&}"'\\]+)/gi,
    `$1$2${REDACTED}`,
  ],
  // The sign-in of a container registry: name and password in one.
  [/((\\{0,31}["'])auth\2\s*:\s*(\\*["']))(?:(?!\3).)+/gi, `$1${REDACTED}`],
  [new RegExp(`(<[\\w.:-]{0,40}(?:${SECRET_WORDS})[\\w.:-]{0,40}>)[^<]+`, 'gi'), `$1${REDACTED}`],
  // A line of .netrc, and the user that a request is made for.
  [
    /\b((?:machine\s+\S+|default)\s+(?:(?:login|account)\s+\S+\s+){0,2}password\s+)\S+/gi,
    `$1${REDACTED}`,
  ],
  [
    /(\s(?:-u|-U|--user|--proxy-user)[\s=]{0,3}["']?[^\s:"']{1,100}:)(?!\d+\b)[^\s"']+/g,
    `$1${REDACTED}`,
  ],
  // Cookies that renew a sign-in.
  [/([\w-]{0,40}refresh=)[^\s;,"']+/gi, `$1${REDACTED}`],
  // Said in a sentence, or given to a command.
  [/(api[ _-]?key(?:\s+\w+){1,3}\s*[:=]\s*)[^\s,;"']+/gi, `$1${REDACTED}`],
  [
    new RegExp(`(--(?:[a-z]{1,20}-){0,3}(?:${SECRET_WORDS})\\s+)[^\\s-]\\S*`, 'gi'),
    `$1${REDACTED}`,
  ],
  [/([?&](?:[a-z]{1,10}-){0,2}sig(?:nature)?=)[^\s&#"']+/gi, `$1${REDACTED}`],
  [
    /-----BEGIN [A-Z ]{0,30}PRIVATE KEY-----(?:(?!-----END).)*(?:-----END[A-Z ]{0,40}-----)?/gs,
    REDACTED,
  ],
  [/\b(?:[prs]k[-_]|tess-)[\w-]{8,}\b/g, REDACTED],
  [/\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/g, REDACTED],
  // A signed token: two parts of JSON, and the signature.
  [/\beyJ[\w-]{8,500}\.eyJ[\w-]*(?:\.[\w-]*)?/g, REDACTED],
  [
    /\b(?:gh[oprsu]_|github_pat_|glpat-|xox[abprs]-|AIza|ya29\.|npm_|hf_)[A-Za-z0-9._-]{8,}\b/g,
    REDACTED,
  ],
];

/** The longest path wins: the data folder lies in the home folder, and the log folder in both. */
function labelRoots(text: string, roots: RedactionRoot[]): string {
  let labelled = text;
  for (const { path, label } of [...roots].sort((a, b) => b.path.length - a.path.length)) {
    if (path === '' || path === '/') continue;
    labelled = labelled.replaceAll(path, (found, start: number, whole: string) => {
      const next = whole[start + found.length];
      return next === undefined || next === '/' || next === '\\' ? label : found;
    });
  }
  return labelled;
}

const ABSOLUTE_PATH = /^(?:\/|[A-Za-z]:[\\/]|\\\\)/;
const PATH_IN_TEXT = /(^|[\s("'=])(?:\/|[A-Za-z]:[\\/]|\\\\)[^\s"'=,;)}]*/g;

/** The text without secrets and credentials. */
export function maskSecrets(text: string): string {
  let safe = text;
  for (const [pattern, replacement] of SECRETS) safe = safe.replace(pattern, replacement);
  return safe;
}

/** The text without secrets, credentials and local paths, and no longer than the limit. */
export function redactString(
  text: string,
  { roots = DEFAULT_ROOTS, maxStringChars = MAX_MESSAGE_CHARS }: RedactionOptions = {},
): string {
  const searched = text.slice(0, MAX_SEARCHED_CHARS);
  const safe = labelRoots(maskSecrets(stripAnsi(searched)), roots).replace(
    PATH_IN_TEXT,
    `$1${LOCAL_PATH}`,
  );
  return truncateText(safe, maxStringChars, text.length - searched.length);
}

/** `redactString` for a text that is a path, spaces and all. */
export function redactPath(text: string, options: RedactionOptions = {}): string {
  const safe = redactString(text, options);
  const { roots = DEFAULT_ROOTS } = options;
  return ABSOLUTE_PATH.test(text) && !roots.some(({ label }) => safe.startsWith(label))
    ? LOCAL_PATH
    : safe;
}
