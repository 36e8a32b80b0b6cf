/** The one secret in which host-core keeps the account. There is none before the first sign-in. */
export const ACCOUNT_SECRET_REF = 'platform-account-v1';
