/**
 * Fails when the signed-in account may not chat. Answers a check that fails once somebody else has
 * signed in since.
 */
export type AssertChatAccount = () => Promise<() => void>;

/** Until there are accounts, the key of the service alone decides. */
export const assertChatAccount: AssertChatAccount = async () => () => {};
