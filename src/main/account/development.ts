import { readFile } from 'node:fs/promises';
import type { AccountRuntime } from './runtime.ts';

/**
 * Signs the account of the development service in where nobody has ever signed in, so that a new
 * developer can talk to the agent at once. Who signs out later stays signed out. Does nothing in an
 * installed build.
 */
export async function signInDeveloper(
  { auth, isNew, keys, run }: AccountRuntime,
  { TESSARY_SERVICE_ACCOUNT_FILE: accountFile }: NodeJS.ProcessEnv,
): Promise<void> {
  if (!accountFile || !isNew) return;
  const text = await readFile(accountFile, 'utf8');
  await run(() => auth.login(readAccount(text)));
  await run(async () => {
    const { items } = await keys.list();
    const key = items.find(({ usable }) => usable);
    if (key) await keys.use(key.id);
  });
}

function readAccount(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // The parser's own words would repeat the password.
    throw new Error('the file with the account is damaged');
  }
}
