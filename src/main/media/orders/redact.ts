import { type JsonRecord, record } from '#shared/values';

const SECRET_MEMBER = /^(?:authorization|api[_-]?key|secret|cookie)$/i;
const SECRET_KEY = /sk-[\w-]{12,}/g;
const REDACTED = '[REDACTED]';

/** The same without the key, also where it is part of a text that was written as JSON. */
export function redact(content: object, key: string): JsonRecord {
  const once = JSON.stringify(key).slice(1, -1);
  const forms = key ? [key, once, JSON.stringify(once).slice(1, -1)] : [];
  const clean = JSON.parse(JSON.stringify(content), (name, value) => {
    if (SECRET_MEMBER.test(name)) return REDACTED;
    if (typeof value !== 'string') return value;
    return forms
      .reduce((text, form) => text.replaceAll(form, REDACTED), value)
      .replace(SECRET_KEY, REDACTED);
  });
  return record(clean) ?? {};
}
