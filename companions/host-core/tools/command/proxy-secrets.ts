import { parseProxyUrl, proxyVariablesOf } from '#shared/network';

/** A shorter password may be an ordinary word, and is hidden only where a user name leads it in. */
const MIN_LENGTH_ALONE = 8;

/**
 * Hides the passwords of the proxies that commands go through: `env` prints them, and some programs
 * do when they tell what they send.
 */
export function proxySecretsHidden(env: NodeJS.ProcessEnv): (text: string) => string {
  const hidden = new Map<string, string>();
  for (const value of Object.values(proxyVariablesOf(env))) {
    const parsed = parseProxyUrl(value);
    if (!value || !parsed.ok || !parsed.value.password) continue;
    const { username, password } = parsed.value;
    const typed = /\/\/[^/:]*:([^/]*)@/.exec(value)?.[1] ?? encodeURIComponent(password);
    for (const form of new Set([typed, encodeURIComponent(password), password])) {
      hidden.set(`:${form}@`, ':***@');
      if (form.length >= MIN_LENGTH_ALONE) hidden.set(form, '***');
    }
    hidden.set(Buffer.from(`${username}:${password}`).toString('base64'), '***');
  }
  return (text) =>
    [...hidden].reduce((shown, [secret, sign]) => shown.replaceAll(secret, sign), text);
}
