import { createHash } from 'node:crypto';

const digest = (text: string) => createHash('sha256').update(text).digest('base64url');

/** Thoughts as they go out: legible to the model that had them, and to no other. */
export function seal(model: string, thoughts: string): string {
  const text = `${model}\n${thoughts}`;
  return `${Buffer.from(text).toString('base64url')}.${digest(text)}`;
}

/** The thoughts behind a seal; nothing when it is broken, or another model's. */
export function unseal(model: string, sealed: unknown): string | undefined {
  const [body = '', mark] = String(sealed).split('.');
  const text = Buffer.from(body, 'base64url').toString('utf8');
  const isOwn = digest(text) === mark && text.startsWith(`${model}\n`);
  return isOwn ? text.slice(model.length + 1) : undefined;
}
