import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** Writes a file below a folder: a document, a text, or the lines of a JSONL file. */
export function writeIn(home: string, path: string, content: string | object): void {
  const lines = Array.isArray(content) ? content : [content];
  const text = lines.map((line) => (typeof line === 'string' ? line : JSON.stringify(line)));
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), text.join('\n'));
}
