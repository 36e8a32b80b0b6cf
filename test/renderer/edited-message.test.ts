import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type GalleryBrowser, openGallery } from '#test/gallery';

/** The prompts of a session whose agent cannot be asked, as the transcript draws them. */
const PAGE = `
import { createRoot } from 'react-dom/client';
import { useAppStore } from '#renderer/store';
import { IPC } from '#shared/ipc';
import { MessageRow } from './message/message-row.tsx';

const message = { id: 'u', role: 'user', content: 'As it was', createdAt: '', status: 'complete' };
const session = { id: 's', mode: 'agent', messages: [message], messageStart: 0 };
const refused = (code) => ({ ok: false, error: { code, message: code } });
window.wexaDesktop = {
  platform: 'linux',
  on: () => () => {},
  async invoke(channel) {
    if (channel === IPC.invoke.sessionGet) return { ok: true, data: { session } };
    return refused(channel === IPC.invoke.agentPrompt ? 'MODEL_NOT_CONFIGURED' : 'UNSUPPORTED');
  },
};
useAppStore.setState({ activeSessionId: 's', messages: [message] });
const Prompts = () =>
  useAppStore((state) => state.messages).map((one) => <MessageRow key={one.id} message={one} isRunning={false} />);
const root = document.createElement('main');
document.body.replaceChildren(root);
createRoot(root).render(<Prompts />);
`;

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
});
afterAll(() => gallery.close());

it('keeps what a message was rewritten to when it cannot be sent', async () => {
  const resolveDir = fileURLToPath(new URL('../../src/renderer/transcript', import.meta.url));
  const { outputFiles } = await build({
    stdin: { contents: PAGE, loader: 'tsx', resolveDir },
    outdir: 'page',
    write: false,
    bundle: true,
    format: 'iife',
    jsx: 'automatic',
    loader: { '.svg': 'text', '.woff2': 'empty' },
    define: { 'process.env.NODE_ENV': '"development"' },
  });
  const { page } = gallery;
  await page.setBypassCSP(true);
  await gallery.open('controls');
  const script = outputFiles.find(({ path }) => path.endsWith('.js'));
  await page.addScriptTag({ content: script?.text ?? '' });

  await page.locator('[aria-label="Edit and resend"]').click();
  await page.locator('textarea').fill('Other words');
  await page.locator('.message-editor .btn-primary').click();
  // The editor that could not send takes presses again.
  await page.waitForSelector('.message-editor .btn-primary:not(:disabled)');
  expect(await page.$eval('textarea', ({ value }) => value)).toBe('Other words');
  await page.locator('.message-editor .btn-ghost').click();
  await page.waitForSelector('.user-text');
  expect(await page.$eval('.user-text', ({ textContent }) => textContent)).toBe('As it was');
});
