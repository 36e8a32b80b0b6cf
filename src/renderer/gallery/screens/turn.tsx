/*
 * Draws three still scenes of a conversation from fixed text: a turn under way, a turn that waits
 * at a permission card, and a plan with a bar to approve it. Each scene fills a Shell with a
 * Thread and a Composer, so the parts are seen together in the layout they share. The first two
 * scenes take their title, question and finding from the same constants, so a change to one of
 * those shows in both. No state is held here: what tells the scenes apart is which parts are
 * placed and which of them are told that they are running.
 */
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, TabBar } from '#renderer/kit';
import { ChevronDownIcon, PlanIcon } from '../icons.ts';
import { Composer } from './composer.tsx';
import { Shell } from './shell.tsx';
import {
  AssistantTurn,
  CodeBlock,
  EditedRow,
  PermissionCard,
  Steps,
  TestRun,
  UserMessage,
} from './thread.tsx';

export const TITLE = 'Times are an hour off since Sunday';

/**
 * The scroll box and the column of messages are separate elements, and style sheets reach them by
 * these two class names, so keep the nesting.
 */
export function Thread({ children }: { children: ReactNode }) {
  return (
    <div className="thread-scroll">
      <div className="thread">{children}</div>
    </div>
  );
}

const Question = () => (
  <UserMessage>
    The ferry times are an hour off since Sunday, but only for some harbours. Find out why and fix
    it.
  </UserMessage>
);

/**
 * This text explains the code block in TurnScreen, where the harbour's zone is passed to
 * toInstant. Change the two together.
 */
const Finding = () => (
  <p>
    Since the clocks changed, <code>parseDeparture</code> reads the timetable in the time zone of
    the machine, not of the harbour. Harbours in the same zone look right by luck. I'll let each
    departure carry the zone of its harbour.
  </p>
);

/**
 * The order tells the story: look around, explain, edit, show the code, test. The turn and the
 * composer are each told that they run, so both flags must agree. The code sits in a template
 * string because JSX would read its braces as expressions and fold its line breaks; its lines
 * start at the margin because indentation would become part of the text.
 */
export function TurnScreen() {
  return (
    <Shell title={TITLE}>
      <Thread>
        <Question />
        <AssistantTurn isRunning>
          <div className="tool-rows">
            <Steps />
          </div>
          <Finding />
          <div className="tool-rows">
            <EditedRow />
          </div>
          <CodeBlock language="ts">
            {`export function parseDeparture(text: string, harbour: Harbour): Instant {
  const [hours, minutes] = text.split(':').map(Number);
  return harbour.today().at({ hours, minutes }).toInstant(harbour.zone);
}`}
          </CodeBlock>
          <div className="tool-rows">
            <TestRun />
          </div>
        </AssistantTurn>
      </Thread>
      <Composer isRunning />
    </Shell>
  );
}

/**
 * The card follows the assistant's turn as a sibling, not as a part of it. The turn ends at the
 * finding, without an edited row, because the edit has not happened yet.
 */
export function PermissionScreen() {
  return (
    <Shell title={TITLE}>
      <Thread>
        <Question />
        <AssistantTurn isRunning>
          <div className="tool-rows">
            <Steps />
          </div>
          <Finding />
        </AssistantTurn>
        <PermissionCard />
      </Thread>
      <Composer isRunning />
    </Shell>
  );
}

/**
 * The tab bar is told its active tab from outside. With a single tab there is nothing to switch
 * to, so onSelect does nothing; a second tab would need state for `active`.
 */
function PlanPanel() {
  return (
    <>
      <header>
        <TabBar
          label="Panel"
          active="plan"
          onSelect={() => {}}
          tabs={[{ id: 'plan', label: 'tide-cache.md', icon: PlanIcon }]}
        />
      </header>
      <div className="plan-document">
        <h1>Cache the tide tables</h1>
        <p>
          Tide tables change once a year, yet every visit asks the service for them. Keep them on
          the device, and ask only for harbours that are missing.
        </p>
        <h2>Steps</h2>
        <ol>
          <li>Store one table per harbour and year, with the day it was fetched.</li>
          <li>
            Read from the store first; fetch in the background when a table is older than a month.
          </li>
          <li>Show the stored table when the service can't be reached, and say how old it is.</li>
          <li>Remove tables of past years when a new one arrives.</li>
        </ol>
        <h2>Not part of this</h2>
        <p>Weather warnings stay live: an old warning is worse than none.</p>
      </div>
    </>
  );
}

/**
 * The second primary button holds just an icon, so its aria-label is its name, and ActionButton
 * also renders that label as text for the style sheet.
 */
function PlanApprovalBar() {
  const { t } = useTranslator();
  return (
    <section className="plan-approval-bar" aria-label={t('plan.approvalRegion')}>
      <PlanIcon />
      <div className="plan-approval-title">
        <strong className="truncate">Cache the tide tables</strong>
        <button type="button" className="plan-approval-artifact truncate">
          plans/tide-cache.md
        </button>
      </div>
      <Button variant="ghost">{t('plan.reject')}</Button>
      <span className="plan-approval-split">
        <Button variant="primary">{t('plan.approveAsk')}</Button>
        <Button variant="primary" aria-label={t('plan.chooseApprovalMode')}>
          <ChevronDownIcon size={14} />
        </Button>
      </span>
    </section>
  );
}

/**
 * Neither the turn nor the composer is marked as running: the answer is complete, and the approval
 * bar above the composer waits for the user.
 */
export function PlanScreen() {
  return (
    <Shell title="Cache the tide tables" panel={<PlanPanel />}>
      <Thread>
        <UserMessage>
          Opening a harbour feels slow on the boat. Can we keep the tide tables around?
        </UserMessage>
        <AssistantTurn>
          <div className="tool-rows">
            <Steps />
          </div>
          <p>
            Yes: a table is 14 kB and valid for a year. The plan keeps one per harbour on the device
            and refreshes it in the background. It needs no change of the service.
          </p>
        </AssistantTurn>
      </Thread>
      <Composer above={<PlanApprovalBar />} />
    </Shell>
  );
}
