import { CodedError } from '#shared/errors';

/** The accounts of model vendors. This edition has none, so every question ends in a refusal. */
export interface VendorOAuth {
  /** The credentials of a signed-in account, for one request. */
  resolveAuth(providerId: string): Promise<unknown>;
  signIn(): Promise<never>;
}

export function createVendorOAuth(): VendorOAuth {
  return {
    async resolveAuth(providerId) {
      throw new Error(`vendor account not signed in: ${providerId}`);
    },
    async signIn() {
      throw new CodedError('PLATFORM_PROVIDER_REQUIRED', 'This edition has no vendor accounts');
    },
  };
}
