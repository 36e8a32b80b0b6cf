import { api, useTranslator } from '#renderer/foundation';
import { Textarea } from '#renderer/kit';
import { ProjectTextDialog, type WrittenProject } from './project-text-dialog.tsx';

const TEXTS = {
  title: 'project.editInstructions',
  save: 'settings.instructionsSave',
  saving: 'settings.saving',
  saved: 'project.instructionsSaved',
} as const;

/** Stands in place of a path: the agent hears of such a text under this name, too. */
const GROUP_SOURCE = 'ChatGPT Project instructions';

/** A project that is more than its folder has its text at host-core; of others it is a file there. */
const storageOf = ({ path, groupId }: WrittenProject) =>
  groupId
    ? {
        place: GROUP_SOURCE,
        read: async () => (await api.getProjectGroupInstructions(groupId)).content,
        save: async (text: string) =>
          (await api.saveProjectGroupInstructions(groupId, text)).content,
      }
    : {
        place: `${path.replace(/[\\/]$/, '')}/AGENTS.md`,
        read: async () => (await api.getAgentInstructions(path)).project?.content ?? '',
        save: async (content: string, known: string) => {
          const request = { scope: 'project', projectPath: path, content, known } as const;
          return (await api.saveAgentInstructions(request)).file.content;
        },
      };

/** Edits the instructions that the agent gets before each session of a project. */
export function ProjectInstructionsDialog(props: { project: WrittenProject; onClose(): void }) {
  const { t } = useTranslator();
  const { place, ...storage } = storageOf(props.project);
  return (
    <ProjectTextDialog {...props} {...storage} texts={TEXTS} empty="">
      {(text, change, isResting) => (
        <>
          <code className="settings-instruction-path truncate" title={place}>
            <bdi>{place}</bdi>
          </code>
          <Textarea
            aria-label={t('project.editInstructions')}
            spellCheck={false}
            readOnly={isResting}
            value={text}
            onChange={({ target }) => change(target.value)}
          />
        </>
      )}
    </ProjectTextDialog>
  );
}
