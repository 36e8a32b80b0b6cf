/*
 * Draws a single row with the number of the compaction and a short detail on its summary: failed,
 * absent, or its size in tokens.
 */
import { memo } from 'react';
import { useTranslator } from '#renderer/foundation';
import { type CompactionMark, hasText } from '#shared/chat';
import { formatTokenCount } from '#shared/models';

/** Marks where earlier messages were summed up for the model. */
export const CompactionRow = memo(function CompactionRow({ mark }: { mark: CompactionMark }) {
  const { t } = useTranslator();
  const { generation, summarized, summaryTokens, fallback, summary } = mark;
  // The order matters: a fallback is reported as a failure even if the mark also says that it was
  // summarized.
  const detail = () => {
    if (fallback) return t('chat.compactionRowSummaryFailed');
    if (!summarized) return t('chat.compactionRowNoSummary');
    return t('chat.compactionRowSummary', { tokens: formatTokenCount(summaryTokens) });
  };
  // The summary becomes the tooltip only where the detail reports its size; otherwise the title is
  // left out.
  const isToBeRead = summarized && !fallback && hasText(summary);
  return (
    <div className="compaction-row">
      <span>{t('chat.compactionRow', { times: generation })}</span>
      <span className="compaction-row-detail" title={isToBeRead ? summary : undefined}>
        {detail()}
      </span>
    </div>
  );
});
