/*
 * Prepares npm for use: makes the environment that it runs in, and tests a candidate by asking for
 * its version. The test uses that same environment, so an npm that passes has already run under
 * those settings. A failure becomes one error that says where npm was looked for and why it can't
 * be used.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { minimalChildEnv, runProgram } from '#main/core';
import { findNpm, type NpmTool } from '#main/mcp';
import { cutText } from '#shared/values';
import { PUBLIC_NPM_REGISTRY } from './dependency-rules.ts';

const NPM_VALIDATION_BUDGET_MS = 30_000;
const VERSION_STDOUT_MAX_BYTES = 1024;
const DEPENDENCY_ERROR_TAIL_CHARS = 200;

/** The end of what npm complains of: the cause stands there. */
export function dependencyErrorTail(message: string): string {
  // A message that fits comes back as it is; a longer one gets an ellipsis in front to show that
  // its start is gone.
  const tail = cutText(message, DEPENDENCY_ERROR_TAIL_CHARS, 'end');
  return tail === message ? message : `…${tail}`;
}

/** Behind a company's proxy, nothing can be fetched without the certificates that the system trusts. */
const CERTIFICATES = ['NODE_EXTRA_CA_CERTS', 'SSL_CERT_FILE', 'SSL_CERT_DIR'];

/** Of the user's own settings, keys and programs, npm sees nothing. */
export function npmEnvironment(
  { env }: NpmTool,
  folder: string,
  proxyUrl?: string,
): NodeJS.ProcessEnv {
  // Nothing is created at these random paths. npm takes a missing settings file as an empty one,
  // and finds no Git to start.
  const nowhere = join(tmpdir(), `wexa-desktop-npm-${randomUUID()}`);
  const certificates = CERTIFICATES.flatMap((name) => {
    const value = process.env[name];
    return value ? [[name, value]] : [];
  });
  // With a proxy, "noproxy" is empty so that no host goes round it; without one, "*" keeps npm
  // from using any. The cache lies in the given folder, apart from the user's.
  const settings = {
    userconfig: `${nowhere}.user`,
    globalconfig: `${nowhere}.global`,
    git: `${nowhere}.git`,
    registry: PUBLIC_NPM_REGISTRY,
    proxy: proxyUrl ?? '',
    https_proxy: proxyUrl ?? '',
    noproxy: proxyUrl ? '' : '*',
    cache: join(folder, '.npm-cache'),
    ignore_scripts: 'true',
    audit: 'false',
    fund: 'false',
    update_notifier: 'false',
  };
  // Later entries win, so the settings come last. npm also ranks these variables above its
  // ".npmrc" files, which keeps a package from naming another registry.
  return {
    ...minimalChildEnv(),
    ...Object.fromEntries(certificates),
    NODE_USE_SYSTEM_CA: '1',
    ...env,
    ...Object.fromEntries(
      Object.entries(settings).map(([name, value]) => [`npm_config_${name}`, value]),
    ),
  };
}

/** Finds npm, and makes sure that it runs. Fails where it does not. */
export async function prepareNpmExecutable(chosen?: string): Promise<NpmTool> {
  const unavailable = (reason: string) =>
    new Error(`npm/Node.js is unavailable ${chosen ? `at ${chosen}` : 'on PATH'}: ${reason}`);
  const npm = await findNpm(chosen);
  if (!npm) throw unavailable('there is no npm with a Node.js beside it');
  // In an empty folder, no project's settings or manifest can affect the test, and npm's cache
  // goes away with it.
  const folder = await mkdtemp(join(tmpdir(), 'wexa-desktop-npm-check-'));
  try {
    const { code, stdout, stderr, failure } = await runProgram(npm.command, {
      args: [...npm.args, '--version'],
      cwd: folder,
      env: npmEnvironment(npm, folder),
      maxBytes: VERSION_STDOUT_MAX_BYTES,
      timeoutMs: NPM_VALIDATION_BUDGET_MS,
    });
    if (code !== 0) {
      const reason = dependencyErrorTail(failure ?? stderr.trim());
      throw unavailable(`npm --version failed (${code}): ${reason}`);
    }
    // Exit code 0 alone does not prove that this is npm. "11.4.0" and "11.0.0-pre.1" pass;
    // "v11.4.0" or a version with other text around it does not.
    if (!/^\d+\.\d+\.\d+(?:[-+][\w.+-]+)?$/.test(stdout.trim())) {
      throw unavailable('npm --version did not return a valid npm version');
    }
    return npm;
  } finally {
    // A failed removal is ignored, as it would otherwise replace the result or the error of the
    // test.
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}
