import { randomBytes } from 'node:crypto';
import { addUsage, type TokenUsage } from '#shared/chat';
import { CodedError, ErrorCodes } from '#shared/errors';
import type { LoopServices } from '../agent/work.ts';
import type { Conversation } from '../context/conversation.ts';
import { Subagent, type SubagentOptions } from './subagent.ts';

const MAX_RUNNING = 10;

/** The tasks that a session's agent has handed out: those of the running turn, and older ones to take up again. */
export class Delegations {
  private readonly all = new Map<string, Subagent>();

  constructor(private readonly services: LoopServices) {}

  get running(): Subagent[] {
    return [...this.all.values()].filter(({ running }) => running);
  }

  /** Finished ones whose report the model has not read. */
  get unread(): Subagent[] {
    return [...this.all.values()].filter(({ running, reported }) => !running && !reported);
  }

  /** In the order in which they began. */
  list(): Subagent[] {
    return [...this.all.values()];
  }

  start(options: Omit<SubagentOptions, 'id'>): Subagent {
    if (this.running.length >= MAX_RUNNING) {
      throw new CodedError(
        ErrorCodes.LIMIT_EXCEEDED,
        `${MAX_RUNNING} subagents are at work already. Wait for one of them first.`,
      );
    }
    const id = this.newId(options.definition.name);
    const subagent = new Subagent({ ...options, id }, this.services);
    this.all.set(id, subagent);
    return subagent;
  }

  /** The ones named, or those that `otherwise` names. */
  find(ids: readonly string[] | undefined, otherwise: () => Subagent[]): Subagent[] {
    if (!ids?.length) return otherwise();
    return ids.map((id) => {
      const subagent = this.all.get(id);
      if (subagent) return subagent;
      throw new CodedError(ErrorCodes.NOT_FOUND, `There is no delegation "${id}".`);
    });
  }

  conversationOf(id: string): Conversation | undefined {
    return this.all.get(id)?.conversation;
  }

  /** Ends what still runs. The next turn does not hear of it unless it asks. */
  async endTurn(): Promise<void> {
    for (const subagent of this.running) subagent.stop();
    for (const subagent of this.all.values()) {
      await subagent.finished;
      subagent.reported = true;
    }
  }

  takeUsage(): TokenUsage | undefined {
    return [...this.all.values()].reduce<TokenUsage | undefined>(
      (sum, subagent) => addUsage(sum, subagent.takeUsage()),
      undefined,
    );
  }

  private newId(name: string): string {
    for (;;) {
      const id = `${name}-${randomBytes(2).toString('hex')}`;
      if (!this.all.has(id)) return id;
    }
  }
}
