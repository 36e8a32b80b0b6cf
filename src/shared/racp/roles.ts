import { RacpError } from './errors.ts';
import type { RacpMethods } from './methods.ts';

export type RacpRole = 'viewer' | 'controller' | 'approver' | 'owner';

/** The requests on a paired connection. */
export type RacpOperation = Exclude<keyof RacpMethods, `connection/${string}`>;

/** The role that an operation needs. An owner may do everything. */
export const RACP_OPERATIONS: Readonly<Record<RacpOperation, RacpRole>> = {
  'events/subscribe': 'viewer',
  'session/list': 'viewer',
  'session/get': 'viewer',
  'session/attach': 'viewer',
  'session/configure': 'controller',
  'session/fork': 'controller',
  'session/rename': 'controller',
  'session/compact': 'controller',
  'session/delete': 'owner',
  'turn/start': 'controller',
  'turn/stop': 'controller',
  'turn/interrupt': 'controller',
  'input/respond': 'controller',
  'approval/respond': 'approver',
};

/** On whose behalf something is done. */
export interface RacpPrincipal {
  /** Names who it is, also to the next run of the host. */
  subject: string;
  roles: readonly RacpRole[];
  /** Stands for the user at this machine, and so may do all that a session allows. */
  pairedDevice?: boolean;
}

export function isAllowed({ roles }: RacpPrincipal, operation: RacpOperation): boolean {
  return roles.includes('owner') || roles.includes(RACP_OPERATIONS[operation]);
}

/** Fails with "FORBIDDEN". */
export function requireRole(principal: RacpPrincipal, operation: RacpOperation): void {
  if (isAllowed(principal, operation)) return;
  throw new RacpError('FORBIDDEN', `${operation} needs the role ${RACP_OPERATIONS[operation]}`);
}
