import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Packages that only a benchmark compares us with, and that are no part of the project. */
export interface FetchedPackages {
  /** The path of a file in them. */
  path(file: string): string;
  remove(): void;
}

/** Has npm fetch packages of certain versions into a folder of their own. */
export function fetchPackages(...packages: string[]): FetchedPackages {
  const folder = mkdtempSync(join(tmpdir(), 'packages-'));
  const quietly = ['--no-audit', '--no-fund', '--ignore-scripts', '--loglevel=error'];
  // By itself npm waits 15 minutes where there is no network, or a registry that does not answer.
  const soon = [
    '--prefer-offline',
    '--fetch-timeout=30000',
    '--fetch-retries=5',
    '--fetch-retry-mintimeout=1000',
    '--fetch-retry-maxtimeout=5000',
  ];
  execFileSync('npm', ['install', '--prefix', folder, ...quietly, ...soon, ...packages]);
  return {
    path: (file) => join(folder, 'node_modules', file),
    remove: () => rmSync(folder, { recursive: true }),
  };
}
