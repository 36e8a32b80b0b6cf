export type AccountKeyStatus = 'enabled' | 'disabled' | 'exhausted' | 'expired' | 'unknown';

/** An API key of the account, without its value. */
export interface AccountKey {
  id: number;
  name: string;
  group: string;
  status: AccountKeyStatus;
  /** In seconds; null when it never expires. */
  expiresAt: number | null;
  /** Whether requests with it are answered now. */
  usable: boolean;
  /** Whether the agent works with it. */
  selected: boolean;
}

export interface AccountKeyPage {
  userId: number;
  /** Counts from 1. */
  page: number;
  pageSize: number;
  /** Of all pages. */
  total: number;
  items: AccountKey[];
}

/** Which groups of models answer the requests that are made with a key. */
export interface KeyRouting {
  /** "auto" tries several groups. */
  group: string;
  /** These are tried by "auto", in this order; empty leaves the choice to the service. */
  autoGroups: string[];
  /** Whether the service may try a failed request again in another group. */
  crossGroupRetry: boolean;
}

export interface KeyGroup {
  name: string;
  description: string;
  /** The price of requests in the group, compared with the list price. */
  ratio: string | number;
}

/** The choices for a key's routing. */
export interface KeyGroupOptions {
  userId: number;
  /** The group that the user belongs to. */
  currentGroup: string;
  groups: KeyGroup[];
  /** The groups that "auto" may try. */
  autoGroups: string[];
  /** Most groups that one key can name. */
  maxAutoGroups: number;
  /** How it is now, when asked for a certain key. */
  routing?: KeyRouting;
}

const MAX_NAME_BYTES = 50;

export function isKeyName(name: string): boolean {
  const { length } = new TextEncoder().encode(name.trim());
  return length > 0 && length <= MAX_NAME_BYTES;
}

/** The group that tries several others. */
export const AUTO_GROUP = 'auto';

/** Whether the service offers what a routing names. */
export function isOfferedRouting(
  { groups, maxAutoGroups }: Pick<KeyGroupOptions, 'groups' | 'maxAutoGroups'>,
  { group, autoGroups }: Pick<KeyRouting, 'group' | 'autoGroups'>,
): boolean {
  const names = groups.map(({ name }) => name);
  if (!names.includes(group)) return false;
  return (
    group !== AUTO_GROUP ||
    (autoGroups.length <= maxAutoGroups &&
      new Set(autoGroups).size === autoGroups.length &&
      autoGroups.every((name) => name !== AUTO_GROUP && names.includes(name)))
  );
}
