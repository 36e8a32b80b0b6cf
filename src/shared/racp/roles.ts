import { RacpError } from './errors.ts';

export type RacpRole = 'viewer' | 'controller' | 'approver' | 'owner';

/** The role that an operation needs. An owner may do everything. */
export const RACP_OPERATIONS = {
  'session/attach': 'viewer',
  'turn/start': 'controller',
  'turn/stop': 'controller',
  'turn/interrupt': 'controller',
  'input/respond': 'controller',
  'approval/respond': 'approver',
} as const satisfies Record<string, RacpRole>;

export type RacpOperation = keyof typeof RACP_OPERATIONS;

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
