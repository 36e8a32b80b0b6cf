import type { AgentNews, TurnEnded } from '#main/core';
import type { PhoneConnectionStatus } from '#shared/ipc';
import { Pairing } from './pairing.ts';
import type { PhoneConnectionPorts } from './ports.ts';

const NO_PHONE: PhoneConnectionStatus = {
  phase: 'disconnected',
  busy: false,
  approvalRequired: false,
};

/** The link to the user's phone, from which they prompt the agent. There is one at a time. */
export class PhoneConnectionService {
  readonly #ports: PhoneConnectionPorts;
  #pairing: Pairing | undefined;
  #rest = NO_PHONE;

  constructor(ports: PhoneConnectionPorts) {
    this.#ports = ports;
  }

  status(): PhoneConnectionStatus {
    return { ...(this.#pairing?.state ?? this.#rest) };
  }

  /** Offers a code for a phone that may then work in the project. */
  async pair(projectPath: string): Promise<PhoneConnectionStatus> {
    this.disconnect();
    const pairing = new Pairing(projectPath, this.#ports, (error) => {
      this.#pairing = undefined;
      this.#rest = { ...NO_PHONE, phase: 'error', error };
    });
    this.#pairing = pairing;
    await pairing.start();
    return this.status();
  }

  /** Gives the phone up, as when the account signs out, and ends what it has running. */
  disconnect(): PhoneConnectionStatus {
    this.#pairing?.end();
    this.#pairing = undefined;
    this.#rest = NO_PHONE;
    return this.status();
  }

  /** Leaves a phone that is connected alone, and the reason of a failure. */
  cancelPairing(): PhoneConnectionStatus {
    if (!this.#pairing) return this.status();
    return this.#pairing.hasPhone ? this.status() : this.disconnect();
  }

  observe(news: AgentNews): void {
    this.#pairing?.observe(news);
  }

  turnEnded(end: TurnEnded): void {
    this.#pairing?.turnEnded(end);
  }

  /** The agent has submitted a plan in the session, and waits for the user. */
  planSubmitted(sessionId: string): void {
    this.#pairing?.planSubmitted(sessionId);
  }

  /** The session was deleted, or belongs to another project now. */
  sessionGone(sessionId: string): void {
    this.#pairing?.sessionGone(sessionId);
  }
}
