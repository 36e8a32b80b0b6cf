import { isCommonGroup, type PaymentState } from '#shared/account';
import { record } from '#shared/values';
import { isCount, isId } from '../checks.ts';
import type { CheckoutOrder } from '../contract.ts';
import { type AccountSession, validAuth } from '../session/session.ts';

/** The key that was given to a provider for a user. */
export interface KeySelection {
  providerId: string;
  tokenId: number;
  /** Of the key's value, which is the provider's secret. */
  fingerprint: string;
}

/** The account as it is stored, with lists by user id. */
export interface AccountVaultState {
  version: 1;
  auth: AccountSession | null;
  /** The newest first. */
  orders: Record<string, CheckoutOrder[]>;
  selections: Record<string, KeySelection>;
  /** Who signed in last and has not signed out. The service's keys in the settings are theirs. */
  keyOwner?: number | undefined;
}

const STATES: readonly PaymentState[] = [
  'pending',
  'paid',
  'configured',
  'provision_error',
  'unknown',
  'failed',
];

const isText = (value: unknown): value is string => typeof value === 'string';
const isOptional = (value: unknown, check: (value: unknown) => boolean) =>
  value === undefined || check(value);

export function validOrder(value: unknown): value is CheckoutOrder {
  const order = record(value);
  const form = record(order?.form);
  return (
    order !== undefined &&
    form !== undefined &&
    Object.values(form).every(isText) &&
    [order.id, order.expectedGroup].every((text) => isText(text) && text !== '') &&
    !isCommonGroup(order.expectedGroup as string) &&
    [order.userId, order.planId].every(isId) &&
    [order.method, order.tradeNo, order.url, order.tokenName].every(isText) &&
    (order.tokenName as string).startsWith('Tessary-') &&
    typeof order.creationAttempted === 'boolean' &&
    STATES.some((state) => state === order.state) &&
    isOptional(order.lastSubscriptionId, isCount) &&
    isOptional(order.tokenId, isId) &&
    isOptional(order.group, isText) &&
    isOptional(order.error, isText)
  );
}

function validSelection(value: unknown): value is KeySelection {
  const selection = record(value);
  return (
    selection !== undefined &&
    isText(selection.providerId) &&
    selection.providerId !== '' &&
    isId(selection.tokenId) &&
    isText(selection.fingerprint) &&
    /^[0-9a-f]{64}$/.test(selection.fingerprint)
  );
}

/** Whether every member is named by a user's id and fits. */
function isByUser(value: unknown, fits: (entry: unknown, userId: number) => boolean): boolean {
  const entries = record(value);
  if (!entries) return false;
  return Object.entries(entries).every(
    ([key, entry]) => /^[1-9]\d*$/.test(key) && isId(Number(key)) && fits(entry, Number(key)),
  );
}

const areOrdersOf = (orders: unknown, userId: number) =>
  Array.isArray(orders) &&
  orders.every((order) => validOrder(order) && order.userId === userId) &&
  new Set(orders.map(({ id }) => id)).size === orders.length;

/** The stored account; nothing when any of it is damaged, since half of it would be worse. */
export function readState(text: string): AccountVaultState | undefined {
  let state: unknown;
  try {
    state = JSON.parse(text);
  } catch {
    return undefined;
  }
  const fields = record(state);
  const isWhole =
    fields?.version === 1 &&
    (fields.auth === null || validAuth(fields.auth)) &&
    isByUser(fields.orders, areOrdersOf) &&
    isByUser(fields.selections, validSelection) &&
    isOptional(fields.keyOwner, isId);
  return isWhole ? (state as AccountVaultState) : undefined;
}
