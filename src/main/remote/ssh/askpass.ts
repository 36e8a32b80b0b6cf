import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { CodedError } from '#shared/errors';
import { assertSshPassword } from './target.ts';

/** The files by which ssh learns a password, as long as it may ask. */
export interface SshAskpass {
  env: Record<string, string>;
  dispose(): Promise<void>;
}

const ASKPASS_SECRET_ENV = 'WEXA_SSH_ASKPASS_SECRET';

/** The password travels in a file, so neither a process list nor an environment shows it. */
const ASKPASS_HELPER_SCRIPT = `#!/bin/sh
# Answers the password prompt of ssh.
cat "$${ASKPASS_SECRET_ENV}"
echo
`;

/** Fails on Windows before anything is written: the ssh there knows no such helper. */
export async function createSshAskpass(
  secret: string,
  { platform = process.platform, dir = tmpdir() }: { platform?: string; dir?: string } = {},
): Promise<SshAskpass> {
  assertSshPassword(secret);
  if (platform === 'win32') {
    throw new CodedError(
      'HOST_BOOTSTRAP_FAILED',
      'password authentication is not supported by OpenSSH on Windows; use an SSH key or agent',
      { platform },
    );
  }
  const folder = await mkdtemp(join(dir, 'wexa-ssh-askpass-'));
  const dispose = () => rm(folder, { recursive: true, force: true });
  const secretFile = join(folder, 'secret');
  const helper = join(folder, 'askpass.sh');
  try {
    await chmod(folder, 0o700);
    await writeFile(secretFile, secret, { mode: 0o600 });
    await writeFile(helper, ASKPASS_HELPER_SCRIPT, { mode: 0o700 });
  } catch (error) {
    await dispose().catch(() => {});
    throw error;
  }
  return {
    env: {
      SSH_ASKPASS: helper,
      SSH_ASKPASS_REQUIRE: 'force',
      DISPLAY: process.env.DISPLAY ?? ':0',
      [ASKPASS_SECRET_ENV]: secretFile,
    },
    dispose,
  };
}

/**
 * The one set of these files that several runs of ssh share. They are there only while one of the
 * runs may still ask.
 */
export function createSharedAskpass(password: string | undefined) {
  let holders = 0;
  let material: Promise<SshAskpass> | undefined;

  const drop = () => {
    const dropped = material;
    material = undefined;
    dropped?.then((askpass) => askpass.dispose()).catch(() => {});
  };
  const release = () => {
    holders = Math.max(0, holders - 1);
    if (holders === 0) drop();
  };

  return {
    /** The environment of a run, and what gives it back. Without a password, ssh gets our own. */
    async acquire(): Promise<{ env?: NodeJS.ProcessEnv; release(): void }> {
      if (password === undefined) return { release() {} };
      holders += 1;
      material ??= createSshAskpass(password);
      let isHeld = true;
      const releaseOnce = () => {
        if (isHeld) release();
        isHeld = false;
      };
      try {
        const { env } = await material;
        return { env: { ...process.env, ...env }, release: releaseOnce };
      } catch (error) {
        releaseOnce();
        throw error;
      }
    },
    dispose() {
      holders = 0;
      drop();
    },
  };
}
