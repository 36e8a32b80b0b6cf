import { useTranslator } from '#renderer/foundation';
import { TooltipButton } from './button.tsx';
import { useCopyFeedback } from './copy-feedback.ts';
import { joinClassNames } from './elements.ts';
import { CheckIcon, CopyIcon } from './named-icons.ts';

export interface CopyIconButtonProps {
  text: string;
  /** What a press does, in words. */
  tooltip: string;
  /** The accessible name, where it says more than the tooltip. */
  label?: string;
  className: string;
}

/** Copies what it stands beside, and shows for a moment that it has. */
export function CopyIconButton({ text, tooltip, label, className }: CopyIconButtonProps) {
  const { t } = useTranslator();
  const { copied, copy } = useCopyFeedback();
  return (
    <TooltipButton
      className={joinClassNames(className, copied && 'copied')}
      tooltip={copied ? t('chat.copied') : tooltip}
      ariaLabel={label ?? tooltip}
      onClick={() => void copy(text)}
    >
      {copied ? <CheckIcon size={13} /> : <CopyIcon size={13} />}
    </TooltipButton>
  );
}
