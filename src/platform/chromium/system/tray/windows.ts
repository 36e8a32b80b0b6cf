/*
 * Runs a notification-area icon as a PowerShell script and wraps it as a tray icon. The script
 * reports clicks, pointer entry and chosen menu entries through Send, and Receive applies
 * whichever of icon, tool tip and menu a message carries, leaving the rest as it was.
 */
import type { ShellImage, TrayIcon } from '#platform';
import { residentPowershell } from '../resident-script.ts';
import { residentTray } from './resident-tray.ts';

/**
 * Each mouse move renews the time in entered, so only a move after more than two seconds without
 * one counts as an entry: moves at 0, 1.5 and 3 seconds send a single event. Menu items with
 * children send nothing when clicked.
 */
const SCRIPT = `
$icon = New-Object System.Windows.Forms.NotifyIcon
$icon.add_MouseClick({
  if ($_.Button -eq 'Left') { Send @{ event = 'click' } } else { Send @{ event = 'rightClick' } }
})
$icon.add_MouseDoubleClick({ if ($_.Button -eq 'Left') { Send @{ event = 'doubleClick' } } })
$script:entered = [DateTime]::MinValue
$icon.add_MouseMove({
  if (([DateTime]::Now - $script:entered).TotalSeconds -gt 2) { Send @{ event = 'enter' } }
  $script:entered = [DateTime]::Now
})
function Add-Items($menu, $nodes) {
  foreach ($node in $nodes) {
    if ($node.kind -eq 'separator') {
      [void]$menu.Add((New-Object System.Windows.Forms.ToolStripSeparator))
      continue
    }
    $item = New-Object System.Windows.Forms.ToolStripMenuItem $node.text
    $item.Enabled = $node.isEnabled
    $item.Checked = $node.isChecked
    $item.Tag = $node.id
    $item.add_Click({ if ($this.DropDownItems.Count -eq 0) { Send @{ chosen = $this.Tag } } })
    [void]$menu.Add($item)
    Add-Items $item.DropDownItems $node.children
  }
}
function Receive($message) {
  if ($message.icon) {
    $bytes = New-Object System.IO.MemoryStream (, [Convert]::FromBase64String($message.icon))
    $bitmap = New-Object System.Drawing.Bitmap $bytes
    $icon.Icon = [System.Drawing.Icon]::FromHandle($bitmap.GetHicon())
    $icon.Visible = $true
  }
  # The system shows 63 characters and refuses more.
  if ($null -ne $message.toolTip) { $icon.Text = $message.toolTip }
  if ($null -ne $message.menu) {
    $menu = New-Object System.Windows.Forms.ContextMenuStrip
    Add-Items $menu.Items $message.menu
    $icon.ContextMenuStrip = $menu
  }
}`;

/** An icon in the notification area of Windows. */
export function createWindowsTray(image: ShellImage): TrayIcon {
  // The 63 matches the tool tip limit noted in the script, which assigns the text uncut.
  return residentTray(residentPowershell(SCRIPT), image, 63);
}
