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

/** The place of the tool that a refusal is about: it names that or the tool. */
function placeIn(refusal: string, sent: readonly JsonRecord[]): number {
  const [, place] = /\btools[.[](\d+)/.exec(refusal) ?? [];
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

/**
 * The tools of plugins and servers that the service of a model does not take. It refuses a request as
 * a whole for one of them, so they stay out from then on.
 */
export class RefusedTools {
  /** The words of the service, by model and tool. */
  readonly #reasons = new Map<string, string>();
  /** How many tools a model takes, and the words in which its service has said so. */
  readonly #limits = new Map<string, { most: number; reason: string }>();

  /** The tools that its service would refuse. */
  among(tools: readonly ToolOffer[], provider: Asked): LeftOutTool[] {
    if (this.#reasons.size + this.#limits.size === 0) return [];
    const { modelId } = provider;
    const refused = new Map(
      tools.flatMap((tool) => {
        const reason = this.#reasons.get(keyOf(provider, tool));
        return reason ? [[tool.name, reason]] : [];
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

  /**
   * True when the failure is about tools that a request can do without. `body` began with `tools` as
   * its own.
   */
  learn(
    { errorCode, message, data }: ModelFailure,
    provider: Asked,
    tools: readonly ToolOffer[],
    body: JsonRecord,
  ): boolean {
    const isRefusal = data.providerStatus === 400 || data.providerStatus === 422;
    const isAboutLength = errorCode === ErrorCodes.CONTEXT_TOO_LARGE;
    const isAboutOthers = ABOUT_OTHERS.test(message) || ABOUT_DESCRIPTIONS.test(message);
    if (!isRefusal || isAboutLength || isAboutOthers) return false;
    const sent = recordsOf(body.tools);
    const named = tools[placeIn(message, sent)];
    const reason = cutText(message, MAX_REASON);
    if (named) {
      if (ours.has(named.name)) return false;
      this.#reasons.set(keyOf(provider, named), reason);
      return true;
    }
    const excess = sent.length - mostIn(message, sent.length);
    if (excess === 0 || tools.every(({ name }) => ours.has(name))) return false;
    this.#limits.set(keyOf(provider), { most: tools.length - excess, reason });
    return true;
  }
}
