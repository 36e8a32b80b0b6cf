import { readFile } from 'node:fs/promises';
import type { AccountLoginForm } from '#shared/account';
import type { AccountRuntime } from './runtime.ts';

/**
 * Signs the account of the development service in where nobody has ever signed in, and has the agent
 * work with its key, so that a new developer can talk to the agent at once. Who signs out later stays
 * signed out. Does nothing in an installed build.
 */
export async function signInDeveloper(
  runtime: AccountRuntime,
  { TESSARY_SERVICE_ACCOUNT_FILE: accountFile }: NodeJS.ProcessEnv,
): Promise<void> {
  const { auth, http, isNew, keys, run } = runtime;
  if (!accountFile || (!isNew && (http.identity === null || runtime.hasChosenKey()))) return;
  const account = readAccount(await readFile(accountFile, 'utf8'));
  if (isNew) await run(() => auth.login(account));
  // An earlier start may have ended between the two.
  if (http.currentUser?.username !== account.username) return;
  await run(async () => {
    const { items } = await keys.list();
    const key = items.find(({ usable }) => usable);
    if (key) await keys.use(key.id);
  });
}

function readAccount(text: string): AccountLoginForm {
  try {
    return JSON.parse(text);
  } catch {
    // The parser's own words would repeat the password.
    throw new Error('the file with the account is damaged');
  }
}
