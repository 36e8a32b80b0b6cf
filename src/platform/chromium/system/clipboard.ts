/*
 * Reads and writes the clipboard as text, through PowerShell on Windows, small command line
 * programs on macOS and Wayland, and the X display link otherwise. The object handed out holds no
 * choice of its own: each call picks the way anew and passes the work on. A text kept in memory
 * stands in when there is no display or the application runs headless.
 */
import type { Clipboard } from '#platform';
import { powershell } from './powershell.ts';
import { hasProgram, run } from './programs.ts';
import type { XDisplayLink } from './x11/display.ts';

const WINDOWS = 'Add-Type -AssemblyName System.Windows.Forms\n';
/**
 * The text travels as JSON and `readText` parses it, so its quotes and line breaks arrive as they
 * were.
 */
const WINDOWS_READ = `${WINDOWS}[Console]::Out.Write((ConvertTo-Json ([string][System.Windows.Forms.Clipboard]::GetText())))`;
/**
 * SetText throws on an empty string, so that case goes to Clear; `clear` relies on it by writing
 * ''.
 */
const WINDOWS_WRITE = `${WINDOWS}
if ($data) { [System.Windows.Forms.Clipboard]::SetText($data) }
else { [System.Windows.Forms.Clipboard]::Clear() }`;

/** Programs that read a text from their input, or write it out. */
async function pipe(program: string, args: string[], input?: string): Promise<string> {
  // Without a language, pbcopy and pbpaste take text for something older than Unicode.
  const env = { ...process.env, LC_CTYPE: 'UTF-8' };
  return (await run(program, args, { input, env })).stdout;
}

const WINDOWS_CLIPBOARD: Clipboard = {
  readText: async () => JSON.parse(await powershell(WINDOWS_READ, null)),
  async writeText(text) {
    await powershell(WINDOWS_WRITE, text);
  },
  clear: () => WINDOWS_CLIPBOARD.writeText(''),
};

const MAC_CLIPBOARD: Clipboard = {
  readText: () => pipe('pbpaste', []),
  async writeText(text) {
    await pipe('pbcopy', [], text);
  },
  clear: () => MAC_CLIPBOARD.writeText(''),
};

const WAYLAND_CLIPBOARD: Clipboard = {
  // Without `--no-newline`, wl-paste would add a line break that was never copied.
  readText: () => pipe('wl-paste', ['--no-newline', '--type', 'text']),
  async writeText(text) {
    await pipe('wl-copy', ['--type', 'text/plain;charset=utf-8'], text);
  },
  async clear() {
    await pipe('wl-copy', ['--clear']);
  },
};

/** Without a display there is nobody to share with: the application keeps the text to itself. */
function ownClipboard(): Clipboard {
  let own = '';
  return {
    readText: async () => own,
    async writeText(text) {
      own = text;
    },
    async clear() {
      own = '';
    },
  };
}

export function createClipboard(ports: {
  getDisplay(): XDisplayLink | undefined;
  isHeadless: boolean;
}): Clipboard {
  // Made once, outside `current`, so that a text written by one call is there for the next.
  const own = ownClipboard();
  const current = (): Clipboard => {
    if (ports.isHeadless) return own;
    if (process.platform === 'win32') return WINDOWS_CLIPBOARD;
    if (process.platform === 'darwin') return MAC_CLIPBOARD;
    // Where wl-copy is not installed, a Wayland desktop falls through to the X display below.
    if (process.env.WAYLAND_DISPLAY && hasProgram('wl-copy')) return WAYLAND_CLIPBOARD;
    const display = ports.getDisplay();
    if (!display) return own;
    return {
      readText: () => display.ask('readText'),
      writeText: (text) => display.ask('writeText', text),
      clear: () => display.ask('clearText'),
    };
  };
  return {
    readText: () => current().readText(),
    writeText: (text) => current().writeText(text),
    clear: () => current().clear(),
  };
}
