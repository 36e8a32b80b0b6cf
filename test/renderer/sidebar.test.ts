/*
 * Drives the sidebar by real pointer and keyboard input: selecting, dragging, menus, cards,
 * dialogs and its width. Before each test the gallery is opened anew and a small bridge is put
 * into the page, which logs each request in `asked` and answers a few channels; the others fail
 * with `NONE`. Some answers stay pending on purpose, to hold a dialog in the middle of its work. A
 * test that changes the viewport has to set it back, since the browser page is shared.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { IPC } from '#shared/ipc';
import { type GalleryBrowser, openGallery } from '#test/gallery';

const HARBOR = '/home/ada/harbor-times';
const NOTES = '/home/ada/field-notes';

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
  // All projects are in view, to be dragged to.
  await gallery.page.setViewport({ width: 1200, height: 900 });
});
afterAll(() => gallery.close());
beforeEach(async () => {
  await gallery.open('sidebar');
  // This function is sent to the page as text and can't see the module, so the channel names come
  // in as an argument.
  await gallery.page.evaluate((channels) => {
    const asked: unknown[][] = [];
    // Holds the resolver of the clone under way, so that the cancel request can end it. Before a
    // clone has begun, ending it does nothing.
    let endClone = (_: object) => {};
    const failure = (code: string) => ({ ok: false, error: { code, message: code } });
    const answers: Record<string, (request: Record<string, string>) => unknown> = {
      [channels.sessionMoveProject]: ({ sessionId, projectPath }) => ({
        ok: true,
        data: { session: { id: sessionId, projectPath, mode: 'agent' } },
      }),
      [channels.projectPickFolders]: () => ({
        ok: true,
        data: { folders: ['/home/ada'], canceled: false },
      }),
      [channels.projectCloneCheckout]: () =>
        new Promise((resolve) => {
          endClone = resolve;
        }),
      // Never settles, which keeps the rename dialog saving for as long as a test needs.
      [channels.sessionRename]: () => new Promise(() => {}),
      [channels.projectCloneCancel]: () => {
        // A cancelled clone ends as a failure of the clone request itself, while the cancel
        // request succeeds.
        endClone(failure('TOOL_ABORTED'));
        return { ok: true, data: { ok: true } };
      },
    };
    const invoke = async (channel: string, request: Record<string, string>) => {
      // Logged before it is answered, so also a request that fails, such as a delete, can be
      // counted.
      asked.push([channel, request]);
      return (await answers[channel]?.(request)) ?? failure('NONE');
    };
    const wexaDesktop = { invoke, on: () => () => {}, platform: 'linux' };
    Object.assign(globalThis, { asked, wexaDesktop });
  }, IPC.invoke);
});

const row = (id: string) => `[data-sidebar-session-row="${id}"] .thread-item-main`;
const project = (path: string) => `[data-sidebar-project-group="${path}"]`;
const askedFor = (channel: string) =>
  gallery.page.evaluate(
    (wanted) =>
      (globalThis as unknown as { asked: [string, unknown][] }).asked.flatMap(([name, request]) =>
        name === wanted ? [request] : [],
      ),
    channel,
  );
/**
 * Gives the ids in the order of the list, not in the order in which they were selected.
 */
const selected = () =>
  gallery.page.$$eval('.thread-item.selected', (rows) =>
    rows.map((one) => one.getAttribute('data-sidebar-session-row')),
  );
/**
 * Shortens each path to its last part: `/home/ada/field-notes` becomes `field-notes`.
 */
const projects = () =>
  gallery.page.$$eval('[data-sidebar-project-group]', (groups) =>
    groups.map((one) => one.getAttribute('data-sidebar-project-group')?.split('/').at(-1)),
  );

/**
 * `share` says how far down the target the drop falls: 0.5 is its middle, 0.1 close to its upper
 * edge. Both boxes are measured before the button goes down, since a drag may move what is on the
 * page.
 */
async function drag(from: string, to: string, share = 0.5) {
  const { mouse } = gallery.page;
  const start = await (await gallery.page.$(from))?.boundingBox();
  const end = await (await gallery.page.$(to))?.boundingBox();
  if (!start || !end) throw new Error(`no way from ${from} to ${to}`);
  await mouse.move(start.x + 60, start.y + start.height / 2);
  await mouse.down();
  // A short way first, so that the drag has begun before the pointer heads for its target.
  await mouse.move(start.x + 80, start.y + start.height / 2 + 20, { steps: 3 });
  await mouse.move(end.x + 60, end.y + end.height * share, { steps: 3 });
  await mouse.up();
}

it('moves what is selected into the project that it is dragged to', async () => {
  await gallery.page.keyboard.down('Control');
  await gallery.page.click(row('cache'));
  await gallery.page.keyboard.up('Control');
  await gallery.page.keyboard.down('Shift');
  // Shift extends the selection from `cache` down to `4`, which takes in the three rows between
  // them.
  await gallery.page.click(row('4'));
  await gallery.page.keyboard.up('Shift');
  const wanted = ['cache', 'map', 'times', '3', '4'];
  await vi.waitFor(async () => expect(await selected()).toEqual(wanted));
  // Dragging one selected row has to take the others along.
  await drag(row('3'), `${project(NOTES)} .project-toggle`);
  await vi.waitFor(async () => expect(await selected()).toEqual([]));
  // One of them runs, and stays.
  const moved = ['cache', 'map', '3', '4'].map((sessionId) => ({ sessionId, projectPath: NOTES }));
  // `times` was selected too but is not asked for. The rest are moved one request at a time, in
  // the order of the list.
  await vi.waitFor(async () =>
    expect(await askedFor(IPC.invoke.sessionMoveProject)).toEqual(moved),
  );
});

it('scrolls the list that something is dragged over', async () => {
  const { page } = gallery;
  // A window this low makes the list longer than its room, so that there is something to scroll.
  await page.setViewport({ width: 1200, height: 500 });
  const scrolled = (list: string) => page.$eval(list, ({ scrollTop }) => scrollTop);
  const start = await (await page.$(row('tide')))?.boundingBox();
  const list = await (await page.$('.sidebar-session-groups'))?.boundingBox();
  if (!start || !list) throw new Error('nothing to drag');
  await page.mouse.move(start.x + 60, start.y + 10);
  await page.mouse.down();
  // The pointer comes to rest 4 pixels above the lower end of the list. The scrolling has to go on
  // from there without further moves.
  await page.mouse.move(list.x + 60, list.y + list.height - 4, { steps: 5 });
  await vi.waitFor(async () =>
    expect(await scrolled('.sidebar-session-groups')).toBeGreaterThan(50),
  );
  await page.mouse.up();
  // The other tests need the full height again, to have all projects in view.
  await page.setViewport({ width: 1200, height: 900 });
});

it('comes back as wide as it was when it has been dragged away', async () => {
  const { page } = gallery;
  const width = () => page.$eval('.sidebar', ({ offsetWidth }) => offsetWidth);
  const dragEdge = async (to: number) => {
    // Takes hold of the edge one pixel inside the sidebar, wherever its present width has put it.
    await page.mouse.move((await width()) - 1, 500);
    await page.mouse.down();
    await page.mouse.move(to, 500, { steps: 8 });
    await page.mouse.up();
  };
  await dragEdge(330);
  await vi.waitFor(async () => expect(await width()).toBeGreaterThan(300));
  const wide = await width();
  // Far too narrow, so the sidebar closes. The width to come back to is the one before this drag,
  // not one passed on the way.
  await dragEdge(100);
  await page.waitForSelector('.sidebar', { hidden: true });
  await page.locator('.ct-lead button').click();
  await vi.waitFor(async () => expect(await width()).toBe(wide));
  // Its edge is where it will stay.
  await page.waitForFunction("!document.querySelector('.sidebar-place.is-entering')");
  // A double click on the edge brings the standard width of 275 back.
  await page.mouse.click(wide - 1, 500, { count: 2 });
  await vi.waitFor(async () => expect(await width()).toBe(275));
});

it('moves a project among its like, by the pointer and by keys', async () => {
  expect(await projects()).toEqual(['quay-signs', 'harbor-times', 'field-notes', 'ferry-board']);
  // Dropped at a tenth of the height of `harbor-times`, the project lands above it rather than
  // below.
  await drag(`${project(NOTES)} .project-toggle`, `${project(HARBOR)} .project-toggle`, 0.1);
  expect(await projects()).toEqual(['quay-signs', 'field-notes', 'harbor-times', 'ferry-board']);
  await gallery.page.focus(`${project(NOTES)} .project-toggle`);
  // A pinned one stays above it.
  await gallery.page.keyboard.press('ArrowUp');
  // The press before it changed nothing, as the pinned `quay-signs` is next above. This one swaps
  // `field-notes` with `harbor-times`, which gives the order of the start again.
  await gallery.page.keyboard.press('ArrowDown');
  const order = ['quay-signs', 'harbor-times', 'field-notes', 'ferry-board'];
  expect(await projects()).toEqual(order);
  // After a press, the arrow keys move the focus, not the project.
  for (let press = 0; press < 2; press += 1) {
    await gallery.page.click(`${project(NOTES)} .project-toggle`);
    await gallery.page.keyboard.press('ArrowUp');
  }
  // Had either ArrowUp moved the project, `field-notes` would stand above `harbor-times`.
  expect(await projects()).toEqual(order);
});

it('shows no card of a row that has moved under a resting pointer', async () => {
  const { page } = gallery;
  const isShown = async () => (await page.$('.sidebar-session-hover-card')) !== null;
  // As soon as the pointer enters `map`, 28 pixels of room open above `cache`. The rows slide
  // down, and another comes to lie under a pointer that has not moved.
  await page.evaluate(`{
    const room = document.createElement('div');
    room.style.height = '28px';
    const above = document.querySelector('${row('cache')}').closest('[data-sidebar-session-row]');
    const makeRoom = () => above.before(room);
    document.querySelector('${row('map')}').addEventListener('pointerover', makeRoom, { once: true });
  }`);
  await page.hover(row('map'));
  // Long enough for a card to have opened, had the row under the pointer been taken as pointed at.
  await new Promise((passed) => setTimeout(passed, 900));
  expect(await isShown()).toBe(false);
  const { x, y } = (await (await page.$(row('cache')))?.boundingBox()) ?? { x: 0, y: 0 };
  // A true move over the same row does open the card, so the check above did not pass merely
  // because cards never open.
  await page.mouse.move(x + 30, y + 10);
  await page.waitForSelector('.sidebar-session-hover-card.is-open');
});

it('lets a row be pressed below the one whose card is open', async () => {
  const { page } = gallery;
  await page.hover(row('cache'));
  await page.waitForSelector('.sidebar-session-hover-card.is-open');
  // The press has to reach the row itself, not the card that is still open from `cache`.
  await page.click(row('map'));
  await page.waitForSelector(`${row('map')}[aria-current]`);
});

it('deletes after a second press, and not after a double click', async () => {
  await gallery.page.click(row('cache'), { button: 'right' });
  await gallery.page.locator('[data-action="delete-session"]').click({ count: 2 });
  // Both clicks of a double click count as one press here, so nothing is deleted yet.
  expect(await askedFor(IPC.invoke.sessionDelete)).toEqual([]);
  // A button that waits for its second press for too long wants both again.
  await vi.waitFor(async () => {
    await gallery.page.click('[data-action="delete-session"]');
    // Each try presses once more until the delete has been asked for. The comparison also fails if
    // it was asked for twice.
    expect(await askedFor(IPC.invoke.sessionDelete)).toEqual(['cache']);
  });
});

it('opens a menu again after Escape, and closes it by its own button', async () => {
  const { page } = gallery;
  const button = `${project(HARBOR)} [aria-haspopup="menu"]`;
  await page.focus(button);
  // The button is focused only once, before the loop. The Enter of the second round opens the menu
  // only if Escape has given the focus back to the button.
  for (const close of [() => page.keyboard.press('Escape'), () => page.click(button)]) {
    await page.keyboard.press('Enter');
    await page.waitForSelector('.context-menu.is-open :focus');
    await close();
    await page.waitForSelector('.context-menu', { hidden: true });
  }
});

it('selects by keyboard, and leaves the keyboard in the list when rows go', async () => {
  const { keyboard } = gallery.page;
  // Gives nothing when the focus is outside the rows, for example when it has fallen back to the
  // body.
  const focusedRow = () =>
    gallery.page.evaluate(
      `document.activeElement.closest('[data-sidebar-session-row]')?.dataset.sidebarSessionRow`,
    );
  await gallery.page.focus(row('cache'));
  await keyboard.down('Control');
  await keyboard.press('Enter');
  await keyboard.up('Control');
  expect(await selected()).toEqual(['cache']);
  await keyboard.press('Escape');
  // Opens the row's menu and picks from it by keyboard alone. It waits until the menu has closed,
  // so that the focus is looked at after the menu has let go of it.
  const choose = async (action: string) => {
    await gallery.page.focus(`[data-sidebar-session-row="cache"] .thread-item-more`);
    await keyboard.press('Enter');
    await gallery.page.waitForSelector('.context-menu.is-open :focus');
    await gallery.page.focus(`[data-action="${action}"]`);
    await keyboard.press('Enter');
    await gallery.page.waitForSelector('.context-menu.is-open', { hidden: true });
  };
  await choose('toggle-session-pin');
  // Pinning moves the row to another place, and the focus has to go with it.
  await vi.waitFor(async () => expect(await focusedRow()).toBe('cache'));
  await choose('toggle-session-archive');
  // The archived row is gone, so any other row may have the focus, but one must: without one there
  // is no id to match.
  await vi.waitFor(async () => expect(await focusedRow()).toMatch(/./));
  expect(await gallery.page.$(row('cache'))).toBeNull();
});

it('archives what runs before it is stopped, and stops it for sure when asked again', async () => {
  const { page } = gallery;
  // The handle keeps `seen` in the page, so the later waits look at the living list and not at a
  // copy of it.
  const stops = await page.evaluateHandle((channel) => {
    const bridge = (globalThis as unknown as { wexaDesktop: { invoke: unknown } }).wexaDesktop;
    const seen: (string | null)[] = [];
    // Each stop notes the preferences as they are stored at that moment. `push` returns the new
    // length, so the first stop gets 1 and throws, while the second gets 2 and succeeds.
    bridge.invoke = async (asked: string) => {
      if (asked !== channel) return { ok: true, data: {} };
      // The first one fails.
      if (seen.push(localStorage.getItem('wexa.desktop.sidebarPreferences')) === 1) throw 'lost';
      return { ok: true, data: {} };
    };
    return seen;
  }, IPC.invoke.agentAbort);
  await page.click(row('times'), { button: 'right' });
  await page.locator('[data-action="toggle-session-archive"]').click();
  await page.locator('.dialog .btn-primary').click();
  await page.waitForFunction((seen) => seen.length === 1, {}, stops);
  // The dialog is still there after the failure, and the same button tries again.
  await page.locator('.dialog .btn-primary').click();
  await page.waitForFunction((seen) => seen.length === 2, {}, stops);
  // The first note was taken when the first stop arrived. That `times` is archived in it proves
  // the order: archived first, then stopped.
  const [preferences] = await stops.jsonValue();
  expect(JSON.parse(String(preferences)).sessionMeta).toMatchObject({ times: { archived: true } });
});

it('keeps what is typed while a dialog saves out of the conversation behind it', async () => {
  const { page } = gallery;
  await page.click(row('cache'), { button: 'right' });
  await page.locator('[data-action="rename-session"]').click();
  await page.locator('#session-rename-input').fill('Tide cache');
  await page.keyboard.press('Enter');
  // The rename is never answered, so the dialog stays busy through all that follows.
  await page.waitForSelector('dialog[aria-busy]');
  // A press beside the dialog, then letters and Tab: each could carry the focus to the
  // conversation behind it.
  await page.mouse.click(1100, 850);
  await page.keyboard.type('yes');
  await page.keyboard.press('Tab');
  // The dialog itself holds the focus, so the letters had no field to land in.
  expect(await page.evaluate('document.activeElement.id')).toBe('session-rename-dialog');
});

it('goes back to the form of a new project when its clone is cancelled', async () => {
  const { page } = gallery;
  await page.click('[data-action="new-project"]');
  await page.locator('::-p-text(Git repository)').click();
  await page.locator('input[placeholder^="https:"]').fill('https://example.org/ada/notes.git');
  // The folder comes from the fake's answer, `/home/ada`, with no real picker opened.
  await page.locator('.dialog .folder-row .btn').click();
  await page.locator('.dialog .btn-primary:not(:disabled)').click();
  // The clone is pending from here until the cancel request ends it.
  await page.locator('.dialog [role="progressbar"]').wait();
  await page.locator('.dialog .btn-ghost').click();
  // The main button can be pressed again only when the form is back and still filled in.
  await page.locator('.dialog .btn-primary:not(:disabled)').wait();
  const name = await page.$eval('.dialog input', (field) => (field as { value?: string }).value);
  // The name made from the address, `notes` out of `notes.git`, has outlived the cancelled clone.
  expect(name).toBe('notes');
  // The clone did fail, with `TOOL_ABORTED`, but the user wanted that, so it is not reported as an
  // error.
  expect(await page.$$('.toast.error')).toEqual([]);
});

it('leads to the plugins, and back by the same button', async () => {
  const { page } = gallery;
  const plugins = await page.waitForSelector('[data-nav="plugins"]');
  await plugins?.click();
  await page.waitForSelector('[data-nav="plugins"][aria-pressed="true"]');
  // Presses the very element found at first, so the button has to stay in the page when the view
  // changes.
  await plugins?.click();
  await page.waitForSelector('[data-nav="plugins"][aria-pressed="false"]');
});

it('styles the window anew only once a drag of its edge rests', async () => {
  const { page } = gallery;
  // Collects a record for each change of the shell's `style` attribute, in a list that stays in
  // the page and is read after the drag.
  const styled = await page.evaluateHandle(`(() => {
    const changes = [];
    const observer = new MutationObserver((found) => changes.push(...found));
    observer.observe(document.querySelector('.app-shell'), { attributeFilter: ['style'] });
    return changes;
  })()`);
  const handle = page.locator('.sidebar-resize-handle');
  const { x, y } = await handle.map((at) => at.getBoundingClientRect().toJSON()).wait();
  await page.mouse.move(x + 2, y + 300);
  await page.mouse.down();
  // Thirty moves of one pixel each. Styling the shell at each of them would leave about thirty
  // records.
  await page.mouse.move(x + 32, y + 300, { steps: 30 });
  await page.mouse.up();
  const width = await page.$eval('.sidebar', (sidebar) => sidebar.getBoundingClientRect().width);
  // Once the drag rests, the shell has to carry the width that the sidebar really has.
  await page.waitForFunction(
    `document.querySelector('.app-shell').style.getPropertyValue('--ds-sidebar-width') === '${width}px'`,
  );
  // Below twenty leaves room for a few changes at the start and the end, but not for one at each
  // move.
  expect(await page.evaluate((changes) => (changes as unknown[]).length, styled)).toBeLessThan(20);
});
