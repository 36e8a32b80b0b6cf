/*
 * Edits the global instruction file and notices when it has been changed elsewhere. `file` holds
 * the last content loaded or saved, while `text` and `base` hold what is typed and the content it
 * was begun from. Typing mirrors both into the module-level `draft`, which outlives the component
 * and is preferred by the next load. When a save meets a conflict, the reload refreshes `file` but
 * keeps the draft, so `base` no longer matches and the notice appears.
 */
import '../projects/projects-pane.css';
import { useCallback, useEffect, useState } from 'react';
import { errorText, useTask } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { Button, SettingsCard, Textarea } from '#renderer/kit';
import type { InstructionFile } from '#shared/ipc';
import { ChangedElsewhere, isConflict } from '../projects/changed-elsewhere.tsx';

interface Written {
  text: string;
  /** The file's content when the text was begun. */
  base: string;
}

/** The unsaved text, kept while the user looks at another pane. */
let draft: Written | undefined;

/** The instructions that the agent gets before every session, whatever the project. */
export function GlobalInstructionsPane() {
  const { t } = useTranslator();
  const [file, setFile] = useState<InstructionFile>();
  const [{ text, base }, setWritten] = useState<Written>({ text: '', base: '' });
  const [problem, setProblem] = useState<string>();
  const { isBusy: isSaving, run } = useTask();
  // A failed load leaves `file` as it was. If none has been loaded yet, the editor and the save
  // button stay disabled beside the retry button.
  const load = useCallback(async () => {
    setProblem(undefined);
    try {
      const { global } = await api.getAgentInstructions();
      setFile(global);
      setWritten(draft ?? { text: global.content, base: global.content });
    } catch (error) {
      setProblem(errorText(error));
    }
  }, []);
  useEffect(() => void load(), [load]);

  const type = (next: string) => {
    // Typing back to `base` drops the draft, so the next load shows the file's current content.
    draft = next === base ? undefined : { text: next, base };
    setWritten({ text: next, base });
  };
  const discard = () => {
    // The draft has to go first, because `load` prefers it to the file's content.
    draft = undefined;
    void load();
  };
  const save = () =>
    run(async () => {
      // `known` is the last loaded content and not `base`, so a second save after a conflict names
      // the newer version.
      const request = { scope: 'global', content: text, known: file?.content ?? '' } as const;
      try {
        setFile((await api.saveAgentInstructions(request)).file);
        // Text typed while the file was being saved continues from the saved version.
        draft = draft && draft.text !== text ? { text: draft.text, base: text } : undefined;
        // If "ab" was sent and "abc" typed meanwhile, the editor keeps "abc" with "ab" as its
        // base.
        setWritten(draft ?? { text, base: text });
      } catch (error) {
        if (!isConflict(error)) throw error;
        await load();
      }
    });
  return (
    <SettingsCard
      titleKey="settings.instructionsGlobal"
      description={t('settings.instructionsGlobalDesc')}
    >
      <div className="project-text">
        <code className="settings-instruction-path truncate" title={file?.path}>
          <bdi>{file?.path}</bdi>
        </code>
        {problem && (
          <p role="alert">
            {problem}{' '}
            <Button size="sm" onClick={load}>
              {t('errors.action.retry')}
            </Button>
          </p>
        )}
        {file && file.content !== base && <ChangedElsewhere onLoad={discard} />}
        <Textarea
          className="settings-instruction-editor"
          aria-label={t('settings.instructionsGlobal')}
          spellCheck={false}
          autoCorrect="off"
          autoCapitalize="off"
          disabled={!file}
          value={text}
          onChange={({ target }) => type(target.value)}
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
