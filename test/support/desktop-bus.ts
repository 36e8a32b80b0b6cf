/*
 * Gives a test a D-Bus session bus of its own and one connection on which it acts as other
 * services. startTestBus launches a dbus-daemon, puts the printed address into
 * DBUS_SESSION_BUS_ADDRESS and only then connects, because sessionBus reads that variable. What is
 * tested has to connect after this to land on the same bus. play answers calls, call and signal
 * send, and stop ends the connection and the daemon.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Message, type MessageBus, sessionBus, Variant } from '@jellybrick/dbus-next';

type Answers = Record<string, (...body: unknown[]) => [signature: string, ...body: unknown[]]>;

/** A bus of a test's own, with a connection on which the test plays the rest of the desktop. */
export interface TestBus {
  connection: MessageBus;
  /** Answers calls to this name, by member. */
  play(name: string, answers: Answers): Promise<void>;
  call(
    service: string,
    path: string,
    face: string,
    member: string,
    ...body: unknown[]
  ): Promise<unknown[]>;
  signal(path: string, face: string, member: string, signature: string, ...body: unknown[]): void;
  stop(): void;
}

const signatureOf = (value: unknown): string => {
  if (typeof value === 'string') return 's';
  if (typeof value === 'number') return 'i';
  if (value instanceof Variant) return 'v';
  return 'as';
};

/** A bus on which no service of this machine starts by itself. */
const CONFIGURATION = `<busconfig>
  <type>session</type>
  <listen>unix:tmpdir=/tmp</listen>
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/>
  </policy>
</busconfig>`;

/** Puts the address of the bus where every program looks for it. */
export async function startTestBus(): Promise<TestBus> {
  const folder = mkdtempSync(join(tmpdir(), 'bus-'));
  const file = join(folder, 'bus.conf');
  writeFileSync(file, CONFIGURATION);
  const daemon = spawn('dbus-daemon', ['--config-file', file, '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const [address] = await once(daemon.stdout as NodeJS.ReadableStream, 'data');
  process.env.DBUS_SESSION_BUS_ADDRESS = String(address).trim();
  const connection = sessionBus();
  await once(connection, 'connect');
  // The daemon has accepted a connection, so it has read its configuration and no longer needs the
  // folder.
  rmSync(folder, { recursive: true });
  return {
    connection,
    async play(name, answers) {
      connection.addMethodHandler((call) => {
        const answer = answers[call.member];
        if (!answer) return false;
        // The sender follows the call's own arguments: an answer to a call with two finds it
        // third.
        const [signature, ...body] = answer(...call.body, call.sender);
        connection.send(Message.newMethodReturn(call, signature, body));
        return true;
      });
      // Comes after the handler, so that the name has its answers before anyone can call it.
      await connection.requestName(name);
    },
    async call(destination, path, face, member, ...body) {
      // The values 'a', 1 and ['x'] give 'sias'. Numbers go as 32-bit integers, and whatever is no
      // string, number or Variant goes as a list of strings.
      const signature = body.map(signatureOf).join('');
      const message = new Message({ destination, path, interface: face, member, signature, body });
      return (await connection.call(message))?.body ?? [];
    },
    signal(path, face, member, signature, ...body) {
      connection.send(Message.newSignal(path, face, member, signature, body));
    },
    stop() {
      connection.disconnect();
      daemon.kill();
    },
  };
}
