/** The remote agent control protocol: what a host of agent sessions and its clients share. */
export { REMOTE_HOST_TARGET, remoteHostBundle } from './bundle.ts';
export { RacpError, type RacpRemoteError } from './errors.ts';
export {
  isDurableEventKind,
  type RacpCursor,
  type RacpEvent,
  type RacpEventKind,
  type RacpEventSource,
  type RacpPayload,
} from './events.ts';
export {
  encodeFrame,
  errorFrame,
  errorFromObject,
  isRequest,
  isResponse,
  JSON_RPC_CODES,
  parseFrame,
  type RacpFrame,
  type RacpRequest,
  type RacpResponse,
} from './frames.ts';
export {
  RACP_PROTOCOL_VERSION,
  RACP_WS_PATH,
  RACP_WS_SUBPROTOCOL,
  type RacpMethods,
  type RacpNotifications,
} from './methods.ts';
export {
  RACP_DECISIONS,
  RACP_DEFAULT_LIMITS,
  type RacpApprovalRequest,
  type RacpApprovalResult,
  type RacpDecision,
  type RacpInputRequest,
  type RacpSession,
  type RacpSessionSnapshot,
  type RacpTurn,
  type RacpTurnEnd,
} from './records.ts';
export {
  isAllowed,
  RACP_OPERATIONS,
  type RacpOperation,
  type RacpPrincipal,
  type RacpRole,
  requireRole,
} from './roles.ts';
