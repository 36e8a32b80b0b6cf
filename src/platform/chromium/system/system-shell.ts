import { access } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { SystemShell } from '#platform';
import { messageOf } from '#shared/errors';
import type { DesktopBus } from './bus.ts';
import { osascript } from './osascript.ts';
import { powershell } from './powershell.ts';
import { launch } from './programs.ts';
import { moveToTrash } from './trash.ts';
import { writeShortcut } from './windows-shortcut.ts';

const MAC_TRASH = `
ObjC.import('Foundation');
function run([json]) {
  const error = $();
  const url = $.NSURL.fileURLWithPath(JSON.parse(json));
  const done = $.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(url, null, error);
  if (!done) throw new Error(ObjC.unwrap(error.localizedDescription));
}`;

/** On drives without a recycle bin, the system would delete for good, and say nothing. */
const WINDOWS_TRASH = `
$root = [System.IO.Path]::GetPathRoot($data)
if ($root.StartsWith('\\\\') -or ([System.IO.DriveInfo]$root).DriveType -ne 'Fixed') {
  throw "There is no recycle bin on $root"
}
Add-Type -AssemblyName Microsoft.VisualBasic
$system = [Microsoft.VisualBasic.FileIO.FileSystem]
if ([System.IO.Directory]::Exists($data)) {
  $system::DeleteDirectory($data, 'OnlyErrorDialogs', 'SendToRecycleBin')
} else {
  $system::DeleteFile($data, 'OnlyErrorDialogs', 'SendToRecycleBin')
}`;

/** An address and a path alike: the system chooses the program. */
const WINDOWS_OPEN = `
$start = New-Object System.Diagnostics.ProcessStartInfo $data
$start.UseShellExecute = $true
[void][System.Diagnostics.Process]::Start($start)`;

/** A path of Windows holds no quotation mark. */
const WINDOWS_REVEAL = `
Start-Process explorer.exe -ArgumentList ('/select,"' + $data + '"')`;

const FILE_MANAGER = {
  service: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  interface: 'org.freedesktop.FileManager1',
};

async function open(target: string): Promise<void> {
  if (process.platform === 'darwin') await launch('open', [target]);
  else if (process.platform === 'win32') await powershell(WINDOWS_OPEN, target);
  else await launch('xdg-open', [target]);
}

export function createSystemShell(getBus: () => DesktopBus | undefined): SystemShell {
  const reveal = async (path: string): Promise<void> => {
    const bus = getBus();
    if (process.platform === 'darwin') await launch('open', ['-R', path]);
    else if (process.platform === 'win32') await powershell(WINDOWS_REVEAL, path);
    else if (bus?.offers(FILE_MANAGER.service)) {
      await bus.call(FILE_MANAGER, 'ShowItems', 'ass', [[pathToFileURL(path).href], '']);
    } else await open(dirname(path));
  };

  return {
    openExternal: open,
    async openPath(path) {
      try {
        await access(path);
        await open(resolve(path));
        return '';
      } catch (error) {
        return messageOf(error) || 'The file could not be opened.';
      }
    },
    showItemInFolder: (path) => reveal(resolve(path)),
    async trashItem(path) {
      const item = resolve(path);
      if (process.platform === 'darwin') await osascript(MAC_TRASH, item);
      else if (process.platform === 'win32') await powershell(WINDOWS_TRASH, item);
      else await moveToTrash(item);
    },
    writeShortcut: (path, shortcut) =>
      process.platform === 'win32' && writeShortcut(path, shortcut),
  };
}
