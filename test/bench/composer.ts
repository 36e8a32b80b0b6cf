// The composer in a real browser: how long a letter takes to be painted in a long prompt with many
// files, against a bare editable element with the same content; and how soon "@" lists the files of a
// large project, whose index is built against the time that git alone takes to name them.
import { execFileSync, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { compare } from '#test/compare';
import { openGallery } from '#test/gallery';
import { getWorkspaceFileIndex } from '../../src/main/workspace/files/file-index.ts';

const FILES = 200_000;
const FOLDERS = 400;
const KEYS = 40;

const { page, open, close } = await openGallery({ fast: true });

/** Files for the gallery to find. Runs in the page. */
const answers = (entries: object[]) => `window.wexaDesktop = {
  platform: 'linux',
  on: () => () => {},
  getDroppedFilePath: () => null,
  async invoke(channel) {
    if (!channel.endsWith('fs/index')) return { ok: false, error: { message: channel } };
    return { ok: true, data: { entries: ${JSON.stringify(entries)}, truncated: true } };
  },
}`;

/** Notes for every key how long it takes until what it does has been painted. */
const watch = `{
  window.times = [];
  let pressedAt = 0;
  addEventListener('keydown', () => { pressedAt = performance.now(); }, true);
  addEventListener('input', () => requestAnimationFrame(() => {
    const painted = new MessageChannel();
    painted.port1.onmessage = () => window.times.push(performance.now() - pressedAt);
    painted.port2.postMessage(0);
  }), true);
}`;

async function press(...keys: string[]): Promise<void> {
  await page.keyboard.down('Control');
  for (const key of keys) await page.keyboard.press(key as 'a');
  await page.keyboard.up('Control');
}

/** Milliseconds for each of some letters, the middle one. */
async function letters(): Promise<number> {
  await page.click('.composer-input', { offset: { x: 200, y: 60 } });
  await page.evaluate(watch);
  for (let key = 0; key < KEYS; key += 1) await page.keyboard.press('e');
  const times = (await page.evaluate('window.times')) as number[];
  return times.sort((left, right) => left - right)[times.length >> 1] ?? Number.NaN;
}

async function fill(): Promise<void> {
  await open('home');
  // A press could miss it as long as fonts are still coming.
  await page.focus('.composer-input');
  await page.keyboard.type('@board');
  await page.waitForSelector('.composer-ac-item');
  await page.keyboard.press('Enter');
  const words = 'the same mistake in another place, '.repeat(14);
  await page.evaluate(`document.execCommand('insertText', false, ${JSON.stringify(` ${words}`)})`);
  await press('a', 'c');
  await page.keyboard.press('End');
  for (let copy = 1; copy < 20; copy += 1) await press('v');
}

await page.evaluateOnNewDocument(answers([{ path: 'src/board.ts', kind: 'file' }]));
await compare(
  'A letter in 10 KB of text with 20 files, until it is painted',
  {
    async 'a bare element'() {
      await fill();
      await page.evaluate(`{
        const field = document.querySelector('.composer-input');
        const bare = field.cloneNode(true);
        document.body.replaceChildren(bare);
      }`);
      return letters();
    },
    async 'the composer'() {
      await fill();
      return letters();
    },
  },
  5,
);

const folder = mkdtempSync(join(tmpdir(), 'tessary-index-'));
for (let index = 0; index < FOLDERS; index += 1) {
  const inner = join(folder, `part-${index % 20}`, `area-${index}`);
  mkdirSync(inner, { recursive: true });
  for (let file = 0; file < FILES / FOLDERS; file += 1) {
    writeFileSync(join(inner, `file-${file}.ts`), '');
  }
}
execFileSync('git', ['init', '-q'], { cwd: folder });

let spelling = folder;
await compare(
  `The index of ${FILES} files`,
  {
    'git ls-files': () =>
      new Promise((end) => {
        const args = ['ls-files', '-co', '--exclude-standard', '-z'];
        const git = spawn('git', args, { cwd: folder, stdio: ['ignore', 'pipe', 'ignore'] });
        git.stdout.resume();
        git.on('close', () => end(undefined));
      }),
    // Another way to write the folder's name is another folder for the cache.
    'the index'() {
      spelling += '/.';
      return getWorkspaceFileIndex(spelling);
    },
  },
  7,
);

const { entries } = await getWorkspaceFileIndex(spelling);
rmSync(folder, { recursive: true, force: true });
await page.evaluateOnNewDocument(answers(entries));
const list = async () => {
  await open('home');
  await page.click('.composer-input');
  return (await page.evaluate(`new Promise((listed) => {
    const start = performance.now();
    const look = () => {
      if (document.querySelector('.composer-autocomplete.is-open .composer-ac-item')) {
        listed(performance.now() - start);
      } else requestAnimationFrame(look);
    };
    document.execCommand('insertText', false, '@');
    look();
  })`)) as number;
};
await compare('From "@" to the first list, once the index stands', { 'the list': list }, 9);
await close();
