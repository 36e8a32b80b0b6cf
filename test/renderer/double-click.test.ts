import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;

beforeAll(async () => {
  gallery = await openGallery();
  await gallery.open('controls');
});
afterAll(() => gallery.close());

/**
 * Shows `before` over the whole page, and `after` once it was pressed: another element, or another
 * text or state for the same one. Answers what a series of fast presses has reached.
 */
async function pressFast(before: string, after: string, count = 2): Promise<string> {
  await gallery.page.evaluate(`{
    document.querySelector('#place')?.remove();
    const place = document.createElement('div');
    place.id = 'place';
    place.style = 'position: fixed; inset: 0; z-index: 99999; font-size: 80px';
    document.body.append(place);
    const [before, after] = ${JSON.stringify([before, after])};
    place.innerHTML = before;
    window.reached = [];
    place.addEventListener('click', ({ target }) => {
      window.reached.push(target.textContent);
      if (window.reached.length > 1) return;
      if (after.startsWith('<')) place.innerHTML = after;
      else if (after in target) target[after] = 'true';
      else place.firstChild.textContent = after;
    });
  }`);
  await gallery.page.mouse.click(60, 60, { count });
  return String(await gallery.page.evaluate(`window.reached.join(', ')`));
}

/**
 * Presses a place as fast as a finger does. `counts` is how the browser counts them: whatever comes
 * under the pointer, it begins anew after three.
 */
async function press(x: number, y: number, counts: number[]): Promise<void> {
  const session = await gallery.page.createCDPSession();
  const place = { x, y, button: 'left' } as const;
  const start = Date.now() / 1000;
  for (const [index, clickCount] of counts.entries()) {
    // The time is told along: on a busy machine, presses that are sent may arrive far apart.
    const timestamp = start + index * 0.1;
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      await session.send('Input.dispatchMouseEvent', { ...place, type, clickCount, timestamp });
    }
  }
  await session.detach();
}

it.each([
  ['what has come under the pointer', '<button>Save</button>', '<button>Delete</button>'],
  ['what lies beside a dialog that has come', '<button>Save</button>', '<p>Beside</p>'],
  ['a button that has become another one', '<button>Save</button>', 'Stop'],
  ['a button that would close what it has opened', '<button>Save</button>', 'ariaExpanded'],
  ['a button that would take back its choice', '<button>Save</button>', 'ariaPressed'],
])('does not press %s with the second press of a double click', async (_, before, after) => {
  expect(await pressFast(before, after)).toBe('Save');
  // Who presses on means it.
  expect(await pressFast(before, after, 3)).toMatch(/^Save, \w+$/);
});

it('leaves double clicks alone that are meant', async () => {
  expect(await pressFast('<button>Next</button>', 'Next', 4)).toBe('Next, Next, Next, Next');
  expect(await pressFast('<button data-steps>Plan</button>', 'Goal')).toBe('Plan, Goal');
  // Text that is being written is drawn anew.
  expect(await pressFast('<p>tides</p>', '<p>tides rise</p>')).toBe('tides, tides rise');
  expect(await gallery.page.evaluate('String(getSelection()).trim()')).toBe('tides');
});

it('leaves the keyboard in the field that a button has opened before it was switched off', async () => {
  await pressFast('<p>a</p>', '<p>b</p>');
  await gallery.page.evaluate(`{
    const place = document.querySelector('#place');
    place.innerHTML = '<button>Create</button><input>';
    const [button, field] = place.children;
    button.onclick = () => {
      button.disabled = true;
      field.focus();
    };
  }`);
  await press(60, 60, [1, 2]);
  const hasKeyboard = () => gallery.page.$eval('#place input', (field) => field.matches(':focus'));
  await vi.waitFor(async () => expect(await hasKeyboard()).toBe(true));
});

it('lets who presses on in one place close one tab after the other', async () => {
  await pressFast('<p>a</p>', '<p>b</p>');
  await gallery.page.evaluate(`{
    const place = document.querySelector('#place');
    place.innerHTML = '<p><button>×</button></p>'.repeat(9);
    place.addEventListener('click', ({ target }) => target.closest('p').remove());
  }`);
  const left = () => gallery.page.$$eval('#place p', (rows) => rows.length);
  const { x = 0, y = 0 } = (await (await gallery.page.$('#place button'))?.clickablePoint()) ?? {};
  await press(x, y, [1, 2, 3, 1, 2, 3, 1]);
  // The second one could have been half of a double click.
  expect(await left()).toBe(3);
});

it('removes one row of a list, though the next one comes under the pointer', async () => {
  await gallery.open('settings');
  await gallery.page.click('#sheet-trigger');
  const countRows = () => gallery.page.$$eval('.key-value-row', (rows) => rows.length);
  expect(await countRows()).toBe(2);
  await gallery.page.click('.kv-remove', { count: 2 });
  expect(await countRows()).toBe(1);
});
