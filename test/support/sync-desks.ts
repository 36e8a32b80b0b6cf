import { deepStrictEqual, ok } from 'node:assert/strict';
import {
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { GLOBAL_INSTRUCTIONS } from '#shared/documents';
import type { ConfigSyncApproval, ConfigSyncConnectionInput } from '#shared/host';
import { Desk, filesIn, PROJECTS, type Texts } from './sync-desk.ts';

/** Something that somebody does at one of the desks. The numbers choose what it is done to. */
export interface Act {
  what: keyof typeof ACTS;
  numbers: readonly number[];
}

const WORD = /word\d+x/g;
const wordsIn = (text: string): string[] => text.match(WORD) ?? [];
/** Longer than what travels. */
const LONG = 'All that there is to say.\n'.repeat(6000);

const pick = <Item>(items: readonly Item[], number = 0): Item | undefined =>
  items[number % (items.length || 1)];

const everyWord = (texts: Texts): Set<string> => new Set([...texts.values()].flatMap(wordsIn));

/** Some desks of one person, with all that was ever written there. */
export class Desks {
  readonly all: readonly Desk[];
  readonly #connection: ConfigSyncConnectionInput;
  /** All that is to stay, with the desk where it was written. */
  readonly #standing = new Map<string, { desk: Desk; isOnlyThere: boolean }>();
  /** All that was typed for a provider or a server, by its id. */
  readonly #secrets = new Map<string, string[]>();
  #count = 0;
  #places = new Set<string>();
  readonly #story: string[] = [];

  constructor(folders: readonly string[], connection: ConfigSyncConnectionInput) {
    this.all = folders.map((folder) => new Desk(folder));
    this.#connection = connection;
  }

  /** A word that nobody has written before. What only lies there never travels. */
  word(desk: Desk, isOnlyThere = false): string {
    this.#count += 1;
    const word = `word${this.#count}x`;
    this.#standing.set(word, { desk, isOnlyThere });
    return word;
  }

  secret(desk: Desk, owner: string): string {
    const word = this.word(desk);
    this.#secrets.set(owner, [...(this.#secrets.get(owner) ?? []), word]);
    return word;
  }

  /** Somebody replaces or deletes words that they have before them. */
  drop(desk: Desk, words: Iterable<string>): void {
    for (const word of words) {
      const known = this.#standing.get(word);
      if (known && (!known.isOnlyThere || known.desk === desk)) this.#standing.delete(word);
    }
  }

  /** Does something that takes away what belongs to a thing, and nothing else. */
  async dropping(desk: Desk, things: (thing: string) => boolean, work: () => Promise<unknown>) {
    const before = await desk.texts();
    await work();
    for (const [thing, text] of before) if (things(thing)) this.drop(desk, wordsIn(text));
  }

  /**
   * What was typed for a provider or a server goes with it, wherever it was typed. Nobody sees it
   * while the file of the server is away or half written.
   */
  dropSecrets(id: string, at?: Desk): void {
    for (const word of this.#secrets.get(id) ?? []) {
      if (!at || this.#standing.get(word)?.desk === at) this.#standing.delete(word);
    }
  }

  /** Does something at a desk while all others stand still. */
  async alone<Result>(desk: Desk, work: () => Promise<Result>): Promise<Result> {
    const others = this.all.flatMap(({ host }) => (host && host !== desk.host ? [host] : []));
    for (const host of others) host.freeze(true);
    try {
      return await work();
    } finally {
      for (const host of others) host.freeze(false);
    }
  }

  async configure(desk: Desk, without: readonly string[]): Promise<void> {
    const categories = { ...this.#connection.categories };
    for (const name of without) categories[name as keyof typeof categories] = false;
    await desk.running.call('configSync.configure', {
      ...this.#connection,
      categories,
      includeSecrets: categories.credentials,
      includeMemory: categories.memory,
      backupPassword: '',
    });
  }

  async decide(desk: Desk, approval: ConfigSyncApproval, number: number): Promise<void> {
    const { id, digest, reason, mappingKey, sides, label } = approval;
    const { running } = desk;
    if (mappingKey) {
      const name = PROJECTS.find((project) => label.includes(project));
      if (!name) return;
      const path = desk.path(name);
      await running.call('configSync.mapProject', { logicalId: mappingKey, path, paths: [path] });
      return;
    }
    const decision = { approvalId: id, digest };
    if (reason !== 'conflict') {
      await running.call('configSync.approve', decision);
      return;
    }
    // Nobody sees which of two keys is which.
    if (id.startsWith('secret:')) return;
    // Nobody decides about a text in the middle of writing it.
    await ACTS.finishWriting(this, desk);
    const before = await desk.texts();
    const isApproved = number % 2 === 1;
    await running.call(isApproved ? 'configSync.approve' : 'configSync.reject', decision);
    // What was typed for something goes with it.
    const isDeletion = (isApproved ? sides?.there : sides?.here) === null;
    if (isDeletion) this.dropSecrets(id.slice(id.indexOf(':') + 1, id.lastIndexOf('#')));
    const after = everyWord(await desk.texts());
    const shown = wordsIn(`${sides?.here} ${sides?.there}`);
    const replaced = [...shown, ...everyWord(before)].filter((word) => !after.has(word));
    // It may stay for what a third device wants of it, which is asked about next.
    this.drop(desk, isDeletion ? [...shown, ...replaced] : replaced);
  }

  /** Puts everything back in its place, and says which words are nowhere any more. */
  async lost(): Promise<string[]> {
    for (const desk of this.all) {
      desk.start();
      await ACTS.finishWriting(this, desk);
      await ACTS.bringBack(this, desk);
      await this.configure(desk, []);
      for (const name of PROJECTS) {
        await desk.running.call('projects.create', { path: desk.path(name) });
      }
    }
    for (let round = 0; round < 4; round += 1) {
      for (const desk of this.all) {
        const { pendingApprovals = [] } = await desk.running.call('configSync.syncNow');
        await this.note(`last round ${round}, ${this.all.indexOf(desk)}`);
        for (const approval of pendingApprovals) {
          if (approval.reason === 'conflict') continue;
          await this.decide(desk, approval, 0).catch(() => {});
        }
      }
    }
    const left = new Set<string>();
    // What two devices disagree about lies in the vault until somebody decides. Keys are sealed there.
    for (const desk of this.all) {
      const { pendingApprovals = [] } = await desk.running.call('configSync.getState');
      for (const { id, sides } of pendingApprovals) {
        for (const word of wordsIn(sides?.there ?? '')) left.add(word);
        const [, owner = ''] = /^secret:(?:provider|server):([^:#]+).*#conflict$/.exec(id) ?? [];
        for (const word of this.#secrets.get(owner) ?? []) left.add(word);
      }
    }
    for (const desk of this.all) for (const word of everyWord(await desk.texts())) left.add(word);
    return [...this.#standing.keys()].filter((word) => !left.has(word));
  }

  /** Notes what has come and gone everywhere since the act before. */
  async note(act: string): Promise<void> {
    const places = new Set<string>();
    for (const [index, desk] of this.all.entries()) {
      for (const [thing, text] of await desk.texts()) {
        for (const word of wordsIn(text)) places.add(`${word} in ${thing} at ${index}`);
      }
      const { pendingApprovals = [] } = (await desk.host?.call('configSync.getState')) ?? {};
      for (const { id, sides } of pendingApprovals) {
        for (const word of wordsIn(`${sides?.here} ${sides?.there}`)) {
          places.add(`${word} asked about as ${id} at ${index}`);
        }
      }
    }
    const gone = [...this.#places].filter((place) => !places.has(place));
    const come = [...places].filter((place) => !this.#places.has(place));
    this.#story.push(...gone.map((place) => `${act}: - ${place}`));
    this.#story.push(...come.map((place) => `${act}: + ${place}`));
    this.#places = places;
  }

  /** Where the words that are named came from and went. Some go only when programs meet by chance. */
  storyOf(lost: readonly string[]): string[] {
    const words = lost.flatMap(wordsIn);
    return this.#story.filter((line) => words.some((word) => line.includes(` ${word} `)));
  }

  async end(): Promise<void> {
    for (const desk of this.all) {
      await desk.host?.end();
      desk.host = undefined;
    }
  }
}

type Work = (desks: Desks, desk: Desk, numbers: readonly number[]) => Promise<unknown>;

const write = (path: string, text: string) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
};

/** Writes a text over the one that somebody has before them. */
function edit(desks: Desks, desk: Desk, path: string, text: string): void {
  const before = desk.halves.get(path) ?? (existsSync(path) ? readFileSync(path, 'utf8') : '');
  desks.drop(desk, wordsIn(before));
  desk.halves.delete(path);
  write(path, text);
}

const SKILLS = ['report', 'tidy'];
const CATEGORIES = ['skills', 'mcp', 'providers', 'credentials', 'memory', 'instructions'];

const ACTS = {
  async synchronise(_, desk) {
    if (desk.host) await desk.host.call('configSync.syncNow');
  },
  async kill(_, desk, [ms = 0]) {
    const run = desk.running.call('configSync.syncNow').catch(() => {});
    await wait(ms % 60);
    await desk.end(true);
    await run;
    desk.start();
  },
  switchOff: (_, desk) => desk.end(),
  async switchOn(_, desk) {
    desk.start();
  },
  async writeSkill(desks, desk, [which]) {
    const name = pick(SKILLS, which) ?? '';
    const path = desk.path('agents', 'skills', name, 'SKILL.md');
    edit(desks, desk, path, `---\nname: ${name}\n---\n\n${desks.word(desk)}\n`);
  },
  async writeBeside(desks, desk, [which, what = 0]) {
    const folder = desk.path('agents', 'skills', pick(SKILLS, which) ?? '');
    if (!existsSync(join(folder, 'SKILL.md'))) return;
    const name = pick(['notes.md', 'handbook.md', 'make.py'], what) ?? '';
    const isLong = what % 4 === 0;
    const word = desks.word(desk, isLong || name === 'make.py');
    edit(desks, desk, join(folder, name), `${word}\n${isLong ? LONG : ''}`);
  },
  async removeBeside(desks, desk, [which, what = 0]) {
    const folder = desk.path('agents', 'skills', pick(SKILLS, which) ?? '');
    const path = join(folder, pick(['notes.md', 'handbook.md', 'make.py'], what) ?? '');
    if (!existsSync(path)) return;
    desks.drop(desk, wordsIn(readFileSync(path, 'utf8')));
    rmSync(path);
  },
  async writeHalf(_, desk, [which]) {
    const files = [...filesIn(desk.path('agents'))].filter((path) => /SKILL\.md|json$/.test(path));
    const path = pick(files, which);
    if (!path || desk.halves.has(path)) return;
    desk.halves.set(path, readFileSync(path, 'utf8'));
    writeFileSync(path, path.endsWith('.json') ? '{"transport":' : '');
  },
  async finishWriting(_: Desks, desk: Desk) {
    for (const [path, text] of desk.halves) if (existsSync(path)) writeFileSync(path, text);
    desk.halves.clear();
  },
  async removeSkill(desks, desk, [which]) {
    const name = pick(SKILLS, which) ?? '';
    const path = desk.path('agents', 'skills', name);
    if (!existsSync(path)) return;
    for (const file of desk.halves.keys()) if (file.startsWith(path)) return;
    await desks.dropping(
      desk,
      (thing) => thing === `skills/${name}`,
      async () => rmSync(path, { recursive: true }),
    );
  },
  async renameSkill(_, desk, [which, number = 0]) {
    const path = desk.path('agents', 'skills', pick(SKILLS, which) ?? '');
    const to = `${path}-${number}`;
    if (existsSync(path) && !existsSync(to) && desk.halves.size === 0) renameSync(path, to);
  },
  async moveSkill(_, desk, [which, where]) {
    const id = pick(SKILLS, which) ?? '';
    const projectPath = desk.path(pick(PROJECTS, where) ?? '');
    const { skills } = await desk.running.call('skills.list', {});
    if (!skills.some((skill) => skill.id === id) || desk.halves.size > 0) return;
    const to = { level: 'project', projectPath } as const;
    await desk.running.call('skills.transfer', { id, from: {}, to });
  },
  async writeInstructions(desks, desk, [length = 0]) {
    const isLong = length % 4 === 0;
    const word = desks.word(desk, isLong);
    const text = `${word}\n${isLong ? LONG.repeat(5) : ''}`;
    edit(desks, desk, desk.path(GLOBAL_INSTRUCTIONS), text);
  },
  async removeInstructions(desks, desk) {
    const path = desk.path(GLOBAL_INSTRUCTIONS);
    if (!existsSync(path)) return;
    desks.drop(desk, wordsIn(readFileSync(path, 'utf8')));
    rmSync(path);
  },
  async writeServer(desks, desk, [which = 0, where = 0]) {
    if (desk.halves.size > 0) return;
    const id = which % 2 ? 'files' : 'mail';
    // What was typed for one whose file is away gives way to what is typed now.
    if (desk.awayFolder) desks.dropSecrets(id);
    await desks.dropping(
      desk,
      (thing) => thing === `servers/${id}` || thing === `secret/${id}`,
      () =>
        desk.running.call('mcp.upsert', {
          server: {
            id,
            label: desks.word(desk),
            transport: 'http',
            url: `https://mcp.test/v${where % 3}`,
            headers: { token: desks.secret(desk, id) },
          },
        }),
    );
  },
  async moveServer(desks, desk, [which = 0, where = 0]) {
    const id = which % 2 ? 'files' : 'mail';
    const { servers } = await desk.running.call('mcp.list');
    const server = servers.find((one) => one.id === id);
    if (server?.transport !== 'http') return;
    const url = `https://mcp.test/v${where % 3}`;
    await desk.running.call('mcp.upsert', { server: { ...server, url } });
    void desks;
  },
  async removeServer(desks, desk, [which = 0]) {
    if (desk.halves.size > 0) return;
    const id = which % 2 ? 'files' : 'mail';
    desks.dropSecrets(id);
    await desks.dropping(
      desk,
      (thing) => thing === `servers/${id}` || thing === `secret/${id}`,
      () => desk.running.call('mcp.remove', { id }),
    );
  },
  async createProvider(desks, desk) {
    const { provider } = await desk.running.call('providers.create', {
      name: desks.word(desk),
      baseUrl: 'https://models.test/v1',
      authKind: 'api_key',
      vendorKey: 'custom',
      apiStyle: 'chat_completions',
      models: [{ id: 'm' }],
    });
    const { id } = provider;
    await desk.running.call('providers.setSecret', { id, value: desks.secret(desk, id) });
  },
  async changeProvider(desks, desk, [which]) {
    const { providers } = await desk.running.call('providers.list', {});
    const provider = pick(providers, which);
    if (!provider) return;
    desks.drop(desk, wordsIn(provider.name));
    await desk.running.call('providers.update', { id: provider.id, name: desks.word(desk) });
  },
  async removeProvider(desks, desk, [which]) {
    const { providers } = await desk.running.call('providers.list', {});
    const id = pick(providers, which)?.id;
    if (!id) return;
    desks.dropSecrets(id);
    await desks.dropping(
      desk,
      (thing) => thing.endsWith(`/${id}`),
      () => desk.running.call('providers.delete', { id }),
    );
  },
  async createTask(desks, desk, [which]) {
    await desk.running.call('scheduled.create', {
      title: 'Look',
      prompt: desks.word(desk),
      workspacePath: desk.path(pick(PROJECTS, which) ?? ''),
    });
  },
  async changeTask(desks, desk, [which]) {
    const task = pick((await desk.running.call('scheduled.list')).tasks, which);
    if (!task) return;
    desks.drop(desk, wordsIn(task.prompt));
    await desk.running.call('scheduled.update', { id: task.id, prompt: desks.word(desk) });
  },
  async remember(desks, desk, [which, what = 0]) {
    const path = desk.path(pick(PROJECTS, which) ?? '');
    const { memory } = await desk.running.call('project.memory.get', { path });
    const entries = [...(memory.entries ?? [])];
    const place = what % (entries.length + 1);
    const before = entries[place];
    if (before) desks.drop(desk, wordsIn(before.content));
    const word = desks.word(desk);
    const changed = { id: before?.id ?? word, title: 'Note', content: word };
    if (before && what % 3 === 0) entries.splice(place, 1);
    else entries.splice(place, 1, changed);
    if (before && what % 3 === 0) desks.drop(desk, wordsIn(changed.content));
    await desk.running.call('project.memory.set', { path, entries });
  },
  async closeProject(desks, desk, [which]) {
    const name = pick(PROJECTS, which) ?? '';
    if (!(await desk.projects()).includes(name)) return;
    // What nobody else has yet goes with the project, as its user is told.
    const mine = (await desk.texts()).get(`memory/${name}`) ?? '';
    const others = new Set<string>();
    for (const other of desks.all) {
      if (other !== desk) for (const word of everyWord(await other.texts())) others.add(word);
    }
    desks.drop(
      desk,
      wordsIn(mine).filter((word) => !others.has(word)),
    );
    await desk.running.call('projects.remove', { path: desk.path(name) });
  },
  async openProject(_, desk, [which]) {
    await desk.running.call('projects.create', { path: desk.path(pick(PROJECTS, which) ?? '') });
  },
  async takeAway(_, desk, [which = 0]) {
    const folder = desk.path(which % 2 ? 'agents' : 'agents/skills');
    if (desk.awayFolder || !existsSync(folder) || desk.halves.size > 0) return;
    desk.awayFolder = folder;
    renameSync(folder, `${folder.replace('agents', 'agents-away')}`.replace('/skills', ''));
  },
  async bringBack(desks: Desks, desk: Desk) {
    const { awayFolder: folder } = desk;
    if (!folder) return;
    // What is written there meanwhile must not end over what comes back.
    await ACTS.finishWriting(desks, desk);
    desk.awayFolder = undefined;
    // What was made there meanwhile lies beside it from now on.
    const meanwhile = desk.path(`agents-meanwhile-${Date.now()}`);
    if (existsSync(folder)) renameSync(folder, meanwhile);
    mkdirSync(dirname(folder), { recursive: true });
    renameSync(desk.path('agents-away'), folder);
    // What was typed for a server can be read only where its file belongs.
    for (const from of filesIn(join(meanwhile, 'servers'))) {
      const to = join(folder, 'servers', basename(from));
      mkdirSync(dirname(to), { recursive: true });
      if (!existsSync(to)) renameSync(from, to);
      // It was typed for the one that lies aside now, and is kept by its name: it goes with the other.
      else desks.dropSecrets(basename(from, '.json'), desk);
    }
  },
  async chooseCategories(desks, desk, [which = 0]) {
    await desks.configure(desk, which % 3 ? [] : [pick(CATEGORIES, which) ?? '']);
  },
  async decide(desks, desk, [which]) {
    const { pendingApprovals = [] } = await desk.running.call('configSync.getState');
    const approval = pick(pendingApprovals, which);
    // What has changed a moment ago is asked anew.
    const isStale = (error: unknown) => /CONFIG_SYNC_CONFLICT/.test(String(error));
    await (approval && desks.decide(desk, approval, (which ?? 0) >> 3))?.catch((error) => {
      if (!isStale(error)) throw error;
    });
  },
  async goBack(desks, desk, [which]) {
    const revision = pick(await desk.running.call('configSync.listHistory'), which);
    if (!revision) return;
    // What others put up between the look and the press would become older unseen.
    const { before, restored } = await desks.alone(desk, async () => {
      await desk.running.call('configSync.syncNow');
      const before = await desk.texts();
      const { revisionId } = revision;
      const restored = await desk.running
        .call('configSync.restore', { revisionId, acknowledgePropagation: true })
        // The vault keeps only so many.
        .catch((error) => {
          if (!/CONFIG_SYNC_NOT_FOUND/.test(String(error))) throw error;
        });
      return { before, restored };
    });
    if (!restored) return;
    const { pendingApprovals = [] } = restored;
    const after = await desk.texts();
    // What waits to be allowed there is older, too, from then on.
    const waiting = pendingApprovals.flatMap(({ id }) => /^[^#]*:([^#:]+)/.exec(id)?.[1] ?? id);
    const isWaiting = (thing: string) =>
      waiting.includes(
        thing.startsWith('secret/') ? 'secrets' : thing.slice(thing.indexOf('/') + 1),
      );
    for (const [thing, text] of before) if (isWaiting(thing)) desks.drop(desk, wordsIn(text));
    const left = everyWord(after);
    const others = new Set<string>();
    for (const other of desks.all) {
      if (other === desk) continue;
      for (const [thing, text] of await other.texts()) {
        for (const word of wordsIn(text)) others.add(word);
        // An earlier look back took it from here. Back again as it once was, it is so everywhere.
        const isBack = !before.has(thing) && (after.has(thing) || isWaiting(thing));
        if (isBack)
          desks.drop(
            desk,
            wordsIn(text).filter((word) => !left.has(word)),
          );
      }
    }
    for (const [thing, text] of before) {
      const gone = wordsIn(text).filter((word) => !left.has(word));
      // A thing that is older now is so everywhere. One that is gone stays where others have it.
      desks.drop(desk, after.has(thing) ? gone : gone.filter((word) => !others.has(word)));
    }
  },
  /** Somebody looks at an older state, and finds all as it was when they return to the newest. */
  async goBackAndForward(desks, desk, [which]) {
    await desks.alone(desk, async () => {
      const { running } = desk;
      // After two desks wrote at once, there is no revision yet with what both have written.
      await running.call('settings.set', { fontFamily: `Font ${Date.now()}` });
      const { pendingApprovals: asked = [] } = await running.call('configSync.syncNow');
      const [newest, ...older] = await running.call('configSync.listHistory');
      const revision = pick(older, which);
      if (!newest || !revision) return;
      const before = await desk.texts();
      for (const { revisionId } of [revision, newest]) {
        await running.call('configSync.restore', { revisionId, acknowledgePropagation: true });
      }
      const waiting = async () =>
        (await running.call('configSync.getState')).pendingApprovals ?? [];
      // Something older of the same server or task may have waited to be allowed.
      const isNew = ({ id, digest }: ConfigSyncApproval) =>
        !asked.some(
          (one) => one.id === id && (one.digest === digest || !/^(server|task):/.test(id)),
        );
      for (const { id } of (await waiting()).filter(isNew)) {
        // An answer can change what else is asked.
        const approval = (await waiting()).find((one) => one.id === id);
        if (approval) await desks.decide(desk, approval, 0);
      }
      const after = await desk.texts();
      // What somebody is writing may be replaced by others' later words as soon as they have finished.
      before.delete('half');
      for (const [thing, text] of before) {
        const left = wordsIn(after.get(thing) ?? '');
        // What an earlier look back took from here alone may return: the others still had it.
        const missing = wordsIn(text).filter((word) => !left.includes(word));
        deepStrictEqual(missing, [], `${thing} is an older one after going forward again`);
      }
    });
  },
} satisfies Record<string, Work>;

const WEIGHTS: Readonly<Record<keyof typeof ACTS, number>> = {
  synchronise: 40,
  kill: 4,
  switchOff: 2,
  switchOn: 4,
  writeSkill: 8,
  writeBeside: 6,
  removeBeside: 2,
  writeHalf: 3,
  finishWriting: 3,
  removeSkill: 3,
  renameSkill: 2,
  moveSkill: 2,
  writeInstructions: 4,
  removeInstructions: 1,
  writeServer: 4,
  moveServer: 3,
  removeServer: 2,
  createProvider: 3,
  changeProvider: 3,
  removeProvider: 2,
  createTask: 2,
  changeTask: 2,
  remember: 6,
  closeProject: 3,
  openProject: 4,
  takeAway: 3,
  bringBack: 3,
  chooseCategories: 3,
  decide: 10,
  goBack: 2,
  goBackAndForward: 2,
};
const CHOICES = Object.entries(WEIGHTS).flatMap(([what, weight]) =>
  Array.from({ length: weight }, () => what as keyof typeof ACTS),
);

/** The same acts for the same seed. */
export function actsOf(seed: number): Act[] {
  let state = seed * 2_654_435_761;
  const next = () => {
    state = (Math.imul(state ^ (state >>> 15), 2_246_822_519) + 0x9e3779b9) | 0;
    return ((state ^ (state >>> 13)) >>> 4) % 1000;
  };
  return Array.from({ length: 15 + (next() % 45) }, () => ({
    what: pick(CHOICES, next()) ?? 'synchronise',
    numbers: [next(), next(), next()],
  }));
}

/** Lives through some acts. Answers the words that are nowhere any more, though nobody deleted them. */
export async function live(desks: Desks, acts: readonly Act[]): Promise<string[]> {
  for (const { what, numbers } of acts) {
    const [place, ...rest] = numbers;
    const desk = pick(desks.all, place);
    ok(desk);
    await ACTS[what](desks, desk, rest);
    await desks.note(`${what} ${numbers.join(' ')}`);
  }
  return desks.lost();
}

/** A folder of a device, made anew as it was. */
export function copyFolder(from: string, to: string): string {
  rmSync(to, { recursive: true, force: true });
  cpSync(from, to, { recursive: true });
  ok(statSync(to).isDirectory());
  return to;
}
