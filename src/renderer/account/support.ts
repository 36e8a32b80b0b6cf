/** Where users reach the support of the service. */
export const SUPPORT_CONTACT = '800 417 226';
