import { compareVersions, validate } from 'compare-versions';
import { readText } from '#main/core';
import { record, trimmed } from '#shared/values';

/** A version that is newer than the running one. */
export interface Release {
  version: string;
  notes?: string;
}

/** The machines that there are releases for, as the download site calls them. */
const TARGETS: Record<string, string> = {
  'win32-x64': 'windows-x64',
  'darwin-x64': 'macos-x64',
  'darwin-arm64': 'macos-arm64',
};

export interface DownloadSite {
  /** The address that names the newest release; nothing for machines that get none. */
  feedUrl?: string;
  /** The page from which the user downloads it. */
  releasesUrl: string;
}

export function platformUpdateFeed(origin: string, platform: string, arch: string): DownloadSite {
  const target = TARGETS[`${platform}-${arch}`];
  if (!target) return { releasesUrl: `${origin}/` };
  const file = platform === 'darwin' ? 'latest-mac.yml' : 'latest.yml';
  return {
    feedUrl: `${origin}/updates/${target}/${file}`,
    releasesUrl: `${origin}/download/${target}`,
  };
}

const MAX_FEED_BYTES = 1024 * 1024;

/** Reads the feed. Answers nothing when the running version is the newest. */
export async function findRelease(
  feedUrl: string,
  currentVersion: string,
): Promise<Release | undefined> {
  const response = await fetch(feedUrl);
  const text = await readText(response, MAX_FEED_BYTES);
  if (!response.ok) throw new Error(`the download site answered ${response.status}`);
  const { parse } = await import('./yaml.ts');
  const feed = record(parse(text));
  const version = trimmed(feed?.version);
  if (!version || !validate(version)) throw new Error('the release feed names no version');
  if (compareVersions(version, currentVersion) <= 0) return undefined;
  return { version, notes: trimmed(feed?.releaseNotes) };
}
