/*
 * Shows the user's skills by level, with ways to add, edit, import, switch, move and remove them,
 * and changes over to the market and back. One list of entries, each a skill with its place, feeds
 * both the pane and the market, which needs the ids to know what is installed. Editing first reads
 * the document afresh and then opens the sheet with it, while adding opens the same sheet with an
 * empty draft. After a save the sheet settles that list before it closes.
 */
import { useCallback, useState } from 'react';
import { showErrorToast, useTask } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { MenuItem, OpenFolderIcon, TooltipButton } from '#renderer/kit';
import type { UserSkill } from '#shared/host';
import type { Place } from '#shared/projects';
import { useSheet } from '../capabilities/draft-sheet.tsx';
import { LevelPane } from '../capabilities/level-pane.tsx';
import { loadLevels, useLevels } from '../capabilities/levels.ts';
import { type Entry, saySuccess, useCapabilityData } from '../capabilities/use-capability-data.ts';
import { emptySkillDraft, type SkillDraft, skillDraftFromRecord } from './skill-draft.ts';
import { SkillMarket } from './skill-market.tsx';
import { SkillEditorSheet } from './skill-sheet.tsx';

const TEXTS = {
  search: 'extensions.skills.searchPlaceholder',
  add: 'settings.newSkill',
  addFirst: 'extensions.skills.add',
  market: 'settings.sklm.browse',
  empty: 'settings.skillsEmpty',
  remove: 'extensions.skills.remove',
  globalPath: 'settings.skillsGlobalPath',
  projectPath: 'settings.skillsProjectPath',
} as const;

/**
 * An empty name counts as none, so a skill without one is still shown and announced by its id.
 */
const nameOf = ({ name, id }: UserSkill) => name || id;
const textsOf = ({ name, id, description }: UserSkill) => [name, id, description];

/** Takes over skills that lie elsewhere on this machine. */
function ImportButtons({ place }: { place: Place }) {
  const { t } = useTranslator();
  const { isBusy, run } = useTask();
  // One task serves both buttons, so both are disabled while either import runs.
  const take = (sourceKind: 'file' | 'dir') =>
    run(async () => {
      // Closing the file dialog is an ordinary answer and not an error. Only an answer that was
      // not canceled carries a skill to name.
      const answer = await api.importUserSkill({ sourceKind, ...place });
      if (!answer.canceled) saySuccess('settings.skillImported', { name: nameOf(answer.skill) });
    });
  // Says where the import will go, which the labels of the two buttons leave open.
  const tooltip = t(
    place.level === 'project'
      ? 'settings.capabilityImportToProject'
      : 'settings.capabilityImportToGlobal',
  );
  // The kinds are passed on as they are as the kind of source to import.
  return (['file', 'dir'] as const).map((kind) => (
    <TooltipButton
      key={kind}
      className="btn btn-ghost text-xs"
      tooltip={tooltip}
      ariaLabel={t(kind === 'file' ? 'settings.importSkillFile' : 'settings.importSkillDir')}
      aria-description={tooltip}
      disabled={isBusy}
      onClick={() => void take(kind)}
    >
      {t(kind === 'file' ? 'settings.importSkillFile' : 'settings.importSkillDir')}
    </TooltipButton>
  ));
}

/** The user's skills, and the market for more. */
export function SkillsPane() {
  const { t } = useTranslator();
  const levels = useLevels();
  const projectPath = levels.project?.path;
  // Depends on the path alone, so a new levels object for the same project does not make a new
  // loader.
  const load = useCallback(
    () => loadLevels(projectPath, async (place) => (await api.listUserSkills(place)).skills),
    [projectPath],
  );
  const entries = useCapabilityData<UserSkill>(load);
  // The number of the sheet is the key of the editor below. A new number mounts a new editor, so
  // that what it keeps from its first render, such as the first name, does not carry over from one
  // skill to the next.
  const { sheet, open } = useSheet<{ start: SkillDraft; place: Place }>();
  const [isMarket, setMarket] = useState(false);

  // Runs as a change of the entry and opens the sheet only after the document was read. If reading
  // fails, no sheet opens, so nobody starts from an empty body by mistake.
  const edit = (entry: Entry<UserSkill>) =>
    entries.change(entry, async () => {
      const { item, place } = entry;
      // The freshly read skill goes before the one in the list, which only fills in when the
      // answer has none.
      const { skill = item, body = '' } = await api.readUserSkill(item.id, place);
      open({ start: skillDraftFromRecord(skill, body), place });
    });
  // Catches its own error, because the menu does not wait for it.
  const reveal = ({ item, place }: Entry<UserSkill>) =>
    api.revealUserSkill(item.id, place).catch(showErrorToast);

  // This return stands after all the hooks. Further up, the number of hooks would differ between
  // the list and the market, which React does not allow.
  if (isMarket) {
    // Before the list has loaded, nothing counts as installed. The ids are taken without their
    // places, so the level at which a skill lies makes no difference to the market.
    const installedIds = (entries.all ?? []).map(({ item }) => item.id);
    return <SkillMarket installedIds={installedIds} onBack={() => setMarket(false)} />;
  }
  // The sheet is rendered beside the pane as soon as there is something to edit, and isOpen alone
  // tells whether it shows, so closing does not unmount it.
  return (
    <>
      <LevelPane
        levels={levels}
        entries={entries}
        folder="skills"
        texts={TEXTS}
        nameOf={nameOf}
        textsOf={textsOf}
        lookOf={({ item }) => ({
          name: nameOf(item),
          facts: item.source === 'imported' && <span>{t('settings.imported')}</span>,
          description: item.description,
        })}
        menuOf={(entry, closeMenu) => (
          <MenuItem
            icon={OpenFolderIcon}
            onClick={() => {
              closeMenu();
              void reveal(entry);
            }}
          >
            {t('extensions.skills.reveal')}
          </MenuItem>
        )}
        groupActions={(place) => <ImportButtons place={place} />}
        onAdd={(place) => open({ start: emptySkillDraft, place })}
        onMarket={() => setMarket(true)}
        onEdit={(entry) => void edit(entry)}
        onSwitch={(entry) =>
          void entries.toggle(entry, nameOf(entry.item), (isOn) =>
            api.setUserSkillEnabled(entry.item.id, isOn, entry.place),
          )
        }
        move={async (request) => (await api.transferUserSkill(request)).skill}
        remove={api.removeUserSkill}
      />
      {sheet && (
        <SkillEditorSheet
          key={sheet.number}
          open={sheet.isOpen}
          {...sheet.subject}
          projectName={levels.project?.name}
          settle={entries.settle}
          onClose={sheet.close}
        />
      )}
    </>
  );
}
