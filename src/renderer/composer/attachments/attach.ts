import { focusComposer, showErrorToast } from '#renderer/commands';
import { api, translator } from '#renderer/foundation';
import {
  addFileToken,
  type ComposerFileReference,
  changeDraft,
  changeFileToken,
  createSessionFromDraft,
  getDraft,
  HOME_DRAFT_KEY,
  insertComposerText,
  isImageReference,
  refreshFile,
  replaceInDraft,
  useAppStore,
} from '#renderer/store';
import { normalizeLargePasteThreshold } from '#shared/settings';
import type { TextKey, TextValues } from '#shared/texts';
import { isOwnText, pastedText } from '../editor/draft-editor.ts';
import { directoryToken, makeFileReference } from '../references.ts';
import { type DroppedItem, dataTransferFiles, isTextWithImagesPaste } from './transfer.ts';

const say = (text: TextKey, values: TextValues) =>
  useAppStore.getState().showToast(translator.t(text, values), { variant: 'success' });

/** The session whose folder takes the files. Made now if need be. */
async function sessionOf(key: string): Promise<string> {
  const sessionId = key === HOME_DRAFT_KEY ? await createSessionFromDraft() : key;
  if (!sessionId) throw new Error('session unavailable');
  return sessionId;
}

/** A file that will stand in a draft, or beside it, once its copy is made. */
interface Arrival {
  name: string;
  mimeType: string;
  recordHistory?: boolean;
  read(): Promise<ArrayBuffer>;
}

const arrivalOf = (file: File): Arrival => ({
  name: file.name,
  mimeType: file.type,
  read: () =>
    file.arrayBuffer().catch(() => {
      throw new Error(translator.t('chat.fileUnreadable', { name: file.name }));
    }),
});

/** Pictures, as the main process tells them. */
const isPicture = ({ mimeType }: Arrival) =>
  mimeType.startsWith('image/') && !mimeType.startsWith('image/svg');

/**
 * Holds the place of a file in a draft while its copy is made, so that one can write on. When the
 * draft has moved from the home screen to its session meanwhile, the place has moved with it.
 */
class Place {
  readonly #keys: string[];
  #file: ComposerFileReference;
  /** The character that stands for the file, if the file stands in the line. */
  readonly token: string | undefined;
  /** True when a blank was put before the file, to part it from others. */
  hasBlank = false;

  constructor(key: string, arrival: Arrival) {
    this.#keys = [key];
    const { name, mimeType } = arrival;
    this.#file = { path: '', name, kind: 'file', mimeType, isSaving: true };
    if (isPicture(arrival)) {
      this.#file.kind = 'image';
      this.#change(key, (files) => [...files, this.#file]);
    } else this.token = addFileToken(this.#file);
  }

  movesTo(key: string): void {
    this.#keys.unshift(key);
  }

  /** The copy is there; without one, the place is given up. */
  settle(saved?: ComposerFileReference): void {
    if (this.token === undefined) {
      this.#settleBeside(saved);
      return;
    }
    const { token } = this;
    const isImage = saved !== undefined && isImageReference(saved);
    if (saved && !isImage) {
      changeFileToken(token, saved);
      for (const key of this.#keys) refreshFile(key, token);
      return;
    }
    for (const key of this.#keys) {
      const { text } = getDraft(key);
      const start = text.indexOf(token);
      if (start < 0) continue;
      const blank = this.hasBlank && text[start - 1] === ' ' ? 1 : 0;
      replaceInDraft(key, { start: start - blank, end: start + 1 }, '');
      if (saved) this.#change(key, (files) => [...files, saved]);
    }
  }

  #settleBeside(saved?: ComposerFileReference): void {
    for (const key of this.#keys) {
      if (!getDraft(key).fileReferences.includes(this.#file)) continue;
      this.#change(key, (files) =>
        files.flatMap((file) => (file === this.#file ? (saved ?? []) : file)),
      );
    }
  }

  #change(key: string, change: (files: ComposerFileReference[]) => ComposerFileReference[]): void {
    changeDraft(key, { fileReferences: change(getDraft(key).fileReferences) });
  }
}

/** Puts files where the caret stands, with `text` naming the places in it. */
async function attach(
  key: string,
  arrivals: readonly Arrival[],
  textOf: (tokens: string[]) => string,
): Promise<ComposerFileReference[]> {
  const places = arrivals.map((arrival) => new Place(key, arrival));
  const text = textOf(places.map(({ token = '' }) => token));
  for (const place of places) place.hasBlank = text.includes(` ${place.token}`);
  if (text) insertComposerText(key, text);
  if (arrivals.length === 0) return [];
  try {
    const sessionId = await sessionOf(key);
    for (const place of places) if (sessionId !== key) place.movesTo(sessionId);
    const files = await Promise.all(
      arrivals.map(async ({ name, mimeType, recordHistory, read }) => ({
        ...(name && { name }),
        ...(mimeType && { mimeType }),
        ...(recordHistory && { recordHistory }),
        data: new Uint8Array(await read()),
      })),
    );
    const saved = (await api.pasteFiles(sessionId, files)).files.map((file) =>
      makeFileReference(file.path, file),
    );
    for (const [index, place] of places.entries()) place.settle(saved[index]);
    return saved;
  } catch (error) {
    for (const place of places) place.settle();
    showErrorToast(error);
    return [];
  }
}

const together = (tokens: string[]) => tokens.join('');

async function attachLongText(key: string, text: string): Promise<void> {
  const name = `pasted-text-${crypto.randomUUID().slice(0, 8)}.txt`;
  const read = async () => new TextEncoder().encode(text).buffer;
  const arrival = { name, mimeType: 'text/plain', recordHistory: true, read };
  const [saved] = await attach(key, [arrival], together);
  if (saved) say('chat.largeTextPasted', { name: saved.name });
}

async function attachFiles(key: string, files: readonly File[]): Promise<void> {
  const saved = await attach(key, files.map(arrivalOf), together);
  if (saved.length > 0) say('chat.filesPasted', { count: saved.length });
}

async function bytesOfImage({ path, mimeType }: ComposerFileReference): Promise<ArrayBuffer> {
  const image = await api.fsReadImageDataUrl(path, mimeType);
  if (image.kind !== 'image') throw new Error(translator.t('chat.imagePreview.error'));
  const data = atob(image.dataUrl.slice(image.dataUrl.indexOf(',') + 1));
  return Uint8Array.from(data, (character) => character.charCodeAt(0)).buffer;
}

/** Adds pictures that lie in the folder of another session, which this one may not use. */
export async function attachCopies(
  sessionId: string,
  images: readonly ComposerFileReference[],
): Promise<void> {
  const arrivals = images.map((image) => ({
    name: image.name,
    mimeType: image.mimeType ?? '',
    read: () => bytesOfImage(image),
  }));
  await attach(sessionId, arrivals, together);
}

/** Counts what one sees as characters; of a very long text it need not. */
const isLongerThan = (limit: number, text: string) =>
  text.length > 2 * limit || (text.length > limit && [...text].length > limit);

/**
 * Takes what the clipboard has: its files, a text, or a long text as a file. What was cut out of a
 * draft comes back as it was.
 */
export function pasteIntoDraft(key: string, event: ClipboardEvent): void {
  const { clipboardData } = event;
  if (!clipboardData) return;
  event.preventDefault();
  const text = clipboardData.getData('text/plain');
  const pasted = dataTransferFiles(clipboardData);
  const files = isTextWithImagesPaste(text, pasted, api.getDroppedFilePath) ? [] : pasted;
  const { settings } = useAppStore.getState();
  const threshold = normalizeLargePasteThreshold(settings?.largePasteThreshold);
  if (files.length > 0) void attachFiles(key, files);
  else if (isLongerThan(threshold, text) && !isOwnText(text)) void attachLongText(key, text);
  else if (text) {
    api.recordClipboardPaste(text).catch(() => {});
    insertComposerText(key, pastedText(text));
  }
}

let isPicking = false;

/** Lets the user choose files, and puts them where the caret stands. */
export async function pickAndAttach(key: string): Promise<void> {
  if (isPicking) return;
  isPicking = true;
  try {
    const { token } = await api.pickFiles();
    if (!token) return;
    const sessionId = await sessionOf(key);
    const { files } = await api.importFiles(sessionId, token);
    const saved = files.map((file) => makeFileReference(file.path, file));
    const images = saved.filter(isImageReference);
    const inLine = saved.filter((file) => !images.includes(file));
    if (inLine.length > 0) insertComposerText(sessionId, together(inLine.map(addFileToken)));
    const { fileReferences } = getDraft(sessionId);
    changeDraft(sessionId, { fileReferences: [...fileReferences, ...images] });
    focusComposer();
    if (saved.length > 0) say('chat.filesAttached', { count: saved.length });
  } catch (error) {
    showErrorToast(error);
  } finally {
    isPicking = false;
  }
}

/** Folders are mentioned, files are copied, in the order in which they were dropped. */
export async function attachDroppedItems(
  key: string,
  items: readonly DroppedItem[],
): Promise<void> {
  const files = items.filter(({ isDirectory }) => !isDirectory).map(({ file }) => file);
  focusComposer();
  const saved = await attach(key, files.map(arrivalOf), (tokens) => {
    const left = [...tokens];
    return items
      .map(({ isDirectory, path }) => (isDirectory ? directoryToken(path ?? '') : left.shift()))
      .filter(Boolean)
      .join(' ');
  });
  if (saved.length > 0) say('chat.filesAttached', { count: saved.length });
}
