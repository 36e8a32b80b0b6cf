/** The user's other machines: their sessions stand in this window nearly as if they ran here. */
export { createRemoteHostsBoot, type RemoteHostsBoot } from './hosts.ts';
export { registerRemoteHostIpc } from './requests.ts';
