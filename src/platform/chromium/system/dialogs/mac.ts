/*
 * Shows the file panels and question window of macOS by running JavaScript through osascript, with
 * the options passed as JSON. Opening and saving share one script, told apart by isSaving, and
 * both answer a list of paths that is empty after a cancel. A start path first goes through
 * splitStart, so the panel begins in a folder that exists. A question answers the index of the
 * pressed button, or undefined when it has too many buttons for the system's window.
 */
import { osascript } from '../osascript.ts';
import type { NativeDialogs } from './native.ts';
import { splitStart } from './start.ts';

/** Both panels of the system; answers the chosen paths. */
const FILE_SCRIPT = `
ObjC.import('AppKit');
function run([json]) {
  const options = JSON.parse(json);
  $.NSApplication.sharedApplication.setActivationPolicy(1);
  $.NSApp.activateIgnoringOtherApps(true);
  const panel = options.isSaving ? $.NSSavePanel.savePanel : $.NSOpenPanel.openPanel;
  if (options.title) panel.message = $(options.title);
  panel.canCreateDirectories = options.isSaving || Boolean(options.createFolder);
  panel.showsHiddenFiles = Boolean(options.showHidden);
  if (options.folder) panel.directoryURL = $.NSURL.fileURLWithPath($(options.folder));
  if (options.isSaving) {
    if (options.name) panel.nameFieldStringValue = $(options.name);
  } else {
    panel.canChooseFiles = options.choose !== 'folder';
    panel.canChooseDirectories = options.choose !== 'file';
    panel.allowsMultipleSelection = Boolean(options.multiple);
    panel.resolvesAliases = !options.keepLinks;
    if (options.extensions.length > 0) panel.allowedFileTypes = $(options.extensions);
  }
  if (Number(panel.runModal) !== 1) return '[]';
  const urls = options.isSaving ? [panel.URL] : ObjC.unwrap(panel.URLs);
  return JSON.stringify(urls.map((url) => ObjC.unwrap(url.path)));
}`;

/**
 * The alert counts buttons from 1 and the callers from 0: with cancelId 1 the cancel button is
 * number 2, and Escape answers "1". The press comes back as a label and is looked up with indexOf,
 * so of two equal labels the first is answered.
 */
const QUESTION_SCRIPT = `
function run([json]) {
  const { title, message, buttons, type, defaultId, cancelId } = JSON.parse(json);
  const application = Application.currentApplication();
  application.includeStandardAdditions = true;
  application.activate();
  const options = {
    message,
    buttons,
    defaultButton: defaultId + 1,
    cancelButton: cancelId + 1,
    as: type === 'error' ? 'critical' : type === 'warning' ? 'warning' : 'informational',
  };
  try {
    return String(buttons.indexOf(application.displayAlert(title, options).buttonReturned));
  } catch (error) {
    // The cancel button, Escape: the system reports them as an error of this number.
    if (error.errorNumber === -128) return String(cancelId);
    throw error;
  }
}`;

/** The system's own question window has no room for more buttons. */
const MAX_BUTTONS = 3;

async function chooseFiles(options: object): Promise<string[]> {
  return JSON.parse(await osascript(FILE_SCRIPT, options));
}

export const macDialogs: NativeDialogs = {
  async open({ defaultPath, filters = [], ...options }) {
    // The proposed name is dropped here: the script sets a name in the save panel alone.
    const { folder } = await splitStart(defaultPath);
    const extensions = filters.flatMap((filter) => filter.extensions);
    // One "*" in any filter lifts the whole restriction: [png, jpg] beside [*] becomes an empty
    // list, for which the script leaves allowedFileTypes unset.
    const isOpen = extensions.includes('*');
    return chooseFiles({ ...options, folder, extensions: isOpen ? [] : extensions });
  },
  async save({ title, defaultPath }) {
    // An empty name, given when the start is itself a folder, leaves the panel's name field as it
    // is.
    return chooseFiles({ title, isSaving: true, ...(await splitStart(defaultPath)) });
  },
  async ask({ type, message, detail = '', buttons, defaultId = 0, cancelId = 0 }) {
    if (buttons.length > MAX_BUTTONS) return undefined;
    // The names shift by one: the message becomes the alert's title, and the detail the smaller
    // text below it.
    const question = { type, title: message, message: detail, buttons, defaultId, cancelId };
    return Number(await osascript(QUESTION_SCRIPT, question));
  },
};
