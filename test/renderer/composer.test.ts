/*
 * Tests the field in which prompts are written, and the completion list that belongs to it, with
 * keys, presses, drops, the clipboard and input methods. A bridge inside the page answers by
 * channel, and a test can hold some answers back by putting a promise in `window.saving` or
 * `window.asking`. Most checks go through `written`, which turns the field into a plain string
 * with files in brackets. Where the outcome depends on two things happening with nothing in
 * between, both are done by one script in the page, because separate commands from here would
 * leave it time to catch up.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;

/** A main process with fixed answers, by channel. Runs in the page. */
const bridge = `{
  const commands = [
    { name: 'plan-mode', kind: 'builtin', title: 'Plan', id: 'builtin.mode.plan' },
    { name: 'draw', kind: 'skill', title: 'Draws', skillId: 'draw' },
  ];
  const entries = [
    { path: 'src', kind: 'dir' },
    { path: 'src/board.ts', kind: 'file' },
    { path: 'src/reminders.ts', kind: 'file' },
  ];
  window.saving = Promise.resolve();
  const answers = {
    'composer/commands': () => ({ commands }),
    'fs/index': async () => {
      await window.saving;
      return { entries, truncated: false };
    },
    'prompt/enhance': ({ draft }) => ({ enhancedDraft: 'Please: ' + draft }),
    'fs/read': () => ({ kind: 'text', content: 'its text', size: 8 }),
    'composer/pasteFiles': async ({ files }) => {
      await window.saving;
      return { files: files.map(({ name, mimeType }) => ({
        path: '/copies/' + name, name, mimeType, kind: 'file', size: 1,
      })) };
    },
  };
  window.wexaDesktop = {
    platform: 'linux',
    on: () => () => {},
    getDroppedFilePath: () => null,
    async invoke(channel, ...args) {
      if (channel.endsWith('account/snapshot')) await window.asking;
      const answer = answers[channel.replace('wexa-desktop/', '')];
      if (!answer) return { ok: false, error: { code: 'UNSUPPORTED', message: channel } };
      return { ok: true, data: await answer(...args) };
    },
  };
}`;

beforeAll(async () => {
  gallery = await openGallery();
  // Runs in each document that loads from now on, so a promise that one test has put on `window`
  // does not outlast the next navigation.
  await gallery.page.evaluateOnNewDocument(bridge);
});
afterAll(() => gallery.close());
beforeEach(async () => {
  await gallery.open('home');
  // The notice about the account moves the field when it appears.
  await gallery.page.waitForSelector('.account-guidance');
  await gallery.page.focus('.composer-input');
});

const type = (text: string) => gallery.page.keyboard.type(text);

/** Presses keys one after the other, "Control+z" with its modifier held. */
async function press(...keys: string[]): Promise<void> {
  const { keyboard } = gallery.page;
  for (const key of keys) {
    // Reversed, so that the key comes first: 'Control+z' gives 'z' and 'Control', while 'Enter'
    // has no modifier. Just one modifier is held; of 'Control+Shift+z' only Shift would be.
    const [name = '', modifier] = key.split('+').reverse();
    if (modifier) await keyboard.down(modifier as 'Control');
    await keyboard.press(name as 'Enter');
    if (modifier) await keyboard.up(modifier as 'Control');
  }
}

/** The text of the field, files in brackets. */
const written = async () =>
  String(
    await gallery.page.evaluate(`{
    const field = document.querySelector('.composer-input');
    [...field.childNodes].map((node) => node.alt ? '[' + node.alt + ']' : node.data ?? '\\n').join('');
  }`),
  );

/**
 * Takes whatever entry Enter picks from the list, so the word has to be exact enough to bring the
 * wanted one to that place.
 */
const choose = async (word: string) => {
  await type(word);
  await gallery.page.waitForSelector('.composer-ac-item');
  await press('Enter');
  // The field holds the key until the list for the whole word has come.
  await gallery.page.waitForSelector('.composer-ac-item', { hidden: true });
};

/** As if the text had been in the clipboard. */
const paste = (text: string) =>
  gallery.page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', ${JSON.stringify(text)});
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.querySelector('.composer-input').dispatchEvent(event);
  }`);

describe('the field', () => {
  it('undoes and redoes all that was done to it, however it came', async () => {
    await type('in ');
    await choose('@board');
    await type(' and');
    await paste('\n<b> two\nlines');
    const whole = 'in [board.ts] and\n<b> two\nlines';
    expect(await written()).toBe(whole);
    // How much of what was typed goes at once is up to the browser.
    const seen = [whole];
    // Undoes step by step and keeps each state, until the field is empty. A lone line break counts
    // as empty too, otherwise the loop would not end.
    while (seen.at(-1)) {
      await press('Control+z');
      seen.push((await written()).replace(/^\n$/, ''));
    }
    // The paste must be a step apart from the typing before it, and the file must be one apart
    // from the words after it.
    expect(seen).toContain('in [board.ts] and');
    expect(seen).toContain('in [board.ts]');
    // `seen` also holds the state before the first undo, so this redoes once more than was undone.
    // The extra one must change nothing.
    for (const _ of seen) await press('Control+y');
    expect(await written()).toBe(whole);
  });

  it('stays as it is when somebody undoes in a search field', async () => {
    await type('a prompt');
    await gallery.page.evaluate("document.body.append(document.createElement('input'))");
    await gallery.page.focus('body > input');
    await type('x');
    // Only one letter was typed here, so there are more undos than the input can use up. The
    // browser keeps one history for the whole document, and the others could reach into the
    // prompt.
    await press('Control+z', 'Control+z', 'Control+z');
    await type('y');
    const search = 'document.querySelector("body > input").value';
    expect(await gallery.page.evaluate(search)).toBe('y');
    expect(await written()).toBe('a prompt');
  });

  it('takes a file for one character, wherever it stands', async () => {
    await type('a');
    await press('Shift+Enter');
    await choose('@board');
    await choose(' @remind');
    expect(await written()).toBe('a\n[board.ts] [reminders.ts]');
    // Home goes to the start of the second line, so 'b' lands between the line break and the first
    // file.
    await press('Home');
    await type('b');
    expect(await written()).toBe('a\nb[board.ts] [reminders.ts]');
    // One step to the right passes the whole file, and Backspace then removes it in one go, which
    // leaves 'b' and the space.
    await press('ArrowRight', 'Backspace');
    expect(await written()).toBe('a\nb [reminders.ts]');
    // The undo brings the file back. From the end, two steps to the left pass 'reminders.ts' and
    // the space, so Delete takes just that space.
    await press('Control+z', 'End', 'ArrowLeft', 'ArrowLeft', 'Delete');
    expect(await written()).toBe('a\nb[board.ts][reminders.ts]');
  });

  it('keeps line breaks at the end of a field that was emptied', async () => {
    // Deleting everything may leave a line break of the browser's own in the field, which must not
    // be mixed up with those that are written next.
    const anew = async () => {
      await type('x');
      await press('Control+a', 'Delete');
    };
    await anew();
    await paste('npm test\n');
    await type('fails');
    expect(await written()).toBe('npm test\nfails');
    await anew();
    await press('Shift+Enter');
    await type('a');
    expect(await written()).toBe('\na');
    await press('Shift+Enter');
    await type('b');
    // Backspace empties the last line again, and the break that follows starts another one. That
    // leaves one empty line between 'a' and 'c'.
    await press('Backspace', 'Shift+Enter');
    await type('c');
    expect(await written()).toBe('\na\n\nc');
  });

  it.each([
    ['a key', () => press('Backspace')],
    ['a press', () => gallery.page.click('.composer-chip', { offset: { x: 6, y: 8 } })],
  ])('keeps the line of a file that is deleted by %s', async (_how, remove) => {
    await type('abc');
    await press('Shift+Enter');
    await choose('@board');
    expect(await written()).toBe('abc\n[board.ts]');
    await remove();
    // The letter shows where the caret has stayed: on the second line, in the place of the file,
    // not at the end of 'abc'.
    await type('z');
    expect(await written()).toBe('abc\nz');
    // Two steps: one for the letter, one for the file.
    await press('Control+z', 'Control+z');
    expect(await written()).toBe('abc\n[board.ts]');
  });

  it('keeps the lines above a file that is written over', async () => {
    await type('abc');
    await press('Shift+Enter', 'Shift+Enter');
    await choose('@board');
    // Selects the file, so the next letter replaces it. The empty line above must not go with it.
    await press('Shift+ArrowLeft');
    await type('z');
    expect(await written()).toBe('abc\n\nz');
    // A single undo takes back the letter and returns the file, as writing over it is one step.
    await press('Control+z');
    expect(await written()).toBe('abc\n\n[board.ts]');
  });

  it('pastes where the caret has just gone, before the browser tells of it', async () => {
    await type('ab');
    // The browser reports a moved selection only after the script has ended. A handler that relied
    // on the last reported place would give 'ab-' here.
    await gallery.page.evaluate(`{
      document.getSelection().modify('move', 'backward', 'character');
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', '-');
      const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      document.querySelector('.composer-input').dispatchEvent(event);
    }`);
    expect(await written()).toBe('a-b');
  });

  it('takes a text that is dropped on it, also on a file', async () => {
    await choose('@board');
    await type(' now');
    const chip = await gallery.page.$('.composer-chip');
    const { x = 0, y = 0, width = 0 } = (await chip?.boundingBox()) ?? {};
    const session = await gallery.page.createCDPSession();
    const data = { items: [{ mimeType: 'text/plain', data: '<b>' }], dragOperationsMask: 1 };
    // The point lies 4 pixels inside the right edge of the file, so the pointer is on the file
    // itself, and the text goes in right behind it.
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await session.send('Input.dispatchDragEvent', { type, x: x + width - 4, y: y + 8, data });
    }
    await vi.waitFor(async () => expect(await written()).toBe('[board.ts]<b> now'));
    // The caret has to stand behind the dropped text, not where it was before.
    await type('!');
    expect(await written()).toBe('[board.ts]<b>! now');
  });

  it('takes back what could not be sent, before what one has gone on to write', async () => {
    await type('first');
    // Enter and the next letters come in one script, so the writer has already gone on when the
    // refusal arrives. The bridge has no answer for sending.
    await gallery.page.evaluate(`{
      const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
      document.querySelector('.composer-input').dispatchEvent(enter);
      document.execCommand('insertText', false, 'sec');
    }`);
    await vi.waitFor(async () => expect(await written()).toBe('first\nsec'));
    // The text that came back stands on a line before the new one, and the caret must still be
    // behind 'sec'.
    await type('ond');
    expect(await written()).toBe('first\nsecond');
  });

  it('is reworded as a whole at the press of a button, and back', async () => {
    await type('fix ');
    await choose('@board');
    await gallery.page.locator('[aria-label="Enhance prompt"]').click();
    await vi.waitFor(async () => expect(await written()).toMatch(/^Please/));
    // The bridge puts 'Please: ' before the draft, so a second 'fix' would mean that the old text
    // had stayed beside the new one.
    expect((await written()).match(/fix/g)).toHaveLength(1);
    await gallery.page.locator('[aria-label="Undo enhancement"]').click();
    // The file has to come back as a file, not just as its name.
    await vi.waitFor(async () => expect(await written()).toBe('fix [board.ts]'));
    await gallery.page.waitForSelector('.composer-input:focus');
    await type('!');
    expect(await written()).toBe('fix [board.ts]!');
  });

  it('takes what arrives while another page lies over it', async () => {
    await type('fix ');
    await choose('@board');
    // The page becomes inert in the same script as the press, so the answer is sure to find the
    // field unable to take the focus.
    await gallery.page.evaluate(`{
      document.querySelector('[aria-label="Enhance prompt"]').click();
      document.querySelector('.chat-page').inert = true;
    }`);
    // The brackets show that the file is still a file within the reworded text.
    await vi.waitFor(async () => expect(await written()).toMatch(/^Please: .*\[board\.ts\]/));
    await gallery.page.evaluate(`document.querySelector('.chat-page').inert = false`);
    await gallery.page.focus('.composer-input');
    await type('!');
    expect(await written()).toMatch(/^Please: .*\[board\.ts\]!/);
  });

  it('takes several lines at once from programs that type, and a whole book in no time', async () => {
    await gallery.page.evaluate(`document.execCommand('insertText', false, 'a\\n\\nb\\n')`);
    await type('c');
    expect(await written()).toBe('a\n\nb\nc');

    // 20,000 times 33 characters, so 660,000 in all, inserted at once. No duration is checked, but
    // a field that is slow with long texts would run into the time limit of the test.
    const book = '\n\nIt was a dark and stormy night.'.repeat(20_000);
    const session = await gallery.page.createCDPSession();
    await session.send('Input.insertText', { text: book });
    await type('!');
    expect(await written()).toBe(`a\n\nb\nc${book}!`);
  });

  it('gives its files to the clipboard as mentions, and takes them back as files', async () => {
    await choose('@board');
    await type('!');
    await press('Control+a', 'Control+x');
    // The browser may keep a single line break in a field that has been emptied.
    expect(await written()).toMatch(/^\n?$/);
    // These are real keys, so unlike in `paste` the text passes through the clipboard of the
    // browser. Pasting twice shows that the second copy goes behind the first.
    await press('Control+v', 'Control+v');
    expect(await written()).toBe('[board.ts]![board.ts]!');
  });

  it('keeps the place of a long text while it becomes a file, and gives the text back', async () => {
    await gallery.open('turn');
    // `evaluate` waits for a promise that its script gives back. The 0 at the end keeps it from
    // waiting for the very promise that is to stay open.
    await gallery.page.evaluate('window.saving = new Promise((end) => { window.saved = end; }); 0');
    await type('see ');
    await paste('x'.repeat(601));
    // Typed while the copy is still being saved. The file already stands in the place of the text,
    // so these words go behind it.
    await type(' now');
    expect(await written()).toMatch(/^see \[pasted-text-\w{8}\.txt\] now$/);
    expect(await gallery.page.$('.composer-chip[data-saving]')).not.toBeNull();
    await gallery.page.evaluate('window.saved()');
    // Once the file is saved, a press on it reads its text from the bridge, which replaces the
    // file between 'see ' and ' now'.
    await gallery.page.locator('.composer-chip[role="button"]').click();
    await vi.waitFor(async () => expect(await written()).toBe('see its text now'));
  });

  it('keeps a new task until the service has said whether its user may chat', async () => {
    // Holds back the next account snapshot. As above, the 0 keeps `evaluate` from waiting for the
    // promise.
    await gallery.page.evaluate('window.asking = new Promise((end) => { window.tell = end; }); 0');
    await type('build it');
    await press('Enter');
    await gallery.page.waitForSelector('[data-send-pending]');
    expect(await written()).toBe('build it');
    await gallery.page.evaluate('window.tell()');
    await gallery.page.waitForFunction(`!document.querySelector('[data-send-pending]')`);
  });

  // Each row has the words for the title, the elements that are pressed in turn, and the mode
  // expected at the end. One press on the mode goes from 'agent' to 'plan'; pressing the model
  // twice opens its menu and closes it.
  it.each([
    ['its mode was', ['[data-mode="agent"]'], 'plan'],
    ['nothing in a menu was', ['.model-chip', '.model-chip'], 'agent'],
    ['the model can still be', ['.model-chip'], 'agent'],
    ['the leave that it has can still be', ['.toolbar-chip[aria-haspopup="menu"]'], 'agent'],
  ])('goes on with what is typed after %s chosen', async (_, presses, mode) => {
    await type('Tidy ');
    for (const selector of presses) await gallery.page.locator(selector).click();
    // The field is not focused again first, so the very first letter has to find its way there,
    // behind 'Tidy '.
    await type('up the reading list');
    expect(await written()).toBe('Tidy up the reading list');
    await gallery.page.waitForSelector(`[data-mode="${mode}"]`);
  });

  it('gives up a menu for who writes on before it has the keyboard', async () => {
    await type('Tidy ');
    // The text comes from a timer without delay, right after the press that opens the menu. The
    // script ends in this promise, so `evaluate` returns only when the text has been inserted.
    await gallery.page.evaluate(`{
      const chip = document.querySelector('.model-chip');
      chip.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }));
      chip.click();
      new Promise((opened) => setTimeout(opened)).then(() =>
        document.execCommand('insertText', false, 'up'));
    }`);
    await gallery.page.waitForFunction(
      `document.querySelector('.composer-input').textContent.includes('up')`,
    );
    await type(' the list');
    expect(await written()).toBe('Tidy up the list');
  });

  it('changes the mode of the next task, also when that has settings of its own', async () => {
    const mode = () => gallery.page.$eval('[data-mode]', ({ dataset }) => dataset.mode);
    // Each selector matches only when the press before it has taken effect, so the locators wait
    // for every change of mode by themselves.
    await gallery.page.locator('[data-mode="agent"]').click();
    await gallery.page.locator('[data-mode="plan"]').click();
    await gallery.page.locator('[data-mode="goal"]').click();
    await gallery.page.focus('.composer-input');
    await choose('/plan');
    // The Enter inside `choose` only completes the command in the field. This one carries it out.
    await press('Enter');
    await vi.waitFor(async () => expect(await mode()).toBe('plan'));
  });

  it('is as it was before files that are refused', async () => {
    await type('see now');
    // There is no session here that could take them.
    await gallery.page.evaluate(`{
      const dataTransfer = new DataTransfer();
      for (const name of ['a.zip', 'b.zip', 'c.zip']) dataTransfer.items.add(new File(['x'], name));
      const event = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
      document.querySelector('.composer-input').dispatchEvent(event);
    }`);
    // The notice tells that the refusal has been dealt with. Looking at the field any sooner would
    // prove nothing.
    await gallery.page.waitForSelector('.toast');
    expect(await written()).toBe('see now');
  });

  it('is one text for screen readers', async () => {
    await type('in ');
    await choose('@board');
    await type(' now');
    const session = await gallery.page.createCDPSession();
    const { nodes } = await session.send('Accessibility.getFullAXTree');
    // The tree comes as a flat list whose nodes name their children by id, so it takes a map to
    // walk it.
    const byId = new Map(nodes.map((node) => [node.nodeId, node]));
    const read = (id: string): string => {
      const { role, name, childIds = [] } = byId.get(id) ?? {};
      // The walk stops at words and images and takes their names. Going on to what lies below them
      // could count the same text twice.
      const isWord = role?.value === 'StaticText' || role?.value === 'image';
      return isWord ? name?.value : childIds.map(read).join('');
    };
    const field = nodes.find(({ role }) => role?.value === 'textbox');
    expect(read(field?.nodeId ?? '')).toBe('in board.ts now');
  });
});

describe('completion', () => {
  it('offers commands at the start, and skills within the text', async () => {
    const names = async () => {
      await gallery.page.waitForSelector('.composer-ac-item');
      return gallery.page.$$eval('.composer-ac-name', (found) =>
        found.map((one) => one.textContent),
      );
    };
    await type('/');
    expect(await names()).toEqual(['/plan-mode', '/draw']);
    await press('Escape', 'Backspace');
    await gallery.page.waitForSelector('.composer-ac-item', { hidden: true });
    await type('now /');
    // Polled, as a list may already be there while it still answers to an earlier text.
    await vi.waitFor(async () => expect(await names()).toEqual(['/draw']));
  });

  it('keeps its list while an input method puts a word together', async () => {
    const session = await gallery.page.createCDPSession();
    const names = () =>
      gallery.page.$$eval('.composer-ac-name', (found) => found.map((one) => one.textContent));
    await type('@');
    await gallery.page.waitForSelector('.composer-ac-item');
    const all = await names();
    for (const text of ['b', 'bo']) {
      const composed = { text, selectionStart: text.length, selectionEnd: text.length };
      await session.send('Input.imeSetComposition', composed);
      await gallery.page.waitForFunction(
        `document.querySelector('.composer-input').innerText === '@${text}'`,
      );
    }
    // The list still has all its entries, although 'bo' would leave only one of them.
    expect(await names()).toEqual(all);
    // Inserting text ends the composition with this word, and only now may the list narrow down.
    await session.send('Input.insertText', { text: 'bo' });
    await vi.waitFor(async () => expect(await names()).toEqual(['board.ts']));
  });

  it('follows a Korean word letter by letter', async () => {
    const session = await gallery.page.createCDPSession();
    const compose = (text: string) =>
      session.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
    const isOffered = (offered: boolean) =>
      vi.waitFor(async () =>
        expect((await gallery.page.$('.composer-ac-item')) !== null).toBe(offered),
      );
    await type('@');
    await isOffered(true);
    // No path contains this letter, so the list must go while the word is still being composed. It
    // may not wait for the end as it does for Latin letters.
    await compose('ㅎ');
    await isOffered(false);
    // An empty composition takes the letter back and leaves '@' alone.
    await compose('');
    await isOffered(true);
  });

  it('takes what answers to the last letter, however fast one types', async () => {
    await type('@');
    await gallery.page.waitForSelector('.composer-ac-item');
    // The key follows in the same script, when the list on the screen still answers to '@' alone.
    // Taking an entry from that list could give the wrong file.
    await gallery.page.evaluate(`{
      const field = document.querySelector('.composer-input');
      document.execCommand('insertText', false, 'rem');
      field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', bubbles: true }));
    }`);
    expect(await written()).toBe('[reminders.ts]');
  });

  it.each(['', ' and more'])('decides what Enter means before "%s" also later', async (more) => {
    // The index of files waits for `saving`, so Enter comes before there is any entry to take.
    await gallery.page.evaluate('window.saving = new Promise((end) => { window.saved = end; }); 0');
    await type('see @board');
    // What Enter is to do is settled by the text before the caret at that moment. Words that
    // follow must neither change the choice nor be swallowed by it.
    await gallery.page.evaluate(`{
      const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
      document.querySelector('.composer-input').dispatchEvent(enter);
      document.execCommand('insertText', false, '${more}');
      window.saved();
    }`);
    await vi.waitFor(async () => expect(await written()).toBe(`see [board.ts]${more}`));
    await type('!');
    expect(await written()).toBe(`see [board.ts]${more}!`);
  });

  it('leaves a path alone that begins like a command', async () => {
    await type('look in /usr');
    await gallery.page.waitForSelector('.composer-autocomplete', { hidden: true });
    // Removes 'usr', so that only the slash is left, and the list for skills opens again.
    await press('Backspace', 'Backspace', 'Backspace');
    await gallery.page.waitForSelector('.composer-ac-item');
  });

  it('stays closed for a word once it was closed', async () => {
    await type('@b');
    await gallery.page.waitForSelector('.composer-autocomplete');
    await press('Escape');
    // Another letter still belongs to the word for which the list was closed, so it may not open
    // again.
    await type('o');
    await gallery.page.waitForSelector('.composer-autocomplete', { hidden: true });
    expect(await written()).toBe('@bo');
    // A list that came now would take this key.
    await gallery.page.focus('.send-btn');
    await gallery.page.focus('.composer-input');
    // Gives a list that comes back with the focus the time to show itself.
    await gallery.page.evaluate('new Promise((drawn) => setTimeout(drawn, 100))');
    await press('Tab');
    expect(await written()).toBe('@bo');
    // Tab has moved the focus out of the field, as there was no list to take the key.
    await gallery.page.focus('.composer-input');
    // The space starts a new word, to which the earlier Escape no longer applies.
    await choose(' @remind');
    expect(await written()).toBe('@bo [reminders.ts]');
  });
});
