/*
 * Small parts that stand around a message: a button that copies a text, the time of the message,
 * and a line with its model and estimated speed. The button takes its text ready or as a function
 * and leaves the moment of feedback to the kit's hook. The time and the model line render nothing
 * when they have nothing to tell, so a caller may place them without checking first.
 */
import './message-meta.css';
import { useTranslator } from '#renderer/foundation';
import {
  ActionButton,
  CheckIcon,
  CopyIcon,
  joinClassNames,
  TooltipButton,
  useCopyFeedback,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import { formatTokenCount } from '#shared/models';
import type { CopiedText } from './message/copied-text.ts';
import { tokensPerSecond } from './projection/durations.ts';

export interface CopyButtonProps {
  text: CopiedText;
  label: string;
  /** Shows the name beside the icon. */
  withLabel?: boolean;
}

/** Copies a text, and says so for a moment. */
export function CopyButton({ text, label, withLabel = false }: CopyButtonProps) {
  const { t } = useTranslator();
  const { copied, copy } = useCopyFeedback();
  // The tooltip or visible name changes to the "copied" text, while the accessible label below
  // keeps naming the action.
  const shown = copied ? t('chat.copied') : label;
  const icon = copied ? <CheckIcon size={14} /> : <CopyIcon size={14} />;
  const copyText = async () => {
    try {
      // A function is called only on the press, so a text that must be read first costs nothing
      // until it is wanted. A failed read and a failed copy both end in the toast.
      await copy(typeof text === 'string' ? text : await text());
    } catch {
      useAppStore.getState().showToast(t('chat.copyFailed'), { variant: 'error' });
    }
  };
  const className = joinClassNames('copy-btn', !withLabel && 'icon icon-btn', copied && 'copied');
  return withLabel ? (
    <ActionButton className={className} title={shown} aria-label={label} onClick={copyText}>
      {icon}
      <span>{shown}</span>
    </ActionButton>
  ) : (
    <TooltipButton className={className} tooltip={shown} ariaLabel={label} onClick={copyText}>
      {icon}
    </TooltipButton>
  );
}

const TIME = {
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
} as const satisfies Intl.DateTimeFormatOptions;

const DAY = { year: 'numeric', month: '2-digit', day: '2-digit' } as const;

/** The time of a message, with its day unless that is today; empty when there is none. */
export function formatMessageTimestamp(createdAt: string, language: string): string {
  // A string that cannot be parsed gives an invalid date, whose time is NaN; without the check the
  // words "Invalid Date" would be shown.
  const date = new Date(createdAt);
  if (Number.isNaN(date.getTime())) return '';
  // Compares calendar days in local time, not a span of 24 hours: at 00:01 a message from 23:59
  // already carries its date.
  const isToday = date.toDateString() === new Date().toDateString();
  return date.toLocaleString(language, isToday ? TIME : { ...DAY, ...TIME });
}

export function MessageTimestamp({ createdAt }: { createdAt: string | undefined }) {
  const { language } = useTranslator();
  const text = createdAt && formatMessageTimestamp(createdAt, language);
  if (!text) return null;
  return (
    <span className="message-timestamp tabular" title={createdAt}>
      {text}
    </span>
  );
}

type MessageMetaProps = Pick<
  TranscriptMessage,
  'modelId' | 'usage' | 'responseDurationMs' | 'responseOutputTokens'
>;

/** Tells which model has answered and, where its provider counts no tokens, about how fast. */
export function MessageMeta(props: MessageMetaProps) {
  const { t } = useTranslator();
  const { modelId, usage, responseDurationMs, responseOutputTokens } = props;
  // The estimate stands in only where no usage was reported. A speed of 0 counts as none, here and
  // in the check below.
  const speed = usage ? undefined : tokensPerSecond(responseOutputTokens, responseDurationMs);
  if (!modelId && !speed) return null;
  return (
    <span className="message-meta">
      {modelId && (
        <span className="message-meta-chip model truncate" title={modelId}>
          {modelId}
        </span>
      )}
      {speed && (
        <span className="message-meta-chip throughput tabular">
          {t('chat.usageThroughputEstimated', { count: formatTokenCount(speed) })}
        </span>
      )}
    </span>
  );
}
