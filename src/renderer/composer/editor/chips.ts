import './chips.css';
import { translator } from '#renderer/foundation';
import { type ComposerFileReference, fileOfToken, isImageReference } from '#renderer/store';
import { legibleName } from '#shared/legible';
import { isTextReference } from '../references.ts';

const CODE_FILE_PATTERN =
  /\.(?:[cm]?js|css|go|java|json|[jt]sx|kt|php|py|rb|rs|sh|sql|svelte|swift|toml|ts|vue|ya?ml)$/i;

/** The kinds of files that have an icon of their own. */
export type FileReferenceKind = 'image' | 'code' | 'archive' | 'sheet' | 'audio' | 'video' | 'file';

/** The first that fits, by the file's name or its type. */
const KINDS: [kind: FileReferenceKind, name: RegExp, type: RegExp][] = [
  ['code', CODE_FILE_PATTERN, /javascript|typescript|json|python/i],
  ['archive', /\.(?:7z|bz2|gz|jar|rar|tar|zip)$/i, /zip|compressed|tar$/i],
  ['sheet', /\.(?:csv|ods|xlsx?)$/i, /csv|spreadsheet/i],
  ['audio', /\.(?:flac|m4a|mp3|ogg|wav|webm)$/i, /^audio\//i],
  ['video', /\.(?:avi|mkv|m4v|mov|mp4|webm)$/i, /^video\//i],
];

export function fileReferenceKind(reference: ComposerFileReference): FileReferenceKind {
  if (isImageReference(reference)) return 'image';
  const { name, mimeType = '' } = reference;
  return KINDS.find(([, names, types]) => names.test(name) || types.test(mimeType))?.[0] ?? 'file';
}

/** Says of a chip which file it is. */
function describe(chip: HTMLImageElement, file: ComposerFileReference): void {
  const canExpand = isTextReference(file) && !file.isSaving;
  chip.alt = legibleName(file.name);
  chip.title = legibleName(file.path);
  chip.dataset.kind = fileReferenceKind(file);
  chip.toggleAttribute('data-saving', file.isSaving === true);
  if (!canExpand) return;
  chip.role = 'button';
  chip.tabIndex = 0;
  chip.dataset.action = 'expand-text-reference';
}

/**
 * A file that stands in the line: a picture without data, of which the browser shows the
 * alternative text. It takes a picture for one character, before and behind which the caret can
 * stand everywhere; with an element that holds text it does not.
 */
export function createFileChip(token: string): HTMLImageElement {
  const chip = document.createElement('img');
  chip.className = 'composer-chip';
  chip.dataset.token = token;
  chip.draggable = false;
  const file = fileOfToken(token);
  if (file) describe(chip, file);
  return chip;
}

const chipsIn = (field: Element) => field.querySelectorAll<HTMLImageElement>('.composer-chip');

/** Shows in a field what has become of a file. */
export function refreshChip(field: Element, token: string): void {
  const file = fileOfToken(token);
  for (const chip of chipsIn(field)) {
    if (file && chip.dataset.token === token) describe(chip, file);
  }
}

/** The actions of a file's chip. */
export interface ChipActions {
  remove(token: string): void;
  /** Puts the file's text in the place of its chip. */
  expand(token: string): void;
}

/** The width of a chip's icon, where a press removes the chip. */
const ICON_WIDTH = 20;

const isOnIcon = ({ clientX }: MouseEvent, chip: Element) =>
  clientX - chip.getBoundingClientRect().left < ICON_WIDTH;

const chipOf = ({ target }: Event) =>
  target instanceof HTMLImageElement && target.dataset.token ? target : undefined;

/** Hears what is done with the chips of a field, until the signal. */
export function listenToChips(field: HTMLElement, actions: ChipActions, signal: AbortSignal): void {
  const act = (chip: HTMLElement, action: keyof ChipActions) => {
    if (field.isContentEditable) actions[action](chip.dataset.token ?? '');
  };
  const listen = <Type extends keyof HTMLElementEventMap>(
    type: Type,
    listener: (event: HTMLElementEventMap[Type], chip: HTMLImageElement) => void,
  ) =>
    field.addEventListener(
      type,
      (event) => {
        const chip = chipOf(event);
        if (chip) listener(event, chip);
      },
      { signal },
    );
  listen('mousemove', (event, chip) => {
    const file = fileOfToken(chip.dataset.token ?? '');
    if (!file) return;
    const isRemoval = isOnIcon(event, chip);
    chip.toggleAttribute('data-removal', isRemoval);
    chip.title = isRemoval
      ? translator.t('chat.removeFileReference', { name: legibleName(file.name) })
      : legibleName(file.path);
  });
  listen('mousedown', (event, chip) => {
    // The caret stays where it is.
    if (isOnIcon(event, chip) || chip.role === 'button') event.preventDefault();
  });
  listen('click', (event, chip) => {
    if (isOnIcon(event, chip)) act(chip, 'remove');
    else if (chip.role === 'button') act(chip, 'expand');
  });
  listen('keydown', (event, chip) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    event.stopPropagation();
    act(chip, 'expand');
  });
}
