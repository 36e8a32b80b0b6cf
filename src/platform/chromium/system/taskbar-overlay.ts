import type { ShellImage } from '#platform';
import { powershell } from './powershell.ts';

/** The taskbar knows windows by handle, and browsers don't tell it: so it is found by process and title. */
const SCRIPT = `
Add-Type -AssemblyName System.Drawing
Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;
using System.Text;
public static class TessaryTaskbar {
  [ComImport, Guid("ea1afb91-9e28-4b86-90e9-9e9f8a5eefaf")]
  [InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
  interface ITaskbarList3 {
    void HrInit();
    void AddTab(IntPtr window);
    void DeleteTab(IntPtr window);
    void ActivateTab(IntPtr window);
    void SetActiveAlt(IntPtr window);
    void MarkFullscreenWindow(IntPtr window, [MarshalAs(UnmanagedType.Bool)] bool full);
    void SetProgressValue(IntPtr window, ulong done, ulong total);
    void SetProgressState(IntPtr window, int state);
    void RegisterTab(IntPtr tab, IntPtr window);
    void UnregisterTab(IntPtr tab);
    void SetTabOrder(IntPtr tab, IntPtr before);
    void SetTabActive(IntPtr tab, IntPtr window, uint reserved);
    void ThumbBarAddButtons(IntPtr window, uint count, IntPtr buttons);
    void ThumbBarUpdateButtons(IntPtr window, uint count, IntPtr buttons);
    void ThumbBarSetImageList(IntPtr window, IntPtr images);
    void SetOverlayIcon(IntPtr window, IntPtr icon, [MarshalAs(UnmanagedType.LPWStr)] string text);
  }
  [ComImport, Guid("56fdf344-fd6d-11d0-958a-006097c9a090")]
  [ClassInterface(ClassInterfaceType.None)]
  class TaskbarList {}
  delegate bool Visit(IntPtr window, IntPtr parameter);
  [DllImport("user32.dll")] static extern bool EnumWindows(Visit visit, IntPtr parameter);
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint id);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)]
  static extern int GetWindowText(IntPtr window, StringBuilder text, int length);
  public static void Set(uint process, string title, IntPtr icon, string text) {
    ITaskbarList3 taskbar = (ITaskbarList3)new TaskbarList();
    taskbar.HrInit();
    EnumWindows(delegate(IntPtr window, IntPtr parameter) {
      uint owner;
      GetWindowThreadProcessId(window, out owner);
      StringBuilder found = new StringBuilder(256);
      GetWindowText(window, found, found.Capacity);
      if (owner == process && found.ToString() == title) taskbar.SetOverlayIcon(window, icon, text);
      return true;
    }, IntPtr.Zero);
  }
}
'@
$icon = [IntPtr]::Zero
if ($data.icon) {
  $bytes = [Convert]::FromBase64String($data.icon)
  $icon = (New-Object System.Drawing.Bitmap (New-Object System.IO.MemoryStream (,$bytes))).GetHicon()
}
[TessaryTaskbar]::Set($data.process, $data.title, $icon, $data.text)`;

/** Windows: puts a small picture on the taskbar button of a window, or takes it away. */
export async function setTaskbarOverlay(
  window: { process: number; title: string },
  image: ShellImage | null,
  text: string,
): Promise<void> {
  await powershell(SCRIPT, { ...window, icon: image?.toPng().toString('base64'), text });
}
