import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;

beforeAll(async () => {
  gallery = await openGallery();
  const { outputFiles } = await build({
    stdin: {
      contents: ['chips', 'editor-text', 'icons', 'selection']
        .map((name) => `export * from './${name}';`)
        .join(''),
      resolveDir: fileURLToPath(new URL('../../src/renderer/composer', import.meta.url)),
    },
    outdir: 'composer',
    write: false,
    bundle: true,
    format: 'iife',
    globalName: 'composer',
    target: 'chrome120',
    jsx: 'automatic',
    loader: { '.svg': 'text' },
    define: { 'process.env.NODE_ENV': '"development"' },
  });
  await gallery.page.goto('about:blank');
  await gallery.page.setContent('<div id="editor" contenteditable></div>');
  const script = outputFiles.find(({ path }) => path.endsWith('.js'));
  await gallery.page.addScriptTag({ content: script?.text ?? '' });
});
afterAll(() => gallery.close());

/** Runs in the page, with the functions of the composer and its field. */
const run = (code: string) =>
  gallery.page.evaluate(`(() => {
    const editor = document.getElementById('editor');
    ${code}
  })()`);

const CHIP = '\uE001';
const chip = `<span class="composer-chip" data-token="${CHIP}">notes.txt</span>`;

describe('the text of the field', () => {
  it.each([
    ['a chip is one character', `a${chip}b`, `a${CHIP}b`],
    ['a chip whose file is unknown is none', 'a<span class="composer-chip">x</span>', 'a'],
    ['line breaks count', 'a<br>b', 'a\nb'],
    ['blocks directly in the field add nothing', 'a<div>b</div>', 'ab'],
    ['a block within another begins a line', '<div>a<p>b</p></div>', 'a\nb'],
    ['the first block does not', '<div><p>a</p><p>b</p></div>', 'a\nb'],
  ])('%s', async (_, html, text) => {
    expect(
      await run(
        `editor.innerHTML = ${JSON.stringify(html)}; return composer.readEditorText(editor);`,
      ),
    ).toBe(text);
  });

  it('says of every offset where it is in the document, and back', async () => {
    const offsets = await run(`
      editor.innerHTML = ${JSON.stringify(`${chip}ab<br>c${chip}`)};
      return [0, 1, 2, 3, 4, 5, 6, 99].map((offset) => {
        const { node, offset: place } = composer.editorPositionAt(editor, offset);
        return composer.editorOffsetAt(editor, node, place);
      });`);
    expect(offsets).toEqual([0, 1, 2, 3, 4, 5, 6, 6]);
  });

  it('is at its end for a selection that is elsewhere', async () => {
    const selection = await run(`
      editor.innerHTML = 'abc';
      document.getSelection().selectAllChildren(document.head);
      return composer.readEditorSelection(editor);`);
    expect(selection).toEqual({ start: 3, end: 3 });
  });
});

describe('what is put into the field', () => {
  beforeEach(() => run(`editor.textContent = 'one two'; editor.focus();`));

  it('stands where the caret is, markup as text, and the caret goes behind it', async () => {
    const answer = await run(`
      composer.setCaretOffset(editor, 4);
      composer.insertComposerText(editor, '<b>&\\r\\nx ');
      return [composer.readEditorText(editor), composer.readEditorSelection(editor).start];`);
    expect(answer).toEqual(['one <b>&\nx two', 11]);
  });

  it('leaves a selection that can be had back; in another field the caret goes to the end', async () => {
    const answer = await run(`
      composer.setCaretOffset(editor, 2);
      const saved = composer.saveSelection(editor);
      document.getSelection().removeAllRanges();
      composer.restoreSelection(editor, saved);
      const { start } = composer.readEditorSelection(editor);
      const other = document.createElement('div');
      other.textContent = 'three';
      editor.after(other);
      composer.restoreSelection(other, saved);
      return [start, composer.readEditorSelection(other).start];`);
    expect(answer).toEqual([2, 5]);
  });
});

describe('a chip', () => {
  beforeEach(() =>
    run(`
      window.heard = [];
      const files = new Map([['${CHIP}', { path: '/tmp/notes.txt', name: 'notes.txt' }]]);
      composer.renderComposerContent(editor, 'see ${CHIP} and \uE002', files, {
        removeLabel: (name) => 'Remove ' + name,
        onRemove: (token) => heard.push('remove', token),
        onExpand: (token) => heard.push('expand', token),
      });`),
  );

  it('stands for a file that is known; other characters stay', async () => {
    const answer = await run(`
      return [composer.readEditorText(editor), editor.querySelectorAll('.composer-chip').length];`);
    expect(answer).toEqual([`see ${CHIP} and \uE002`, 1]);
  });

  it('can be removed without being opened, and opened with a key', async () => {
    await gallery.page.click('.composer-chip-remove');
    expect(await run('return heard;')).toEqual(['remove', CHIP]);
    await gallery.page.focus('.composer-chip');
    await gallery.page.keyboard.press('Enter');
    expect(await run('return heard;')).toEqual(['remove', CHIP, 'expand', CHIP]);
  });
});

it.each([
  [{ name: 'a.png', mimeType: 'image/png' }, 'image'],
  [{ name: 'a.tsx' }, 'code'],
  [{ name: 'x', mimeType: 'application/x-tar' }, 'archive'],
  [{ name: 'clip.webm', mimeType: 'video/webm' }, 'audio'],
  [{ name: 'clip.mov' }, 'video'],
  [{ name: 'a.md' }, 'file'],
])('%o has the icon of %s', async (reference, kind) => {
  expect(await run(`return composer.fileReferenceKind(${JSON.stringify(reference)});`)).toBe(kind);
});
