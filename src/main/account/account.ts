export interface AccountOptions {
  /** Ends at sign-out what an account has going here: dictation, phone link and turns. */
  endAccountWork(): Promise<void>;
}

/** The user's account at the service. */
export interface Account {
  /**
   * Fails when it may not chat. Answers a test that fails with "auth_required" once somebody else
   * has signed in since.
   */
  assertChatAccount(): Promise<() => void>;
}

/** Until there are accounts, the key of the service alone decides, and nobody signs out. */
export function createAccount(_: AccountOptions): Account {
  return { assertChatAccount: async () => () => {} };
}
