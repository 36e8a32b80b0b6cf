/*
 * Puts together a longer conversation from the shared thread parts: two questions, an answer with
 * a table and a list, and a turn that ends in an error notice. The shell frames it, and the
 * composer below carries a waiting prompt above its box. Apart from the folding of the process
 * sections, the content is fixed.
 */
import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, Disclosure, Notice, TooltipButton } from '#renderer/kit';
import { CopyIcon, DeleteIcon, EditIcon, QueueIcon } from '../icons.ts';
import { Composer } from './composer.tsx';
import { Shell } from './shell.tsx';
import { AssistantTurn, EditedRow, Steps, UserMessage } from './thread.tsx';
import { Thread, TITLE } from './turn.tsx';

/**
 * The cells follow the table's headings: harbour, zone, before, now. The harbour's name is the
 * row's key, so it must occur once.
 */
const HARBOURS = [
  ['Hvide Sande', 'Europe/Copenhagen', '06:40', '07:40'],
  ['Tórshavn', 'Atlantic/Faroe', '05:15', '06:15'],
  ['Lerwick', 'Europe/London', '18:05', '18:05'],
];

/**
 * The column number is part of a cell's key because a row may repeat a value: Lerwick has 18:05
 * twice, which gives the distinct keys "18:052" and "18:053".
 */
function Table() {
  return (
    <table>
      <thead>
        <tr>
          <th>Harbour</th>
          <th>Zone</th>
          <th>Before</th>
          <th>Now</th>
        </tr>
      </thead>
      <tbody>
        {HARBOURS.map((row) => (
          <tr key={row[0]}>
            {row.map((cell, column) => (
              <td key={cell + String(column)}>{cell}</td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/**
 * Folds the steps of a turn under a line that tells how long they took. The time is a finished
 * text such as "24 s" and goes into the translated summary as it is.
 */
function ProcessSection({ time, children }: { time: string; children?: React.ReactNode }) {
  const { t } = useTranslator();
  // Open at first only when there is something to show: the "24 s" section below has no children
  // and starts closed, the "8 s" one starts open. The value is read on the first render, so
  // children that come later do not open it.
  const [isOpen, setOpen] = useState(Boolean(children));
  return (
    <div className="process-section">
      <Disclosure summary={t('chat.processedFor', { time })} open={isOpen} onToggle={setOpen}>
        {children}
      </Disclosure>
    </div>
  );
}

/**
 * Passed to the composer as its above content, so it sits in the dock over the message box and not
 * in the thread.
 */
function QueuedPrompt() {
  const { t } = useTranslator();
  return (
    <section className="queued-prompts" aria-label={t('chat.queuedPrompts')}>
      <QueueIcon size={14} />
      <span className="truncate">Then add the new quay in Hirtshals to the list of harbours.</span>
      <TooltipButton className="icon-btn" tooltip={t('chat.editQueuedPrompt')}>
        <EditIcon size={14} />
      </TooltipButton>
      <TooltipButton className="icon-btn" tooltip={t('chat.removeQueuedPrompt')}>
        <DeleteIcon size={14} />
      </TooltipButton>
    </section>
  );
}

/** A conversation that has gone on for a while, and has seen a failure. */
export function LongScreen() {
  // The title goes to the shell, which prints it and also hands it to the sidebar to mark the row
  // of the same name.
  const { t } = useTranslator();
  return (
    <Shell title={TITLE}>
      <Thread>
        <UserMessage>Which harbours were wrong, and by how much?</UserMessage>
        <AssistantTurn>
          <ProcessSection time="24 s" />
          <p>
            Three of the 41 harbours lie in another zone than the server. Two of them were an hour
            early; Lerwick was right, because it shares the zone of the machine that builds the
            timetable.
          </p>
          <Table />
          <p>What changes for people who have saved a departure:</p>
          <ul>
            <li>Saved departures keep their time in the harbour, and move on the device.</li>
            <li>Reminders that were already sent stay as they are.</li>
          </ul>
          <footer className="message-meta tabular">
            <TooltipButton className="icon-btn" tooltip={t('chat.copy')}>
              <CopyIcon size={14} />
            </TooltipButton>
            14:32 · 1.2k tokens
          </footer>
        </AssistantTurn>
        <UserMessage>Good. Write that into the release notes, in plain words.</UserMessage>
        <AssistantTurn>
          <ProcessSection time="8 s">
            <div className="tool-rows">
              <Steps />
              <EditedRow />
            </div>
          </ProcessSection>
          <Notice
            tone="error"
            title={t('chat.resultNeedsAttention')}
            actions={<Button size="sm">{t('chat.resultContinue')}</Button>}
          >
            {t('chat.resultFailedBody')}
          </Notice>
        </AssistantTurn>
      </Thread>
      <Composer above={<QueuedPrompt />} />
    </Shell>
  );
}
