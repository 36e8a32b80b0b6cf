/*
 * Plays the user's phone by plain HTTP requests to the development connector. `preparePhone` picks
 * an address and puts the connector's command into the environment, so it has to run before the
 * application starts; the phone then talks to that address. Each phone keeps its own device key,
 * which it gets by pairing and sends with every request.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import process from 'node:process';
import { eventually } from '#test/eventually';
import { freePort } from '#test/free-port';

interface View {
  phase: string;
  isOwner: boolean;
  /** Of the connector. */
  pid: number;
  chat: { from: 'phone' | 'desktop'; text?: string; media?: { path: string; mime: string } }[];
}

/** The phone of the development connector, without its page. */
export interface PlayedPhone {
  /** Takes the code that is on offer, and confirms. */
  pair(): Promise<void>;
  /** Another phone that knows the address. */
  stranger(): PlayedPhone;
  send(what: string, body?: string | Uint8Array): Promise<number>;
  write(text: string, files?: { mime: string; data: string }[]): Promise<number>;
  view(): Promise<View>;
  /** The application's answers so far. */
  answers(): Promise<string[]>;
  /** Waits for an answer with these words. */
  expectAnswer(words: string): Promise<string>;
  media(path: string): Promise<Uint8Array>;
}

/** Applications that are started from then on connect to this phone. */
export async function preparePhone(): Promise<PlayedPhone> {
  // The free port and the random path keep apart tests that run side by side.
  const address = `http://127.0.0.1:${await freePort()}/${randomUUID()}`;
  const program = join(process.cwd(), 'dist/companions/phone-connector.mjs');
  process.env.TESSARY_PHONE_CONNECTOR = JSON.stringify([program, '--address', address]);
  return phoneAt(address);
}

function phoneAt(address: string): PlayedPhone {
  // Empty until `pair` is done, so a stranger at the same address asks without a device.
  let device = '';
  const ask = (what: string, options?: RequestInit) =>
    fetch(`${address}/${what}`, { ...options, headers: { device } });
  const phone: PlayedPhone = {
    async pair() {
      // The code may not be on offer yet, so the throw makes `eventually` try again.
      const { device: given } = await eventually(async () => {
        const answer = await ask('scan', { method: 'POST' });
        if (!answer.ok) throw new Error('no code is on offer');
        return (await answer.json()) as { device: string };
      });
      // Has to be set before the confirmation, since `ask` reads it anew for each request.
      device = given;
      await phone.send('confirm');
    },
    stranger: () => phoneAt(address),
    // Gives back the status and does not throw on a refusal, so that a test can check for one. An
    // empty body is not sent at all.
    async send(what, body) {
      const { status } = await ask(what, {
        method: 'POST',
        ...(body && { body: typeof body === 'string' ? body : Buffer.from(body) }),
      });
      return status;
    },
    write: (text, files) => phone.send('message', JSON.stringify({ text, files })),
    view: async () => (await (await ask('state')).json()) as View,
    answers: async () =>
      (await phone.view()).chat.flatMap(({ from, text }) =>
        from === 'desktop' && text ? text : [],
      ),
    // Looks through all answers since the start, so words that an earlier answer had are found at
    // once.
    expectAnswer: (words) =>
      eventually(async () => {
        const answers = await phone.answers();
        const answer = answers.find((text) => text.includes(words));
        if (!answer) throw new Error(`no "${words}" in ${JSON.stringify(answers)}`);
        return answer;
      }),
    media: async (path) => new Uint8Array(await (await ask(path)).arrayBuffer()),
  };
  return phone;
}
