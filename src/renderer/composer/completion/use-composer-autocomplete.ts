import { useDeferredValue, useEffect, useMemo, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import {
  addFileToken,
  changeDraft,
  draftSessionId,
  findSession,
  getDraft,
  isImageReference,
  isKeptHere,
  replaceInDraft,
  selectionOfDraft,
  useAppStore,
  useDrafts,
} from '#renderer/store';
import {
  type ComposerToken,
  formatFileInsert,
  parseComposerToken,
  slashCommandText,
} from '#shared/composer';
import { makeFileReference, projectOfPrompt } from '../references.ts';
import {
  composerCommands,
  describedCommand,
  firstChoice,
  isForAnyMachine,
  type Suggestion,
  type SuggestionLists,
  showWorkspaceFiles,
  suggestionsFor,
} from './suggestions.ts';

const NO_FILES = { entries: [], truncated: false };

function tokenAtCaret(key: string): ComposerToken | undefined {
  const { start, end } = selectionOfDraft(key);
  return start === end ? parseComposerToken(getDraft(key).text, end) : undefined;
}

const placeOf = ({ mode, tokenStart }: ComposerToken) => `${mode}${tokenStart}`;
const wordOf = (token: ComposerToken) => `${placeOf(token)}:${token.query}`;

/** Puts the choice in the place of the word. A file becomes a chip, a picture goes along. */
function take(key: string, { tokenStart, tokenEnd }: ComposerToken, item: Suggestion): void {
  const put = (text: string) => replaceInDraft(key, { start: tokenStart, end: tokenEnd }, text);
  if (item.kind === 'command') {
    put(slashCommandText(item.command.name));
    return;
  }
  const { path, kind } = item.entry;
  if (kind === 'dir') {
    put(formatFileInsert(path, 'dir'));
    return;
  }
  const file = makeFileReference(path);
  const isImage = isImageReference(file);
  put(isImage ? '' : addFileToken(file));
  const { fileReferences } = getDraft(key);
  changeDraft(key, {
    workspacePath: projectOfPrompt(useAppStore.getState()),
    ...(isImage && { fileReferences: [...fileReferences, file] }),
  });
}

/** The suggestions for the word at the caret. */
export interface Autocomplete {
  mode: ComposerToken['mode'];
  /** The suggestions to draw: perhaps still those for the letter before. */
  drawnItems: readonly Suggestion[];
  /** Suggestions for the word as it is now, and the marked one, for a key that accepts one. */
  current(): { items: readonly Suggestion[]; highlight: number };
  highlight: number;
  setHighlight(index: number): void;
  /** True when there are more files than the list knows. */
  truncated: boolean;
  noWorkspace: boolean;
  /** Until another word is begun. */
  close(): void;
  accept(item: Suggestion): void;
}

interface Place {
  workspacePath: string | undefined;
  /** False for a task on another machine. */
  isHere: boolean;
}

/** Reads the list for one kind of word, and shows what was known of it before. */
function showLists(
  mode: ComposerToken['mode'],
  { workspacePath, isHere }: Place,
  show: (lists: SuggestionLists) => void,
): void {
  if (mode === 'slash') {
    composerCommands(workspacePath).then(
      ({ commands }) => {
        const offered = isHere ? commands : commands.filter(isForAnyMachine);
        show({ commands: offered.map(describedCommand) });
      },
      () => show({ commands: [] }),
    );
  } else if (workspacePath) {
    showWorkspaceFiles(workspacePath, (files) => show({ files })).catch(() =>
      show({ files: NO_FILES }),
    );
  } else show({ files: NO_FILES });
}

/** The lists for one kind of word, as long as one is written. Nothing until they are there. */
function useLists(
  mode: ComposerToken['mode'] | undefined,
  workspacePath: string | undefined,
  isHere: boolean,
) {
  const [lists, setLists] = useState<SuggestionLists>({});
  useEffect(() => {
    if (!mode) return;
    let isCurrent = true;
    showLists(mode, { workspacePath, isHere }, (loaded) => {
      if (isCurrent) setLists(loaded);
    });
    return () => {
      isCurrent = false;
      setLists({});
    };
  }, [mode, workspacePath, isHere]);
  return lists;
}

/** Lists mostly come within a few milliseconds. */
const MAX_WAIT_MS = 500;

/**
 * Takes the suggestion for the word at the caret as soon as its list has come: "@main" and Enter in one
 * go mean the file, also when one writes on at once. `otherwise` is what the key does without a list.
 */
export function acceptWhenListed(key: string, otherwise: () => void): void {
  const { text } = getDraft(key);
  const token = tokenAtCaret(key);
  const state = useAppStore.getState();
  const place = {
    workspacePath: state.workspace?.path,
    isHere: isKeptHere(findSession(state, draftSessionId(key))),
  };
  let isSettled = false;
  const settle = (lists: SuggestionLists) => {
    if (isSettled) return;
    isSettled = true;
    const items = (token && suggestionsFor(token, lists)) ?? [];
    const item = token && items[firstChoice(items, token.query)];
    const { text: now } = getDraft(key);
    if (item && (now === text || (token.tokenEnd === text.length && now.startsWith(text)))) {
      take(key, token, item);
    } else if (now === text) otherwise();
  };
  setTimeout(settle, MAX_WAIT_MS, {});
  if (token) showLists(token.mode, place, settle);
}

export interface Completion {
  /**
   * The current suggestions; nothing while there is no word to complete, or its list is not known
   * yet.
   */
  autocomplete?: Autocomplete;
  /** True while there is a word to complete whose list is still to come. */
  isLoading: boolean;
}

/**
 * Completes commands behind "/" and files behind "@". The letter that was typed is on screen before
 * the list is looked through, and a list for an earlier letter is never taken from.
 */
export function useComposerAutocomplete(key: string, enabled: boolean): Completion {
  const workspacePath = useAppStore((state) => state.workspace?.path);
  const isHere = useAppStore((state) => isKeptHere(findSession(state, draftSessionId(key))));
  const written = useDrafts(useShallow(() => tokenAtCaret(key)));
  // Files of another machine are not known here.
  const token = written?.mode === 'file' && !isHere ? undefined : written;
  const [dismissed, setDismissed] = useState<string>();
  const [marked, setMarked] = useState({ word: '', index: 0 });

  const place = token && placeOf(token);
  if (dismissed !== undefined && dismissed !== place) setDismissed(undefined);
  // A list that was closed stays so when the keyboard was elsewhere meanwhile.
  const open = enabled && dismissed !== place ? token : undefined;
  const lists = useLists(open?.mode, workspacePath, isHere);

  const drawn = useDeferredValue(open);
  const drawnItems = useMemo(() => drawn && suggestionsFor(drawn, lists), [drawn, lists]);
  const isLoading =
    open !== undefined &&
    (!drawn ||
      placeOf(drawn) !== placeOf(open) ||
      !(open.mode === 'file' ? lists.files : lists.commands));
  if (!open || !drawn || !drawnItems || isLoading) return { isLoading };

  const word = wordOf(open);
  const markedIn = (items: readonly Suggestion[], token: ComposerToken) =>
    marked.word === wordOf(token) ? marked.index : firstChoice(items, token.query);
  const autocomplete: Autocomplete = {
    mode: open.mode,
    drawnItems,
    current() {
      const token = tokenAtCaret(key);
      if (!token) return { items: [], highlight: 0 };
      const isDrawn = wordOf(token) === wordOf(drawn);
      const items = isDrawn ? drawnItems : (suggestionsFor(token, lists) ?? []);
      return { items, highlight: markedIn(items, token) };
    },
    highlight: markedIn(drawnItems, drawn),
    setHighlight: (index) => setMarked({ word, index }),
    truncated: open.mode === 'file' && lists.files?.truncated === true,
    noWorkspace: open.mode === 'file' && !workspacePath,
    close: () => setDismissed(place),
    accept: (item) => take(key, tokenAtCaret(key) ?? open, item),
  };
  return { autocomplete, isLoading };
}
