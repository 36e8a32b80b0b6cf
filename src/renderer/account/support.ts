/** The contact of the service's support. */
export const SUPPORT_CONTACT = '800 417 226';
