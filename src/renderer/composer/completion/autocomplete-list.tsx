/*
 * Draws the popup above the field that offers commands or paths for the word at the caret. It
 * keeps no choice of its own: rows, highlight and empty state come in through the `autocomplete`
 * object, and mouse movement, presses and closing go back through its `setHighlight`, `accept` and
 * `close`. Only how many rows are drawn is decided here, a short first batch and then the rest.
 * Group headings are worked out from neighbouring rows, so the list must arrive already grouped.
 */
import './autocomplete-list.css';
import { Fragment, type RefObject, startTransition, useEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  FileIcon,
  FolderIcon,
  joinClassNames,
  ListboxPopup,
  MenuHeading,
  MenuItem,
} from '#renderer/kit';
import { BUILTIN_COMMANDS, isBuiltinCommandId, type Match } from '#shared/composer';
import { legible, legibleName } from '#shared/legible';
import { CommandKindIcon } from '../icons.tsx';
import { COMMAND_GROUP_LABELS, COMMAND_KIND_ORDER, type Suggestion } from './suggestions.ts';
import type { Autocomplete } from './use-composer-autocomplete.ts';

/** A text in which the parts that were found stand out. */
export function HighlightedText({ text, ranges }: { text: string; ranges: Match['ranges'] }) {
  const parts = [];
  // End of the last range handled. The ranges must be ascending and must not overlap, as each step
  // takes the plain text between this point and the next start. For "composer" with the range 0 to
  // 3, the loop gives an empty text and a marked "com", and the rest, "poser", follows after it.
  let from = 0;
  for (const [start, end] of ranges) {
    parts.push(
      text.slice(from, start),
      <span key={start} className="composer-ac-hl">
        {text.slice(start, end)}
      </span>,
    );
    from = end;
  }
  return (
    <>
      {parts}
      {text.slice(from)}
    </>
  );
}

function CommandText({ item }: { item: Extract<Suggestion, { kind: 'command' }> }) {
  const { t } = useTranslator();
  // A command without an id gets an empty one here, so that the check for built-in ids below has a
  // string to look at.
  const { id = '', name, kind, title, argumentHint } = item.command;
  // The application's own only have their category for a description.
  const description = isBuiltinCommandId(id)
    ? t(BUILTIN_COMMANDS[id].titleKey)
    : item.command.description;
  return (
    <>
      <span className="composer-ac-name">
        /<HighlightedText text={name} ranges={item.match.ranges} />
      </span>
      {kind === 'skill' && title !== name && <span className="composer-ac-hint">{title}</span>}
      {argumentHint && <span className="composer-ac-hint">{legible(argumentHint)}</span>}
      {description && <span className="composer-ac-desc">{legible(description)}</span>}
    </>
  );
}

type PathItem = Extract<Suggestion, { kind: 'path' }>;

function nameOf({ entry: { path, kind } }: PathItem): string {
  // For "src/app/main.ts" the last slash is at 7, so the name starts at 8. Without a slash,
  // lastIndexOf gives -1 and the whole path is the name.
  const name = legibleName(path.slice(path.lastIndexOf('/') + 1));
  return kind === 'dir' ? `${name}/` : name;
}

function PathText({ item }: { item: PathItem }) {
  const { path } = item.entry;
  // Zero for an entry at the top of the project, which then shows no folder. For "src/app/main.ts"
  // it is 8, and the slice up to 7 shows "src/app" without its closing slash.
  const nameStart = path.lastIndexOf('/') + 1;
  return (
    <>
      <span className="composer-ac-name">{nameOf(item)}</span>
      {nameStart > 0 && (
        <span className="composer-ac-desc">{legibleName(path.slice(0, nameStart - 1))}</span>
      )}
    </>
  );
}

/** The heading above the first command of each kind. */
function headingOf(items: readonly Suggestion[], index: number) {
  const [item, before] = [items[index], items[index - 1]];
  if (item?.kind !== 'command') return undefined;
  // Looks only at the row before, so it relies on matchComposerCommands putting the commands of a
  // kind together. Two templates and then a skill get headings at 0 and 2. The first row has
  // nothing before it and so gets one too.
  const isFirst = before?.kind !== 'command' || before.command.kind !== item.command.kind;
  return isFirst ? COMMAND_GROUP_LABELS[item.command.kind] : undefined;
}

const FolderMark = () => <FolderIcon size={14} />;
const FileMark = () => <FileIcon size={14} />;
/**
 * Made once for each kind, so that iconOf hands out the same function at every render instead of a
 * new one.
 */
const COMMAND_MARKS = new Map(
  COMMAND_KIND_ORDER.map((kind) => [kind, () => <CommandKindIcon kind={kind} />]),
);

function iconOf(item: Suggestion) {
  if (item.kind === 'command') return COMMAND_MARKS.get(item.command.kind);
  return item.entry.kind === 'dir' ? FolderMark : FileMark;
}

export interface AutocompleteListProps {
  anchorRef: RefObject<HTMLElement | null>;
  autocomplete: Autocomplete;
  /** The id of the list. Each option's id is this one and its number. */
  id: string;
}

const FIRST_ROWS = 12;

/**
 * The index counts suggestions, not headings, and is the same number that `highlight` and
 * `setHighlight` use.
 */
export const optionId = (listId: string, index: number) => `${listId}-${index}`;

/**
 * The list of suggestions for the caret. The focus stays in the field, which moves the highlight.
 */
export function AutocompleteList({ anchorRef, autocomplete, id }: AutocompleteListProps) {
  const { t } = useTranslator();
  const { mode, drawnItems, highlight, truncated, noWorkspace } = autocomplete;
  // The rows in sight come first, the others once those are on screen.
  const [isWhole, setWhole] = useState(false);
  // Runs once after the popup mounts, so later words are drawn whole at once. As a transition,
  // drawing the remaining rows can give way to more urgent updates such as typing.
  useEffect(() => startTransition(() => setWhole(true)), []);
  // The cut is taken from the front, so a row keeps its index and option id when the others join
  // it.
  const items = isWhole ? drawnItems : drawnItems.slice(0, FIRST_ROWS);
  const list = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other items move the marked one
  useEffect(() => {
    // Finds nothing when the list is empty or the highlight lies beyond the first batch. In that
    // case the full list arrives as a new `items` value and the effect runs again. With "nearest",
    // a row already in view does not move.
    list.current?.querySelector('.kb-active')?.scrollIntoView({ block: 'nearest' });
  }, [highlight, items]);
  const emptyText = noWorkspace ? 'chat.fileNoWorkspace' : 'chat.fileEmpty';
  return (
    <ListboxPopup
      open
      // A switch to another window keeps the list open: the word is still being written.
      onClose={() => document.hasFocus() && autocomplete.close()}
      anchorRef={anchorRef}
      className="composer-autocomplete-anchor"
      menuClassName="composer-autocomplete"
      label={t(mode === 'slash' ? 'chat.slashMenu' : 'chat.fileMenu')}
      side="top"
      matchAnchorWidth
      initialFocus="none"
      restoreFocus={false}
    >
      <div ref={list} id={id} className="composer-ac-list">
        {items.map((item, index) => {
          const heading = headingOf(items, index);
          // The key follows the suggestion and not its position, so a row that moves as the word
          // changes keeps its element.
          const key = item.kind === 'path' ? item.entry.path : `/${item.command.name}`;
          // Also spares a state update for each mouse movement within the row that is already
          // marked.
          const isMarked = index === highlight;
          return (
            <Fragment key={key}>
              {heading && <MenuHeading>{t(heading)}</MenuHeading>}
              <MenuItem
                id={optionId(id, index)}
                role="option"
                icon={iconOf(item)}
                aria-selected={isMarked}
                className={joinClassNames('composer-ac-item', isMarked && 'kb-active')}
                data-ac-index={index}
                {...(item.kind === 'path' && {
                  title: legibleName(item.entry.path),
                  'aria-label': `${nameOf(item)} — ${legibleName(item.entry.path)}`,
                })}
                onMouseDown={(event) => {
                  // The keyboard stays where it is.
                  event.preventDefault();
                  // Other buttons keep the focus in the field but choose nothing. `accept` looks
                  // up the word at the caret anew, so a row drawn for an earlier letter still
                  // replaces the word as it is now.
                  if (event.button === 0) autocomplete.accept(item);
                }}
                onMouseMove={() => !isMarked && autocomplete.setHighlight(index)}
              >
                {item.kind === 'path' ? <PathText item={item} /> : <CommandText item={item} />}
              </MenuItem>
            </Fragment>
          );
        })}
        {items.length === 0 && (
          <p className="composer-model-empty" role="status">
            {t(mode === 'slash' ? 'chat.slashEmpty' : emptyText)}
          </p>
        )}
      </div>
      <footer className="composer-ac-footer" aria-hidden="true">
        {t('chat.acHint')}
        {truncated && <span className="composer-ac-truncated">{t('chat.fileTruncated')}</span>}
      </footer>
    </ListboxPopup>
  );
}
