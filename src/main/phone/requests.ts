/*
 * Answers the window's requests about the phone by handing them to the link. Each handler checks
 * the sender before it reads or changes anything, so a new one has to begin with the same check.
 */
import type { IpcRegistrar } from '#main/core';
import { CodedError } from '#shared/errors';
import type { PhoneProject } from '#shared/ipc';
import type { PhoneConnectionService } from './link/link.ts';

const MAX_PATH_LENGTH = 8192;

export interface PhoneIpcOptions {
  registrar: IpcRegistrar;
  phone: { link: PhoneConnectionService; projects(): Promise<PhoneProject[]> };
}

/** Requests about the phone come from the main window only: a paired phone commands the agent. */
export function registerPhoneIpc({ registrar, phone }: PhoneIpcOptions): void {
  const { link, projects } = phone;
  registrar.handleWithEvent('phoneConnectionStatus', async (sender) => {
    registrar.assertMainWindowSender(sender);
    // The projects are awaited first, so the status is the one that holds when they have arrived.
    return { projects: await projects(), status: link.status() };
  });
  registrar.handleWithEvent('phoneConnectionPair', (sender, projectPath) => {
    registrar.assertMainWindowSender(sender);
    // The argument's type is tested at run time. An empty string passes here and is refused below,
    // and 8192 characters are still accepted. Whether the project exists is found out in
    // `Pairing.start`.
    const isPath = typeof projectPath === 'string' && projectPath.length <= MAX_PATH_LENGTH;
    if (!isPath || !projectPath) throw new CodedError('INVALID_ARGUMENT', 'Invalid project');
    return link.pair(projectPath);
  });
  registrar.handleWithEvent('phoneConnectionDisconnect', (sender) => {
    registrar.assertMainWindowSender(sender);
    return link.disconnect();
  });
  registrar.handleWithEvent('phoneConnectionCancelPairing', (sender) => {
    registrar.assertMainWindowSender(sender);
    return link.cancelPairing();
  });
}
