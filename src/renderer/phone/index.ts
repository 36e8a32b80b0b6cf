/** Connects a phone, from which the user can go on working. */
export { PhoneButton } from './phone-button.tsx';
