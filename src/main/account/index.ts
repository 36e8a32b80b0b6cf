/** The account at the service, and what is told to the service of its turns. */
export { type Account, createAccount } from './account.ts';
export { createBilling } from './billing/billing.ts';
export { createReporting, type Reporting } from './reporting.ts';
