/*
 * Checks the requests that pages make of the application as a whole, together with the opening of
 * outside addresses and the list of fonts. Each test gets a new application and a new temporary
 * folder, and setUp() registers the handlers on them with a fake host behind. Tests then act as a
 * page through invoke or send, and look at the fake shell, the calls the host received or the
 * files on disk. The font tests need none of this: they pass in their own program runner or
 * listing function.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { AppUpdaterController } from '#main/updates';
import type { HostClient } from '#shared/host';
import { openApplication } from '#test/application';
import { createFakeHost } from '#test/fake-host';
import { createRequests } from '#test/requests';
import { createFontList, listInstalledFonts, type RunProgram } from './fonts.ts';
import { createSafeOpenExternal, registerAppIpc, registerDiagnosticsIpc } from './index.ts';

let application: ReturnType<typeof openApplication>;
let folder: string;
beforeEach(() => {
  application = openApplication();
  folder = mkdtempSync(join(tmpdir(), 'tessary-instructions-'));
});
afterEach(() => {
  application.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * These are functions because the folder gets its value in beforeEach; a constant would be worked
 * out while it is still undefined.
 */
const globalFile = () => join(folder, 'home', '.wexa', 'agent', 'AGENTS.md');
const project = (...path: string[]) => join(folder, 'project', ...path);

/**
 * With isHostThere false the handlers get null for the host, as when host-core is not running; the
 * fake is returned all the same.
 */
function setUp({ isHostThere = true } = {}) {
  const { shell, state, lifecycle, dataDir } = application;
  // The project is listed with a slash at its end while the tests ask for it without one, so the
  // lookup has to take both for the same folder.
  const host = createFakeHost({
    'app.getVersion': { version: '0.25.0', protocolVersion: 11 },
    'settings.set': {},
    'projects.list': () => ({ projects: [{ path: `${project()}/`, name: 'project' }] }),
  });
  const { registrar, invoke, send } = createRequests(state);
  const logger = { app: vi.fn() };
  registerAppIpc({
    registrar,
    getHost: () => (isHostThere ? (host as HostClient) : null),
    application: shell.application,
    state,
    togglePluginLauncher: lifecycle.togglePluginLauncher,
    safeOpenExternal: createSafeOpenExternal(shell.system, logger),
    updater: {} as AppUpdaterController,
    globalInstructionPath: globalFile,
    platform: 'darwin',
    arch: 'arm64',
  });
  registerDiagnosticsIpc({ registrar, state, system: shell.system, dataDir });
  return { host, invoke, send, logger };
}

describe('a problem report', () => {
  it.each([
    [true, 'host+0.25.0'],
    [false, 'host+unknown'],
  ])('says what runs here, with host-core there: %s', async (isHostThere, expected) => {
    const { invoke } = setUp({ isHostThere });
    await invoke('appOpenFeedback');
    expect(application.shell.system.opened).toEqual([
      expect.stringMatching(
        /\/issues\/new\?template=bug_report\.yml&app-version=[\d.]+&os=macOS&environment=Wexa-Desktop\+/,
      ),
    ]);
    // The plus is escaped because it would otherwise mean a repetition, and the dollar sign pins
    // the version to the very end of the address.
    expect(application.shell.system.opened[0]).toMatch(
      new RegExp(`${expected.replace('+', '\\+')}$`),
    );
  });
});

it('hands nothing but web pages and mail addresses to other programs', async () => {
  const { logger } = setUp();
  const { system } = application.shell;
  const open = createSafeOpenExternal(system, logger);
  // The space in front and the capitals of the scheme are accepted; what reaches the system is the
  // normalised address, with a slash for the empty path.
  await open(' HTTPS://example.com');
  await expect(open(`file:///${'a'.repeat(300)}`)).rejects.toThrow('DISALLOWED_EXTERNAL_URL');
  expect(system.opened).toEqual(['https://example.com/']);
  // The refused address has 8 + 300 = 308 characters and is logged cut to 256. As it is the first
  // entry in the log, the accepted address before it left none.
  expect(logger.app.mock.calls[0]?.[3].data.url).toHaveLength(256);
});

it('leaves other settings alone when the onboarding is put away', async () => {
  const { host, invoke } = setUp();
  await invoke('appDismissOnboarding');
  // The whole list of calls is compared, so a further request, or a further key in this one, would
  // fail the test.
  expect(host.calls).toEqual([['settings.set', { onboardingDismissed: true }]]);
});

it('hides the launcher for its own page only', async () => {
  const { send } = setUp();
  const { state, lifecycle } = application;
  const main = await application.window();
  state.applicationBooted = true;
  await lifecycle.togglePluginLauncher();
  const launcher = state.pluginLauncherWindow;
  if (!launcher) throw new Error('there is no launcher');
  // The same request comes from two pages in turn: from the main window it changes nothing, from
  // the launcher's own page it hides the launcher.
  await send(main.page, 'pluginLauncherDismiss');
  expect(launcher.isVisible).toBe(true);
  await send(launcher.page, 'pluginLauncherDismiss');
  expect(launcher.isVisible).toBe(false);
});

it('opens the developer tools in developer mode', async () => {
  const { invoke } = setUp();
  const { page } = await application.window();
  await expect(invoke('devtoolsToggle')).rejects.toThrow('developer mode is disabled');
  application.state.developerMode = true;
  // A request without a wish turns the state round, while open: true on tools that are open leaves
  // them so. The elements of the array are worked out in order, so isOpen is read after the
  // request is done.
  expect([await invoke('devtoolsToggle'), page.devTools.isOpen]).toEqual([{ open: true }, true]);
  expect(await invoke('devtoolsToggle', { open: true })).toEqual({ open: true });
  expect([await invoke('devtoolsToggle'), page.devTools.isOpen]).toEqual([{ open: false }, false]);
});

describe('the instructions for the agent', () => {
  it('are written whole, into folders that are made', async () => {
    const { invoke } = setUp();
    const absent = { scope: 'global', path: globalFile(), content: '', exists: false };
    expect(await invoke('agentInstructionsGet')).toEqual({ global: absent });
    // The byte order mark and the CRLF must come back unchanged, which a read that strips the mark
    // or evens out line ends would break.
    const content = '\uFEFFBe brief.\r\n';
    await invoke('agentInstructionsSave', { scope: 'global', content });
    expect(await invoke('agentInstructionsGet', {})).toEqual({
      global: { ...absent, content, exists: true },
    });
    // Nothing else may be left beside the file after saving, such as a temporary one.
    expect(readdirSync(join(globalFile(), '..'))).toEqual(['AGENTS.md']);
  });

  it('of a project stand in its folder, also behind a link inside it', async () => {
    const { invoke } = setUp();
    mkdirSync(project());
    writeFileSync(project('CLAUDE.md'), 'old');
    chmodSync(project('CLAUDE.md'), 0o640);
    // The link's target is relative and stays within the project. Reading reports the path of the
    // link, and saving writes through it into CLAUDE.md.
    symlinkSync('CLAUDE.md', project('AGENTS.md'));
    const { project: read } = await invoke('agentInstructionsGet', { projectPath: project() });
    expect(read).toMatchObject({ path: project('AGENTS.md'), content: 'old' });
    const request = { scope: 'project', projectPath: project(), content: 'new' } as const;
    await invoke('agentInstructionsSave', request);
    expect(readFileSync(project('CLAUDE.md'), 'utf8')).toBe('new');
  });

  it('never take the place of a file that could not be shown', async () => {
    const { invoke } = setUp();
    // In Latin-1 the ü and the ß are single bytes, FC and DF, which do not form valid UTF-8 here.
    // Saving must fail as reading does, or text the user never saw would be overwritten; the bytes
    // are compared to show that they stayed.
    const latin = Buffer.from('Grüße', 'latin1');
    mkdirSync(join(globalFile(), '..'), { recursive: true });
    writeFileSync(globalFile(), latin);
    await expect(invoke('agentInstructionsGet')).rejects.toThrow('no text in UTF-8');
    const save = invoke('agentInstructionsSave', { scope: 'global', content: '' });
    await expect(save).rejects.toThrow('no text in UTF-8');
    expect(readFileSync(globalFile())).toEqual(latin);
  });

  it('are not read or written where a project leads with a link', async () => {
    const { invoke } = setUp();
    mkdirSync(project());
    writeFileSync(join(folder, 'secret'), 'key');
    // This link points out of the project, unlike the one to CLAUDE.md above, so both reading and
    // saving are refused and the target keeps its content.
    symlinkSync(join(folder, 'secret'), project('AGENTS.md'));
    const request = { scope: 'project', projectPath: project(), content: '' } as const;
    await expect(invoke('agentInstructionsGet', request)).rejects.toThrow('leads out');
    await expect(invoke('agentInstructionsSave', request)).rejects.toThrow('leads out');
    expect(readFileSync(join(folder, 'secret'), 'utf8')).toBe('key');
  });

  // Each request breaks one rule: an unknown scope, no content, no project path, and a path that
  // is not among the host's projects. The cast to never lets these malformed requests past the
  // type check.
  it.each([
    [{ scope: 'all', content: '' }, 'INVALID_ARGUMENT', 'instruction scope required'],
    [{ scope: 'global' }, 'INVALID_ARGUMENT', 'instruction content required'],
    [{ scope: 'project', content: '' }, 'INVALID_ARGUMENT', 'project path required'],
    [{ scope: 'project', content: '', projectPath: '/' }, 'NOT_FOUND', 'project not found'],
  ])('are not saved for %j', async (request, errorCode, message) => {
    const { invoke } = setUp();
    const save = invoke('agentInstructionsSave', request as never);
    await expect(save).rejects.toMatchObject({ errorCode, message });
  });

  // The host lists the project, but no folder was made for it here, hence a different message from
  // that for an unknown project.
  it('need the folder of their project', async () => {
    const { invoke } = setUp();
    const read = invoke('agentInstructionsGet', { projectPath: project() });
    await expect(read).rejects.toMatchObject({ message: 'project folder not found' });
  });
});

describe('the fonts', () => {
  // Holds the awkward cases of the report: a family named twice, one with spaces around it, a
  // typeface without a family and a font without typefaces. Avenir and Menlo remain.
  const macReport = JSON.stringify({
    SPFontsDataType: [
      { typefaces: [{ family: 'Menlo' }, { family: 'Menlo' }, {}] },
      { typefaces: [{ family: ' Avenir ' }] },
      {},
    ],
  });

  // Names that begin with a dot and blank lines drop out, and the rest is sorted without repeats;
  // the invisible mark U+200F is removed, so both spellings of Arial become one. On darwin
  // system_profiler steps in when osascript gives nothing or fails. An unknown platform gives an
  // empty list.
  it.each([
    [
      'linux',
      { 'fc-list': 'Ubuntu\n.Hidden\n\u200fArial\nArial\n \nBitter\n' },
      'Arial Bitter Ubuntu',
    ],
    ['win32', { 'powershell.exe': '宋体\r\nArial\r\n\r\n' }, 'Arial 宋体'],
    ['darwin', { osascript: 'Menlo\n.SF NS\nAvenir\n' }, 'Avenir Menlo'],
    ['darwin', { osascript: '\n', system_profiler: macReport }, 'Avenir Menlo'],
    ['darwin', { system_profiler: macReport }, 'Avenir Menlo'],
    ['aix', {}, ''],
  ])('on %s come from %j', async (platform, programs, names) => {
    // A program that the table does not name throws, as if it were not installed.
    const run: RunProgram = async (program) => {
      const output = (programs as Record<string, string>)[program];
      if (output === undefined) throw new Error(`${program} is missing`);
      return output;
    };
    expect((await listInstalledFonts(platform, run)).join(' ')).toBe(names);
  });

  it('are listed once a minute', async () => {
    vi.useFakeTimers();
    const list = vi.fn(async () => ['Arial']);
    const fonts = createFontList(list);
    // Two calls at the same moment share one listing. It still serves at 59,999 ms, and one
    // millisecond later, at 60,000, the fonts are listed again.
    await Promise.all([fonts(), fonts()]);
    vi.advanceTimersByTime(59_999);
    await fonts();
    expect(list).toHaveBeenCalledTimes(1);
    vi.advanceTimersByTime(1);
    await fonts();
    expect(list).toHaveBeenCalledTimes(2);
    vi.useRealTimers();
  });
});
