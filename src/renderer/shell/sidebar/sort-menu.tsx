/*
 * Draws the menu that picks the order of sessions and projects and shows or hides archived
 * sessions. It has no state of its own: the checks follow sessionView in the store, and a click
 * closes the menu and writes the choice back through the store's setters.
 */
import { useTranslator } from '#renderer/foundation';
import { Menu, MenuItem, MenuSeparator, SortIcon, TooltipButton } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { SessionSort } from '#shared/sessions';
import type { TextKey } from '#shared/texts';

/**
 * The menu lists the entries in this order. A sort that is missing here can't be picked.
 */
const SORT_TEXTS: [SessionSort, TextKey][] = [
  ['recent', 'nav.sortRecent'],
  ['oldest', 'nav.sortOldest'],
  ['name', 'nav.sortName'],
  ['created', 'nav.sortCreated'],
];

/** Sessions and projects are sorted the same way, until projects are moved by hand. */
export function SortMenu() {
  const { t } = useTranslator();
  const { sort, archived } = useAppStore((state) => state.sessionView);
  const { setSessionSort, setProjectSort, setSessionArchiveVisibility } = useAppStore.getState();
  const label = t('nav.sortSessions');
  // No entry stands for "manual", so "recent" carries the check in that case; the stored value
  // stays as it is.
  const shown = sort === 'manual' ? 'recent' : sort;
  return (
    <Menu
      label={label}
      menuClassName="sidebar-popover sidebar-sort-menu sidebar-floating-menu"
      trigger={(props) => (
        <TooltipButton {...props} className="icon-btn" tooltip={label} data-action="session-sort">
          <SortIcon size={14} />
        </TooltipButton>
      )}
    >
      {(close) => (
        <>
          {SORT_TEXTS.map(([value, text]) => (
            <MenuItem
              key={value}
              data-sort={value}
              checked={value === shown}
              onClick={() => {
                close();
                // One choice writes two settings, so picking "name" also replaces a different sort
                // of the projects.
                setSessionSort(value);
                setProjectSort(value);
              }}
            >
              {t(text)}
            </MenuItem>
          ))}
          <MenuSeparator />
          <MenuItem
            role="menuitemcheckbox"
            checked={archived}
            data-action="toggle-show-archived"
            onClick={() => {
              close();
              setSessionArchiveVisibility(!archived);
            }}
          >
            {t('nav.showArchived')}
          </MenuItem>
        </>
      )}
    </Menu>
  );
}
