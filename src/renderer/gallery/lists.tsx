/*
 * Shows the kit's lists at work: sorting, selecting, hover cards, search, a tree and a table.
 * `Lists` only arranges the parts; each keeps its own state, so using one does not render the
 * others again. The data is built once at module level, with thousands of search hits and files to
 * show how long lists behave. Hooks such as `useSortable` and `usePickList` return props that are
 * spread onto the elements, while the lists and choices themselves stay in the components here.
 */
import { useMemo, useState } from 'react';
import {
  ArchiveIcon,
  ConfirmMenuItem,
  DeleteIcon,
  FileIcon,
  FolderIcon,
  HoverCard,
  type HoverRequest,
  MenuItem,
  MenuSeparator,
  moveInList,
  PickList,
  PointMenu,
  SearchField,
  SearchSelect,
  Table,
  Tree,
  type TreeItem,
  useHoverCard,
  usePickList,
  useRowSelection,
  useSortable,
} from '#renderer/kit';
import { supportedLocales } from '#shared/locales';

/**
 * The id is taken from the starting position once, so it stays with its title when rows are
 * dragged or deleted.
 */
const SESSIONS = [
  'Times are an hour off since Sunday',
  'Move the map to vector tiles',
  'Cache the tide tables',
  'Import the summer timetable',
  'Print a week on one page',
  'Ask for the height of the quays',
].map((title, index) => ({ id: `session-${index}`, title }));

const SORTS = ['Recent', 'Oldest', 'Name'];

/** Rows as the sidebar has them: to select, drag, sort, and ask for their menu. */
function SessionRows() {
  // The one source for the order of the rows. Selection and sorting both derive from it, so a move
  // or a deletion needs to change nothing else here.
  const [sessions, setSessions] = useState<readonly (typeof SESSIONS)[number][]>(SESSIONS);
  // Holds the row the menu was asked for and where to put it; undefined means that no menu is
  // open.
  const [menu, setMenu] = useState<{ id: string; point: { x: number; y: number } }>();
  const [sort, setSort] = useState('Recent');
  // Gets the ids in the order now on screen, at every render, so it works with the current rows
  // after a drag or a deletion.
  const selection = useRowSelection(sessions.map(({ id }) => id));
  const sortable = useSortable({
    items: sessions,
    selected: selection.selected,
    // Stores the list that `moveInList` returns, and the rows follow from that state.
    onMove: (moved, to) => setSessions(moveInList(sessions, moved, to)),
    // What is shown for the rows being dragged: three rows give `3 sessions`, a single one its
    // title.
    chip: (moved) => (
      <>
        <FolderIcon size={14} />
        {moved.length > 1
          ? `${moved.length} sessions`
          : sessions.find(({ id }) => id === moved[0])?.title}
      </>
    ),
  });
  const closeMenu = () => setMenu(undefined);
  return (
    <div className="narrow rows">
      {sessions.map(({ id, title }) => (
        <button
          key={id}
          type="button"
          className={`list-row ${sortable.classNameOf(id)} ${selection.selected.has(id) ? 'active' : ''}`}
          {...sortable.itemProps(id)}
          {...sortable.handleProps(id)}
          onClick={(event) => selection.handleClick(event, id)}
          onContextMenu={(event) => {
            // Keeps the browser's own context menu from opening over this one.
            event.preventDefault();
            // Measured from the viewport, not the page, and placed 4 pixels below the pointer.
            setMenu({ id, point: { x: event.clientX, y: event.clientY + 4 } });
          }}
        >
          <span className="truncate">{title}</span>
        </button>
      ))}
      {sortable.chip}
      {menu && (
        <PointMenu point={menu.point} label="Session actions" onClose={closeMenu}>
          {SORTS.map((name) => (
            <MenuItem
              key={name}
              checked={name === sort}
              onClick={() => {
                setSort(name);
                closeMenu();
              }}
            >
              {name}
            </MenuItem>
          ))}
          <MenuSeparator />
          <MenuItem icon={ArchiveIcon} onClick={closeMenu}>
            Archive
          </MenuItem>
          <ConfirmMenuItem
            icon={DeleteIcon}
            question="Delete?"
            onConfirm={() => {
              // Deletes the row whose menu is open, whatever else is selected.
              setSessions(sessions.filter(({ id }) => id !== menu.id));
              closeMenu();
            }}
          >
            Delete
          </ConfirmMenuItem>
        </PointMenu>
      )}
    </div>
  );
}

/** More about a row, shown while the pointer rests on it. */
function RowsWithCards() {
  // The title travels with the request, so the card needs no lookup. Leaving a row only schedules
  // the hiding, and the card gets `keepVisible` as well, which allows the pointer to move onto it.
  // Focus and blur do the same for the keyboard.
  const hover = useHoverCard<HoverRequest & { title: string }>();
  return (
    <div className="narrow">
      {SESSIONS.slice(0, 2).map(({ id, title }) => (
        <button
          key={id}
          type="button"
          className="list-row"
          onPointerEnter={(event) => hover.show({ target: event.currentTarget, title }, event)}
          onPointerLeave={hover.scheduleHide}
          onFocus={(event) => hover.show({ target: event.currentTarget, title }, event)}
          onBlur={hover.scheduleHide}
        >
          {title}
        </button>
      ))}
      {hover.card && (
        <HoverCard
          target={hover.card.target}
          label={hover.card.title}
          keepVisible={hover.keepVisible}
          scheduleHide={hover.scheduleHide}
        >
          <strong>{hover.card.title}</strong>
          <p>Permission required · Ask every time</p>
          <hr />
          <p>harbor-times · vector-tiles</p>
        </HoverCard>
      )}
    </div>
  );
}

const GROUPS = ['Today', 'Previous 7 days', 'Earlier'];
/**
 * Indexes 0 to 3 fall under `Today`, 4 to 7 under `Previous 7 days`, and `Math.min` puts all later
 * ones under `Earlier`, so each group is one unbroken run. Titles repeat after six, and the number
 * keeps them apart: index 7 is `Move the map to vector tiles 8`.
 */
const HITS = Array.from({ length: 5000 }, (_, index) => ({
  key: `hit-${index}`,
  group: GROUPS[Math.min(2, Math.floor(index / 4))] ?? '',
  title: `${SESSIONS[index % SESSIONS.length]?.title} ${index + 1}`,
}));

/** Five thousand hits under the field that finds them. */
function Search() {
  const [query, setQuery] = useState('');
  const [picked, setPicked] = useState('');
  // Filters the 5000 titles again only when the query changes, not when a pick renders this part.
  const items = useMemo(
    () => HITS.filter(({ title }) => title.toLowerCase().includes(query.toLowerCase())),
    [query],
  );
  const list = usePickList({ items, onPick: ({ title }) => setPicked(title), id: 'gallery-hits' });
  return (
    <div className="narrow">
      <SearchField
        {...list.fieldProps}
        value={query}
        placeholder="Search chats"
        onChange={(next) => {
          setQuery(next);
          // The entry that was active may not be among the hits for the new query, so the active
          // one is set anew with each change.
          list.setActive();
        }}
      />
      <div className="scrolls">
        <PickList {...list.listProps} label="Chats">
          {({ title }) => (
            <>
              <FileIcon />
              <span className="truncate">{title}</span>
            </>
          )}
        </PickList>
      </div>
      <output>{picked}</output>
    </div>
  );
}

/**
 * Carries both names, so a language can be listed in its own spelling with the English name beside
 * it.
 */
const LANGUAGES = supportedLocales.map(({ id, nativeName, englishName }) => ({
  key: id,
  label: nativeName,
  note: englishName,
}));

/** A choice of so many that one searches them. */
function LanguagePicker() {
  const [chosen, setChosen] = useState('en');
  return (
    <SearchSelect
      label="Language"
      searchLabel="Search languages…"
      value={chosen}
      items={LANGUAGES}
      onChange={setChosen}
    />
  );
}

/**
 * The whole path is the id, since names can repeat in different folders; the label is its last
 * part, so `src/times/parse.ts` shows as `parse.ts`.
 */
const file = (path: string): TreeItem => ({
  id: path,
  label: path.split('/').at(-1) ?? '',
  icon: FileIcon,
});
/**
 * Takes id and label from `file`. The icon must come after the spread, or the file icon would win.
 */
const folder = (path: string, children: TreeItem[]): TreeItem => ({
  ...file(path),
  icon: FolderIcon,
  children,
});
/**
 * The note's id ends in a slash, which keeps it apart from its folder `src/harbours`; ids have to
 * be unique because expanding and selecting go by them.
 */
const FILES = [
  folder('src', [
    folder('src/times', [file('src/times/parse.ts'), file('src/times/zones.ts')]),
    folder('src/harbours', [{ id: 'src/harbours/', label: 'Loading…', isNote: true }]),
    ...Array.from({ length: 3000 }, (_, index) => file(`src/quay-${index}.ts`)),
  ]),
  file('package.json'),
  file('README.md'),
];

function Files() {
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set(['src', 'src/times']));
  const [selected, setSelected] = useState('src/times/parse.ts');
  const toggle = ({ id }: TreeItem) => {
    // A copy, because React compares by identity and would skip the render if the same set were
    // changed and passed back.
    const next = new Set(expanded);
    // `delete` returns true if the id was there, so one call both tests and closes: `src` is
    // removed at first, while `src/harbours` is added.
    if (!next.delete(id)) next.add(id);
    setExpanded(next);
  };
  return (
    <div className="narrow scrolls">
      <Tree
        label="Files"
        items={FILES}
        expanded={expanded}
        selected={selected}
        onToggle={toggle}
        onSelect={({ id }) => setSelected(id)}
      />
    </div>
  );
}

/**
 * The name serves as the row key, so it must be unique. In both rows `shown` is one hour later
 * than `right`.
 */
const HARBOURS = [
  { name: 'Hvide Sande', zone: 'Europe/Copenhagen', shown: '07:40', right: '06:40' },
  { name: 'Tórshavn', zone: 'Atlantic/Faroe', shown: '06:15', right: '05:15' },
];

/** Lists, and what is done with their rows. */
export function Lists() {
  return (
    <main className="sheet">
      <section>
        <h2>Rows to sort, select and delete</h2>
        <SessionRows />
      </section>
      <section>
        <h2>Rows with cards</h2>
        <RowsWithCards />
      </section>
      <section>
        <h2>Search</h2>
        <Search />
      </section>
      <section>
        <h2>Search in a menu</h2>
        <div>
          <LanguagePicker />
        </div>
      </section>
      <section>
        <h2>Tree</h2>
        <Files />
      </section>
      <section>
        <h2>Table</h2>
        <Table
          rows={HARBOURS}
          rowKey={({ name }) => name}
          columns={[
            { id: 'name', title: 'Harbour', cell: ({ name }) => name },
            { id: 'zone', title: 'Zone', cell: ({ zone }) => zone },
            { id: 'shown', title: 'Shown', align: 'right', cell: ({ shown }) => shown },
            { id: 'right', title: 'Right', align: 'right', cell: ({ right }) => right },
          ]}
        />
      </section>
    </main>
  );
}
