/*
 * Registers one handler, which checks that the sender is the main window before it answers with
 * the reporting status.
 */
import type { IpcRegistrar } from '#main/core';
import type { ReportingService } from './reporting.ts';

export function registerReportingIpc(
  registrar: IpcRegistrar,
  reporting: Pick<ReportingService, 'status'>,
): void {
  registrar.handleWithEvent('reportingStatus', (sender) => {
    registrar.assertMainWindowSender(sender);
    return reporting.status();
  });
}
