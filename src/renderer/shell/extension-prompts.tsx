/*
 * Draws what extensions ask and report. The first waiting prompt in the extension store becomes a
 * dialog, and its answer or dismissal goes through answerPrompt, which takes it out of the store
 * so that the next one can follow. The dialog owns the value being edited; the field or options
 * inside it only show that value and report changes. Prompts of all sessions are asked, while
 * status texts are narrowed to the active session.
 */
import './extension-prompts.css';
import { type FormEvent, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, Dialog, DialogActions, Input, usePressGuard } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { ExtensionUiPrompt } from '#shared/ipc';
import { legible, legibleName } from '#shared/legible';
import { answerPrompt, useExtensionNews } from './extensions.ts';

interface AnswerProps {
  request: ExtensionUiPrompt['request'];
  value: string;
  onChange(value: string): void;
}

/**
 * Holds no state. A confirm leaves value and onChange unused, and past the two early returns only
 * a request with options remains.
 */
function Answer({ request, value, onChange }: AnswerProps) {
  const { t } = useTranslator();
  if (request.kind === 'confirm') {
    return <p className="extension-question">{legible(request.message)}</p>;
  }
  if (request.kind === 'input') {
    return (
      <Input
        aria-label={request.title}
        placeholder={request.placeholder || t('plugins.agentExtension.prompt.placeholder')}
        spellCheck={false}
        value={value}
        onChange={({ target }) => onChange(target.value)}
      />
    );
  }
  // The raw option is its key, its identity and the value that is sent; only the label goes
  // through legible.
  return (
    <div role="radiogroup" aria-label={request.title} className="extension-options">
      {request.options.map((option) => (
        <label key={option} className="ui-checkbox">
          <input
            type="radio"
            name="extension-option"
            checked={option === value}
            onChange={() => onChange(option)}
          />
          <span>{legible(option)}</span>
        </label>
      ))}
    </div>
  );
}

function ExtensionPromptDialog({ prompt }: { prompt: ExtensionUiPrompt }) {
  const { t } = useTranslator();
  const { promptId, request, extensionId, extensionLabel } = prompt;
  const isConfirm = request.kind === 'confirm';
  // An input starts with empty text, a select with its first option. If a select has no options,
  // the value stays undefined, which disables the submit button and leaves only dismissal.
  const [first] = request.kind === 'select' ? request.options : [''];
  const [value, setValue] = useState(first);
  // The question comes unasked: what was typed for something else must not answer it.
  const guard = usePressGuard(prompt);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // A confirm sends true whatever the value is. For the other kinds the text itself goes out,
    // even an empty one, since false || '' is ''.
    answerPrompt(prompt, isConfirm || value);
  };
  // Sends no value, so the No button of a confirm counts the same as closing the dialog.
  const dismiss = () => answerPrompt(prompt);
  return (
    <Dialog
      title={legible(request.title)}
      id={`extension-prompt-${promptId}`}
      description={
        <>
          {t('plugins.agentExtension.prompt.source', { label: legible(extensionLabel) })}{' '}
          <code>{legibleName(extensionId)}</code>
        </>
      }
      initialFocus={isConfirm ? 'dialog' : 'field'}
      onClose={dismiss}
    >
      <form className="dialog-form" onSubmit={submit} {...guard}>
        <Answer request={request} value={value ?? ''} onChange={setValue} />
        <DialogActions>
          <Button variant="ghost" onClick={dismiss}>
            {t(isConfirm ? 'plugins.agentExtension.prompt.no' : 'common.cancel')}
          </Button>
          <Button variant="primary" type="submit" disabled={value === undefined}>
            {t(`plugins.agentExtension.prompt.${isConfirm ? 'yes' : 'ok'}`)}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}

/** What extensions of the agent ask, one question at a time. */
export function ExtensionPrompts() {
  // Undefined once the queue is empty. The key on promptId gives each question a fresh dialog, so
  // text typed for one doesn't carry over to the next.
  const prompt = useExtensionNews(({ prompts }) => prompts[0]);
  return prompt && <ExtensionPromptDialog key={prompt.promptId} prompt={prompt} />;
}

/** What extensions say about the session on screen. */
export function ExtensionStatusLine() {
  const sessionId = useAppStore((state) => state.activeSessionId);
  const statuses = useExtensionNews((state) => state.statuses);
  // Filtered outside the selector, because filter returns a new array each time and the store
  // would take that for a change.
  const shown = statuses.filter((status) => status.sessionId === sessionId);
  if (shown.length === 0) return null;
  return (
    <output className="extension-status">
      {shown.map(({ extensionId, key, text }) => (
        <span key={`${extensionId}\0${key}`}>{legible(text)}</span>
      ))}
    </output>
  );
}
