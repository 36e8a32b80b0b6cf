/*
 * Plays a device in the synchronisation tests: a folder with a host working on it that can be
 * started, ended or killed. Its main answer is a map of the texts that can be read there, gathered
 * from the host's store, the agent files, half-written texts and the instructions. While the host
 * is off, the store's part comes from a snapshot taken at the last orderly end.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { GLOBAL_INSTRUCTIONS } from '#shared/documents';
import { HostCore } from './host-core.ts';

export const PROJECTS = ['harbour', 'garden'];

/** All that can be read of a thing, by the name that it has at each desk. */
export type Texts = Map<string, string>;

/**
 * A missing folder yields nothing. Each file is checked again at its turn, because the walk is
 * lazy and a file can vanish after the listing.
 */
export function* filesIn(folder: string): Generator<string> {
  for (const entry of existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : []) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) yield* filesIn(path);
    else if (existsSync(path)) yield path;
  }
}

/** A device with somebody before it, who also works with other programs. */
export class Desk {
  host: HostCore | undefined;
  /** Texts that somebody is about to write, by their files. */
  readonly halves = new Map<string, string>();
  /**
   * The usual path of a folder that lies aside for now; takeAway sets it and bringBack clears it.
   */
  awayFolder: string | undefined;
  /** What its store held when the device was switched off. */
  #last: Texts = new Map();

  constructor(readonly folder: string) {
    for (const name of PROJECTS) mkdirSync(this.path(name), { recursive: true });
    this.start();
  }

  start(): HostCore {
    this.host ??= new HostCore(this.folder, { home: this.folder });
    return this.host;
  }

  /**
   * Reading this starts a device that is off, so texts() and end() look at host instead.
   */
  get running(): HostCore {
    return this.host ?? this.start();
  }

  async end(isKilled = false): Promise<void> {
    const { host } = this;
    if (!host) return;
    // Taken while host is still set: #stored goes through projects() to running, which would
    // otherwise start a second host. A kill keeps the older snapshot.
    if (!isKilled) this.#last = await this.#stored(host);
    this.host = undefined;
    await (isKilled ? host.kill() : host.end());
  }

  path(...names: string[]): string {
    return join(this.folder, ...names);
  }

  async projects(): Promise<string[]> {
    const { projects } = await this.running.call('projects.list');
    return projects.map(({ name }) => name).filter((name) => PROJECTS.includes(name));
  }

  async texts(): Promise<Texts> {
    const { host } = this;
    // The copy keeps add from changing the snapshot.
    const texts: Texts = new Map(host ? await this.#stored(host) : this.#last);
    const add = (thing: string, text: string) =>
      texts.set(thing, `${texts.get(thing) ?? ''}\n${text}`);
    for (const top of readdirSync(this.folder)) {
      // The prefix also takes in agents-away and the agents-meanwhile folders, so texts that lie
      // aside still count as readable.
      const isAgents = top.startsWith('agents');
      const root = isAgents ? this.path(top) : this.path(top, '.agents');
      if (!isAgents && !PROJECTS.includes(top)) continue;
      for (const file of filesIn(root)) {
        // The file agents/servers/mail.json becomes servers/mail, the key that the store's label
        // has too, so both texts are joined. In a project the folder comes first, as in
        // harbour:skills/report.
        const [kind = '', name = ''] = file.slice(root.length + 1).split('/');
        const thing = `${kind}/${name.replace(/\.[a-z]+$/, '')}`;
        add(isAgents ? thing : `${top}:${thing}`, readFileSync(file, 'utf8'));
      }
    }
    for (const text of this.halves.values()) add('half', text);
    const instructions = this.path(GLOBAL_INSTRUCTIONS);
    if (existsSync(instructions)) add('instructions', readFileSync(instructions, 'utf8'));
    return texts;
  }

  async #stored(host: HostCore): Promise<Texts> {
    const texts: Texts = new Map();
    const add = (thing: string, text: string) => texts.set(thing, text);
    for (const { id, name } of (await host.call('providers.list', { includeDisabled: true }))
      .providers) {
      const { value } = await host.call('providers.getSecret', { id });
      add(`provider/${id}`, name);
      add(`secret/${id}`, value ?? '');
    }
    for (const server of (await host.call('mcp.list')).servers) {
      add(`servers/${server.id}`, server.label);
      const values = server.transport === 'stdio' ? server.env : server.headers;
      add(`secret/${server.id}`, Object.values(values ?? {}).join(' '));
    }
    for (const { id, prompt } of (await host.call('scheduled.list')).tasks) {
      add(`task/${id}`, prompt);
    }
    for (const name of await this.projects()) {
      const { memory } = await host.call('project.memory.get', { path: this.path(name) });
      add(`memory/${name}`, memory.content);
    }
    return texts;
  }
}
