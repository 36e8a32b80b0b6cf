/*
 * Imports MCP servers from pasted configuration text. `usePastedServers` listens on the whole
 * document and hands fitting text to its caller, which can open the sheet with it. The sheet
 * tidies the text, lets the user edit it and sends it to the API in one call. If every server was
 * imported it closes with a toast; otherwise it turns into a list of what was added and what was
 * left out, with reasons.
 */
import { useEffect, useState } from 'react';
import { errorText } from '#renderer/commands';
import { api, translator, useTranslator } from '#renderer/foundation';
import { Button, Field, SideSheet, type Status, StatusMark, Textarea } from '#renderer/kit';
import { tidyPastedServers } from '#shared/catalogues';
import type { RequestAnswer } from '#shared/ipc';
import { legible, legibleName } from '#shared/legible';
import { record } from '#shared/values';
import { saySuccess } from '../capabilities/use-capability-data.ts';

const EXAMPLE = `{
  "mcpServers": {
    "time": { "command": "uvx", "args": ["mcp-server-time"] }
  }
}`;

/**
 * A cheap hint, not a parser: one of these words must stand in double quotes before a colon.
 * `"command": "uvx"` matches, while a sentence that mentions a command does not.
 */
const DEFINES_SERVERS = /"(?:command|url|servers|mcpServers)"\s*:/;
/**
 * A dialog that is just closing does not count as open.
 */
const OPEN_DIALOG = '.dialog:not(.is-closing)';
/**
 * Search inputs are left out on purpose of this selector, so definitions pasted while one has the
 * focus are still taken over.
 */
const FIELDS = 'input:not([type=search]), textarea, [contenteditable]';

/** Calls back when somebody pastes definitions of servers where no field wants them. */
export function usePastedServers(onPaste: (text: string) => void): void {
  useEffect(() => {
    const take = (event: ClipboardEvent) => {
      // `closest` also finds a field around the target, such as an editable area whose inner
      // element received the event.
      const isForField = event.target instanceof Element && event.target.closest(FIELDS);
      const text = event.clipboardData?.getData('text/plain').trim() ?? '';
      // Returning before `preventDefault` leaves the browser's ordinary paste untouched. An open
      // dialog also blocks the takeover, so no sheet appears over it.
      if (isForField || !DEFINES_SERVERS.test(text) || document.querySelector(OPEN_DIALOG)) return;
      event.preventDefault();
      onPaste(text);
    };
    document.addEventListener('paste', take);
    return () => document.removeEventListener('paste', take);
  }, [onPaste]);
}

function Line(props: { status: Status; word: string; name: string; reason?: string }) {
  const { status, word, name, reason } = props;
  return (
    <li className="pasted-server">
      <StatusMark status={status} label={word} />
      <strong>{legibleName(name)}</strong>
      {reason && <p>{reason}</p>}
    </li>
  );
}

/** Takes over servers as their instructions define them for other applications. */
export function PasteServersSheet(props: {
  open: boolean;
  text: string;
  /** Shows them in the list. */
  settle(): Promise<void>;
  onClose(): void;
}) {
  const { open, settle, onClose } = props;
  const { t, find } = useTranslator();
  // The initialiser runs once per mount, so a later change of `props.text` has no effect. The pane
  // gives each opening its own `key` to start afresh.
  const [text, setText] = useState(() => tidyPastedServers(props.text));
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string>();
  // Set only when at least one server failed. From then on the sheet shows the result instead of
  // the field, and may close without holding on to the text.
  const [outcome, setOutcome] = useState<RequestAnswer<'mcpImport'>>();

  const add = async () => {
    setBusy(true);
    setFailure(undefined);
    try {
      const answer = await api.importMcpServers(text);
      // The list is brought up to date before the outcome is shown or the sheet closes, so the
      // added servers are there already.
      await settle();
      // A single failure is enough to keep the sheet open. With two imported and one failed, all
      // three are listed.
      if (answer.failed.length > 0) {
        setOutcome(answer);
      } else {
        const name = answer.imported.map(({ label }) => legibleName(label)).join(', ');
        saySuccess('settings.mcpAdded', { name });
        onClose();
      }
    } catch (error) {
      // This code gets a text about unreadable input, and other errors keep their own. Either way
      // the typed text stays in place for correction.
      const isUnreadable = record(error)?.code === 'INVALID_ARGUMENT';
      setFailure(isUnreadable ? translator.t('settings.mcpPaste.unreadable') : errorText(error));
    }
    setBusy(false);
  };

  return (
    <SideSheet
      open={open}
      className="draft-sheet"
      title={t('settings.mcpPaste.title')}
      description={t('settings.mcpPaste.hint')}
      busy={isBusy}
      staysOpen={!outcome && text !== ''}
      onClose={onClose}
      footer={
        outcome ? (
          <Button variant="primary" onClick={onClose}>
            {t('common.close')}
          </Button>
        ) : (
          <>
            <Button variant="ghost" disabled={isBusy} onClick={onClose}>
              {t('common.cancel')}
            </Button>
            <Button variant="primary" disabled={isBusy || !text.trim()} onClick={add}>
              {t(isBusy ? 'common.saving' : 'settings.mcpPaste.add')}
            </Button>
          </>
        )
      }
    >
      {outcome ? (
        <ul className="pasted-servers" role="status">
          {outcome.imported.map(({ id, label }) => (
            <Line key={id} status="completed" word={t('settings.mcpPaste.added')} name={label} />
          ))}
          {outcome.failed.map(({ id, code, reason }, index) => (
            <Line
              // Two may have the same id.
              // biome-ignore lint/suspicious/noArrayIndexKey: the list does not change
              key={`${id} ${index}`}
              status="stopped"
              word={t('settings.mcpPaste.leftOut')}
              name={id}
              reason={find(`settings.mcpPaste.reason.${code}`) ?? legible(reason)}
            />
          ))}
        </ul>
      ) : (
        <>
          <Field label={t('settings.mcpPaste.field')}>
            <Textarea
              className="draft-document"
              rows={16}
              spellCheck={false}
              placeholder={EXAMPLE}
              value={text}
              onChange={({ target, nativeEvent }) => {
                // Only a paste or a drop is tidied, and then the whole value of the field. Tidying
                // after each typed character would rewrite the text under the user's cursor.
                const { inputType } = nativeEvent as InputEvent;
                setFailure(undefined);
                setText(
                  /^insertFrom(?:Paste|Drop)/.test(inputType)
                    ? tidyPastedServers(target.value)
                    : target.value,
                );
              }}
            />
          </Field>
          <p className="draft-problem" role="alert">
            {failure && (
              <>
                <StatusMark status="failed" label={t('extensions.mcp.state.failed')} />
                {failure}
              </>
            )}
          </p>
        </>
      )}
    </SideSheet>
  );
}
