/*
 * Draws a folder's entries as a list box and keeps track of which are selected. Keys and clicks go
 * through `select`, which changes the state and calls `draw`; that marks the rows and tells the
 * owner. `show` replaces the entries and starts without a selection. Rows and entries share their
 * indexes, so the two must be replaced together.
 */
import type { Listing } from '../content.ts';
import { element, icon } from './elements.ts';

type Entry = Listing['entries'][number];

export interface FileList {
  readonly element: HTMLElement;
  readonly selected: Entry[];
  show(entries: Entry[], emptyText: string): void;
}

const TYPING_PAUSE_MS = 800;

/** The content of a folder, to walk through by arrow keys, by letters and by pointer. */
export function createFileList(options: {
  label: string;
  isMultiple: boolean;
  opened(entry: Entry): void;
  /** Enter, while nothing is selected. */
  accepted(): void;
  /** The first letter of a path was typed. */
  pathBegun(letter: string): void;
  selectionChanged(): void;
}): FileList {
  const list = element('div', { role: 'listbox', tabIndex: 0 });
  list.setAttribute('aria-label', options.label);
  list.setAttribute('aria-multiselectable', String(options.isMultiple));
  let entries: Entry[] = [];
  let rows: HTMLElement[] = [];
  // The row that the keys start from, -1 for none. It need not be selected: taking an entry out
  // with Ctrl leaves it current.
  let current = -1;
  // Where a range made with Shift begins. Extending leaves it in place, so the range can grow and
  // shrink around it.
  let anchor = 0;
  let typed = '';
  let typedAt = 0;
  const selected = new Set<Entry>();

  const draw = () => {
    rows.forEach((row, at) => {
      row.setAttribute('aria-selected', String(selected.has(entries[at] as Entry)));
      row.classList.toggle('current', at === current && !selected.has(entries[at] as Entry));
    });
    rows[current]?.scrollIntoView({ block: 'nearest' });
    // The focus stays on the list itself, so this id is how assistive technology learns the
    // current row. It must match the ids given in `show`.
    if (rows[current]) list.setAttribute('aria-activedescendant', `entry-${current}`);
    else list.removeAttribute('aria-activedescendant');
    options.selectionChanged();
  };
  const select = (at: number, { add = false, extend = false } = {}) => {
    const entry = entries[at];
    // Also catches the -1 of a search without a match, and any step in an empty folder: the
    // selection stays as it was.
    if (!entry) return;
    current = at;
    if (options.isMultiple && extend) {
      selected.clear();
      // Works in both directions: with the anchor at 2, row 5 gives `slice(2, 6)` and row 0 gives
      // `slice(0, 3)`.
      for (const each of entries.slice(Math.min(anchor, at), Math.max(anchor, at) + 1)) {
        selected.add(each);
      }
    } else if (options.isMultiple && add && selected.has(entry)) selected.delete(entry);
    else {
      if (!(options.isMultiple && add)) selected.clear();
      selected.add(entry);
      anchor = at;
    }
    draw();
  };
  const selectByName = (letter: string, now: number) => {
    // "d" and then "o" within the pause look for "do"; after a longer pause, "o" begins a new
    // search. It runs from the top each time, so repeating a letter does not step through its
    // matches.
    typed = now - typedAt > TYPING_PAUSE_MS ? letter : typed + letter;
    typedAt = now;
    select(entries.findIndex(({ name }) => name.toLowerCase().startsWith(typed.toLowerCase())));
  };

  list.addEventListener('keydown', (event) => {
    const { key, shiftKey: extend, timeStamp } = event;
    // A list 320 pixels high gives 320 / 32 - 1 = 9 rows a page. At least 1 remains, as a step of
    // 0 would count as no step at all.
    const page = Math.max(1, Math.floor(list.clientHeight / 32) - 1);
    const steps: Record<string, number> = {
      ArrowDown: 1,
      ArrowUp: -1,
      PageDown: page,
      PageUp: -page,
      Home: -entries.length,
      End: entries.length,
    };
    const entry = entries[current];
    if (steps[key]) {
      // Home and End overshoot on purpose and are cut to the first or last row here. With nothing
      // current, ArrowDown goes from -1 to 0, and ArrowUp ends at 0 too.
      select(Math.min(entries.length - 1, Math.max(0, current + steps[key])), { extend });
    } else if (key === 'Enter') {
      if (entry && selected.has(entry)) options.opened(entry);
      // A key that was held too long has opened this folder, and is not meant for it.
      else if (!event.repeat && selected.size === 0) options.accepted();
    } else if (key === '/' || key === '~') options.pathBegun(key);
    else if (key.length === 1 && !event.ctrlKey && !event.metaKey) selectByName(key, timeStamp);
    else return;
    // Reached only by keys that were used, and keeps arrows from scrolling the list as well. The
    // others have returned and keep their usual effect.
    event.preventDefault();
  });

  return {
    element: list,
    get selected() {
      return [...selected];
    },
    show(next, emptyText) {
      entries = next;
      // The set holds the entry objects themselves, so old ones would match no new row even under
      // the same name.
      selected.clear();
      current = -1;
      rows = entries.map((entry, at) => {
        const name = element('span', { className: 'name', textContent: entry.name });
        const row = element('div', { role: 'option', id: `entry-${at}` }, name);
        row.prepend(icon(entry.isFolder ? 'folder' : 'file'));
        row.addEventListener('click', ({ ctrlKey, metaKey, shiftKey }) =>
          select(at, { add: ctrlKey || metaKey, extend: shiftKey }),
        );
        row.addEventListener('dblclick', () => options.opened(entry));
        return row;
      });
      const empty = element('div', { className: 'empty', textContent: emptyText });
      // The text for an empty folder is no row: `rows` stays empty, and it can't be selected.
      list.replaceChildren(...(rows.length > 0 ? rows : [empty]));
      list.scrollTop = 0;
      draw();
    },
  };
}
