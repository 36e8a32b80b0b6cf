/*
 * Puts questions and file choices to the user. Each request goes to the system's dialog first, and
 * an undefined answer, be it for a missing dialog or a failed one, leads on to a panel drawn by
 * the layer. File panels read the disk through `folderServices`. The texts, the recent folders and
 * the emitter that calls question panels forward live in the closure of `createDialogs`, so all
 * requests of one instance share them.
 */
import { dirname } from 'node:path';
import type {
  Dialogs,
  FileDialogTexts,
  MessageBoxOptions,
  OpenDialogOptions,
  ShellWindow,
} from '#platform';
import { Emitter } from '../../../support/emitter.ts';
import { tellWithoutBrowser } from '../../without-browser.ts';
import type { ShowPanel } from '../panels/index.ts';
import { folderServices } from './folders.ts';
import { linuxDialogs } from './linux.ts';
import { macDialogs } from './mac.ts';
import type { NativeDialogs, SaveOptions } from './native.ts';
import { splitStart } from './start.ts';
import { windowsDialogs } from './windows.ts';

const ENGLISH: FileDialogTexts = {
  folder: 'Folder',
  parentFolder: 'Parent folder',
  newFolder: 'New folder',
  fileName: 'File name',
  files: 'Files',
  filter: 'Files to show',
  allFiles: 'All files',
  cancel: 'Cancel',
  open: 'Open',
  chooseFolder: 'Choose folder',
  save: 'Save',
  replace: 'Replace',
  exists: 'A file of that name is there already.',
  empty: 'Nothing to choose in this folder.',
  isMissing: 'There is nothing of that name.',
  isNoFolder: 'This is not a folder.',
  isForbidden: 'You may not look into this folder.',
  isUnreadable: 'This folder cannot be shown.',
};

const QUESTION_SIZE = { width: 440, height: 180 };
const MAX_RECENT = 8;
const PICKER_SIZE = { width: 720, height: 500 };

function systemDialogs(options?: OpenDialogOptions): NativeDialogs | undefined {
  if (process.platform === 'darwin') return macDialogs;
  return process.platform === 'win32' ? windowsDialogs : linuxDialogs(options);
}

/** Waits for the system's dialog; nothing when there is no such dialog, or it failed. */
async function fromSystem<Answer>(ask: Promise<Answer | undefined> | undefined) {
  // Awaiting undefined gives undefined, so a missing dialog and a failed one look alike to the
  // callers, which then use `??` to fall back.
  try {
    return await ask;
  } catch {
    return undefined;
  }
}

/**
 * Files are chosen in the system's own dialogs, which know the user's places. Questions are drawn
 * by the layer unless the system can put them exactly: with these buttons, in this order, with this
 * one for Enter and that one for Escape. Where there is no system dialog, the layer has its own.
 */
export function createDialogs(ports: {
  showPanel: ShowPanel;
  applicationName(): string;
  /** Without a display only a browser can show anything. */
  hasSystemDialogs: boolean;
}): Omit<Dialogs, 'setLook'> {
  // Only `open` passes its options: on Linux they can rule out a dialog program that cannot choose
  // what is asked, such as files and folders together.
  const native = (options?: OpenDialogOptions) =>
    ports.hasSystemDialogs ? systemDialogs(options) : undefined;

  // One emitter for all questions: `bringForward` reaches every question panel that listens to it,
  // but file panels are not given it.
  const calls = new Emitter();

  const ask = async (options: MessageBoxOptions, owner?: ShellWindow): Promise<number> => {
    const { type, title, message, detail = '', buttons, defaultId = 0 } = options;
    const cancelId = options.cancelId ?? 0;
    // If the panel cannot be shown, the question is still put by `tellWithoutBrowser`, with the
    // same buttons, and its answer is checked in the same way below.
    const chosen = await ports
      .showPanel({
        title: title || ports.applicationName(),
        size: QUESTION_SIZE,
        owner,
        calls: calls.event,
        content: { kind: 'question', type, message, detail, buttons, defaultId, cancelId },
      })
      .catch(() => tellWithoutBrowser(`${message}\n\n${detail}`, buttons));
    // Anything but the index of an existing button counts as cancelling. With two buttons and a
    // `cancelId` of 1, an answer of 5 or undefined becomes 1.
    return typeof chosen === 'number' && buttons[chosen] !== undefined ? chosen : cancelId;
  };

  let texts = ENGLISH;
  let recent: string[] = [];

  const nameOf = (purpose: 'open' | 'save', choose: OpenDialogOptions['choose']) => {
    if (purpose === 'save') return texts.save;
    return choose === 'folder' ? texts.chooseFolder : texts.open;
  };

  const pick = async (
    purpose: 'open' | 'save',
    options: SaveOptions & Partial<OpenDialogOptions>,
    owner?: ShellWindow,
  ): Promise<string[]> => {
    const { choose = 'file', createFolder, multiple, showHidden, filters = [] } = options;
    // Unlike a question, this has no further fallback: a panel that fails rejects the whole
    // request. Without a `defaultPath` it starts in the folder used last, and new folders may be
    // made by default only when saving.
    const paths = await ports.showPanel({
      title: options.title || nameOf(purpose, choose),
      size: PICKER_SIZE,
      owner,
      services: folderServices,
      content: {
        kind: 'files',
        texts,
        purpose,
        canChooseFiles: choose !== 'folder',
        canChooseFolders: choose !== 'file',
        isMultiple: multiple ?? false,
        canMakeFolder: createFolder ?? purpose === 'save',
        showsHidden: showHidden ?? false,
        filters,
        recent,
        ...(await splitStart(options.defaultPath ?? recent[0])),
      },
    });
    // A panel that ends without a list of paths counts as nothing chosen.
    const chosen = Array.isArray(paths) ? paths.filter((path) => typeof path === 'string') : [];
    // A Set keeps the first place of a duplicate, so folders just used move to the front: choosing
    // "/a/x" with "/b", "/a" remembered gives "/a", "/b". Choices made in the system's dialogs are
    // not recorded here.
    recent = [...new Set([...chosen.map((path) => dirname(path)), ...recent])].slice(0, MAX_RECENT);
    return chosen;
  };

  return {
    setTexts(given) {
      texts = given;
    },
    async messageBox(options, owner) {
      // `??` and not `||`, since 0 is a valid answer: the first button. Dialogs without an `ask`,
      // like those for Linux, go straight to the panel.
      return (await fromSystem(native()?.ask?.(options))) ?? ask(options, owner);
    },
    bringForward: () => calls.emit(),
    async open(options, owner) {
      const paths = await fromSystem(native(options)?.open(options));
      // An empty list is an answer too: the user cancelled, and no second dialog may open after
      // that.
      return { paths: paths ?? (await pick('open', options, owner)) };
    },
    async save(options, owner) {
      const paths = await fromSystem(native()?.save(options));
      // After cancelling, the list is empty and its first element undefined, which tells the
      // caller that there is no path to save to.
      return (paths ?? (await pick('save', options, owner)))[0];
    },
  };
}
