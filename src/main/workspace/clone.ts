import { mkdir, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { ProgramResult } from '#main/core';
import { isFolder } from '#node/files';
import { CodedError } from '#shared/errors';
import { parseGitCloneUrl } from '#shared/projects';
import { withoutEnd } from '#shared/values';
import { runGitClone } from './git/run-git.ts';

const GIT_CLONE_TIMEOUT_MS = 10 * 60 * 1000;
const MAX_MESSAGE_LENGTH = 280;

export interface CloneOptions {
  network: {
    allowInsecureUserEndpointsEnabled(): boolean;
    noteInsecureUserEndpoint(host: string): void;
  };
}

export interface CloneRequest {
  url: string;
  parentPath: string;
  signal?: AbortSignal;
  /** Hears how much is done, from 0 to 1. */
  onProgress?(share: number): void;
}

/** How much of a clone is done when one of its steps begins, as git names them. */
const STEPS: [name: RegExp, from: number, to: number][] = [
  [/Receiving objects: +(\d+)%/g, 0, 0.8],
  [/Resolving deltas: +(\d+)%/g, 0.8, 0.95],
  [/Updating files: +(\d+)%/g, 0.95, 1],
];

export function cloneProgress(output: string): number | undefined {
  for (const [name, from, to] of STEPS.toReversed()) {
    const percent = [...output.matchAll(name)].at(-1)?.[1];
    if (percent) return from + (to - from) * (Number(percent) / 100);
  }
  return undefined;
}

const invalidUrl = () => new CodedError('INVALID_ARGUMENT', 'Enter a git repository URL');

/**
 * The line that says what has failed. Git goes on with what followed from it, and with advice. Why
 * there was no connection, ssh says in the line before.
 */
export function cloneComplaint(output: string): string | undefined {
  const lines = output.split(/[\r\n]+/).filter((line) => line.trim());
  const failed = lines.findIndex((line) => /^(?:fatal|error): /.test(line));
  const isOfSsh = failed > 1 && lines[failed]?.startsWith('fatal: Could not read from remote');
  return lines[isOfSsh ? failed - 1 : failed] ?? lines.at(-1);
}

const NO_SIGN_IN = /^fatal: (?:could not read (?:Username|Password)|Authentication failed) for /;

function failureOf(
  { failure, isCut, stderr }: ProgramResult,
  { host, signal }: { host: string | undefined; signal: AbortSignal | undefined },
): CodedError {
  if (failure === 'ENOENT') return new CodedError('NOT_FOUND', 'Git is not installed');
  if (signal?.aborted) return new CodedError('TOOL_ABORTED', 'git clone was cancelled');
  if (isCut) return new CodedError('TIMEOUT', 'git clone timed out');
  const complaint = cloneComplaint(stderr) || failure || 'git clone failed';
  const message = complaint.slice(0, MAX_MESSAGE_LENGTH);
  return NO_SIGN_IN.test(complaint)
    ? new CodedError('GIT_SIGN_IN', message, { place: host })
    : new CodedError('TOOL_FAILED', message);
}

/** Clones repositories that the user names. Answers the new folder. */
export function createClone({ network }: CloneOptions) {
  return async ({ url: typed, parentPath, signal, onProgress }: CloneRequest): Promise<string> => {
    const allowInsecureHttp = network.allowInsecureUserEndpointsEnabled();
    const target = parseGitCloneUrl(typed, { allowInsecureHttp });
    if (!target) throw invalidUrl();
    const { url, name } = target;
    const parsed = URL.canParse(url) ? new URL(url) : undefined;
    if (parsed && ['http:', 'git:'].includes(parsed.protocol)) {
      network.noteInsecureUserEndpoint(withoutEnd(parsed.hostname.toLowerCase(), '.'));
    }
    const parent = resolve(parentPath);
    if (!(await isFolder(parent))) {
      throw new CodedError('NOT_FOUND', 'Choose a folder to clone into');
    }
    const destination = join(parent, name);
    // Made here, so that a clone that fails takes away nothing but what it has begun.
    await mkdir(destination).catch((error) => {
      if (error.code !== 'EEXIST') throw error;
      throw new CodedError('CONFLICT', `"${name}" already exists in that folder`);
    });
    const result = await runGitClone(url, destination, {
      timeoutMs: GIT_CLONE_TIMEOUT_MS,
      signal,
      onComplaint(text) {
        const share = cloneProgress(text);
        if (share !== undefined) onProgress?.(share);
      },
    });
    if (result.code === 0 && !result.isCut) return destination;
    // On Windows, programs that git has started may need a moment to let go of their files.
    await rm(destination, { recursive: true, force: true, maxRetries: 10 }).catch(() => {});
    throw failureOf(result, { host: parsed?.host, signal });
  };
}
