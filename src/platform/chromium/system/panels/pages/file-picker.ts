/*
 * Builds the dialog in which the user browses folders and picks paths, and answers through
 * `choose`, with undefined for a cancel. The folder on show lives in `listing`; `show` replaces it
 * and resets the path field, the warning and the proposals along with it. Later steps resolve
 * typed text against `listing.folder` and compare the path field with it to tell whether the user
 * has edited it. The main button, Enter in the name field and opening a file in the list lead to
 * `finish`, which settles a typed path first and then saves, answers or opens a folder.
 */
import type { FilePicker, Listing, PanelServices } from '../content.ts';
import { element, header, icon } from './elements.ts';
import { createFileList } from './file-list.ts';

/** Chooses files, folders, or a place and name to save under. */
export function showFilePicker(
  picker: FilePicker,
  title: string,
  services: PanelServices,
  choose: (paths: string[] | undefined) => void,
): HTMLElement {
  const { texts } = picker;
  const isSaving = picker.purpose === 'save';
  // Holds the place until the first listing arrives, so that handlers which run earlier already
  // have a folder to work from.
  let listing: Listing = { folder: picker.folder, parent: undefined, entries: [] };
  /** The file that the user was warned about: saving again replaces it. */
  let warnedOf: string | undefined;

  const path = element('input', { className: 'wide', type: 'text' });
  path.setAttribute('aria-label', texts.folder);
  const proposals = element('datalist', { id: 'proposals' });
  path.setAttribute('list', proposals.id);
  const up = element('button', { className: 'square', title: texts.parentFolder }, icon('up'));
  const name = element('input', { className: 'wide', type: 'text', value: picker.name });
  name.setAttribute('aria-label', texts.fileName);
  const notice = element('div', { className: 'notice', role: 'alert' });
  const accept = element('button', { className: 'main' });
  const cancel = element('button', { className: 'quiet', textContent: texts.cancel });
  const newFolder = element('button', { className: 'quiet', textContent: texts.newFolder });
  const filter = element('select', { title: texts.filter });
  for (const { name: label } of picker.filters) {
    filter.append(element('option', { textContent: label }));
  }
  filter.append(element('option', { textContent: texts.allFiles }));

  const list = createFileList({
    label: texts.files,
    isMultiple: picker.isMultiple,
    opened: (entry) => (entry.isFolder ? open(entry.path) : finish()),
    accepted: () => finish(),
    pathBegun(letter) {
      path.value = letter;
      path.focus();
      // Setting a value from a script fires no `input` event, so the proposals have to be asked
      // for here.
      void complete();
    },
    selectionChanged() {
      const [first] = list.selected;
      // Only a file lends its name; selecting a folder leaves what was typed.
      if (isSaving && first && !first.isFolder) name.value = first.name;
      update();
    },
  });

  /** The paths that the main button would answer now. */
  const chosen = (): string[] => {
    const fitting = list.selected.filter(({ isFolder }) =>
      isFolder ? picker.canChooseFolders : picker.canChooseFiles,
    );
    if (fitting.length > 0) return fitting.map((entry) => entry.path);
    // With nothing suitable selected, a picker for folders alone answers the folder on show:
    // `/home/a` without a selection gives `['/home/a']`. A folder that could not be listed is not
    // offered.
    const takesCurrent = picker.canChooseFolders && !picker.canChooseFiles && !listing.error;
    return takesCurrent ? [listing.folder] : [];
  };
  const update = () => {
    // A single selected folder keeps the button usable even where folders can't be chosen, because
    // `finish` then opens it.
    const opensFolder = list.selected.length === 1 && list.selected[0]?.isFolder;
    if (isSaving) {
      accept.textContent = warnedOf === undefined ? texts.save : texts.replace;
      accept.disabled = name.value.trim() === '' || listing.error !== undefined;
    } else {
      accept.textContent = picker.canChooseFiles ? texts.open : texts.chooseFolder;
      // A changed path also enables the button, since `finish` looks the path up before anything
      // else.
      const isTyped = path.value !== listing.folder;
      accept.disabled = chosen().length === 0 && !opensFolder && !isTyped;
    }
  };
  const say = (text: string) => {
    notice.textContent = text;
  };

  const isShown = ({ name: entryName, isFolder }: Listing['entries'][number]) => {
    if (!picker.showsHidden && entryName.startsWith('.')) return false;
    if (isFolder) return true;
    // Files are hidden when only folders can be chosen. When saving they stay, as names to take
    // over.
    if (!isSaving && !picker.canChooseFiles) return false;
    // The option for all files comes after the filters, so its index lies past the end of
    // `picker.filters`. That gives undefined here, and every file passes.
    const extensions = picker.filters[filter.selectedIndex]?.extensions;
    // `Photo.JPG` gives `jpg`, so the extensions of a filter must be in lower case to match. A
    // name without a dot gives the whole name, because -1 + 1 is 0.
    const own = entryName.slice(entryName.lastIndexOf('.') + 1).toLowerCase();
    return !extensions || extensions.includes('*') || extensions.includes(own);
  };
  const draw = () => {
    list.show(listing.entries.filter(isShown), texts[listing.error ?? 'empty']);
  };
  const show = (next: Listing) => {
    listing = next;
    path.value = listing.folder;
    up.disabled = listing.parent === undefined;
    // A warning belongs to the folder where it was given; after a move the question must be asked
    // again.
    warnedOf = undefined;
    say('');
    draw();
    propose(picker.recent);
    if (!isSaving) list.element.focus();
  };
  // A listing that failed is shown as well and replaces the old one, whereas `openTyped` keeps the
  // old one and only tells the error.
  const open = async (folder: string) => show(await services.list(folder));
  /**
   * Opens the folder that was typed, or takes the file. A slip can be mended where it was made, and
   * the folder on show stays. True when there is still something to choose.
   */
  const openTyped = async (): Promise<boolean> => {
    const found = await services.locate(listing.folder, path.value);
    // A typed file is an answer at once, and false tells `finish` to stop, or it would go on to
    // choose a second time.
    if (found.is === 'file' && !isSaving && picker.canChooseFiles) {
      choose([found.path]);
      return false;
    }
    const typed = await services.list(found.path);
    if (typed.error === undefined) show(typed);
    else say(texts[typed.error]);
    return typed.error === undefined;
  };

  const propose = (folders: string[]) =>
    proposals.replaceChildren(...folders.map((value) => element('option', { value })));
  /** The folder whose content is proposed, as it was typed. */
  let proposedOf = '';
  const complete = async () => {
    // Everything up to the last slash or backslash: `/home/an` gives `/home/`. Text without either
    // gives an empty parent, and the folder on show is listed instead.
    const [parent = ''] = /^.*[\\/]/.exec(path.value) ?? [];
    say('');
    update();
    // Further letters in the same last part need no new listing; the browser narrows the proposals
    // itself.
    if (parent === proposedOf) return;
    proposedOf = parent;
    const { entries } = await services.list(parent || listing.folder);
    // The user may have typed on into another folder during the wait. An answer that comes late
    // must not replace the newer proposals.
    if (parent !== proposedOf) return;
    const isWanted = ({ name: entryName, isFolder }: Listing['entries'][number]) =>
      isFolder && (picker.showsHidden || !entryName.startsWith('.'));
    // The parent is put back as typed, because the browser compares a proposal with the whole text
    // of the field.
    propose(entries.filter(isWanted).map((entry) => parent + entry.name));
  };

  const save = async () => {
    const found = await services.locate(listing.folder, name.value.trim());
    if (found.is === 'folder') return open(found.path);
    // The warning is bound to a path. If `a.txt` exists, the first press stores its path and
    // warns, and the second finds the same path and answers. Another existing name gets a warning
    // of its own.
    if (found.is === 'nothing' || warnedOf === found.path) return choose([found.path]);
    warnedOf = found.path;
    say(texts.exists);
    update();
  };
  const finish = async () => {
    // A path in the field counts, also without Enter.
    if (path.value !== listing.folder && !(await openTyped())) return;
    // Enter and the list come here without the button, so its state is checked again; this keeps a
    // blank name from being saved.
    if (accept.disabled) return;
    const [first] = list.selected;
    if (isSaving) await save();
    else if (chosen().length > 0) choose(chosen());
    else if (first) await open(first.path);
  };

  const makeFolder = () => {
    const field = element('input', { className: 'wide', type: 'text', value: texts.newFolder });
    const row = element('div', { className: 'row' }, icon('folder'), field);
    list.element.prepend(row);
    field.select();
    field.addEventListener('keydown', async (event) => {
      // Without this, Escape would bubble to the document, where the panel takes it as a cancel of
      // the whole dialog.
      event.stopPropagation();
      if (event.key === 'Escape') row.remove();
      if (event.key !== 'Enter' || field.value.trim() === '') return;
      try {
        await open(await services.makeFolder(listing.folder, field.value.trim()));
      } catch (error) {
        // The row stays after a failure, so the user can try another name.
        say(error instanceof Error ? error.message : String(error));
      }
    });
  };

  up.addEventListener('click', () => listing.parent !== undefined && open(listing.parent));
  path.addEventListener('keydown', ({ key }) => key === 'Enter' && openTyped());
  path.addEventListener('input', complete);
  // A key held too long must not answer the question whether to replace a file.
  name.addEventListener('keydown', ({ key, repeat }) => key === 'Enter' && !repeat && finish());
  name.addEventListener('input', () => {
    warnedOf = undefined;
    say('');
    update();
  });
  filter.addEventListener('change', draw);
  newFolder.addEventListener('click', makeFolder);
  accept.addEventListener('click', finish);
  cancel.addEventListener('click', () => choose(undefined));

  const actions = element('div', { className: 'row' });
  if (picker.canMakeFolder) actions.append(newFolder);
  actions.append(notice);
  if (picker.filters.length > 0) actions.append(filter);
  actions.append(cancel, accept);
  const footer = element('footer', {}, actions);
  if (isSaving) footer.prepend(name);
  const shown = element('main', { className: 'files', role: 'dialog' });
  const heading = element('h1', { textContent: title });
  shown.append(header(heading, () => choose(undefined)));
  shown.append(element('div', { className: 'place' }, up, path, proposals), list.element, footer);
  shown.addEventListener('keydown', (event) => {
    // At a folder without a parent the button is disabled, and `click` on a disabled button does
    // nothing.
    if (event.key === 'ArrowUp' && event.altKey) up.click();
  });

  open(picker.folder).then(() => {
    if (!isSaving) return;
    name.focus();
    const end = name.value.lastIndexOf('.');
    // Selects the name without its extension, so that typing keeps the extension: `report.pdf`
    // selects the first 6 characters. `.env` (0) and a name without a dot (-1) are selected whole.
    name.setSelectionRange(0, end > 0 ? end : name.value.length);
  });
  return shown;
}
