/*
 * Registers the diagnostics requests with a fake host and a test shell, then invokes them by name
 * as the page would. What they did is read from the shell's list of opened addresses and from the
 * page's developer tools. Each test gets its own application, so a developer mode switched on in
 * one does not reach the next.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { openApplication } from '#test/application';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createRequests } from '#test/requests';
import { registerDiagnosticsIpc } from './index.ts';

let application: ReturnType<typeof openApplication>;
beforeEach(() => {
  application = openApplication();
});
afterEach(() => application.close());

function setUp({ isHostThere = true } = {}) {
  const { shell, state, dataDir } = application;
  const host = createFakeHost({ 'app.getVersion': { version: '0.25.0', protocolVersion: 11 } });
  const { registrar, invoke } = createRequests(state);
  registerDiagnosticsIpc({
    registrar,
    state,
    system: shell.system,
    dataDir,
    backends: fakeBackends(() => (isHostThere ? host : null)),
    // Hands the address straight to the test shell, where it ends up in `opened`.
    safeOpenExternal: (url) => shell.system.openExternal(url),
    platform: 'darwin',
    arch: 'arm64',
  });
  return { invoke };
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
    // The host's version is the last part of the last field, so it ends the address. Spaces are
    // encoded as a plus, which has to be escaped in the pattern.
    expect(application.shell.system.opened[0]).toMatch(
      new RegExp(`${expected.replace('+', '\\+')}$`),
    );
  });
});

it('opens the developer tools in developer mode', async () => {
  const { invoke } = setUp();
  const { page } = await application.window();
  await expect(invoke('devtoolsToggle')).rejects.toThrow('developer mode is disabled');
  application.state.developerMode = true;
  expect([await invoke('devtoolsToggle'), page.devTools.isOpen]).toEqual([{ open: true }, true]);
  // A given `open` sets the state in place of flipping it: the tools are open already and stay so,
  // and the next call without it closes them.
  expect(await invoke('devtoolsToggle', { open: true })).toEqual({ open: true });
  expect([await invoke('devtoolsToggle'), page.devTools.isOpen]).toEqual([{ open: false }, false]);
});
