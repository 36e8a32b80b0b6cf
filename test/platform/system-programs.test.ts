/*
 * Puts fake programs in the place of those of the system and checks what they are given and what
 * is made of their exit codes and output. A test first picks a platform with `on`, then adds the
 * programs that shall exist there, makes its calls, and reads from `programs.runs()` what was
 * started, in order. `on` replaces the shared `programs`, so programs have to be added after it.
 * `afterEach` restores them and the environment.
 */
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { fakePrograms } from '#test/fake-programs';
import { createClipboard } from '../../src/platform/chromium/system/clipboard.ts';
import { createDialogs } from '../../src/platform/chromium/system/dialogs/index.ts';
import { createSystemShell } from '../../src/platform/chromium/system/system-shell.ts';
import { tellWithoutBrowser } from '../../src/platform/chromium/without-browser.ts';

/**
 * Each text would break out of a different kind of quoting: shell quotes, substitution, an option
 * with further lines, and a PowerShell here-string, which ends at a line that begins with `'@`.
 * The last has characters beyond ASCII and a line separator.
 */
const HOSTILE = [
  `'; rm -rf ~ #`,
  '$(id) `id` "quoted" %PATH% $x',
  '--title=other\n-e\nevil',
  "'@\nStop-Computer\n@'",
  '日本 \u2028 \\ | & < >',
];

let programs: ReturnType<typeof fakePrograms>;
const on = (platform: NodeJS.Platform) => {
  programs = fakePrograms(platform);
};
afterEach(() => {
  programs.restore();
  vi.unstubAllEnvs();
});
/**
 * Made anew at each call, and so after `on` has set the platform.
 */
const shell = () => createSystemShell(() => undefined);

describe('text from elsewhere is data, never part of a command', () => {
  it('on Windows, where it goes to the input of a script that is always the same', async () => {
    on('win32');
    // The output is JSON, where a backslash is written twice: the program prints two and the path
    // has one.
    programs.add('powershell.exe', { output: '["C:\\\\chosen"]' });
    const dialogs = createDialogs({
      showPanel: async () => undefined,
      applicationName: () => '',
      hasSystemDialogs: true,
    });
    const clipboard = createClipboard({ getDisplay: () => undefined, isHeadless: false });
    for (const text of HOSTILE) {
      await shell().openExternal(text);
      await clipboard.writeText(text);
      await tellWithoutBrowser(text, ['Close']);
      expect(await dialogs.open({ choose: 'folder', title: text })).toEqual({
        paths: ['C:\\chosen'],
      });
    }
    const runs = programs.runs();
    expect(runs).toHaveLength(4 * HOSTILE.length);
    // Four different command lines for twenty runs: one for each kind of call, whatever the text
    // is.
    expect(new Set(runs.map(({ args }) => args.join(' ')))).toHaveProperty('size', 4);
    runs.forEach(({ input }, at) => {
      const data = JSON.parse(input);
      // Some inputs are the bare text, others an object with a title. Four runs belong to each
      // text, so runs 0 to 3 carry the first, and run 5 gives floor(5 / 4) = 1, the second.
      expect(data.title ?? data).toBe(HOSTILE[Math.floor(at / 4)]);
    });
  });

  it('on macOS, where it is the argument of a script that is always the same', async () => {
    on('darwin');
    programs.add('osascript', { output: '["/chosen"]\n' });
    const dialogs = createDialogs({
      showPanel: async () => undefined,
      applicationName: () => '',
      hasSystemDialogs: true,
    });
    for (const title of HOSTILE) expect(await dialogs.save({ title })).toBe('/chosen');
    const runs = programs.runs().map(({ args }) => args);
    // Just the last argument carries the text, as JSON. The ones before it are compared below and
    // must be the same in all runs.
    expect(runs.map((args) => JSON.parse(args.at(-1) ?? '').title)).toEqual(HOSTILE);
    expect(new Set(runs.map((args) => args.slice(0, -1).join('\0')))).toHaveProperty('size', 1);
  });

  it('on Linux, where it is one argument that cannot be an option', async () => {
    on('linux');
    vi.stubEnv('DISPLAY', ':0');
    programs.add('zenity', { output: '/tmp/a|b\n//c//' });
    const dialogs = createDialogs({
      showPanel: async () => undefined,
      applicationName: () => '',
      hasSystemDialogs: true,
    });
    for (const title of HOSTILE) await dialogs.save({ title, defaultPath: `/tmp/${title}` });
    programs.runs().forEach(({ args }, at) => {
      // The count stays at five for all texts, so neither blanks nor line breaks split an
      // argument. A text that begins with `--title=` itself simply follows the real `--title=` in
      // the same argument.
      expect(args).toHaveLength(5);
      expect(args).toContain(`--title=${HOSTILE[at]}`);
    });
  });
});

describe('the dialog programs of Linux', () => {
  // The path is one that no fake program prints, so a result shows whether the panel was used
  // instead.
  const showPanel = vi.fn(async () => ['/from/the/layer']);
  // Made once, before `beforeEach` has run, so the tests rely on the desktop and its programs
  // being looked up when a dialog opens.
  const dialogs = createDialogs({
    showPanel,
    applicationName: () => 'Tessary',
    hasSystemDialogs: true,
  });
  const open = () => dialogs.open({ choose: 'file', multiple: true });
  beforeEach(() => {
    on('linux');
    vi.stubEnv('DISPLAY', ':0');
    vi.stubEnv('XDG_CURRENT_DESKTOP', 'GNOME');
    showPanel.mockClear();
  });

  // In the zenity row two slashes part the paths and the third begins the next one, so `|` and
  // line breaks may be part of a name. In the kdialog row a new path begins where a slash follows
  // a line break. Code 1 means that the user cancelled and gives an empty list. Code 255 or an
  // unknown program leads to the panel.
  it.each([
    ['zenity', 0, '/a|b///c\nd///e f\n', ['/a|b', '/c\nd', '/e f']],
    ['kdialog', 0, '/a b\n/c\nd\n', ['/a b', '/c\nd']],
    ['zenity', 1, '', []],
    ['zenity', 255, 'no display', ['/from/the/layer']],
    ['another', 0, '/x', ['/from/the/layer']],
  ])('%s ends with %i and %j', async (program, code, output, paths) => {
    programs.add(program, { code, output });
    expect(await open()).toEqual({ paths });
    expect(showPanel).toHaveBeenCalledTimes(paths[0] === '/from/the/layer' ? 1 : 0);
  });

  it('prefers the program of the desktop that runs', async () => {
    vi.stubEnv('XDG_CURRENT_DESKTOP', 'KDE');
    programs.add('zenity', { output: '/zenity' });
    programs.add('kdialog', { output: '/kdialog' });
    // Both programs are there, so the desktop's name alone decides.
    expect(await open()).toEqual({ paths: ['/kdialog'] });
    // This dialog can't choose several folders.
    expect(await dialogs.open({ choose: 'folder', multiple: true })).toEqual({
      paths: ['/zenity'],
    });
  });
});

it('has a browser that is too old say so itself, in any script', async () => {
  on('linux');
  vi.stubEnv('TESSARY_BROWSER', '');
  programs.add('xmessage');
  // With code 0 the browser has shown the message and nothing else is started. With code 1 the
  // next program gets its turn, which makes three runs in all.
  for (const code of [0, 1]) {
    programs.add('chromium', { code });
    await tellWithoutBrowser('오래된 <b>', ['Close']);
  }
  const runs = programs.runs();
  expect(runs.map(({ program }) => program)).toEqual(['chromium', 'chromium', 'xmessage']);
  // The page travels inside the address, percent-encoded. Decoded, it shows the markup of the
  // message escaped, so it appears as text.
  expect(decodeURIComponent(runs[0]?.args.at(-1) ?? '')).toContain('오래된 &lt;b&gt;');
});

describe('opening things outside', () => {
  it('tells what went wrong, and nothing when it went well', async () => {
    on('linux');
    const file = import.meta.filename;
    await expect(shell().openExternal('https://example.com/')).rejects.toThrow(
      'xdg-open is unavailable',
    );
    // `openExternal` rejects on failure, but `openPath` resolves with the reason, and with an
    // empty string when it went well.
    expect(await shell().openPath(file)).toMatch('xdg-open is unavailable');
    programs.add('xdg-open');
    expect(await shell().openPath(file)).toBe('');
    expect(await shell().openPath('/no/such/file')).toMatch('no such file');
    programs.add('xdg-open', { code: 3 });
    await expect(shell().openExternal('https://example.com/')).rejects.toThrow('failed (3)');
    // Two runs, not more: the missing file was noticed without starting a program, and nothing
    // could run while there was none.
    expect(programs.runs().map(({ args }) => args)).toEqual([[file], ['https://example.com/']]);
  });

  it('shows a file through the file manager when it listens on the bus', async () => {
    on('linux');
    const call = vi.fn(async () => []);
    const bus = { offers: () => true, call };
    createSystemShell(() => bus as never).showItemInFolder('/tmp/a #1.txt');
    // `ass` is a D-Bus signature: a list of strings, then a string. The path goes as a file
    // address, in which the blank and the `#` are encoded; a bare `#` would cut the name short.
    expect(call).toHaveBeenCalledWith(expect.anything(), 'ShowItems', 'ass', [
      [pathToFileURL('/tmp/a #1.txt').href],
      '',
    ]);
  });
});
