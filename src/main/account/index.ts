/** The account at the service, and what is told to the service of its turns. */
export { type Account, createAccount } from './account.ts';
export { createPaymentWindow } from './payment-window/payment-window.ts';
export { createReportingService, type ReportingService } from './reporting/reporting.ts';
export { registerReportingIpc } from './reporting/requests.ts';
export { registerAccountIpc } from './requests.ts';
