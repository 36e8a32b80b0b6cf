import { mkdir } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from '#platform';
import type { HostClient } from '#shared/host';
import type { RequestAnswer, RequestArgs } from '#shared/ipc';

export interface PlanUiProbeOptions {
  /** The project in which the plan is made. */
  folder: string;
  page: Pick<Page, 'evaluate'>;
  host: Pick<HostClient, 'call'>;
  createSession(...args: RequestArgs<'sessionCreate'>): Promise<RequestAnswer<'sessionCreate'>>;
  /** Has the page show a session. */
  show(sessionId: string, projectPath: string): void;
  print(line: string): void;
}

const LIMIT_MS = 30_000;
const POLL_MS = 250;

const PLAN = {
  toolCallId: 'plan-ui-probe',
  kind: 'plan',
  title: 'Say hello',
  question: 'Shall I?',
  plan: '# Say hello\n\n1. Write "Hello" as the answer, and change nothing.',
} as const;

/** The window takes no press for an answer that comes as soon as the question, so press again. */
const APPROVE = `document.querySelector('.plan-approval-approve-main:enabled')?.click()`;

/** Submits a plan, approves it in the window, and tells whether host-core has heard of that. */
export async function runPlanUiProbe(options: PlanUiProbeOptions): Promise<void> {
  const { folder, page, host, createSession, show, print } = options;
  const deadline = Date.now() + LIMIT_MS;
  await mkdir(folder, { recursive: true });
  const { session } = await createSession({ title: PLAN.title, projectPath: folder });
  const sessionId = session.id;
  await host.call('plans.enter', { sessionId, kind: PLAN.kind });
  const turnId = 'plan-ui-probe';
  const { proposal } = await host.call('plans.submit', { sessionId, turnId, ...PLAN });
  show(sessionId, folder);

  let status: string | undefined;
  while (status !== 'approved' && Date.now() < deadline) {
    await wait(POLL_MS);
    await page.evaluate(APPROVE);
    const { plans } = await host.call('plans.pending', { sessionId });
    status = plans.find(({ id }) => id === proposal.id)?.status;
  }
  print(`PLAN_UI_PROBE ${JSON.stringify({ ok: status === 'approved', status })}`);
}
