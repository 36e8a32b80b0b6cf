/** Ends a subscription. Calling it again does nothing. */
export type Unsubscribe = () => void;

/** Calls `listener` each time the event happens, in the order of subscription. */
export type Event<Payload = void> = (listener: (payload: Payload) => void) => Unsubscribe;

/** An event that a listener can refuse: then what it announces does not happen. */
export interface Refusable {
  refuse(): void;
}
