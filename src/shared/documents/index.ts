/** A text document whose head names its settings, between two lines of three hyphens. */
export interface FrontMatter {
  /** By name in lower case. A setting without a value is not there. */
  fields: ReadonlyMap<string, string>;
  /** The document without its head, trimmed. */
  body: string;
}

const HEAD = /^---[ \t]*\r?\n(?:(.*?)\r?\n)??---[ \t]*(?:\r?\n|$)/s;

function unquote(value: string): string {
  return /^(["']).*\1$/.test(value) && value.length > 1 ? value.slice(1, -1) : value;
}

export function parseFrontMatter(document: string): FrontMatter {
  const text = document.replace(/^\uFEFF/, '');
  const head = HEAD.exec(text);
  const fields = new Map<string, string>();
  for (const line of head?.[1]?.split(/\r?\n/) ?? []) {
    const colon = line.indexOf(':');
    if (colon < 0 || line.trimStart().startsWith('#')) continue;
    const name = line.slice(0, colon).trim().toLowerCase();
    const value = unquote(line.slice(colon + 1).trim()).trim();
    if (name && value) fields.set(name, value);
  }
  return { fields, body: text.slice(head?.[0].length ?? 0).trim() };
}
