import './chips.css';
import type { DraftFileReference } from '#renderer/store';
import { isImageReference, isTextReference } from './references.ts';

const DRAWINGS = {
  image: 'M4 4h16v16H4zM4 16l5-5 6 6M13 15l3-3 4 4M9 8h.01',
  code: 'm8 8-4 4 4 4M16 8l4 4-4 4M13 6l-2 12',
  archive: 'M4 4h16v5H4zM6 9v11h12V9M10 13h4',
  sheet: 'M4 4h16v16H4zM4 10h16M10 4v16',
  audio: 'M9 18V6l10-2v12M9 18a3 3 0 1 1-6 0 3 3 0 0 1 6 0zM19 16a3 3 0 1 1-6 0 3 3 0 0 1 6 0z',
  video: 'M3 6h12v12H3zM15 12l6-4v8z',
  file: 'M14 3H6v18h12V7zM14 3v4h4',
  x: 'M6 6l12 12M18 6 6 18',
} as const;

/** What the icon of a file tells of it. */
export type FileReferenceKind = Exclude<keyof typeof DRAWINGS, 'x'>;

/** An icon as markup, for elements that are not drawn by components. */
export function chipIconSvg(kind: string, size = 13): string {
  const drawing = Object.hasOwn(DRAWINGS, kind)
    ? DRAWINGS[kind as keyof typeof DRAWINGS]
    : DRAWINGS.file;
  return `<svg width="${size}" height="${size}" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.75" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><path d="${drawing}"/></svg>`;
}

export const CODE_FILE_PATTERN =
  /\.(?:[cm]?js|css|go|java|json|[jt]sx|kt|php|py|rb|rs|sh|sql|svelte|swift|toml|ts|vue|ya?ml)$/i;

/** The first that fits, by the file's name or its type. */
const KINDS: [kind: FileReferenceKind, name: RegExp, type: RegExp][] = [
  ['code', CODE_FILE_PATTERN, /javascript|typescript|json|python/i],
  ['archive', /\.(?:7z|bz2|gz|jar|rar|tar|zip)$/i, /zip|compressed|tar$/i],
  ['sheet', /\.(?:csv|ods|xlsx?)$/i, /csv|spreadsheet/i],
  ['audio', /\.(?:flac|m4a|mp3|ogg|wav|webm)$/i, /^audio\//i],
  ['video', /\.(?:avi|mkv|m4v|mov|mp4|webm)$/i, /^video\//i],
];

export function fileReferenceKind(reference: DraftFileReference): FileReferenceKind {
  if (isImageReference(reference)) return 'image';
  const { name, mimeType = '' } = reference;
  return KINDS.find(([, names, types]) => names.test(name) || types.test(mimeType))?.[0] ?? 'file';
}

/** What a chip can do; each is told the character that stands for the file. */
export interface ChipActions {
  removeLabel(name: string): string;
  onRemove(token: string): void;
  /** Puts the file's text in the place of its chip. */
  onExpand(token: string): void;
}

const PRESSES = ['Enter', ' '];

function createPart(className: string, content: { text: string } | { icon: string }): HTMLElement {
  const part = document.createElement('span');
  part.className = className;
  if ('text' in content) part.textContent = content.text;
  else part.innerHTML = content.icon;
  return part;
}

function createRemoveButton(label: string, remove: () => void): HTMLElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.className = 'composer-chip-remove';
  button.title = label;
  button.ariaLabel = label;
  button.innerHTML = chipIconSvg('x', 11);
  // The caret stays where it is.
  button.addEventListener('mousedown', (event) => event.preventDefault());
  button.addEventListener('keydown', (event) => {
    if (PRESSES.includes(event.key)) event.stopPropagation();
  });
  button.addEventListener('click', (event) => {
    event.stopPropagation();
    remove();
  });
  return button;
}

/** A file that stands in the line. */
export function createFileChip(
  reference: DraftFileReference,
  token: string,
  { removeLabel, onRemove, onExpand }: ChipActions,
): HTMLElement {
  const { name, path } = reference;
  const chip = document.createElement('span');
  chip.className = 'composer-chip';
  chip.contentEditable = 'false';
  chip.dataset.token = token;
  chip.title = path;
  chip.ariaLabel = `${name} — ${path}`;
  chip.role = 'listitem';
  chip.append(
    createPart('composer-chip-icon', { icon: chipIconSvg(fileReferenceKind(reference)) }),
    createPart('composer-chip-name', { text: name }),
    createRemoveButton(removeLabel(name), () => onRemove(token)),
  );
  if (isTextReference(reference)) {
    chip.role = 'button';
    chip.tabIndex = 0;
    chip.dataset.action = 'expand-text-reference';
    chip.addEventListener('click', () => onExpand(token));
    chip.addEventListener('keydown', (event) => {
      if (event.target !== chip || !PRESSES.includes(event.key)) return;
      event.preventDefault();
      event.stopPropagation();
      onExpand(token);
    });
  }
  return chip;
}

/** Shows a text in the field, with a chip for each character that stands for a file. */
export function renderComposerContent(
  editor: Element,
  text: string,
  references: ReadonlyMap<string, DraftFileReference>,
  actions: ChipActions,
): void {
  const parts: (string | HTMLElement)[] = [];
  let words = '';
  for (const character of text) {
    const reference = references.get(character);
    if (!reference) {
      words += character;
      continue;
    }
    if (words) parts.push(words);
    words = '';
    parts.push(createFileChip(reference, character, actions));
  }
  // The caret needs a text to stand in.
  if (words || parts.length === 0) parts.push(words);
  editor.replaceChildren(...parts);
}
