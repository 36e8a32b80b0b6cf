import { readText } from '#main/core';
import { CodedError, messageOf } from '#shared/errors';

/** The system and processor of the other machine. */
export interface RemoteTarget {
  platform: 'linux' | 'darwin';
  arch: 'x64' | 'arm64';
}

const PLATFORMS: Partial<Record<string, RemoteTarget['platform']>> = {
  linux: 'linux',
  darwin: 'darwin',
};
const ARCHS: Partial<Record<string, RemoteTarget['arch']>> = {
  x86_64: 'x64',
  amd64: 'x64',
  aarch64: 'arm64',
  arm64: 'arm64',
};

const CHECKSUM_TIMEOUT_MS = 30_000;
const MAX_CHECKSUM_BYTES = 64 * 1024;

/** Reads what "uname -s && uname -m" has printed, below whatever the login greets with. */
export function resolveTarget(stdout: string): RemoteTarget | undefined {
  const [system = '', machine = ''] = stdout
    .split('\n')
    .map((line) => line.trim().toLowerCase())
    .filter(Boolean)
    .slice(-2);
  const platform = PLATFORMS[system];
  const arch = ARCHS[machine];
  return platform && arch && { platform, arch };
}

export const targetKey = ({ platform, arch }: RemoteTarget) => `${platform}-${arch}`;

/** The digest of the artifact in a file as "sha256sum" writes it, or of a file with nothing else. */
export function parseChecksumFile(text: string, artifactName: string): string | undefined {
  for (const line of text.split('\n')) {
    const [digest = '', ...words] = line.trim().split(/\s+/);
    if (!/^[0-9a-f]{64}$/i.test(digest)) continue;
    const name = words.join(' ').replace(/^\*/, '').split('/').at(-1);
    if (!name || name === artifactName) return digest.toLowerCase();
  }
  return undefined;
}

export async function defaultFetchChecksum(url: string): Promise<string> {
  const failed = (why: string, status?: number) => {
    const message = `published checksum could not be downloaded (${why})`;
    return new CodedError('HOST_BOOTSTRAP_FAILED', message, { url, status });
  };
  const signal = AbortSignal.timeout(CHECKSUM_TIMEOUT_MS);
  const response = await fetch(url, { signal }).catch((error) => {
    throw failed(messageOf(error));
  });
  if (response.ok) return readText(response, MAX_CHECKSUM_BYTES);
  throw failed(`HTTP ${response.status}`, response.status);
}

/** With or without the "v" that release names begin with. */
export function versionsMatch(remote: string, local: string): boolean {
  const [theirs, ours] = [remote, local].map((version) => version.trim().replace(/^v/, ''));
  return theirs !== '' && theirs === ours;
}
