export { isCertificateVerificationError } from './certificates.ts';
export { type ErrorCode, ErrorCodes } from './codes.ts';
export {
  type AppError,
  CodedError,
  describeError,
  isStoreFull,
  locatedMessage,
  messageOf,
  stableCode,
} from './failure.ts';
export { type RpcErrorObject, rpcErrorFromWire, rpcErrorToWire } from './wire.ts';
