import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Page, Shell } from '#platform';
import { createShell } from '#platform/chromium';
import { type RunningService, startService } from '#test/service';

type Application = ReturnType<typeof import('../src/main/app/application.ts')['createApplication']>;

const programs = fileURLToPath(new URL('../dist', import.meta.url));
let folder: string;
let service: RunningService;
let shell: Shell;
let application: Application;
let page: Page;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tessary-application-'));
  service = await startService(join(folder, 'service'));
  shell = createShell({
    applicationPath: programs,
    resourcesPath: join(programs, '..', 'resources'),
    headless: true,
    endProcess: () => {},
  });
  Object.assign(process.env, {
    WEXA_DESKTOP_DATA_DIR: join(folder, 'data'),
    // Quit without a question.
    WEXA_DESKTOP_CAPTURE: '1',
    TESSARY_SERVICE_URL: service.url,
    TESSARY_SERVICE_KEY_FILE: service.keyFile,
  });
  // The service's address is read when its rules are loaded.
  const { createApplication } = await import('../src/main/app/application.ts');
  application = createApplication({ shell, programs, env: process.env });
  await new Promise((booted, failed) => {
    application.start(booted).catch(failed);
  });
  page = application.state.mainWindow?.page as Page;
});

afterAll(async () => {
  shell.application.quit();
  await shell.dispose();
  await service.stop();
  await rm(folder, { recursive: true, force: true });
});

const type = (selector: string, text: string) =>
  page.evaluate(`{
    const field = document.querySelector(${JSON.stringify(selector)});
    field.focus();
    field.select();
    document.execCommand('insertText', false, ${JSON.stringify(text)});
  }`);

const click = (selector: string) =>
  page.evaluate(`document.querySelector(${JSON.stringify(selector)}).click()`);

const textOf = (selector: string) =>
  page.evaluate(`document.querySelector(${JSON.stringify(selector)})?.textContent ?? ''`);

it('edits a file of an open folder at the word of a person who allows it', async () => {
  const project = join(folder, 'project');
  await writeFile(join(await mkdtemp(`${project}-`), 'x'), '');
  await type('#folder', folder);
  await type('#prompt', 'write hello.txt with Hello');
  await click('button[type=submit]');
  await vi.waitFor(async () => expect(await textOf('#permission')).toContain('Write'), 20_000);
  await click('#permission button');
  await vi.waitFor(
    async () => expect(await textOf('#transcript')).toContain('Write · success'),
    20_000,
  );
  expect(await readFile(join(folder, 'hello.txt'), 'utf8')).toContain('Hello');
});
