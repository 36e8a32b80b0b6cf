import './thinking-row.css';
import { memo } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ThinkingIcon } from '#renderer/kit';
import { messageThinking, useAppStore } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import { Markdown } from '../markdown/index.ts';
import { useRevealRequest } from '../search/search-target.ts';
import { isThinkingPlaceholder, normalizeThinkingDisplayMode, withoutMarks } from './activity.ts';
import { disclosureKey, useDisclosure } from './disclosure.tsx';
import { StepRow } from './step-row.tsx';

/** The number of characters that fit into a line, however wide the window is. */
const SUMMARY_CHARS = 400;

export interface ThinkingRowProps {
  message: TranscriptMessage;
  streaming: boolean;
  /** Open until the user takes a hand. */
  autoOpen?: boolean | undefined;
}

/** One passage of reasoning: its beginning in a line, and all of it behind that. */
export const ThinkingRow = memo(function ThinkingRow(props: ThinkingRowProps) {
  const { message, streaming, autoOpen = false } = props;
  const { t } = useTranslator();
  const mode = useAppStore((state) => state.settings?.thinkingDisplayMode);
  const disclosure = useDisclosure(
    autoOpen,
    useRevealRequest(message.id),
    disclosureKey('thinking', message.id),
  );
  if (normalizeThinkingDisplayMode(mode) === 'compact') {
    return isThinkingPlaceholder(message, streaming) && <ThinkingLine />;
  }
  const { open } = disclosure;
  const thinking = messageThinking(message);
  return (
    <StepRow
      className="thinking"
      data-lit={streaming || undefined}
      icon={<ThinkingIcon size={15} />}
      name={t('chat.thinking')}
      headerLabel={t(open ? 'chat.thinkingHide' : 'chat.thinkingShow')}
      isRunning={streaming}
      summary={
        !open && (
          <span className="thinking-summary truncate">
            {withoutMarks(thinking.slice(0, SUMMARY_CHARS)).replace(/\s+/g, ' ').trim()}
          </span>
        )
      }
      disclosure={disclosure}
      collapseLabel={t('chat.thinkingHide')}
    >
      <div className="thinking-prose">
        <Markdown source={thinking} isGrowing={streaming} renderDiagrams={false} />
      </div>
    </StepRow>
  );
});

/** Stands for a model's reasoning where the user does not want to read it. */
function ThinkingLine() {
  const { t } = useTranslator();
  return (
    <div className="tool-row thinking thinking-compact" role="status" data-lit>
      <div className="tool-row-head running">
        <span className="tool-row-icon">
          <ThinkingIcon size={15} />
        </span>
        {t('chat.thinking')}
      </div>
    </div>
  );
}
