import { messageOf } from '#shared/errors';
import { trimmed } from '#shared/values';
import type { Calls } from './calls.ts';

type Work = (...args: unknown[]) => unknown;

export interface Service {
  start: Work;
  stop: Work | undefined;
  isRunning: boolean;
}

/** The registrations of the plugin's code, by name. */
export interface Registries {
  commands: Map<string, Work>;
  tools: Map<string, Work>;
  /** By protocol. */
  speechHandles: Map<string, Work>;
  services: Map<string, Service>;
  /** By the id of the subscription. */
  busHandlers: Map<string, Work>;
  eventListeners: Map<string, Set<Work>>;
}

export const createRegistries = (): Registries => ({
  commands: new Map(),
  tools: new Map(),
  speechHandles: new Map(),
  services: new Map(),
  busHandlers: new Map(),
  eventListeners: new Map(),
});

export const isFunction = (value: unknown): value is Work => typeof value === 'function';

type Fields = Record<string, unknown>;

/** The functions that the plugin hands over stay here; the application gets the rest. */
interface Registration {
  table: 'commands' | 'tools' | 'speechHandles';
  /** How the record is called in what the author reads. */
  what: string;
  name: string;
  work: string;
  register: string;
  unregister: string;
  /** Further members of the record, for the application. */
  facts: readonly string[];
}

/** Members of the plugin's API that register a function, by their names. */
const REGISTRATIONS: readonly Registration[] = [
  {
    table: 'commands',
    what: 'command',
    name: 'id',
    work: 'run',
    register: 'commands.register',
    unregister: 'commands.unregister',
    facts: ['title', 'keywords', 'category'],
  },
  {
    table: 'tools',
    what: 'tool',
    name: 'name',
    work: 'execute',
    register: 'agent.registerTool',
    unregister: 'agent.unregisterTool',
    facts: ['description', 'risk', 'schema', 'planSafeActions'],
  },
  {
    table: 'speechHandles',
    what: 'speech',
    name: 'protocol',
    work: 'handle',
    register: 'speech.registerAdapter',
    unregister: 'speech.unregisterAdapter',
    facts: ['label', 'roles'],
  },
];

/**
 * Fails for a schema that is no JSON. On its way to the application, numbers of any length become texts
 * and functions are lost; no service for models would take what is left.
 */
function assertJson(schema: unknown): void {
  try {
    JSON.stringify(structuredClone(schema));
  } catch (error) {
    throw new Error(`tool.schema must be JSON: ${messageOf(error)}`);
  }
}

/** The members of `wexa` that register something that the application calls later. */
export function registrationMembers(calls: Calls, registries: Registries): [string, Work][] {
  return REGISTRATIONS.flatMap((entry): [string, Work][] => {
    const { what, name: key, work } = entry;
    const table = registries[entry.table];
    const separator = what === 'speech' ? ' ' : '.';
    const nameOf = (value: unknown) => (what === 'speech' ? trimmed(value) : value);

    async function register(given: unknown): Promise<unknown> {
      const fields = (given ?? {}) as Fields;
      const name = nameOf(fields[key]);
      if (typeof name !== 'string' || !name) {
        throw new Error(`${what}${separator}${key} is required`);
      }
      const run = fields[work];
      if (!isFunction(run)) throw new Error(`${what}${separator}${work} must be a function`);
      if (entry.table === 'tools') assertJson(fields.schema);
      // The application may call it before it has answered.
      const bound: Work = (...args) => run.apply(given, args);
      table.set(name, bound);
      const facts = Object.fromEntries(entry.facts.map((fact) => [fact, fields[fact]]));
      try {
        return await calls.call(entry.register, { ...facts, [key]: name });
      } catch (error) {
        if (table.get(name) === bound) table.delete(name);
        throw error;
      }
    }
    async function unregister(name: unknown): Promise<unknown> {
      table.delete(String(nameOf(name)));
      return calls.call(entry.unregister, name);
    }
    return [
      [entry.register, register],
      [entry.unregister, unregister],
    ];
  });
}
