/*
 * Drives tooltips, menus, popovers, dialogs, toasts and announcements with real pointer and
 * keyboard input, and checks what is open and where the focus is. The `overlays` page is opened
 * before each test, and groups that need something open add a `beforeEach` that runs after that.
 * Small helpers wrap the shared page. Those that wait are for changes that take a moment, while a
 * plain `expect` on `focused`, `has` or `tooltips` looks once and demands that the state already
 * holds.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
});
afterAll(() => gallery.close());
beforeEach(() => gallery.open('overlays'));

/**
 * The keys go one after the other, each pressed and released before the next, so a sequence such
 * as two arrows moves two steps.
 */
const press = async (...keys: Parameters<GalleryBrowser['page']['keyboard']['press']>[0][]) => {
  for (const key of keys) await gallery.page.keyboard.press(key);
};
/**
 * A locator waits until its element is visible, enabled and at rest before it acts, so no separate
 * wait is needed for something that is just appearing.
 */
const click = (selector: string) => gallery.page.locator(selector).click();
const hover = (selector: string) => gallery.page.locator(selector).hover();
const has = async (selector: string) => (await gallery.page.$(selector)) !== null;
/**
 * Satisfied when the element is hidden as well as when it has left the document. Tests that need
 * it truly removed ask `has` or count the elements.
 */
const gone = (selector: string) => gallery.page.waitForSelector(selector, { hidden: true });
const shown = (selector: string) => gallery.page.waitForSelector(selector, { visible: true });

/** The name of what has the focus: how a screen reader would call it. */
const focused = () =>
  gallery.page.evaluate(`(() => {
    const { activeElement: element } = document;
    const label = element.getAttribute('aria-label') ?? element.labels?.[0]?.textContent;
    return (label ?? element.textContent).trim();
  })()`);
/**
 * Polls, because the focus often moves a little after the key or press that causes it.
 */
const expectFocus = (name: string) => vi.waitFor(async () => expect(await focused()).toBe(name));

const texts = (selector: string) =>
  gallery.page.$$eval(selector, (elements) => elements.map(({ textContent }) => textContent));

describe('a tooltip', () => {
  const tooltips = () => texts('[role="tooltip"]');
  // The whole list is compared, so one name also means that no second tooltip is left, and a call
  // without names waits until there is none.
  const expectTooltips = (...expected: string[]) =>
    vi.waitFor(async () => expect(await tooltips()).toEqual(expected));

  it('makes way for that of the next control, and goes with Escape', async () => {
    await hover('#tooltip-trigger');
    await expectTooltips('Add files');
    await hover('.platform-notice-button');
    await expectTooltips('Notifications');
    await press('Escape');
    await expectTooltips();
  });

  it('stays away after a press until the pointer comes anew', async () => {
    await hover('#tooltip-trigger');
    await expectTooltips('Add files');
    await click('#tooltip-trigger');
    // Looked at once, without polling: the press itself has to remove the tooltip.
    expect(await tooltips()).toEqual([]);
    // The press has left the focus on the trigger. Two rounds show that the tooltip returns with
    // the pointer each time, and that the focus neither blocks it nor keeps it open when the
    // pointer moves on.
    for (const _ of ['once', 'and again, though it has the focus now']) {
      await hover('.platform-notice-button');
      await expectTooltips('Notifications');
      await hover('#tooltip-trigger');
      await expectTooltips('Add files');
    }
  });

  it('does not come back when the page scrolls as it goes', async () => {
    await hover('#tooltip-trigger');
    await expectTooltips('Add files');
    // Both events are sent in one go, so the scroll arrives while the tooltip is still on its way
    // out. Handling the scroll must not bring it back.
    await gallery.page.evaluate(
      `for (const type of ['blur', 'scroll']) dispatchEvent(new Event(type))`,
    );
    await expectTooltips();
  });

  it('waits for the pointer when the page has moved its control under it', async () => {
    // The pointer rests at (600, 5) first, then a style puts the control there with its left edge
    // at 590. The browser now counts it as hovered although the pointer has not moved.
    await gallery.page.mouse.move(600, 5);
    await gallery.page.addStyleTag({
      content: '#tooltip-trigger { position: fixed; top: 0; left: 590px }',
    });
    await gallery.page.waitForSelector('#tooltip-trigger:hover');
    // Absence cannot be waited for, so the test gives a tooltip 600 ms in which it could wrongly
    // appear.
    await new Promise((resolve) => setTimeout(resolve, 600));
    expect(await tooltips()).toEqual([]);
    // A single pixel of real movement is enough to count as the pointer coming to the control.
    await gallery.page.mouse.move(601, 6);
    await expectTooltips('Add files');
    await gallery.open('controls');
  });

  it('with help opens at a press, and goes with the focus', async () => {
    await gallery.open('controls');
    await click('.ui-help-icon');
    await shown('[role="tooltip"]');
    // With the pointer away, only the focus can still hold the help open, so the Tab that follows
    // tests the focus alone.
    await gallery.page.mouse.move(0, 0);
    await press('Tab');
    await gone('[role="tooltip"]');
  });

  it('opens for the keyboard too, and inside the window', async () => {
    // A window 60 pixels high leaves little room around the control, so a bubble placed without
    // regard to the edge would stick out. At least 8 pixels must remain above it.
    await gallery.page.setViewport({ width: 1200, height: 60 });
    await gallery.page.focus('#tooltip-trigger');
    const bubble = await shown('[role="tooltip"]');
    const box = await bubble?.boundingBox();
    // The size goes back before the assertion, so a failure does not leave the small window to the
    // tests that follow.
    await gallery.page.setViewport({ width: 1200, height: 800 });
    expect(box?.y).toBeGreaterThanOrEqual(8);
  });
});

describe('a menu', () => {
  it('is driven by the keyboard and gives the focus back', async () => {
    await gallery.page.focus('#menu-trigger');
    await press('Enter');
    await expectFocus('Pin');
    // The first step reaches `Rename task`, the second skips the disabled item and lands on
    // `Delete`. As that is the last, one more step wraps to `Pin`.
    await press('ArrowDown', 'ArrowDown');
    expect(await focused(), 'past what is disabled').toBe('Delete');
    await press('ArrowDown');
    expect(await focused(), 'around').toBe('Pin');
    await press('r');
    expect(await focused(), 'to a letter').toBe('Rename task');
    await press('Escape');
    await expectFocus('Session actions');
    expect(await has('[role="menu"]')).toBe(false);
  });

  it('does nothing by the key that has opened it and is still held', async () => {
    await gallery.page.focus('#menu-trigger');
    await gallery.page.keyboard.down('Enter');
    await expectFocus('Pin');
    // A second `down` without an `up` is sent as a repeat of the held key. If the menu took it for
    // a new press, it would carry out `Pin`, which has the focus.
    await gallery.page.keyboard.down('Enter');
    await gallery.page.keyboard.up('Enter');
    expect(await focused()).toBe('Pin');
  });

  it('closes when something else is pressed', async () => {
    await click('#menu-trigger');
    await shown('[role="menu"].is-open');
    await click('#context-target');
    await gone('[role="menu"]');
  });

  it('stays inside the window when it opens under the pointer', async () => {
    await gallery.page.setViewport({ width: 1200, height: 100 });
    await gallery.page.locator('#context-target').click({ button: 'right' });
    await shown('.context-menu.is-open');
    // Read before the window grows again, since the menu's place is what the low window has
    // forced: 8 pixels from the top.
    const top = await gallery.page.$eval('.context-menu', (menu) => menu.offsetTop);
    await gallery.page.setViewport({ width: 1200, height: 800 });
    expect(top).toBe(8);
    // Nothing was pressed since the menu opened, so it is the change of the window's size that
    // closes it.
    await gone('.context-menu');
  });

  it('stays while something scrolls by itself, and goes when the user scrolls', async () => {
    await gallery.page.locator('#context-target').click({ button: 'right' });
    await shown('.context-menu.is-open');
    // A script scrolls a box elsewhere in the page, as a growing reply would. The promise resolves
    // one frame after the scroll event, so the menu has had the chance to react before it is
    // looked at.
    await gallery.page.evaluate(`new Promise((scrolled) => {
      const reply = document.createElement('div');
      reply.style = 'height: 50px; overflow: auto';
      reply.innerHTML = '<div style="height: 500px"></div>';
      document.body.append(reply);
      reply.onscroll = () => requestAnimationFrame(scrolled);
      reply.scrollTop = 100;
    })`);
    expect(await has('.context-menu.is-open')).toBe(true);
    await gallery.page.mouse.move(5, 5);
    await gallery.page.mouse.wheel({ deltaY: 50 });
    await gone('.context-menu');
  });

  it('acts on the text that was selected when it opened', async () => {
    // Three clicks select the whole line. The right click and the move of the focus to `Copy` come
    // after it, and neither may lose the text that was selected.
    await gallery.page.locator('#context-target').click({ count: 3 });
    await gallery.page.locator('#context-target').click({ button: 'right' });
    await expectFocus('Copy');
    await press('Enter');
    await gone('.context-menu');
    expect((await texts('#context-target output')).map((text) => text.trim())).toEqual([
      'Press the right button here.',
    ]);
  });
});

describe('what a popover opens', () => {
  const popover = '[role="dialog"].is-open';
  beforeEach(async () => {
    await click('#popover-trigger');
    await shown(popover);
  });

  // The list of options counts as part of the popover, so a press in it is not a press outside.
  // The trigger's label changes to the new choice while the popover stays open.
  it('belongs to it: a list gives its choice back', async () => {
    await click('[aria-label="Window: 128K"]');
    await gallery.page.locator('[role="option"]::-p-text(256K)').click();
    await shown('[aria-label="Window: 256K"]');
    expect(await has(popover)).toBe(true);
  });

  it('belongs to it: a dialog can be used', async () => {
    await click('#compact');
    await gallery.page.locator('dialog input').fill('Everything');
    await click('dialog .btn-primary');
    await gone('dialog');
    expect(await has(popover)).toBe(true);
    // After the dialog has closed, a press elsewhere must still close the popover; being spared
    // during the dialog is not lasting.
    await click('#context-target');
    await gone(popover);
  });

  it('is reached with the Tab key alone, which goes round in it', async () => {
    await gallery.page.focus(`${popover} button`);
    const names = new Set<unknown>();
    // There are two stops, so six presses go round three times. The name is noted before each
    // press, and a focus that escaped would add a third name to the set.
    for (let stops = 0; stops < 6; stops += 1) {
      names.add(await focused());
      await press('Tab');
    }
    expect(names).toEqual(new Set(['Window: 128K', 'Compact…']));
  });

  it('goes with it when a page within the page is pressed', async () => {
    // Presses inside a frame go to the frame's own document and send no pointer events to this
    // one, so the popover has to notice them in another way.
    await gallery.page.evaluate(`(() => {
      const frame = document.createElement('iframe');
      frame.style = 'position: fixed; inset: auto 0 0 auto';
      document.body.append(frame);
    })()`);
    await click('iframe');
    await gone(popover);
  });
});

describe('a dialog', () => {
  beforeEach(async () => {
    await click('#dialog-trigger');
    await expectFocus('Name');
  });

  it('keeps the focus inside and gives it back', async () => {
    // The focus starts on the name field rather than on the first stop, `Close`. Three steps lead
    // to `Save`, the last stop, and the fourth wraps to `Close`; Shift with Tab goes back over the
    // same edge.
    await press('Tab', 'Tab', 'Tab');
    expect(await focused()).toBe('Save');
    await press('Tab');
    expect(await focused()).toBe('Close');
    await gallery.page.keyboard.down('Shift');
    await press('Tab');
    await gallery.page.keyboard.up('Shift');
    expect(await focused()).toBe('Save');
    await press('Escape');
    await expectFocus('Rename task');
  });

  it('has the keyboard before the next frame is drawn, as fast hands write on', async () => {
    await press('Escape');
    await expectFocus('Rename task');
    // Frame callbacks are swallowed while the dialog opens, so a focus that waited for one would
    // not come. Only a zero timeout passes before the active element is read, which must already
    // be the input.
    const hasFocus = `(async () => {
      const draw = window.requestAnimationFrame;
      window.requestAnimationFrame = () => 0;
      document.querySelector('#dialog-trigger').click();
      await new Promise((resolve) => setTimeout(resolve));
      window.requestAnimationFrame = draw;
      return document.activeElement.localName;
    })()`;
    expect(await gallery.page.evaluate(hasFocus)).toBe('input');
  });

  it('keeps the keyboard while the control that has it rests or goes', async () => {
    // A focused button that is disabled loses the keyboard. The script lets a frame and a timeout
    // pass before it enables the button again, and the focus must then be back on `Save`.
    await gallery.page.evaluate(`(async () => {
      const button = document.querySelector('dialog .btn-primary');
      button.focus();
      button.disabled = true;
      await new Promise((rendered) => requestAnimationFrame(() => setTimeout(rendered)));
      button.disabled = false;
    })()`);
    await expectFocus('Save');
    // With the button removed there is nothing to return to. The dialog itself takes the focus,
    // since on the body the keys would no longer reach it.
    await gallery.page.evaluate(`document.activeElement.remove()`);
    await vi.waitFor(async () =>
      expect(await gallery.page.evaluate('document.activeElement.localName')).toBe('dialog'),
    );
  });

  it('goes with a press beside it until something was filled in', async () => {
    await gallery.page.keyboard.type('Tides');
    // The press at (5, 5) lies beside the dialog. With `Tides` typed in, it must not throw the
    // text away, whereas Escape closes the dialog regardless. Opened anew and left untouched, it
    // goes with the same press.
    await gallery.page.mouse.click(5, 5);
    expect(await focused()).toBe('Name');
    await press('Escape');
    await expectFocus('Rename task');
    await click('#dialog-trigger');
    await expectFocus('Name');
    await gallery.page.mouse.click(5, 5);
    await expectFocus('Rename task');
  });

  it('leaves Escape, Tab and a press beside it to the list that is open in it', async () => {
    await press('Tab');
    const closings = [
      () => press('Escape'),
      () => press('Tab'),
      () => gallery.page.mouse.click(5, 5),
    ];
    // Each of the three would otherwise act on the dialog: close it or move on within it. Here
    // each may close just the list, and the focus returns to the control that opened it, ready for
    // the next round.
    for (const close of closings) {
      await press('ArrowDown');
      await expectFocus('harbor-times');
      await close();
      await expectFocus('Project: harbor-times');
    }
    await press('ArrowDown');
    await expectFocus('harbor-times');
    // The list opened on the current choice, so one step down and Enter choose the next project.
    // Enter must not reach the dialog, which has to stay open.
    await press('ArrowDown', 'Enter');
    await expectFocus('Project: field-notes');
    expect(await has('dialog')).toBe(true);
  });
});

describe('a toast', () => {
  // Run with and without reduced motion, because a removal that relied on the end of an animation
  // would fail to come where none is played. The error toast shows that closing one leaves the
  // other.
  it.each(['no-preference', 'reduce'])('leaves once it is closed (motion: %s)', async (value) => {
    await gallery.page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value }]);
    await click('.toast.success button');
    await gone('.toast.success');
    expect(await has('.toast.error')).toBe(true);
  });
});

describe('the announcements', () => {
  // The page keeps the number of presentations on its body as text; the value is undefined until
  // there has been one.
  const presented = () => gallery.page.evaluate('document.body.dataset.presented');

  it('are read again at each opening, and count as seen once they show', async () => {
    await click('.platform-notice-button');
    await vi.waitFor(async () => expect(await presented()).toBe('1'));
    expect(await texts('.platform-notice-content')).toEqual(['Version 0.26 is here.']);
    await press('Escape');
    await gone('dialog');
    expect(await has('.platform-notice-button[aria-expanded="false"]')).toBe(true);
    await click('.platform-notice-button');
    // A count of 2 shows that the second opening presented the announcements again instead of
    // relying on the first.
    await vi.waitFor(async () => expect(await presented()).toBe('2'));
  });

  it('leave toasts in reach', async () => {
    await click('.platform-notice-button');
    await shown('.platform-notice-dialog');
    await click('.toast.success button');
    await gone('.toast.success');
    // The toast lies outside the dialog, yet pressing its button must neither be blocked nor count
    // as a press beside the dialog.
    expect(await has('.platform-notice-dialog')).toBe(true);
  });

  it.each([
    ['', 'No announcements at the moment.'],
    ['fails', 'Unable to load announcements. Please retry.Retry'],
  ])('say so when there is nothing to see (%j)', async (notice, text) => {
    await gallery.open('overlays', { notice });
    await click('.platform-notice-button');
    // The text of the whole section is compared, so the label of the `Retry` button follows the
    // sentence without a space.
    await vi.waitFor(async () => expect(await texts('dialog > section')).toEqual([text]));
    // An opening that had nothing to show must not count as having presented anything.
    expect(await presented()).toBeUndefined();
  });
});
