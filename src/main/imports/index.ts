/** What other coding tools have left on this machine: chats, models, skills and servers. */
export { registerImportIpc } from './requests.ts';
