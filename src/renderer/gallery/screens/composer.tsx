/*
 * Draws the message box with its toolbar, as the screens place it under a conversation or on the
 * home page. The properties choose the placeholder, what stands above the box, and whether the
 * last button stops or sends. The buttons have no handlers; typed text stays in the editable
 * element and does not reach React.
 */
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { StopIcon, TooltipButton } from '#renderer/kit';
import {
  AddIcon,
  AgentIcon,
  ChevronDownIcon,
  EnhanceIcon,
  SendIcon,
  ShieldIcon,
} from '../icons.ts';
import './composer.css';

/**
 * With isRunning the stop button takes the place of the send button, which is disabled here
 * whatever has been typed. Anything given as above is rendered inside the dock but outside the box
 * itself.
 */
export function Composer(props: { isRunning?: boolean; isHome?: boolean; above?: ReactNode }) {
  const { t } = useTranslator();
  // Used twice below: as the accessible name and as a data attribute, since an editable div has no
  // placeholder of its own.
  const placeholder = t(props.isHome ? 'chat.placeholderHome' : 'chat.placeholder');
  return (
    <div className="composer-dock">
      {props.above}
      <div className="composer">
        {/* biome-ignore lint/a11y/useSemanticElements: as in the product, which needs more than text */}
        <div
          className="composer-input"
          contentEditable="plaintext-only"
          role="textbox"
          tabIndex={0}
          aria-label={placeholder}
          data-placeholder={placeholder}
        />
        <div className="composer-toolbar">
          <TooltipButton className="icon-btn" tooltip={t('chat.addFiles')}>
            <AddIcon />
          </TooltipButton>
          <button type="button" className="composer-chip-button">
            <AgentIcon size={14} />
            {t('settings.modeAgent')}
          </button>
          <button type="button" className="composer-chip-button">
            <ShieldIcon size={14} />
            {t('plan.ask')}
            <ChevronDownIcon size={12} />
          </button>
          <span className="composer-toolbar-space" />
          <button type="button" className="composer-chip-button">
            Tessary Large · high
            <ChevronDownIcon size={12} />
          </button>
          <TooltipButton className="icon-btn" tooltip={t('chat.enhancePrompt')}>
            <EnhanceIcon />
          </TooltipButton>
          {props.isRunning ? (
            <TooltipButton className="composer-send is-stop" tooltip={t('chat.stopGenerating')}>
              <StopIcon size={12} />
            </TooltipButton>
          ) : (
            <TooltipButton className="composer-send" tooltip={t('chat.send')} disabled>
              <SendIcon strokeWidth={2.25} />
            </TooltipButton>
          )}
        </div>
      </div>
    </div>
  );
}
