import type { MainEvents } from '#main/core';

export interface PhoneLinkOptions {
  /** It relays the turns that the phone has begun. */
  events: Pick<MainEvents, 'agent'>;
}

/** The link to the user's phone, from which they prompt the agent. */
export interface PhoneLink {
  /** Gives the phone up, as when the account signs out. */
  disconnect(): void;
}

/** Until a phone can be paired, there is none to relay anything to. */
export function createPhoneLink(_: PhoneLinkOptions): PhoneLink {
  return { disconnect() {} };
}
