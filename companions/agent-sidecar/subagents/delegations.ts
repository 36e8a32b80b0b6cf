import { randomBytes } from 'node:crypto';
import { addUsage, type TokenUsage } from '#shared/chat';
import { CodedError, ErrorCodes } from '#shared/errors';
import type { LoopServices } from '../agent/work.ts';
import type { Conversation } from '../context/conversation.ts';
import { type Delegation, Subagent, type SubagentOptions } from './subagent.ts';

const MAX_RUNNING = 10;

/**
 * The tasks that a session's agent has handed out. Those of the running turn are here as a whole; of
 * older ones only the report is, since the transcript has all that they did.
 */
export class Delegations {
  private readonly older = new Map<string, Delegation>();
  private readonly present = new Map<string, Subagent>();
  /** The cost of the delegations of earlier turns since the last call. */
  private olderUsage?: TokenUsage;
  private held = false;

  constructor(private readonly services: LoopServices) {}

  get running(): Subagent[] {
    return [...this.present.values()].filter(({ running }) => running);
  }

  /** Finished ones whose report the model has not read. */
  get unread(): Subagent[] {
    return [...this.present.values()].filter(({ running, reported }) => !running && !reported);
  }

  /** In the order in which they began. */
  list(): Delegation[] {
    return [...this.older.values(), ...this.present.values()];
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
    if (this.held) subagent.hold();
    this.present.set(id, subagent);
    return subagent;
  }

  get(id: string): Delegation | undefined {
    return this.present.get(id) ?? this.older.get(id);
  }

  /** Nothing for one of an earlier turn. */
  conversationOf(id: string): Conversation | undefined {
    return this.present.get(id)?.conversation;
  }

  /** The user has written. Until the agent has answered, its subagents change nothing. */
  hold(): void {
    this.held = true;
    for (const subagent of this.running) subagent.hold();
  }

  goOn(): void {
    this.held = false;
    for (const subagent of this.running) subagent.goOn();
  }

  /**
   * Ends what still runs. Subagents that know already that they are to stop may come to a `pause`
   * first, unless that takes too long: one can be in the middle of a command.
   */
  async endTurn({ pause }: { pause: boolean }): Promise<void> {
    const end = () => {
      for (const subagent of this.running) subagent.stop();
    };
    if (pause) this.goOn();
    else end();
    const late = setTimeout(end, this.services.patience.subagentPauseMs);
    await Promise.all([...this.present.values()].map(({ finished }) => finished));
    clearTimeout(late);
    for (const subagent of this.present.values()) {
      const { id, record, lastToolName, report, finished } = subagent;
      const stop = () => undefined;
      const over = { running: false, reported: true, finished, stop };
      this.older.set(id, { id, record, lastToolName, report, ...over });
    }
    this.held = false;
    this.olderUsage = this.takeUsage();
    this.present.clear();
  }

  takeUsage(): TokenUsage | undefined {
    const { olderUsage } = this;
    this.olderUsage = undefined;
    return [...this.present.values()].reduce<TokenUsage | undefined>(
      (sum, subagent) => addUsage(sum, subagent.takeUsage()),
      olderUsage,
    );
  }

  private newId(name: string): string {
    for (;;) {
      const id = `${name}-${randomBytes(2).toString('hex')}`;
      if (!this.present.has(id) && !this.older.has(id)) return id;
    }
  }
}
