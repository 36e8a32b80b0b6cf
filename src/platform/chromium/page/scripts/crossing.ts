import type { Copies } from '#shared/copies';
import type { PageCustomEvent, PageNode, PageWindow } from './dom.ts';

/** One end of the way between the page's scripts and the scripts that it cannot reach. */
export interface Crossing {
  /** Called with everything that the other end offers. */
  onOffer(listener: (kind: string, ...values: unknown[]) => void): void;
  offer(kind: string, ...values: unknown[]): void;
}

type Call = (...args: unknown[]) => unknown;

/**
 * Scripts of different worlds share the document but no objects. What passes here is copied, save
 * functions: the other end gets a stand-in that calls the real one. A call returns at once what
 * the function returns, a promise included; of an error only the message passes.
 *
 * Texts are the cheapest to pass: details that are objects would be copied by the engine, slowly.
 * Runs in pages as source text.
 */
export function createCrossing(
  window: PageWindow,
  copies: Copies,
  port: PageNode,
  outgoing: string,
  incoming: string,
): Crossing {
  const ours = new Map<number, unknown>();
  const numbers = new WeakMap<object, number>();
  const theirs = new Map<number, WeakRef<Call>>();
  const promises = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  let lastNumber = 0;
  let offered: (kind: string, ...values: unknown[]) => void = () => {};
  let answer: [kind: string, value: unknown] = ['value', undefined];

  const carrier = new window.CustomEvent(outgoing);
  let carrierIsOut = false;

  const send = (kind: string, ...content: unknown[]) => {
    const wholes: object[] = [];
    const text = copies.encode([kind, ...content], (value) => {
      // Files have no text, and of many bytes it would be long: the engine copies those itself.
      const isLong = value instanceof Uint8Array && value.length > 4096;
      if (isLong || value instanceof window.File) return -wholes.push(value);
      if (typeof value !== 'function') return undefined;
      let number = numbers.get(value);
      if (number === undefined) {
        lastNumber += 1;
        number = lastNumber;
        numbers.set(value, number);
      }
      ours.set(number, value);
      return number;
    });
    const detail = wholes.length ? { text, wholes } : text;
    if (carrierIsOut) {
      port.dispatchEvent(new window.CustomEvent(outgoing, { detail }));
      return;
    }
    carrierIsOut = true;
    carrier.initCustomEvent(outgoing, false, false, detail);
    port.dispatchEvent(carrier);
    carrierIsOut = false;
  };

  const released = new FinalizationRegistry<number>((number) => {
    if (theirs.get(number)?.deref() !== undefined) return;
    theirs.delete(number);
    send('release', number);
  });

  const standIn = (number: number): Call => {
    const known = theirs.get(number)?.deref();
    if (known) return known;
    const call: Call = (...args) => {
      send('call', number, args);
      const [kind, value] = answer;
      answer = ['value', undefined];
      if (kind === 'error') throw new Error(String(value));
      if (kind !== 'promise') return value;
      return new Promise((resolve, reject) => promises.set(Number(value), { resolve, reject }));
    };
    theirs.set(number, new WeakRef(call));
    released.register(call, number);
    return call;
  };

  const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

  const answerCall = (number: number, args: unknown[]) => {
    try {
      const value = (ours.get(number) as Call)(...args);
      if (!(value instanceof Promise)) {
        send('answer', 'value', value);
        return;
      }
      lastNumber += 1;
      const promise = lastNumber;
      send('answer', 'promise', promise);
      value.then(
        (result) => send('settle', promise, true, result),
        (error) => send('settle', promise, false, messageOf(error)),
      );
    } catch (error) {
      send('answer', 'error', messageOf(error));
    }
  };

  port.addEventListener(incoming, ({ detail }: PageCustomEvent) => {
    const { text, wholes } =
      typeof detail === 'string'
        ? { text: detail, wholes: [] }
        : (detail as { text: string; wholes: object[] });
    const [kind, ...content] = copies.decode(text, (number) =>
      number < 0 ? wholes[-number - 1] : standIn(number),
    ) as [string, ...unknown[]];
    if (kind === 'call') answerCall(content[0] as number, content[1] as unknown[]);
    else if (kind === 'answer') answer = [content[0] as string, content[1]];
    else if (kind === 'settle') {
      const [promise, succeeded, value] = content as [number, boolean, unknown];
      const waiting = promises.get(promise);
      promises.delete(promise);
      if (succeeded) waiting?.resolve(value);
      else waiting?.reject(new Error(String(value)));
    } else if (kind === 'release') ours.delete(content[0] as number);
    else offered(...(content as [string, ...unknown[]]));
  });

  return {
    onOffer(listener) {
      offered = listener;
    },
    offer: (kind, ...values) => send('offer', kind, ...values),
  };
}
