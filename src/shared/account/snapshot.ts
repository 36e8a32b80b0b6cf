import type { TextKey } from '#shared/texts';
import type { AccountPayment, AccountPlan, AccountSubscription, PaymentMethod } from './billing.ts';

/** The service's offers and demands around accounts. */
export interface AccountFeatures {
  /** Units of quota in one US dollar. */
  quotaPerUnit?: number;
  usdExchangeRate?: number;
  register: boolean;
  passwordLogin: boolean;
  passwordRegister: boolean;
  /** The password is sent encrypted. */
  passwordEncryption: boolean;
  /** Registration takes a code that is sent by e-mail. */
  emailVerification: boolean;
  /** The service wants proof that a human signs in, which cannot be given here. */
  challengeRequired: boolean;
  challengeSiteKey: string;
  agreementRequired: boolean;
  privacyRequired: boolean;
}

export interface AccountUser {
  id: number;
  username: string;
  email: string;
  group: string;
  /** The balance, in units of quota. */
  quota: number;
}

/** The state of the account at a moment, as far as it is known. */
export interface AccountSnapshot {
  features: AccountFeatures;
  user: AccountUser | null;
  /** Missing while it is not known. */
  subscriptions?: AccountSubscription[];
  plans: AccountPlan[];
  groups: string[];
  paymentMethods: PaymentMethod[];
  /** The newest order. */
  payment: AccountPayment | null;
  /** All orders, the newest first. */
  payments: AccountPayment[];
  /** A payment page is on screen. */
  isPaying: boolean;
  /** Password and name were right, and a code is awaited. */
  twoFactorRequired: boolean;
  /** Whether the sign-in outlives the application. */
  sessionPersistent: boolean;
  /** The key of a text; only when something above could not be loaded. */
  loadError?: string;
  /** The key of a text that says why, where that is known. */
  loadErrorReason?: TextKey;
}

export interface AccountLoginForm {
  /** The name or the e-mail address. */
  username: string;
  password: string;
  challenge?: string;
}

export interface AccountEmailForm {
  email: string;
  challenge?: string;
}

export interface AccountRegistrationForm extends AccountEmailForm {
  username: string;
  password: string;
  /** From the e-mail. */
  code?: string;
  acceptedTerms?: boolean;
}

export type AccountPolicy = 'agreement' | 'privacy';

/** An announcement of the service. */
export interface PlatformNotice {
  /** Empty when there is none. */
  content: string;
  /** Until it has been shown once since the application's start. */
  autoOpen: boolean;
}
