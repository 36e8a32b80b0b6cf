import { ErrorCodes } from '#shared/errors';
import { ABOUT_DESCRIPTIONS, type ModelFailure, type ToolOffer } from '#shared/model-requests';
import type { LaunchProvider, LeftOutTool } from '#shared/sidecar';
import { toolNames } from '#shared/tools';
import { cutText, type JsonRecord, record, recordsOf } from '#shared/values';

type Asked = Pick<LaunchProvider, 'baseUrl' | 'modelId' | 'apiStyle'>;

/** Of the words that the list of servers shows. */
const MAX_REASON = 300;

const ours: ReadonlySet<string> = new Set(toolNames);

/**
 * Refusals that name a tool and are not about it: of a message that calls it, or of a member that all
 * tools have.
 */
const ABOUT_OTHERS =
  /\bmessages[.[]\d|\binput\[\d|thought_signature|extra inputs|(?:unknown|unrecognized|unsupported) parameter/i;

const TOO_MANY = /\btools\b.*(?:too (?:long|many)|at most|maximum)/i;

/** A tool that is described anew may be taken after all. */
const keyOf = ({ apiStyle, baseUrl, modelId }: Asked, tool?: ToolOffer) =>
  JSON.stringify([apiStyle, baseUrl, modelId, tool?.name, tool?.parameters]);

/** The server or plugin that a tool comes from, as far as names tell. */
const sourceOf = ({ name }: ToolOffer) => name.split('_', 2).join('_');

/** The place of the tool that a refusal is about: it names that or the tool. */
function placeIn(refusal: string, sent: readonly JsonRecord[]): number {
  // Some services put all tools into one.
  const [, place] =
    /\bfunction_declarations\[(\d+)/.exec(refusal) ?? /\btools[.[](\d+)/.exec(refusal) ?? [];
  if (place) return Number(place);
  const quoted: unknown[] = refusal.match(/(?<=['"`])[\w-]+(?=['"`])/g) ?? [];
  return sent.findIndex((tool) => quoted.includes((record(tool.function) ?? tool).name));
}

/** How many tools a refusal allows, where it finds that there are too many. */
function mostIn(refusal: string, count: number): number {
  const named = (refusal.match(/\b\d+\b/g) ?? []).map(Number);
  const most = Math.max(0, ...named.filter((number) => number < count));
  return TOO_MANY.test(refusal) && most > 0 ? most : count;
}

const isRefusal = ({ errorCode, data }: ModelFailure) =>
  (data.providerStatus === 400 || data.providerStatus === 422) &&
  errorCode !== ErrorCodes.CONTEXT_TOO_LARGE;

const ABOUT_TOOLS = /\btools?\b|function|schema/i;

/** What no tool is to blame for: the account, pictures, thoughts, or what nobody may ask. */
const ABOUT_ELSE =
  /api.?key|account|image|base64|thinking|reasoning|encrypted|safety|risk|inappropriate|polic(?:y|ies)|flagged|filter/i;

/** Whether a refusal that names no tool may be about one all the same. */
export const mayMeanTool = (failure: ModelFailure): boolean =>
  isRefusal(failure) &&
  failure.errorCode === ErrorCodes.PROVIDER_ERROR &&
  !ABOUT_OTHERS.test(failure.message) &&
  (ABOUT_TOOLS.test(failure.message) || !ABOUT_ELSE.test(failure.message));

/** How long a service is asked for the one server or plugin whose tool it refuses. */
const SEARCH_MS = 10_000;
/** How long tools stay out that a service has not named: something else may have been wrong. */
const HOLD_MS = 600_000;

interface Refusal {
  /** The tools, of which the service refuses one. */
  keys: string[];
  names: string[];
  reason: string;
  /** The time from which on they are offered again. */
  until: number;
}

/**
 * The tools of plugins and servers that the service of a model does not take. It refuses a request as
 * a whole for one of them, so they stay out from then on.
 */
export class RefusedTools {
  readonly #refusals = new Set<Refusal>();
  /** How many tools a model takes, and the words in which its service has said so. */
  readonly #limits = new Map<string, { most: number; reason: string }>();
  /** Conversations that were refused without all of them as well. */
  readonly #hopeless = new Set<string>();

  /** The tools that its service would refuse. */
  among(tools: readonly ToolOffer[], provider: Asked): LeftOutTool[] {
    if (this.#refusals.size + this.#limits.size === 0) return [];
    const { modelId } = provider;
    const refused = new Map(
      this.#about(tools, provider)
        .filter(({ until }) => until > Date.now())
        .flatMap(({ names, reason }) => names.map((name) => [name, reason])),
    );
    const { most, reason } = this.#limits.get(keyOf(provider)) ?? {
      most: tools.length,
      reason: '',
    };
    const excess = tools.length - refused.size - most;
    const others = tools.filter(({ name }) => !ours.has(name) && !refused.has(name)).toReversed();
    for (const { name } of others.slice(0, Math.max(0, excess))) refused.set(name, reason);
    return [...refused].map(([name, reason]) => ({ name, modelId, reason }));
  }

  /** What is known against these tools. It only holds while all that it is about are offered. */
  #about(tools: readonly ToolOffer[], provider: Asked): Refusal[] {
    if (this.#refusals.size === 0) return [];
    const offered = new Set(tools.map((tool) => keyOf(provider, tool)));
    return [...this.#refusals].filter(({ keys }) => keys.every((key) => offered.has(key)));
  }

  #add(tools: readonly ToolOffer[], provider: Asked, refusal: string, until: number): void {
    const keys = tools.map((tool) => keyOf(provider, tool));
    const names = tools.map(({ name }) => name);
    this.#refusals.add({ keys, names, reason: cutText(refusal, MAX_REASON), until });
  }

  /** The service has taken a request without these. That can be chance, so they get another one. */
  suspect(tools: readonly ToolOffer[], provider: Asked, refusal: string): void {
    this.#add(tools, provider, refusal, 0);
  }

  /** True when some of the refused tools were suspected before, and are left out now. */
  convict(tools: readonly ToolOffer[], provider: Asked): boolean {
    const [suspected] = this.#about(tools, provider);
    if (suspected) suspected.until = Date.now() + HOLD_MS;
    return suspected !== undefined;
  }

  /** The service has taken these tools, and the conversation. Answers those that it had refused. */
  acquit(tools: readonly ToolOffer[], provider: Asked, conversation = ''): LeftOutTool[] {
    const { modelId } = provider;
    this.#hopeless.delete(conversation);
    return this.#about(tools, provider).flatMap((refusal) => {
      this.#refusals.delete(refusal);
      return refusal.names.map((name) => ({ name, modelId, reason: '' }));
    });
  }

  /**
   * True when the failure is about tools that a request can do without. `body` began with `tools` as
   * its own.
   */
  learn(
    failure: ModelFailure,
    provider: Asked,
    tools: readonly ToolOffer[],
    body: JsonRecord,
  ): boolean {
    const { message } = failure;
    const isAboutOthers = ABOUT_OTHERS.test(message) || ABOUT_DESCRIPTIONS.test(message);
    if (!isRefusal(failure) || isAboutOthers) return false;
    const sent = recordsOf(body.tools);
    const named = tools[placeIn(message, sent)];
    if (named) {
      if (ours.has(named.name)) return false;
      this.#add([named], provider, message, Number.POSITIVE_INFINITY);
      return true;
    }
    const excess = sent.length - mostIn(message, sent.length);
    if (excess === 0 || tools.every(({ name }) => ours.has(name))) return false;
    const reason = cutText(message, MAX_REASON);
    this.#limits.set(keyOf(provider), { most: tools.length - excess, reason });
    return true;
  }

  /**
   * What to leave out of a request, one after another, to find the tool that a refusal means without
   * saying so: nothing at first, since some services refuse by chance, then the tools of one server or
   * plugin each as long as there is time, and at last all of them.
   */
  *suspects(tools: readonly ToolOffer[], conversation = ''): Generator<ToolOffer[], void> {
    const others = tools.filter(({ name }) => !ours.has(name));
    if (others.length === 0 || this.#hopeless.has(conversation)) return;
    yield [];
    const end = Date.now() + SEARCH_MS;
    const sources = Map.groupBy(others, sourceOf);
    for (const source of sources.values()) {
      if (source.length < others.length && Date.now() < end) yield source;
    }
    yield others;
    this.#hopeless.add(conversation);
  }
}
