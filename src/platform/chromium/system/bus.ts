import { Message, type MessageBus, MessageType, sessionBus, Variant } from '@jellybrick/dbus-next';
import type { Unsubscribe } from '#platform';

/** An interface that one of our objects offers on the bus. */
export interface ServedInterface {
  name: string;
  properties: Record<string, () => Variant>;
  methods: Record<string, { signature?: string; answer(...args: unknown[]): unknown[] }>;
}

/** An interface of an object on the bus. */
export interface BusAddress {
  path: string;
  interface: string;
}

/** The same, of one program: by its well-known name, or by the name of its connection. */
export interface BusTarget extends BusAddress {
  service: string;
}

/** The bus over which the programs of a Linux desktop talk to each other. */
export interface DesktopBus {
  /** Our own name on the bus. */
  readonly name: string;
  /** Whether a program answers to this name, or would be started for it. */
  offers(service: string): boolean;
  /** The values of the answer. Fails when nobody answers in time. */
  call(target: BusTarget, member: string, signature?: string, body?: unknown[]): Promise<unknown[]>;
  property(target: BusTarget, name: string): Promise<unknown>;
  /** Hears a signal, whoever sent it. */
  listen(source: BusAddress, member: string, heard: (body: unknown[]) => void): Unsubscribe;
  /** The program behind a well-known name came (true) or went. */
  onOwner(service: string, changed: (isThere: boolean) => void): Unsubscribe;
  emit(source: BusAddress, member: string, signature?: string, body?: unknown[]): void;
  /** Lets others use this interface of an object of ours. */
  serve(path: string, served: ServedInterface): Unsubscribe;
  close(): void;
}

const DAEMON: BusTarget = {
  service: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};
const CONNECT_TIMEOUT_MS = 2000;
const CALL_TIMEOUT_MS = 5000;

function inTime<T>(work: Promise<T>, milliseconds: number): Promise<T> {
  return new Promise((resolve, reject) => {
    const late = () => reject(new Error('the desktop bus did not answer in time'));
    const timer = setTimeout(late, milliseconds);
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

/** Answers a call to one of our objects; nothing when it is for another interface of it. */
function answerOf(served: ServedInterface, call: Message): Message | undefined {
  if (call.interface === 'org.freedesktop.DBus.Properties' && call.body[0] === served.name) {
    if (call.member === 'GetAll') {
      const values = Object.entries(served.properties).map(([name, read]) => [name, read()]);
      return Message.newMethodReturn(call, 'a{sv}', [Object.fromEntries(values)]);
    }
    const read = served.properties[String(call.body[1])];
    return call.member === 'Get' && read ? Message.newMethodReturn(call, 'v', [read()]) : undefined;
  }
  const method = call.interface === served.name ? served.methods[call.member] : undefined;
  return method && Message.newMethodReturn(call, method.signature, method.answer(...call.body));
}

function connected(bus: MessageBus): Promise<void> {
  return new Promise((resolve, reject) => {
    bus.once('connect', resolve);
    // Stays: a bus that ends later is no failure of the application.
    (bus as NodeJS.EventEmitter).on('error', reject);
  });
}

/** Connects to the user's bus; answers nothing where there is none. */
export async function connectDesktopBus(): Promise<DesktopBus | undefined> {
  if (process.platform !== 'linux') return undefined;
  const bus = sessionBus();
  try {
    await inTime(connected(bus), CONNECT_TIMEOUT_MS);
    return await openBus(bus);
  } catch {
    try {
      bus.disconnect();
    } catch {
      // The bus was never connected.
    }
    return undefined;
  }
}

async function openBus(bus: MessageBus): Promise<DesktopBus> {
  const names = new Set<string>();
  const startable = new Set<string>();
  const listeners = new Set<(message: Message) => void>();
  const owners = new Set<(service: string, isThere: boolean) => void>();

  const call: DesktopBus['call'] = async (target, member, signature = '', body = []) => {
    const { service: destination, ...address } = target;
    const message = new Message({ ...address, destination, member, signature, body });
    return (await inTime(bus.call(message), CALL_TIMEOUT_MS))?.body ?? [];
  };
  const match = (change: 'AddMatch' | 'RemoveMatch', rule: string) => {
    call(DAEMON, change, 's', [rule]).catch(() => {});
  };

  bus.on('message', (message) => {
    if (message.type !== MessageType.SIGNAL) return;
    for (const heard of [...listeners]) heard(message);
  });

  const listen: DesktopBus['listen'] = (source, member, heard) => {
    const rule = `type='signal',path='${source.path}',interface='${source.interface}',member='${member}'`;
    const listener = (message: Message) => {
      const isMeant =
        message.path === source.path &&
        message.interface === source.interface &&
        message.member === member;
      if (isMeant) heard(message.body);
    };
    listeners.add(listener);
    match('AddMatch', rule);
    return () => {
      if (listeners.delete(listener)) match('RemoveMatch', rule);
    };
  };

  listen(DAEMON, 'NameOwnerChanged', ([service, , owner]) => {
    if (typeof service !== 'string' || service.startsWith(':')) return;
    if (owner) names.add(service);
    else if (!startable.has(service)) names.delete(service);
    for (const changed of [...owners]) changed(service, Boolean(owner));
  });
  const listOf = async (member: string) => (await call(DAEMON, member))[0] as string[];
  for (const name of await listOf('ListActivatableNames')) startable.add(name);
  for (const name of [...startable, ...(await listOf('ListNames'))]) names.add(name);

  return {
    name: bus.name ?? '',
    offers: (service) => names.has(service),
    call,
    async property(target, name) {
      const properties = { ...target, interface: 'org.freedesktop.DBus.Properties' };
      const [value] = await call(properties, 'Get', 'ss', [target.interface, name]);
      return value instanceof Variant ? value.value : value;
    },
    listen,
    onOwner(service, changed) {
      const listener = (name: string, isThere: boolean) => {
        if (name === service) changed(isThere);
      };
      owners.add(listener);
      return () => owners.delete(listener);
    },
    emit(source, member, signature, body) {
      try {
        bus.send(Message.newSignal(source.path, source.interface, member, signature, body));
      } catch {
        // The bus has ended, and with it everyone who could hear.
      }
    },
    serve(path, served) {
      const handler = (message: Message) => {
        const answer = message.path === path ? answerOf(served, message) : undefined;
        if (answer) bus.send(answer);
        return answer !== undefined;
      };
      bus.addMethodHandler(handler);
      return () => bus.removeMethodHandler(handler);
    },
    close: () => bus.disconnect(),
  };
}
