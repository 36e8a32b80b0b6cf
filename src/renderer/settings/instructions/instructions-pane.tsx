import '../projects/projects-pane.css';
import { useCallback, useEffect, useState } from 'react';
import { useTask } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { Button, SettingsCard, Textarea } from '#renderer/kit';
import { messageOf } from '#shared/errors';
import type { InstructionFile } from '#shared/ipc';

/** What was typed and not saved: it waits for whoever looks at something else meanwhile. */
let draft: string | undefined;

/** What the agent is told before every session, whatever the project. */
export function InstructionsPane() {
  const { t } = useTranslator();
  const [file, setFile] = useState<InstructionFile>();
  const [text, setText] = useState('');
  const [problem, setProblem] = useState<string>();
  const { isBusy: isSaving, run } = useTask();
  const load = useCallback(async () => {
    setProblem(undefined);
    try {
      const { global } = await api.getAgentInstructions();
      setFile(global);
      setText(draft ?? global.content);
    } catch (error) {
      setProblem(messageOf(error));
    }
  }, []);
  useEffect(() => void load(), [load]);
  const save = () =>
    run(async () => {
      setFile((await api.saveAgentInstructions('global', text)).file);
      if (draft === text) draft = undefined;
    });
  return (
    <SettingsCard
      title={t('settings.instructionsGlobal')}
      description={t('settings.instructionsGlobalDesc')}
    >
      <div className="project-text">
        <bdi className="settings-instruction-path is-aside truncate">{file?.path}</bdi>
        {problem && (
          <p role="alert">
            {problem}{' '}
            <Button size="sm" onClick={load}>
              {t('errors.action.retry')}
            </Button>
          </p>
        )}
        <Textarea
          className="settings-instruction-editor"
          aria-label={t('settings.instructionsGlobal')}
          spellCheck={false}
          autoCorrect="off"
          autoCapitalize="off"
          disabled={!file}
          value={text}
          onChange={({ target }) => {
            draft = target.value;
            setText(target.value);
          }}
        />
        <Button
          variant="primary"
          busy={isSaving}
          disabled={!file || text === file.content}
          onClick={save}
        >
          {t(isSaving ? 'settings.saving' : 'settings.instructionsSave')}
        </Button>
      </div>
    </SettingsCard>
  );
}
