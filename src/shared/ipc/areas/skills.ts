import type { SkillCatalogEntry, SkillDocument, SkillMarketSource } from '#shared/catalogues';
import type { ExtensionMethods } from '#shared/host';
import type { NetworkRefusal } from '#shared/network';
import type { Place } from '#shared/projects';
import type { SubagentDefinition } from '#shared/sidecar';

type AskedOf<Method extends keyof ExtensionMethods> = Parameters<ExtensionMethods[Method]>[0];
type AnswerOf<Method extends keyof ExtensionMethods> = ReturnType<ExtensionMethods[Method]>;

/** The user's own skills. Each change is told with `pluginChanged` and the reason "skill". */
export interface SkillRequests {
  skillList(place?: Place): AnswerOf<'skills.list'>;
  skillRead(request: string | ({ id: string } & Place)): AnswerOf<'skills.read'>;
  skillCreate(skill: AskedOf<'skills.create'>['skill']): AnswerOf<'skills.create'>;
  skillUpdate(
    change: { id: string } & AskedOf<'skills.update'>['skill'],
  ): AnswerOf<'skills.update'>;
  /** Asks the user for a document or a folder. */
  skillImport(
    request?: { sourceKind?: 'file' | 'dir'; mode?: 'copy' | 'link' } & Place,
  ): { canceled: true } | ({ canceled?: false } & AnswerOf<'skills.import'>);
  skillRemove(request: string | ({ id: string } & Place)): AnswerOf<'skills.remove'>;
  skillSetEnabled(change: AskedOf<'skills.setEnabled'>): AnswerOf<'skills.setEnabled'>;
  skillSetScope(change: AskedOf<'skills.setScope'>): AnswerOf<'skills.setScope'>;
  skillTransfer(move: AskedOf<'skills.transfer'>): AnswerOf<'skills.transfer'>;
  /** Shows its document in the system's file manager. */
  skillReveal(request: string | ({ id: string } & Place)): { ok: boolean };

  /** Looks for skills in the given sources; without a query, for any. */
  skillMarketSearch(request: {
    query?: string;
    sources?: SkillMarketSource[];
    /** Answers soon, without the sources that take long. */
    quick?: boolean;
  }): SkillMarketSearchResult;
  /** Reads the document of a skill, and those beside it. What is installed is what this answers. */
  skillMarketFetch(request: { entry: Pick<SkillCatalogEntry, 'url' | 'name'> }): SkillDocument;
}

export interface SkillMarketSearchResult {
  /** Each id once. */
  entries: SkillCatalogEntry[];
  /** The names of the sources that could not be asked, or had no sensible answer. */
  failedSources: string[];
  /** Those that a quick search did not wait for. The same search brings their part later. */
  pendingSources: string[];
  /** By the names of those sources. */
  failureKinds: Record<string, MarketFailureKind>;
  failureDetails: Record<string, SkillMarketFailureDetail>;
}

/**
 * Why skills could not be read: the network policy forbids it, a proxy made up the address, the name
 * is unknown, or anything else.
 */
export type MarketFailureKind = 'policy' | 'fake-ip' | 'unresolved' | 'network';

export interface SkillMarketFailureDetail extends Partial<NetworkRefusal> {
  kind: MarketFailureKind;
}

/** The subagents. Each change is told with `pluginChanged` and the reason "subagent". */
export interface SubagentRequests {
  /** The user's own. */
  subagentList(): AnswerOf<'agents.list'>;
  /** The subagents that the current project offers, with the built-in ones. */
  subagentCatalog(): SubagentCatalogReply;
  subagentRead(id: string): AnswerOf<'agents.read'>;
  subagentCreate(subagent: AskedOf<'agents.create'>['subagent']): AnswerOf<'agents.create'>;
  subagentUpdate(
    change: { id: string } & AskedOf<'agents.update'>['subagent'],
  ): AnswerOf<'agents.update'>;
  subagentRemove(id: string): AnswerOf<'agents.remove'>;
  subagentSetEnabled(change: AskedOf<'agents.setEnabled'>): AnswerOf<'agents.setEnabled'>;
  /** By the name of a built-in one. */
  subagentSetBuiltinEnabled(
    change: AskedOf<'agents.setBuiltinEnabled'>,
  ): AnswerOf<'agents.setBuiltinEnabled'>;
  subagentSetScope(change: AskedOf<'agents.setScope'>): AnswerOf<'agents.setScope'>;
  subagentReveal(request: { id: string }): { ok: boolean };
}

export interface SubagentCatalogReply {
  subagents: SubagentDefinition[];
  /** All built-in ones whose names the user has not given to an own one. */
  builtins: (SubagentDefinition & { enabled: boolean })[];
  /** Problems in the user's documents. */
  diagnostics: string[];
  projectPath: string | null;
}
