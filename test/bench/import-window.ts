// How smooth the window stays while 10,000 chats of another tool are scrolled through, and while they
// are taken over, beside a window that has nothing to do.
import { join } from 'node:path';
import process from 'node:process';
import { startWholeApplication } from '#test/whole-application';

const CHATS = 10_000;
/**
 * A frame of a screen with 60 a second, about 16.7 ms.
 */
const FRAME_MS = 1000 / 60;

/**
 * The home folder is moved into the application's temporary one, so the chats that are written and
 * searched are not those of whoever runs this.
 */
const { application, page, end } = await startWholeApplication((folder) => {
  process.env.HOME = join(folder, 'home');
  return {};
});
// Reads the service's address, which stands by now.
const { writeClaudeChats } = await import('#test/tool-homes');
writeClaudeChats(process.env.HOME ?? '', CHATS);

/** Draws for some seconds, and answers how long each frame took. */
const frames = (seconds: number, pixelsAFrame: number) =>
  page.evaluate(`new Promise((resolve) => {
    const pane = document.querySelector('.settings-content');
    const times = [];
    let last = performance.now();
    const began = last;
    let step = ${pixelsAFrame};
    const next = (now) => {
      times.push(now - last);
      last = now;
      if (pane.scrollTop + pane.clientHeight >= pane.scrollHeight - 1) step = -Math.abs(step);
      if (pane.scrollTop === 0) step = Math.abs(step);
      pane.scrollTop += step;
      if (now - began < ${seconds * 1000}) requestAnimationFrame(next);
      else resolve(times.slice(2));
    };
    requestAnimationFrame(next);
  })`) as Promise<number[]>;

/**
 * The page turns round at either end of the list, so a fast scroll never runs out of content. The
 * first two times are left out, as they include the start. With 0 pixels the page stays where it
 * is, which gives the numbers to compare with.
 */
async function report(what: string, seconds: number, pixelsAFrame: number): Promise<void> {
  const times = await frames(seconds, pixelsAFrame);
  // Late means more than 25 ms. A single missed frame makes about 33 ms and counts, while small
  // wavering around 16.7 ms does not.
  const late = times.filter((time) => time > FRAME_MS * 1.5).length;
  const rate = (1000 * times.length) / times.reduce((sum, time) => sum + time, 0);
  const longest = Math.max(...times).toFixed(0);
  console.log(
    `${what}: ${rate.toFixed(1)} frames a second, ${late} of ${times.length} late, the longest ${longest} ms`,
  );
}

/**
 * Looks every 20 ms until the element is there, however long that takes, and answers right after
 * the click. What the click sets off goes on meanwhile, and the next press waits for its own
 * element, so no pauses are needed in between.
 */
const press = (selector: string) =>
  page.evaluate(`new Promise((resolve) => {
    const look = () => {
      const element = document.querySelector(${JSON.stringify(selector)});
      if (element) resolve(element.click());
      else setTimeout(look, 20);
    };
    look();
  })`);

await press('[aria-label^="Settings"]');
await press('.settings-nav-item:has(svg.lucide-import)');
await press('.import-idle .btn');
await press('.import-row');
await report('at rest', 4, 0);
await report('scrolling', 4, 60);
await report('scrolling fast', 4, 2000);
await press('.import-found .import-check');
// Waits until the button can be used, which is not certain right after the box is ticked.
await press('.import-toolbar .btn-primary:not(:disabled)');
// The press before does not wait for the import, so this scrolls while it runs.
await report('scrolling during the import', 6, 60);
/**
 * Asked as soon as the scrolling ends, so the number shows how far the import has come and may be
 * below 10,000.
 */
const { sessions } = await application.invokeInternal('sessionList');
console.log(`${sessions.length} chats were taken over meanwhile`);
await end();
process.exit();
