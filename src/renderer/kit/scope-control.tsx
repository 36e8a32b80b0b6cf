/*
 * Shows whether an item is off, active in chosen projects or active globally, and turns a choice
 * into calls to `onSetScope` and `onSetEnabled`. The state is derived from `target` at each
 * render, so a choice shows once the caller passes the changed item back. Both forms, the row of
 * radios and the compact button, send their choices through `choose` and share one popup, whose
 * `open` value tells whether it holds the states or the project picker. The picker edits the
 * project list of the same scope, one folder at a time, and stays open meanwhile.
 */
import './scope-control.css';
import { CircleOff } from 'lucide-react';
import { type ReactNode, type RefObject, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  type ActivationScope,
  addProjectToScope,
  normalizeProjectPath,
  projectFolderName,
  removeProjectFromScope,
  resolveScope,
  type ScopedItem,
  scopeFolderKey,
  scopeState,
} from '#shared/projects';
import { mentions } from '#shared/search';
import { TooltipButton } from './button.tsx';
import { joinClassNames } from './elements.ts';
import { scaledIcon } from './icons.tsx';
import { moveChoiceByKey, moveFocusByKey } from './list-keys.ts';
import { MenuItem } from './menu.tsx';
import { ChevronDownIcon, CloseIcon, FetchIcon, FolderIcon } from './named-icons.ts';
import { ListboxPopup } from './popup.tsx';
import { SearchField } from './search-field.tsx';

/**
 * The order of the keys is the order on screen, in the row as in the menu. The texts are
 * translation keys, to be passed through `t`.
 */
const STATES = {
  off: {
    icon: scaledIcon(CircleOff),
    label: 'extensions.scope.off',
    hint: 'extensions.scope.offHint',
  },
  projects: {
    icon: FolderIcon,
    label: 'extensions.scope.projects',
    hint: 'extensions.scope.projectsHint',
  },
  global: {
    icon: FetchIcon,
    label: 'extensions.scope.global',
    hint: 'extensions.scope.globalHint',
  },
} as const;

type ScopeState = keyof typeof STATES;
/**
 * Arrow keys yield an index into this list, so it has to keep the order in which the radios are
 * drawn.
 */
const SCOPE_STATES = Object.keys(STATES) as ScopeState[];

interface KnownProject {
  path: string;
  name: string;
}

export interface ScopeControlProps {
  /**
   * Its scope and its state are read anew at each render; nothing of them is copied into the
   * control.
   */
  target: ScopedItem;
  /** The name of the item. */
  label: string;
  /** The project that is open now. */
  currentProjectPath?: string | undefined;
  /**
   * Offered in the picker after the open project and those of the scope; duplicates of these are
   * dropped.
   */
  projects: readonly KnownProject[];
  /** Where one choice changes both, the scope comes first. */
  onSetScope(scope: ActivationScope): void;
  /**
   * Called with false for "off", which leaves the scope as it is, and with true when another state
   * is chosen while the item is off.
   */
  onSetEnabled(enabled: boolean): void;
  disabled?: boolean;
  /** One button with a menu instead of the three in a row. */
  compact?: boolean;
}

/** The open project, those of the scope, and the others, each once. */
function candidatesOf({ target, currentProjectPath = '', projects }: ScopeControlProps) {
  const candidates = new Map<string, KnownProject>();
  // These go first, so that the open project leads the list and the chosen ones follow. They come
  // without a name and get that of their folder.
  const chosen = [currentProjectPath, ...resolveScope(target.scope).projects];
  for (const { path, name } of [...chosen.map((path) => ({ path, name: '' })), ...projects]) {
    // Folders are compared by this key, not by their path as written. The first entry with a key
    // wins; one with an empty key, as a missing open project may give, is left out.
    const key = scopeFolderKey(path);
    if (key === '' || candidates.has(key)) continue;
    candidates.set(key, {
      path: normalizeProjectPath(path),
      name: name || projectFolderName(path),
    });
  }
  return [...candidates.values()];
}

/**
 * Each click on a project hands a whole new scope to `onSetScope`; only the button at the top
 * calls `onClose` from here. The popup shows this component only while `open` is "projects", so
 * each opening starts with an empty search and a newly ordered list.
 */
function ScopeProjectPicker({ onClose, ...props }: ScopeControlProps & { onClose(): void }) {
  const { target, label, currentProjectPath = '', onSetScope } = props;
  const { t } = useTranslator();
  const [query, setQuery] = useState('');
  // The candidates keep the order that the list was opened with: nothing moves away under the
  // pointer.
  const [candidates] = useState(() => candidatesOf(props));
  // Unlike the candidates, the scope follows the target. A project that is unticked therefore
  // stays in the list, without its tick, and can be ticked again.
  const scope = resolveScope(target.scope);
  const found = candidates.filter(({ path, name }) => mentions([path, name], query));
  const title = t('extensions.scope.pickerTitle', { name: label });
  return (
    <>
      <div className="scope-picker-head">
        <span className="truncate">{title}</span>
        <TooltipButton className="icon-btn" tooltip={t('common.close')} onClick={onClose}>
          <CloseIcon size={14} />
        </TooltipButton>
      </div>
      <SearchField
        isBare
        placeholder={t('extensions.scope.searchProjects')}
        value={query}
        onChange={setQuery}
      />
      <div role="listbox" aria-multiselectable="true" aria-label={title}>
        {found.map(({ path, name }) => {
          // The scope may spell a path differently from the normalized one in the list, so both
          // sides go through the key.
          const isChosen = scope.projects.some(
            (project) => scopeFolderKey(project) === scopeFolderKey(path),
          );
          // A click toggles: either function takes the scope and the path, and what it returns is
          // the scope to save.
          const change = isChosen ? removeProjectFromScope : addProjectToScope;
          return (
            <MenuItem
              key={path}
              role="option"
              checked={isChosen}
              hint={path}
              trailing={
                scopeFolderKey(path) === scopeFolderKey(currentProjectPath) &&
                t('extensions.scope.currentProject')
              }
              onClick={() => onSetScope(change(scope, path))}
            >
              {name}
            </MenuItem>
          );
        })}
      </div>
      {found.length === 0 && <p className="menu-note">{t('extensions.scope.noProjects')}</p>}
      <p className="menu-note">{t('extensions.scope.subdirectoryNote')}</p>
    </>
  );
}

/** Chooses where a plugin, skill, MCP server or subagent is active. The caller saves the change. */
export function ScopeControl(props: ScopeControlProps) {
  const { target, label, currentProjectPath, disabled, compact = false } = props;
  const { t } = useTranslator();
  // "states" is set by the compact button alone. The row goes straight to "projects", as its
  // radios already show the states.
  const [open, setOpen] = useState<'states' | 'projects'>();
  const close = () => setOpen(undefined);
  const state = scopeState(target);
  const scope = resolveScope(target.scope);
  // Counted from the scope even while the item is off, so `choose` can tell whether there are
  // projects to return to.
  const count = scope.projects.length;

  // Does what a click on a state or an arrow key asks for. Choosing "projects" again is no idle
  // choice: it opens the picker, or closes it when it is open. With "off" as the state and two
  // projects in the scope, choosing "projects" sets the mode, enables the item and opens the
  // picker with both ticked.
  const choose = (next: ScopeState, { byArrow = false } = {}) => {
    if (next === state && next !== 'projects') return close();
    // Only the enabled flag changes here. The list of projects stays in the scope for the next
    // time that the item is turned on.
    if (next === 'off') {
      props.onSetEnabled(false);
      return close();
    }
    // An empty list would leave the item active nowhere, so the open project becomes its first
    // entry. Without an open project the mode changes alone, and the row shows its warning.
    const begins = next === 'projects' && count === 0 && currentProjectPath;
    // No mode is set on this path: the scope goes out just as `addProjectToScope` returns it. On
    // the other path the spread keeps the projects, also when the mode becomes "global".
    if (begins) props.onSetScope(addProjectToScope(scope, currentProjectPath));
    else if (next !== state) props.onSetScope({ ...scope, mode: next });
    if (state === 'off') props.onSetEnabled(true);
    // The arrows choose without opening the list of projects: the next key may go on to another choice.
    const opens = next === 'projects' && open !== 'projects' && !byArrow;
    // In the row, the popup is rendered only in the state "projects", so after a change from
    // another state the picker appears once the target has come back changed.
    setOpen(opens ? 'projects' : undefined);
  };

  const name = t('extensions.scope.ariaLabel', { name: label });
  // Called as a function, not used as a component: a component defined in here would be a new type
  // at each render, and React would mount the picker afresh, losing its search and its order. The
  // role and the first focus change with the content, a dialog with a field or a menu.
  const popup = (trigger: (ref: RefObject<HTMLButtonElement | null>) => ReactNode) => (
    <ListboxPopup
      open={open !== undefined}
      onClose={close}
      trigger={trigger}
      role={open === 'projects' ? 'dialog' : 'menu'}
      label={open === 'projects' ? t('extensions.scope.pickerTitle', { name: label }) : name}
      align="end"
      initialFocus={open === 'projects' ? 'input' : 'selected'}
      menuClassName={open === 'projects' ? 'scope-popover' : undefined}
      onMenuKeyDown={moveFocusByKey}
    >
      {open === 'projects' ? (
        <ScopeProjectPicker {...props} onClose={close} />
      ) : (
        SCOPE_STATES.map((one) => (
          <MenuItem
            key={one}
            icon={STATES[one].icon}
            hint={t(STATES[one].hint)}
            checked={one === state}
            onClick={() => choose(one)}
          >
            {t(STATES[one].label)}
          </MenuItem>
        ))
      )}
    </ListboxPopup>
  );

  const { icon: StateIcon, label: stateKey, hint } = STATES[state];
  // The compact form starts with the menu of states; choosing "projects" there swaps the content
  // of the same popup for the picker. With an empty list the button shows the name of the state
  // instead of a count of 0.
  if (compact) {
    const summary =
      state === 'projects' && count > 0
        ? t('extensions.scope.projectCount', { count })
        : t(stateKey);
    return popup((ref) => (
      <TooltipButton
        ref={ref}
        className={joinClassNames('scope-compact-trigger', `is-${state}`)}
        tooltip={t(hint)}
        ariaLabel={t('common.labelled', { label: name, value: summary })}
        aria-haspopup={open === 'projects' ? 'dialog' : 'menu'}
        aria-expanded={open !== undefined}
        disabled={disabled}
        onClick={() => setOpen(open ? undefined : 'states')}
      >
        <StateIcon size={13} />
        {summary}
        <ChevronDownIcon size={12} />
      </TooltipButton>
    ));
  }
  // Undefined for an empty list; it is read only where `count` is 1.
  const [only] = scope.projects;
  return (
    <div className="scope-control">
      <div
        role="radiogroup"
        aria-label={name}
        className="settings-segment"
        onKeyDown={(event) => {
          // A key that moves no choice gives no index; -1 then finds nothing in the list, and the
          // key is left alone.
          const chosen = SCOPE_STATES[moveChoiceByKey(event) ?? -1];
          if (chosen) choose(chosen, { byArrow: true });
        }}
      >
        {SCOPE_STATES.map((one) => {
          const { icon: Icon, label: key, hint: explanation } = STATES[one];
          // Only the chosen radio stays in the tab order; the others have a `tabIndex` of -1 and
          // are reached with the arrow keys.
          return (
            <TooltipButton
              key={one}
              role="radio"
              aria-checked={one === state}
              tabIndex={one === state ? undefined : -1}
              className={joinClassNames('settings-segment-item', one === state && 'active')}
              tooltip={t(explanation)}
              ariaLabel={t(key)}
              disabled={disabled}
              onClick={() => choose(one)}
            >
              <Icon size={13} />
              {t(key)}
            </TooltipButton>
          );
        })}
      </div>
      {state === 'projects' &&
        popup((ref) => (
          <button
            ref={ref}
            type="button"
            className="scope-chip"
            aria-haspopup="dialog"
            aria-expanded={open !== undefined}
            disabled={disabled}
            onClick={() => setOpen(open ? undefined : 'projects')}
          >
            <FolderIcon size={12} />
            {count === 0 && t('extensions.scope.pickProjects')}
            {count === 1 && projectFolderName(only)}
            {count > 1 && t('extensions.scope.projectCount', { count })}
          </button>
        ))}
      {state === 'projects' && count === 0 && (
        <span className="scope-warn" role="status">
          {t('extensions.scope.noProjectsWarning')}
        </span>
      )}
    </div>
  );
}
