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

/** Speaks of the user's account, of pictures, thoughts, or of what nobody may ask. */
const ABOUT_ELSE =
  /api.?key|account|image|base64|thinking|reasoning|encrypted|safety|risk|inappropriate|polic(?:y|ies)|flagged|filter/i;

/** Whether a refusal that names no tool may be about one all the same. */
export const mayMeanTool = (failure: ModelFailure): boolean =>
  isRefusal(failure) &&
  failure.errorCode === ErrorCodes.PROVIDER_ERROR &&
  !ABOUT_OTHERS.test(failure.message) &&
  (ABOUT_TOOLS.test(failure.message) || !ABOUT_ELSE.test(failure.message));

/**
 * The tools of plugins and servers that the service of a model does not take. It refuses a request as
 * a whole for one of them, so they stay out from then on.
 */
export class RefusedTools {
  /** The words of the service for tools of which it refuses one. They hold while all are offered. */
  readonly #refusals: { keys: string[]; reason: string }[] = [];
  /** How many tools a model takes, and the words in which its service has said so. */
  readonly #limits = new Map<string, { most: number; reason: string }>();
  /** Conversations that were refused without all of them as well. */
  readonly #hopeless = new Set<string>();

  /** The tools that its service would refuse. */
  among(tools: readonly ToolOffer[], provider: Asked): LeftOutTool[] {
    if (this.#refusals.length + this.#limits.size === 0) return [];
    const { modelId } = provider;
    const offered = new Map(tools.map((tool) => [keyOf(provider, tool), tool.name]));
    const refused = new Map(
      this.#refusals.flatMap(({ keys, reason }) => {
        const names = keys.flatMap((key) => offered.get(key) ?? []);
        return names.length === keys.length ? names.map((name) => [name, reason]) : [];
      }),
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

  /** Leaves these tools out: the service refuses one of them in these words. */
  leaveOut(tools: readonly ToolOffer[], provider: Asked, refusal: string): void {
    const keys = tools.map((tool) => keyOf(provider, tool));
    this.#refusals.push({ keys, reason: cutText(refusal, MAX_REASON) });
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
      this.leaveOut([named], provider, message);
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
   * plugin each, and at last all of them.
   */
  *suspects(tools: readonly ToolOffer[], conversation = ''): Generator<ToolOffer[], void> {
    const others = tools.filter(({ name }) => !ours.has(name));
    if (others.length === 0 || this.#hopeless.has(conversation)) return;
    yield [];
    const sources = Map.groupBy(others, sourceOf);
    if (sources.size > 1) yield* sources.values();
    yield others;
    this.#hopeless.add(conversation);
  }

  /** The service takes the conversation again. */
  regainHope(conversation = ''): void {
    this.#hopeless.delete(conversation);
  }
}
