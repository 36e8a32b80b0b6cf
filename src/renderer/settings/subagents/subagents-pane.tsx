/*
 * Shows the built-in subagents and the user's own in two searchable groups, and opens the editor
 * for new, copied and existing ones. One load merges both sources into a single list of entries,
 * which the search then narrows and splits again. Switching, reading for an edit and removing run
 * through the shared capability data, which also tells which row is busy. The editor gets the
 * settle function of the same data, so a save can wait for the list.
 */
import './subagents-pane.css';
import { useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import {
  Button,
  ConfirmMenuItem,
  CopyIcon,
  DeleteIcon,
  MenuItem,
  OpenFolderIcon,
  SearchField,
  TooltipButton,
} from '#renderer/kit';
import type { UserSubagent } from '#shared/host';
import { mentions } from '#shared/search';
import type { SubagentDefinition } from '#shared/sidecar';
import { builtinPresetDefinitions } from '#shared/subagents';
import {
  CapabilityGroup,
  CapabilityListPanel,
  CapabilityRow,
  type CapabilityRowProps,
  NothingFound,
} from '../capabilities/capability-list.tsx';
import { useSheet } from '../capabilities/draft-sheet.tsx';
import {
  type Entry,
  entriesOf,
  saySuccess,
  useCapabilityData,
} from '../capabilities/use-capability-data.ts';
import { subagentDisplayName } from './presets.ts';
import {
  emptySubagentDraft,
  type SubagentDraft,
  subagentDraftFromDefinition,
  subagentDraftFromRecord,
} from './subagent-draft.ts';
import { SubagentEditorSheet } from './subagent-sheet.tsx';

/**
 * Only handed to the group of own subagents. Listing and revealing go through the API, which isn't
 * given this path.
 */
const GLOBAL_SUBAGENTS_FOLDER = '~/.agents/subagents';

/** One of the user, or one that comes with the application. */
type Subagent = UserSubagent | (SubagentDefinition & { id: string; enabled: boolean });

/**
 * The presence of the path key is what tells the two kinds apart, so a built-in definition must
 * not carry one, not even with an undefined value.
 */
const isOwn = (subagent: Subagent): subagent is UserSubagent => 'path' in subagent;

/**
 * Puts built-in subagents before the user's own. An enabled own subagent takes the place of the
 * built-in one whose name equals its id. With an own "helper" switched on, the built-in "helper"
 * isn't listed; once it is switched off, both are.
 */
async function loadSubagentLists(): Promise<Entry<Subagent>[]> {
  const { subagents } = await api.listUserSubagents();
  const replaced = new Set(subagents.filter(({ enabled }) => enabled).map(({ id }) => id));
  // If the catalog can't be had, the definitions bundled with the application stand in, all shown
  // as enabled. A failure to list the user's own subagents isn't caught here and fails the whole
  // load.
  const builtins = await api.subagentCatalog().then(
    (catalog) => catalog.builtins,
    () => builtinPresetDefinitions().map((definition) => ({ ...definition, enabled: true })),
  );
  // Built-in definitions are known by name, so the name doubles as the id that entries need.
  const shown = builtins
    .filter(({ name }) => !replaced.has(name))
    .map((definition) => ({ ...definition, id: definition.name }));
  // The prefix keeps the keys apart when a built-in subagent is listed beside a disabled own one
  // of the same id.
  return [
    ...entriesOf<Subagent>(shown, {}).map((entry) => ({ ...entry, key: `builtin:${entry.key}` })),
    ...entriesOf<Subagent>(subagents, { level: 'global' }),
  ];
}

/** One that comes with the application. It can't be edited, but copied once. */
function BuiltinRow(
  props: CapabilityRowProps & { handle: string; onCopy: (() => void) | undefined },
) {
  // Takes out what the general row doesn't know and passes on the rest. With no onCopy the row has
  // no copy button.
  const { handle, onCopy, ...row } = props;
  const { t } = useTranslator();
  const copyText = t('extensions.subagents.copy');
  return (
    <CapabilityRow
      {...row}
      look={{
        ...row.look,
        object: t('extensions.subagents.handle', { name: handle }),
        hiddenFacts: [t('extensions.subagents.sourceBuiltin')],
      }}
      button={
        onCopy && (
          <TooltipButton
            className="icon-btn"
            tooltip={copyText}
            ariaLabel={t('common.labelled', { label: copyText, value: row.look.name })}
            onClick={onCopy}
          >
            <CopyIcon size={15} />
          </TooltipButton>
        )
      }
    />
  );
}

/**
 * A row for one of the user's own subagents, with a menu to reveal or remove it. Removal asks for
 * confirmation first; the work itself is left to the pane.
 */
function OwnRow(props: CapabilityRowProps & { id: string; onRemove(): void }) {
  const { id, onRemove, ...row } = props;
  const { t } = useTranslator();
  return (
    <CapabilityRow
      {...row}
      look={{ ...row.look, facts: <span>{t('settings.globalOnly')}</span> }}
      menu={(closeMenu) => (
        <>
          <MenuItem
            icon={OpenFolderIcon}
            onClick={() => {
              closeMenu();
              void api.revealSubagent({ id }).catch(showErrorToast);
            }}
          >
            {t('extensions.subagents.reveal')}
          </MenuItem>
          <ConfirmMenuItem
            icon={DeleteIcon}
            question={t('settings.capabilityRemoveConfirm')}
            onConfirm={() => {
              closeMenu();
              onRemove();
            }}
          >
            {t('extensions.subagents.remove')}
          </ConfirmMenuItem>
        </>
      )}
    />
  );
}

/** The subagents that come with the application, and the user's own. */
export function SubagentsPane() {
  const { t } = useTranslator();
  const [query, setQuery] = useState('');
  const entries = useCapabilityData<Subagent>(loadSubagentLists);
  // The number of the sheet serves as the key of the editor below. The editor takes its first
  // template and its unfolded state from props on mounting only, so each new number gives it fresh
  // state instead of that of the subagent before.
  const { sheet, open } = useSheet<{ start: SubagentDraft; initialPresetId?: string }>();

  // An own subagent without a name is shown by its id. A built-in one gets its display name
  // through the translator.
  const nameOf = (subagent: Subagent) =>
    isOwn(subagent) ? subagent.name || subagent.id : subagentDisplayName(subagent.name, t);
  // Empty until the first load is done, so the code below needs no case for missing data.
  const all = entries.all ?? [];
  // Searches the displayed name as well as the raw name and id, so a built-in subagent is found
  // both by its translated name and by its handle.
  const found = all.filter(({ item }) =>
    mentions([nameOf(item), item.name, item.id, item.description], query),
  );
  const builtins = found.filter(({ item }) => !isOwn(item));
  const own = found.filter(({ item }) => isOwn(item));
  // Spaces alone don't count as a search. Without a search the user's group is shown even when
  // empty, as it then holds the invitation to add one; during a search an empty group disappears.
  const isSought = query.trim() !== '';
  const add = () => open({ start: emptySubagentDraft });

  // Returns the request that fits the kind of subagent, for entries.toggle to run: own ones are
  // switched by id, built-in ones by name.
  const toggle = ({ item }: Entry<Subagent>) =>
    isOwn(item)
      ? (isOn: boolean) => api.setUserSubagentEnabled(item.id, isOn)
      : (isOn: boolean) => api.setBuiltinSubagentEnabled(item.name, isOn);
  // Reads the document before the sheet opens, because the body isn't taken from the listed item.
  // If the answer holds no record, the listed one is used with an empty body. A failed read never
  // gets to open the sheet.
  const edit = (entry: Entry<Subagent>, item: UserSubagent) =>
    entries.change(entry, async () => {
      const { subagent = item, body = '' } = await api.readUserSubagent(item.id);
      open({ start: subagentDraftFromRecord(subagent, body) });
    });
  const remove = (entry: Entry<Subagent>) =>
    entries.change(entry, async () => {
      // The success message comes after the awaited removal, so a failure doesn't announce a
      // deletion.
      await api.removeUserSubagent(entry.item.id);
      saySuccess('settings.capabilityDeleted', { name: nameOf(entry.item) });
    });

  const rowOf = (entry: Entry<Subagent>) => {
    const { item } = entry;
    const name = nameOf(item);
    const row = {
      entry,
      look: { name, description: item.description, tools: item.tools },
      isBusy: entries.isBusy(entry),
      onSwitch: () => void entries.toggle(entry, name, toggle(entry)),
    };
    if (isOwn(item)) {
      return (
        <OwnRow
          key={entry.key}
          {...row}
          id={item.id}
          onEdit={() => void edit(entry, item)}
          onRemove={() => void remove(entry)}
        />
      );
    }
    // Looks through all entries and not just the found ones; otherwise a search that hides the
    // copy would offer copying again. An enabled copy already removes the built-in row, so this
    // matters for a copy that is switched off.
    const isCopied = all.some((other) => isOwn(other.item) && other.item.id === item.name);
    // Naming the template along with the draft files the copied text under that template, so the
    // user can try another one in the sheet and come back to it.
    const copy = () =>
      open({ start: subagentDraftFromDefinition(item), initialPresetId: item.name });
    return (
      <BuiltinRow
        key={entry.key}
        {...row}
        handle={item.name}
        onCopy={isCopied ? undefined : copy}
      />
    );
  };

  return (
    <>
      <div className="capability-toolbar">
        <SearchField
          placeholder={t('extensions.subagents.searchPlaceholder')}
          value={query}
          onChange={setQuery}
        />
        <Button variant="primary" onClick={add}>
          {t('extensions.subagents.add')}
        </Button>
      </div>
      <CapabilityListPanel entries={entries}>
        {isSought && found.length === 0 && <NothingFound onClear={() => setQuery('')} />}
        {builtins.length > 0 && (
          <CapabilityGroup
            label={t('extensions.subagents.sourceBuiltin')}
            setting="extensions.subagents.sourceBuiltin"
            count={builtins.length}
          >
            {builtins.map(rowOf)}
          </CapabilityGroup>
        )}
        {(own.length > 0 || !isSought) && (
          <CapabilityGroup
            label={t('settings.globalLevel')}
            setting="settings.subagentsGlobalPath"
            folder={GLOBAL_SUBAGENTS_FOLDER}
            count={own.length}
            empty={
              <>
                {t('settings.subagentsEmpty')}
                <Button size="sm" onClick={add}>
                  {t('extensions.subagents.add')}
                </Button>
              </>
            }
          >
            {own.map(rowOf)}
          </CapabilityGroup>
        )}
      </CapabilityListPanel>
      {sheet && (
        <SubagentEditorSheet
          key={sheet.number}
          open={sheet.isOpen}
          {...sheet.subject}
          settle={entries.settle}
          onClose={sheet.close}
        />
      )}
    </>
  );
}
