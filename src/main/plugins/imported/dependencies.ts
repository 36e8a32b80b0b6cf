import { randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import process from 'node:process';
import { minimalChildEnv, runProgram } from '#main/core';
import type { Npm } from '#main/mcp';
import { withRegistryOnlyProxy } from '#main/network';
import { messageOf } from '#shared/errors';
import type { ImportedDependencies } from '#shared/ipc';
import { cutText, record } from '#shared/values';
import {
  checkDependencies,
  cleanLockfiles,
  hasDependencies,
  REGISTRY,
} from './dependency-rules.ts';

/** For all that an installation does. */
const LIMIT_MS = 120_000;
const MAX_OUTPUT = 64 * 1024;
const MAX_REASON = 200;

/** Behind a company's proxy, nothing can be fetched without the certificates that the system trusts. */
const CERTIFICATES = ['NODE_EXTRA_CA_CERTS', 'SSL_CERT_FILE', 'SSL_CERT_DIR'];

/** Of the user's own settings, keys and programs, npm sees nothing. */
function npmEnvironment({ node }: Npm, folder: string, proxyUrl: string): NodeJS.ProcessEnv {
  const nowhere = join(tmpdir(), `wexa-desktop-npm-${randomUUID()}`);
  const env = minimalChildEnv();
  const certificates = CERTIFICATES.flatMap((name) => {
    const value = process.env[name];
    return value ? [[name, value]] : [];
  });
  const settings = {
    userconfig: `${nowhere}.user`,
    globalconfig: `${nowhere}.global`,
    git: `${nowhere}.git`,
    registry: REGISTRY,
    proxy: proxyUrl,
    https_proxy: proxyUrl,
    noproxy: '',
    cache: join(folder, '.npm-cache'),
    ignore_scripts: 'true',
    audit: 'false',
    fund: 'false',
    update_notifier: 'false',
  };
  return {
    ...env,
    ...Object.fromEntries(certificates),
    NODE_USE_SYSTEM_CA: '1',
    PATH: [dirname(node), env.PATH].filter(Boolean).join(delimiter),
    ...Object.fromEntries(
      Object.entries(settings).map(([name, value]) => [`npm_config_${name}`, value]),
    ),
  };
}

const OPTIONS = ['--omit=dev', '--legacy-peer-deps', '--no-audit', '--no-fund', '--ignore-scripts'];

export interface DependencyOptions {
  /** Asks the user where there is none. */
  findNpm(): Promise<Npm | undefined>;
  limitMs?: number;
}

/**
 * Installs what an imported plugin depends on into its folder: from the public registry alone, and
 * without running anything of it. Never fails; the plugin is there without them, too.
 */
export async function installDependencies(
  folder: string,
  { findNpm, limitMs = LIMIT_MS }: DependencyOptions,
): Promise<ImportedDependencies> {
  const text = await readFile(join(folder, 'package.json'), 'utf8').catch(() => undefined);
  if (text === undefined) return { state: 'none' };
  const cache = join(folder, '.npm-cache');
  try {
    const manifest = record(JSON.parse(text));
    if (!manifest) throw new Error('package.json is not a JSON object');
    checkDependencies(manifest);
    if (!hasDependencies(manifest)) return { state: 'none' };
    await cleanLockfiles(folder);
    const npm = await findNpm();
    if (!npm)
      throw new Error('npm is not available; install Node.js before importing dependencies');

    const end = performance.now() + limitMs;
    await withRegistryOnlyProxy(async (proxyUrl) => {
      const run = async (step: string, args: string[]) => {
        const { code, stderr, isCut, failure } = await runProgram(npm.node, {
          args: [npm.script, ...args, ...OPTIONS],
          cwd: folder,
          env: npmEnvironment(npm, folder, proxyUrl),
          maxBytes: MAX_OUTPUT,
          timeoutMs: Math.max(1, end - performance.now()),
        });
        if (isCut) throw new Error(`npm dependency ${step} exceeded ${limitMs} ms`);
        if (code === 0) return;
        throw new Error(`npm dependency ${step} exited ${code}: ${failure ?? stderr.trim()}`);
      };
      await run('resolution', ['install', '--package-lock-only']);
      if (!(await cleanLockfiles(folder))) {
        throw new Error('npm dependency resolution produced a non-registry lockfile source');
      }
      await run('install', ['ci']);
    });
    return { state: 'installed' };
  } catch (error) {
    await rm(join(folder, 'node_modules'), { recursive: true, force: true }).catch(() => {});
    const message = messageOf(error);
    const tail = cutText(message, MAX_REASON, 'end');
    return { state: 'failed', error: tail === message ? message : `…${tail}` };
  } finally {
    await rm(cache, { recursive: true, force: true }).catch(() => {});
  }
}
