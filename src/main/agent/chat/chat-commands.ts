import type { ChatRequests } from '#shared/ipc';
import { createTurnAbort, type TurnAbortOptions } from './abort.ts';
import { createAccountCleanup } from './account-cleanup.ts';
import { createAnswerCommands } from './answers.ts';
import type { AssertCurrentAccount } from './command-options.ts';
import { createCompaction } from './compact.ts';
import { createPromptCommand, type PromptCommandOptions } from './prompt.ts';
import { createSentPrompts, type SentPromptOptions } from './sent-prompts.ts';
import { createSteering, type SteeringOptions } from './steer.ts';

type Command<Key extends keyof ChatRequests> = (
  ...request: Parameters<ChatRequests[Key]>
) => Promise<ReturnType<ChatRequests[Key]>>;

/** The commands of a session's chat, for the page, the queue and the phone alike. */
export interface ChatCommands {
  /** Begins a turn, and answers when the agent has taken it. */
  prompt: Command<'agentPrompt'>;
  /** Puts a message of the user into the turn that runs. */
  steer: Command<'agentSteer'>;
  /** Puts a summary in the place of the older part of what the agent remembers. */
  compact: Command<'agentCompact'>;
  /** Ends the turn at once; a turn that is named must be the one that runs. */
  abort: Command<'agentAbort'>;
  /** Both look after a prompt that a page has sent. */
  takeBack: Command<'agentTakeBack'>;
  findPrompt: Command<'agentFindPrompt'>;
  /** Lets the turn end at its next pause. */
  stop: Command<'agentStop'>;
  /** Each takes what the user answers to a permission request, a question or a plan. */
  resolvePermission: Command<'toolResolvePermission'>;
  resolveQuestion: Command<'askToolResolve'>;
  resolvePlan: Command<'plansResolve'>;
  /** The plans and goals that wait for such an answer. */
  pendingPlans: Command<'plansPending'>;
  /** Ends all that the sessions still do for an account. Fails with everything that went wrong. */
  clearAccountSessions(): Promise<void>;
}

export interface ChatCommandsOptions
  extends TurnAbortOptions,
    PromptCommandOptions,
    SentPromptOptions,
    SteeringOptions {
  persistenceOutbox: SentPromptOptions['persistenceOutbox'] & SteeringOptions['persistenceOutbox'];
  /**
   * Fails with the account's own code unless it may chat. Answers a test that fails as soon as
   * another account has taken its place.
   */
  assertChatAccount(): Promise<AssertCurrentAccount>;
}

export function createChatCommands(options: ChatCommandsOptions): ChatCommands {
  const { assertChatAccount, backends, logger } = options;
  const turns = createTurnAbort(options);

  /** For what costs the account something. */
  const paid =
    <Request, Result>(
      command: (request: Request, assertCurrentAccount: AssertCurrentAccount) => Promise<Result>,
    ) =>
    async (request: Request): Promise<Result> =>
      command(request, await assertChatAccount());

  return {
    prompt: paid(createPromptCommand(options, turns)),
    steer: paid(createSteering(options)),
    compact: paid(createCompaction(options)),
    abort: turns.abortSession,
    ...createSentPrompts(options, turns),

    async stop(request) {
      const { sessionId } = request;
      logger.app('session', 'info', 'prompt graceful stop requested', { sessionId });
      return backends.sidecar().call('agent.stop', request);
    },

    ...createAnswerCommands(options),
    clearAccountSessions: createAccountCleanup(options, turns),
  };
}
