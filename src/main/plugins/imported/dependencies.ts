import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { runProgram } from '#main/core';
import type { NpmTool } from '#main/mcp';
import type { Network } from '#main/network';
import { messageOf } from '#shared/errors';
import type { DependencyInstallResult } from '#shared/ipc';
import { type JsonRecord, record } from '#shared/values';
import {
  checkDependencies,
  hasDependencies,
  NPM_LOCKFILE_NAMES,
  PUBLIC_NPM_REGISTRY,
  sanitizeDependencyLockfiles,
} from './dependency-rules.ts';
import { dependencyErrorTail, npmEnvironment } from './npm.ts';

const NPM_INSTALL_TIMEOUT_MS = 120_000;

const REGISTRY_HOST = new URL(PUBLIC_NPM_REGISTRY).hostname;

const OPTIONS = ['--omit=dev', '--legacy-peer-deps', '--no-audit', '--no-fund', '--ignore-scripts'];

export interface DependencyOptions {
  /** Asks the user where there is none. Fails when they have none either. */
  getNpm(): Promise<NpmTool>;
  network: Pick<Network, 'withOwnProxy'>;
  /** For all that npm does. */
  timeoutMs?: number;
}

function readManifest(text: string): JsonRecord {
  let parsed: unknown;
  try {
    parsed = JSON.parse(text);
  } catch (error) {
    throw new Error(`package.json is not valid JSON: ${messageOf(error)}`);
  }
  const manifest = record(parsed);
  if (!manifest) throw new Error('package.json is not a JSON object');
  return manifest;
}

/** Whether an address belongs to the public registry, on one of its two ports. */
const isRegistry = ({ hostname, port }: URL): boolean =>
  hostname === REGISTRY_HOST && ['', '80', '443'].includes(port);

interface NpmRun {
  folder: string;
  timeoutMs: number;
  network: DependencyOptions['network'];
}

async function runNpm(npm: NpmTool, { folder, timeoutMs, network }: NpmRun): Promise<void> {
  const end = performance.now() + timeoutMs;
  await network.withOwnProxy(isRegistry, async (proxyUrl) => {
    const run = async (step: string, args: string[]) => {
      const { code, stderr, isCut, failure } = await runProgram(npm.command, {
        args: [...npm.args, ...args, ...OPTIONS],
        cwd: folder,
        env: npmEnvironment(npm, folder, proxyUrl),
        // Nobody reads what it says when all is well, however much it is.
        maxBytes: Number.POSITIVE_INFINITY,
        onOutput() {},
        timeoutMs: Math.max(1, end - performance.now()),
      });
      if (isCut) {
        throw new Error(`npm dependency install exceeded ${timeoutMs}ms and was terminated`);
      }
      if (code === 0) return;
      throw new Error(`npm dependency ${step} exited ${code}: ${failure ?? stderr.trim()}`);
    };
    await run('resolution', ['install', '--package-lock-only']);
    if ((await sanitizeDependencyLockfiles(folder)).removedUnsafe) {
      throw new Error('npm dependency resolution produced a non-registry lockfile source');
    }
    await run('install', ['ci']);
  });
}

/** Leaves the folder as it was, so that somebody can install the rest by hand. Never fails. */
async function cleanupFailedDependencyInstall(
  folder: string,
  snapshots: ReadonlyMap<string, string>,
): Promise<void> {
  await rm(join(folder, 'node_modules'), { recursive: true, force: true }).catch(() => {});
  for (const name of NPM_LOCKFILE_NAMES) {
    const path = join(folder, name);
    const text = snapshots.get(name);
    await (text === undefined ? rm(path, { force: true }) : writeFile(path, text)).catch(() => {});
  }
}

/**
 * Installs what an imported plugin depends on into its folder: from the public registry alone, and
 * without running anything of it. Never fails; the plugin is there without them, too.
 */
export async function installExtensionDependencies(
  folder: string,
  { getNpm, network, timeoutMs = NPM_INSTALL_TIMEOUT_MS }: DependencyOptions,
): Promise<DependencyInstallResult> {
  const text = await readFile(join(folder, 'package.json'), 'utf8').catch(() => undefined);
  if (text === undefined) return { state: 'skipped' };
  try {
    const manifest = readManifest(text);
    checkDependencies(manifest);
    const { snapshots } = await sanitizeDependencyLockfiles(folder);
    if (!hasDependencies(manifest)) return { state: 'skipped' };
    try {
      await runNpm(await getNpm(), { folder, timeoutMs, network });
    } catch (error) {
      await cleanupFailedDependencyInstall(folder, snapshots);
      throw error;
    } finally {
      await rm(join(folder, '.npm-cache'), { recursive: true, force: true }).catch(() => {});
    }
    return { state: 'installed' };
  } catch (error) {
    return { state: 'failed', error: dependencyErrorTail(messageOf(error)) };
  }
}
