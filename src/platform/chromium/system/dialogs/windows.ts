/*
 * Shows the dialogs of Windows through PowerShell scripts that read their options from $data and
 * print the chosen paths as JSON. Files go through the Windows Forms dialogs, folders through a
 * COM dialog declared in C# inside the script, and choose turns either output into a list of
 * strings. A cancelled dialog gives an empty list, while undefined means that no dialog here fits
 * the request. There is no ask, which the interface leaves optional. A separate error box takes
 * just a message.
 */
import { APP_NAME } from '#shared/app';
import { powershell } from '../powershell.ts';
import type { NativeDialogs } from './native.ts';
import { splitStart } from './start.ts';

/** A window of ours in front: without one the dialog would open behind the others. */
const FRONT = `
Add-Type -AssemblyName System.Windows.Forms
$front = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false }
function Answer($paths) { [Console]::Out.Write((ConvertTo-Json @($paths) -Compress)) }
`;

/**
 * One script serves both file dialogs, since they share these properties and both have FileNames.
 * Multiselect is the exception: the save dialog has no such property, so it is set for opening
 * alone. A cancel still prints an empty JSON array, because empty output would make JSON.parse
 * throw in choose.
 */
const FILE_SCRIPT = `${FRONT}
$type = if ($data.isSaving) { 'SaveFileDialog' } else { 'OpenFileDialog' }
$dialog = New-Object "System.Windows.Forms.$type"
if ($data.title) { $dialog.Title = $data.title }
$dialog.InitialDirectory = $data.folder
$dialog.FileName = $data.name
$dialog.Filter = $data.filter
$dialog.DereferenceLinks = -not $data.keepLinks
if (-not $data.isSaving) { $dialog.Multiselect = [bool]$data.multiple }
if ($dialog.ShowDialog($front) -eq 'OK') { Answer $dialog.FileNames } else { Answer @() }`;

/** The folder dialog of today's Windows; the one that scripts get is from another age. */
const FOLDER_SCRIPT = `${FRONT}
Add-Type -TypeDefinition @'
using System;
using System.Collections.Generic;
using System.Runtime.InteropServices;

public static class FolderDialog {
  [ComImport, Guid("dc1c5a9c-e88a-4dde-a5a1-60f82a20aef7")]
  class Dialog { }

  [ComImport, Guid("d57c7288-d4ad-4768-be02-9d969532d960")]
  [InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IDialog {
    [PreserveSig] int Show(IntPtr owner);
    void SetFileTypes(uint count, IntPtr types);
    void SetFileTypeIndex(uint index);
    void GetFileTypeIndex(out uint index);
    void Advise(IntPtr events, out uint cookie);
    void Unadvise(uint cookie);
    void SetOptions(uint options);
    void GetOptions(out uint options);
    void SetDefaultFolder(IItem folder);
    void SetFolder(IItem folder);
    void GetFolder(out IItem folder);
    void GetCurrentSelection(out IItem item);
    void SetFileName([MarshalAs(UnmanagedType.LPWStr)] string name);
    void GetFileName([MarshalAs(UnmanagedType.LPWStr)] out string name);
    void SetTitle([MarshalAs(UnmanagedType.LPWStr)] string title);
    void SetOkButtonLabel([MarshalAs(UnmanagedType.LPWStr)] string label);
    void SetFileNameLabel([MarshalAs(UnmanagedType.LPWStr)] string label);
    void GetResult(out IItem item);
    void AddPlace(IItem item, int place);
    void SetDefaultExtension([MarshalAs(UnmanagedType.LPWStr)] string extension);
    void Close(int result);
    void SetClientGuid(ref Guid id);
    void ClearClientData();
    void SetFilter(IntPtr filter);
    void GetResults(out IItems items);
  }

  [ComImport, Guid("43826d1e-e718-42ee-bc55-a1e261c37bfe")]
  [InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IItem {
    void BindToHandler(IntPtr context, ref Guid handler, ref Guid type, out IntPtr result);
    void GetParent(out IItem parent);
    void GetDisplayName(uint form, [MarshalAs(UnmanagedType.LPWStr)] out string name);
  }

  [ComImport, Guid("b63ea76d-1f85-456f-a19c-48159efa858b")]
  [InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface IItems {
    void BindToHandler(IntPtr context, ref Guid handler, ref Guid type, out IntPtr result);
    void GetPropertyStore(int flags, ref Guid type, out IntPtr result);
    void GetPropertyDescriptionList(IntPtr key, ref Guid type, out IntPtr result);
    void GetAttributes(int flags, uint mask, out uint attributes);
    void GetCount(out uint count);
    void GetItemAt(uint index, out IItem item);
  }

  [DllImport("shell32.dll", CharSet = CharSet.Unicode, PreserveSig = false)]
  static extern void SHCreateItemFromParsingName(
    string path, IntPtr context, ref Guid type, out IItem item);

  public static string[] Choose(IntPtr owner, string title, string start, bool multiple) {
    IDialog dialog = (IDialog)new Dialog();
    // Folders, of the file system, that exist; and perhaps several.
    dialog.SetOptions(0x20u | 0x40u | 0x800u | (multiple ? 0x200u : 0u));
    if (!String.IsNullOrEmpty(title)) dialog.SetTitle(title);
    Guid type = typeof(IItem).GUID;
    IItem folder;
    SHCreateItemFromParsingName(start, IntPtr.Zero, ref type, out folder);
    dialog.SetFolder(folder);
    List<string> paths = new List<string>();
    if (dialog.Show(owner) != 0) return paths.ToArray();
    IItems items;
    dialog.GetResults(out items);
    uint count;
    items.GetCount(out count);
    for (uint at = 0; at < count; at++) {
      IItem item;
      string path;
      items.GetItemAt(at, out item);
      item.GetDisplayName(0x80058000u, out path);
      paths.Add(path);
    }
    return paths.ToArray();
  }
}
'@
Answer ([FolderDialog]::Choose($front.Handle, $data.title, $data.folder, [bool]$data.multiple))`;

async function choose(script: string, options: object): Promise<string[]> {
  const answer: unknown = JSON.parse(await powershell(script, options));
  // A lone path may arrive as a bare string instead of an array. Wrapping and flattening bring
  // both to one form: "C:\a" and ["C:\a"] each give one path, and [] stays empty. Whatever is not
  // a string, such as null, is dropped.
  return [answer].flat().filter((path) => typeof path === 'string');
}

/** "Pictures|*.png;*.jpg"; the bar parts one from the next. */
function filterText(filters: { name: string; extensions: string[] }[]): string {
  // Pairs of name and patterns are joined into one flat text: Pictures with png and jpg, then All
  // with *, gives "Pictures|*.png;*.jpg|All|*.*". Without filters the text is empty, which the
  // dialog takes as no filter.
  return filters
    .map(({ name, extensions }) => {
      const patterns = extensions.map((extension) => `*.${extension}`).join(';');
      // A bar inside a name would shift the pairs after it, so "A|B" is shown as "A B".
      return `${name.replaceAll('|', ' ')}|${patterns}`;
    })
    .join('|');
}

/**
 * Here $data is the message itself, not an object with options. The application's name is placed
 * in a single-quoted PowerShell string as it stands, so it must not contain an apostrophe.
 */
const MESSAGE_SCRIPT = `${FRONT}
[void][System.Windows.Forms.MessageBox]::Show(
  $front,
  [string]$data,
  '${APP_NAME}',
  [System.Windows.Forms.MessageBoxButtons]::OK,
  [System.Windows.Forms.MessageBoxIcon]::Error)`;

/** Shows a message until the user has read it. */
export const showMessage = (message: string) => powershell(MESSAGE_SCRIPT, message);

export const windowsDialogs: NativeDialogs = {
  async open({ defaultPath, filters = [], ...options }) {
    // Neither script can offer files and folders in one window, so the caller is told to show its
    // own. This comes before any look at the disk.
    if (options.choose === 'file-or-folder') return undefined;
    // The folder must exist: the folder script turns it into a shell item, and that call raises an
    // error for a path that is not there. splitStart falls back to the home folder when neither
    // the path nor its parent is a folder.
    const start = await splitStart(defaultPath);
    // Of the start, the folder script reads the folder alone; the name and the filters have no use
    // there.
    if (options.choose === 'folder') return choose(FOLDER_SCRIPT, { ...options, ...start });
    return choose(FILE_SCRIPT, { ...options, ...start, filter: filterText(filters) });
  },
  async save({ title, defaultPath }) {
    const start = await splitStart(defaultPath);
    // The script reads $data.filter for both dialogs, so saving passes an empty one. The start
    // supplies the folder and the proposed file name.
    return choose(FILE_SCRIPT, { title, isSaving: true, filter: '', ...start });
  },
};
