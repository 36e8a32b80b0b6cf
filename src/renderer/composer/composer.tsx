import './composer.css';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { withShortcut } from '#renderer/commands';
import { useTranslator, windowBridge } from '#renderer/foundation';
import { SendIcon, StopIcon, TooltipButton } from '#renderer/kit';
import { draftKey, getDraft, saveDraft, useAppStore } from '#renderer/store';
import { useComposer } from './dock/composer-context.ts';
import { ContextUsageInspector } from './menus/context-inspector.tsx';
import { ModeChip, ModelMenu, PermissionMenu } from './menus/toolbar-menus.tsx';

/** What comes back to a composer stands before what was written meanwhile. */
function joined(text: string, written = ''): string {
  return !written.trim() || written.trim() === text.trim() ? text : `${text}\n${written}`;
}

const writtenIn = (key: string) => getDraft(key)?.text;
const keepText = (key: string, text: string) => saveDraft(key, { text, fileReferences: [] });

/** The text of one composer. It is kept until it is sent, wherever the user goes meanwhile. */
function useDraftText(key: string): [text: string, setText: (text: string) => void] {
  const [text, setText] = useState(() => writtenIn(key) ?? '');
  const change = (next: string) => {
    setText(next);
    keepText(key, next);
  };
  const prefill = useAppStore((state) => state.composerPrefill);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a prefill is taken once
  useEffect(() => {
    if (prefill && draftKey(prefill.sessionId) === key) {
      change(joined(prefill.text, writtenIn(key)));
      useAppStore.getState().clearComposerPrefill();
    }
  }, [prefill]);
  return [text, change];
}

/** Puts a prompt that did not go off back where the user is now. */
function giveBack(text: string): void {
  const { activeSessionId: sessionId } = useAppStore.getState();
  if (sessionId) useAppStore.setState({ composerPrefill: { sessionId, text, fileReferences: [] } });
  else keepText(draftKey(null), joined(text, writtenIn(draftKey(null))));
}

const underWay = new Map<string, Promise<boolean>>();

/** The store takes one prompt at a time; who writes the next one sooner need not know. */
async function sendInTurn(key: string, send: () => Promise<boolean>): Promise<boolean> {
  const earlier = () => underWay.get(key) ?? underWay.get(draftKey(null));
  for (let other = earlier(); other; other = earlier()) await other;
  const sending = send().finally(() => underWay.delete(key));
  underWay.set(key, sending);
  return sending;
}

const isMac = () => windowBridge()?.platform === 'darwin';

export function Composer() {
  const { t } = useTranslator();
  const activeSessionId = useAppStore((state) => state.activeSessionId);
  const { variant, runActive: isRunning, inputBlocked, sendBlocked } = useComposer();
  const enterSends = useAppStore((state) => state.settings?.enterToSend !== false);
  const key = draftKey(activeSessionId);
  const [text, setText] = useDraftText(key);
  const field = useRef<HTMLTextAreaElement>(null);
  const { sendPrompt, steerPrompt, abort } = useAppStore.getState();
  useEffect(() => field.current?.focus(), []);
  const canSend = text.trim() !== '' && !sendBlocked;

  const sendHere = (content: string) =>
    sendInTurn(key, () => sendPrompt(content, undefined, activeSessionId ?? undefined));
  const submit = async (send: (content: string) => Promise<boolean>) => {
    if (!canSend) return;
    setText('');
    const content = text.trim();
    if (!(await send(content))) {
      if (field.current?.isConnected) setText(joined(content, writtenIn(key)));
      else giveBack(text);
    }
  };

  const handleKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    const isModified = event.ctrlKey || event.metaKey;
    if (!isModified && !enterSends) return;
    event.preventDefault();
    void submit(isModified && isRunning ? steerPrompt : sendHere);
  };

  const placeholder = t(variant === 'home' ? 'chat.placeholderHome' : 'chat.placeholder');
  const steerKeys = isMac() ? '⌘↩' : 'Ctrl+Enter';
  const sendTip = isRunning ? t('chat.sendWhileRunning', { shortcut: steerKeys }) : t('chat.send');
  return (
    <div className="composer">
      {/* The field grows with its text: the box behind it holds the same and stretches. */}
      <div className="composer-field" data-text={text}>
        <textarea
          ref={field}
          className="composer-input"
          aria-label={placeholder}
          placeholder={placeholder}
          rows={1}
          value={text}
          disabled={inputBlocked}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={handleKey}
        />
      </div>
      <div className="composer-toolbar">
        <ModeChip />
        <PermissionMenu />
        <span className="composer-toolbar-space" />
        <ContextUsageInspector />
        <ModelMenu />
        {isRunning && (
          <TooltipButton
            className="composer-send is-stop"
            tooltip={withShortcut(t('chat.stopGenerating'), 'abort')}
            onClick={() => abort()}
          >
            <StopIcon size={12} />
          </TooltipButton>
        )}
        {(!isRunning || canSend) && (
          <TooltipButton
            className="composer-send"
            tooltip={sendTip}
            disabled={!canSend}
            onClick={() => submit(sendHere)}
          >
            <SendIcon strokeWidth={2.25} />
          </TooltipButton>
        )}
      </div>
    </div>
  );
}
