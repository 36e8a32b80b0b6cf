import { CalendarClock, GitPullRequest } from 'lucide-react';
import { create } from 'zustand';
import { type Icon, PluginIcon, scaledIcon } from '#renderer/kit';
import type { Page } from '#renderer/store';
import type { TextKey } from '#shared/texts';

/** The pages that a search can open. */
export const SEARCH_PAGES: readonly { page: Page; labelKey: TextKey; icon: Icon }[] = [
  { page: 'pulls', labelKey: 'pulls.title', icon: scaledIcon(GitPullRequest) },
  { page: 'scheduled', labelKey: 'scheduled.title', icon: scaledIcon(CalendarClock) },
  { page: 'plugins', labelKey: 'nav.plugins', icon: PluginIcon },
];

const DAY_MS = 86_400_000;

/**
 * The groups by age, the newest first, each with the number of days before today on which it
 * begins.
 */
const BUCKET_DAYS = {
  today: 0,
  yesterday: 1,
  previous7Days: 7,
  previous30Days: 30,
  earlier: Number.POSITIVE_INFINITY,
};

export type RecencyBucket = keyof typeof BUCKET_DAYS;
export const RECENCY_BUCKETS = Object.keys(BUCKET_DAYS) as RecencyBucket[];

/** `startOfToday` is the last local midnight, in milliseconds. */
export function recencyBucket(timestamp: string | undefined, startOfToday: number): RecencyBucket {
  const time = Date.parse(timestamp ?? '');
  const isIn = (bucket: RecencyBucket) => time >= startOfToday - BUCKET_DAYS[bucket] * DAY_MS;
  return RECENCY_BUCKETS.find(isIn) ?? 'earlier';
}

interface GlobalSearchQuery {
  query: string;
  setQuery(query: string): void;
}

/** The latest query: it is still there when the search is opened again. */
export const useGlobalSearchQuery = create<GlobalSearchQuery>()((set) => ({
  query: '',
  setQuery: (query) => set({ query }),
}));
