import type { TextKey } from '#shared/texts';

/** Why a list of models did not come, as the user is told. */
export interface ModelFetchError {
  summaryKey: TextKey;
  summaryParams?: { status: number };
  /** The failure's own words, when nothing better is known and they can be read. */
  detail?: string;
}

const STATUS = /\((\d{3})\)|\bHTTP\s+(\d{3})\b|\bstatus(?:\s*code)?[:\s]+(\d{3})\b/i;

/** The HTTP status that a text names; 0 for none. */
function statusFromErrorText(text: string): number {
  const found = STATUS.exec(text);
  return Number(found?.[1] ?? found?.[2] ?? found?.[3] ?? 0);
}

interface Kind {
  statuses?: readonly number[];
  words?: RegExp;
  summaryKey: TextKey;
}

/** The first one that fits counts. */
const KINDS: readonly Kind[] = [
  {
    statuses: [401, 403],
    words: /\b(unauthorized|forbidden|invalid api key|api key (?:was )?rejected)\b/i,
    summaryKey: 'errors.PROVIDER_UNAUTHORIZED',
  },
  { statuses: [407], words: /\bproxy refuses\b/i, summaryKey: 'errors.PROXY_UNAUTHORIZED' },
  { statuses: [404], summaryKey: 'settings.modelsFetchNotFound' },
  { statuses: [429], summaryKey: 'errors.PROVIDER_RATE_LIMITED' },
  {
    statuses: [408],
    words: /\b(aborted|abort(?:error)?|timed? ?out|timeout)\b/i,
    summaryKey: 'errors.TIMEOUT',
  },
  {
    words:
      /\b(failed to fetch|fetch failed|network(?:\s*error)?|ENOTFOUND|ECONNREFUSED|ECONNRESET|ERR_CONNECTION|CERT_|SSL)\b/i,
    summaryKey: 'errors.NETWORK_ERROR',
  },
  {
    words: /not valid JSON|Unexpected token|Unexpected end of JSON|JSON\.parse|invalid json/i,
    summaryKey: 'settings.modelsFetchInvalidResponse',
  },
];

const MAX_DETAIL = 140;

/** Longer texts, and pages of a web server, tell a user nothing. */
function errorDetailText(text: string): string | undefined {
  if (text === '' || text.startsWith('<') || text.length > 180) return undefined;
  return text.length > MAX_DETAIL ? `${text.slice(0, MAX_DETAIL)}…` : text;
}

export function classifyModelFetchError(error: string | undefined): ModelFetchError {
  const text = (error ?? '').replace(/\s+/g, ' ').trim();
  const status = statusFromErrorText(text);
  const kind = KINDS.find(({ statuses, words }) => statuses?.includes(status) || words?.test(text));
  if (kind) return { summaryKey: kind.summaryKey };
  if (status >= 400) {
    return { summaryKey: 'settings.modelsFetchFailedStatus', summaryParams: { status } };
  }
  const detail = errorDetailText(text);
  return { summaryKey: 'settings.modelsFetchFailed', ...(detail && { detail }) };
}
