import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { Shell, ShellWindow, WindowOptions } from '#platform';
import { createShell } from '#platform/chromium';
import { createMemoryShell } from '#platform/memory';
import { pageFolder } from '#test/pages';

const files = pageFolder({ 'app/index.html': '<!doctype html><title>One</title><p>hello' });
afterAll(files.remove);

const layers: Record<string, () => Shell> = {
  memory: () => createMemoryShell(),
  browser: () => {
    const shell = createShell({ applicationPath: files.path(''), headless: true });
    shell.application.setFolder('userData', files.path('data'));
    return shell;
  },
};

describe.each(Object.entries(layers))('the desktop, %s', (_name, create) => {
  const shell = create();
  beforeAll(() => shell.application.whenReady());
  afterAll(() => shell.dispose());

  async function open(options: Partial<WindowOptions> = {}): Promise<ShellWindow> {
    const window = shell.windows.create({
      title: 'Window',
      size: { width: 700, height: 500 },
      page: { bridge: { path: files.path('bridge.js') }, arguments: ['--a=1', '--b'] },
      ...options,
    });
    await window.page.loadFile(files.path('app/index.html'), { surface: 'a b' });
    return window;
  }

  it('shows the bridge script its arguments, and the page what the script exposes', async () => {
    const { page } = await open();
    expect(await page.evaluate('bridge.arguments')).toEqual(['--a=1', '--b']);
    expect(await page.evaluate('new URLSearchParams(location.search).get("surface")')).toBe('a b');
    expect(await page.evaluate('typeof bridgeHost')).toBe('undefined');
  });

  it('answers requests with copies, and failures with their message', async () => {
    const { page } = await open();
    const stop = [
      shell.requests.handle('echo', (sender, ...args) => [sender.page === page, ...args]),
      shell.requests.handle('fail', () => {
        throw Object.assign(new Error('no such thing'), { errorCode: 'NOT_FOUND' });
      }),
    ];
    const script = 'bridge.invoke("echo", undefined, { a: [1, "ü"] }, new Uint8Array([0, 255]))';
    expect(
      await page.evaluate(`${script}.then(([a, b, c, d]) => [a, b === undefined, c, d[1]])`),
    ).toEqual([true, true, { a: [1, 'ü'] }, 255]);
    const failure = (channel: string) => page.evaluate(`bridge.invoke("${channel}").catch(String)`);
    expect(await failure('fail')).toBe('Error: no such thing');
    for (const end of stop) end();
    expect(await failure('echo')).toMatch(/no handler/);
  });

  it('pushes to the listeners of a channel until they unsubscribe', async () => {
    const { page } = await open();
    await page.evaluate(
      'heard = []; stop = bridge.on("news", (payload) => heard.push(payload)); 0',
    );
    page.send('news', { n: 1 });
    page.send('other', { n: 2 });
    page.send('news', 'three');
    await vi.waitFor(async () => expect(await page.evaluate('heard')).toEqual([{ n: 1 }, 'three']));
    await page.evaluate('stop()');
    page.send('news', 4);
    expect(await page.evaluate('heard.length')).toBe(2);
  });

  it('closes a window only when no listener refuses', async () => {
    const window = await open();
    const closed = vi.fn();
    window.onClosed(closed);
    const stop = window.onClose((event) => event.refuse());
    window.close();
    expect(window.isDestroyed).toBe(false);
    stop();
    window.close();
    expect(window.isDestroyed).toBe(true);
    expect(window.page.isDestroyed).toBe(true);
    expect(closed).toHaveBeenCalledOnce();
    await expect(window.page.evaluate('1')).rejects.toThrow();
  });

  it('fails to load what is not there', async () => {
    const { page } = await open();
    await expect(page.loadFile(files.path('app/missing.html'))).rejects.toThrow();
    await expect(page.load('https://nowhere.invalid/')).rejects.toThrow('ERR_NAME_NOT_RESOLVED');
  });
});
