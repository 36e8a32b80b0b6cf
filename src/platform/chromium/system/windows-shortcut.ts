import type { SystemShell } from '#platform';
import { powershellSync } from './powershell.ts';

/** The script host writes the link; only the property store of the file takes the model id. */
const SCRIPT = `
$link = (New-Object -ComObject WScript.Shell).CreateShortcut($data.path)
$link.TargetPath = $data.target
if ($data.workingFolder) { $link.WorkingDirectory = $data.workingFolder }
if ($data.iconPath) { $link.IconLocation = "$($data.iconPath),$([int]$data.iconIndex)" }
$link.Save()
if ($data.appUserModelId) {
  Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;

public static class ShortcutId {
  [StructLayout(LayoutKind.Sequential, Pack = 4)]
  struct Key { public Guid Format; public uint Id; }

  [StructLayout(LayoutKind.Sequential)]
  struct Value { public ushort Type; public ushort A, B, C; public IntPtr Text; public IntPtr Rest; }

  [ComImport, Guid("886d8eeb-8cf2-4446-8d02-cdba1dbdcf99")]
  [InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface Store {
    void GetCount(out uint count);
    void GetAt(uint index, out Key key);
    void GetValue(ref Key key, out Value value);
    void SetValue(ref Key key, ref Value value);
    void Commit();
  }

  [DllImport("shell32.dll", CharSet = CharSet.Unicode, PreserveSig = false)]
  static extern void SHGetPropertyStoreFromParsingName(
    string path, IntPtr context, int flags, ref Guid type, out Store store);

  public static void Set(string path, string id) {
    Guid type = typeof(Store).GUID;
    Store store;
    SHGetPropertyStoreFromParsingName(path, IntPtr.Zero, 2, ref type, out store);
    Key key = new Key { Format = new Guid("9f4c2855-9f79-4b39-a8d0-e1d42de1d5f3"), Id = 5 };
    Value value = new Value { Type = 31, Text = Marshal.StringToCoTaskMemUni(id) };
    try { store.SetValue(ref key, ref value); store.Commit(); }
    finally { Marshal.FreeCoTaskMem(value.Text); Marshal.ReleaseComObject(store); }
  }
}
'@
  [ShortcutId]::Set($data.path, $data.appUserModelId)
}`;

/** Writes a link file of Windows. */
export const writeShortcut: SystemShell['writeShortcut'] = (path, shortcut) =>
  powershellSync(SCRIPT, { path, ...shortcut });
