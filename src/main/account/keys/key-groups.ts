/*
 * Reads from the service which groups a key can be routed through, and translates routings between
 * the service's field names and the page's. Loading asks for the profile, then the groups, and for
 * the auto groups only when the list of groups contains `AUTO_GROUP`. The loaded options are what
 * a routing from the page is checked against before it becomes request fields. A malformed answer
 * fails with "invalid_response", an unacceptable choice with "invalid_key_group".
 */
import {
  AUTO_GROUP,
  isOfferedRouting,
  type KeyGroup,
  type KeyGroupOptions,
  type KeyRouting,
} from '#shared/account';
import { type JsonRecord, record } from '#shared/values';
import { invalidResponse, isId } from '../checks.ts';
import type { AccountSessionClient } from '../contract.ts';
import { AccountError } from '../error.ts';
import { type RoutingFields, signedInUser } from './key-requests.ts';

const invalid = () => invalidResponse('API key group settings are unavailable');
const refused = (message: string) => new AccountError('invalid_key_group', message);

const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string');

/** The group of the signed-in user. */
export async function currentKeyGroup(
  http: AccountSessionClient,
): Promise<{ userId: number; group: string }> {
  const userId = signedInUser(http);
  const profile = record(await http.ask(http.epoch, '/api/user/self'));
  const group = profile?.group;
  // The profile must carry the id of the signed-in user, or somebody else's group would be
  // answered under this `userId`.
  if (profile?.id !== userId || typeof group !== 'string' || !group.trim()) throw invalid();
  return { userId, group };
}

/** Loads the groups that a key's routing can be chosen from. */
export async function loadKeyGroups(http: AccountSessionClient): Promise<KeyGroupOptions> {
  // Taken before the first await, so that the later requests fail when the session changes in
  // between, instead of mixing the groups of two users.
  const { epoch } = http;
  const { userId, group: currentGroup } = await currentKeyGroup(http);
  const found = record(await http.ask(epoch, '/api/user/self/groups'));
  if (!found) throw invalid();
  const groups = Object.entries(found).map(([name, value]) => readGroup(name, value));
  const options = { userId, currentGroup, groups };
  const names = new Set(groups.map(({ name }) => name));
  if (!names.has(AUTO_GROUP)) return { ...options, autoGroups: [], maxAutoGroups: 0 };

  const answer = record(await http.ask(epoch, '/api/token/auto-groups'));
  if (!isTexts(answer?.groups) || !isId(answer.max_count)) throw invalid();
  // Keeps the service's order. With auto, pro and max on offer, an answer of max, auto and other
  // leaves only max.
  const autoGroups = answer.groups.filter((name) => name !== AUTO_GROUP && names.has(name));
  return { ...options, autoGroups, maxAutoGroups: answer.max_count };
}

function readGroup(name: string, value: unknown): KeyGroup {
  const { desc: description, ratio } = record(value) ?? {};
  const isRatio =
    typeof ratio === 'string' || (typeof ratio === 'number' && Number.isFinite(ratio));
  if (!name.trim() || typeof description !== 'string' || !isRatio) throw invalid();
  return { name, description, ratio };
}

/** The routing of a key that the service describes. */
export function readKeyRouting(details: JsonRecord): KeyRouting {
  const { group, cross_group_retry: crossGroupRetry } = details;
  // Missing or null auto groups count as none, whereas a missing group or retry flag fails below.
  const autoGroups = details.auto_groups ?? [];
  if (typeof group !== 'string' || typeof crossGroupRetry !== 'boolean' || !isTexts(autoGroups)) {
    throw invalid();
  }
  return { group, autoGroups, crossGroupRetry };
}

/** The routing that the page asks for, as the service takes it. */
export function routingFields(routing: unknown, options: KeyGroupOptions): RoutingFields {
  const { group, autoGroups, crossGroupRetry } = record(routing) ?? {};
  const isKnown = options.groups.some(({ name }) => name === group);
  if (!isKnown || typeof crossGroupRetry !== 'boolean' || !isTexts(autoGroups)) {
    throw refused('Choose an available API key group');
  }
  // Outside `AUTO_GROUP` the order and the flag must be well-formed but are dropped: max with
  // ['pro'] and true becomes max with [] and false.
  if (group !== AUTO_GROUP) return { group, auto_groups: [], cross_group_retry: false };
  if (!isOfferedRouting(options, { group, autoGroups })) {
    throw refused('Choose an available Auto group order');
  }
  return { group, auto_groups: autoGroups, cross_group_retry: crossGroupRetry };
}
