/*
 * Builds the phone link and feeds it the application's news. createPhoneConnection makes the
 * ports, hands them to one service, then subscribes that service to agent, turn, plan and session
 * events; callers get the link and the projects port.
 */
import { PhoneConnectionService } from './link/link.ts';
import { createPhonePorts, type PhoneConnectionOptions } from './ports.ts';

/** The link to the user's phone, from which they prompt the agent. */
export { findConnector } from './connector/program.ts';
export { registerPhoneIpc } from './requests.ts';

export type PhoneConnection = ReturnType<typeof createPhoneConnection>;

export function createPhoneConnection(options: PhoneConnectionOptions) {
  const ports = createPhonePorts(options);
  const link = new PhoneConnectionService(ports);
  const { agent, turns, plans, sessions } = options.events;
  agent.event((news) => link.observe(news));
  turns.event((end) => link.turnEnded(end));
  plans.event(({ sessionId, state }) => {
    if (state === 'awaiting_approval') link.planSubmitted(sessionId);
  });
  // Other reasons, and events without a session, don't reach the link.
  sessions.event(({ reason, sessionId }) => {
    if (sessionId && (reason === 'delete' || reason === 'move')) link.sessionGone(sessionId);
  });
  return { link, projects: ports.projects };
}
