/**
 * Takes over chats, models, skills and servers that other coding tools have left on this machine.
 */
export { registerAgentImportIpc } from './requests.ts';
