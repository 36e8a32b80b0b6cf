// The settings over a conversation of 1,000 messages, in the whole application: how soon the page is
// painted after the press that opens it, also for the first time, and how soon another palette, theme
// or size of type. Both times count from the press to the end of the frame that shows it.
import { setTimeout as sleep } from 'node:timers/promises';
import { message } from '#test/host-core';
import { startWholeApplication } from '#test/whole-application';

const MESSAGES = 1000;
const ROUNDS = 9;
const TEXT = `The board shows **local times**, and \`parseDeparture\` reads them in the zone of the machine.

- Tórshavn is an hour behind
- Hvide Sande is right

\`\`\`ts
export const parseDeparture = (text: string, harbour: Harbour) => harbour.today().at(parse(text));
\`\`\`
`;

/** Runs in the page: presses something, and answers the milliseconds until `isDone` is painted. */
const press = (selector: string, isDone: string) => `new Promise((resolve, reject) => {
  const began = performance.now();
  const look = () => {
    if (performance.now() - began > 5000) return reject(new Error(${JSON.stringify(isDone)}));
    if (!(${isDone})) return requestAnimationFrame(look);
    const painted = new MessageChannel();
    painted.port1.onmessage = () => resolve(performance.now() - began);
    painted.port2.postMessage(0);
  };
  requestAnimationFrame(look);
  document.querySelector(${JSON.stringify(selector)}).click();
})`;

const { application, page, end } = await startWholeApplication();
const { host } = application.children;
if (!host) throw new Error('host-core has not started');
await host.call('session.import', {
  session: { id: 'long', title: 'A long conversation' },
  messages: Array.from({ length: MESSAGES }, (_, index) => ({
    ...message(`m${index}`, TEXT),
    role: index % 2 ? 'assistant' : 'user',
  })),
});
// Until the page has started, it goes where it was last.
while (!(await page.evaluate("document.querySelectorAll('.prose-chat').length > 20"))) {
  application.events.sessions.emit({ reason: 'probe', selectSessionId: 'long' });
  await sleep(500);
}

const measure = async (selector: string, isDone: string) =>
  (await page.evaluate(press(selector, isDone))) as number;
const root = 'document.documentElement';
const show = (name: string, times: number[]) => {
  const sorted = times.toSorted((left, right) => left - right);
  const [middle = 0, longest = 0] = [sorted[sorted.length >> 1], sorted.at(-1)];
  console.log(
    `${name.padEnd(28)}${middle.toFixed(0).padStart(4)} ms, longest ${longest.toFixed(0)} ms`,
  );
};

const open = () => measure('[data-nav="settings"]', "document.querySelector('.settings-panel')");
const leave = () =>
  measure('[data-nav="back-to-app"]', "!document.querySelector('.settings-page')");
// The page is fetched when nothing else is to be done.
await sleep(3000);
show('the page, first time', [await open()]);
const again: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  await leave();
  again.push(await open());
}
show('the page, again', again);

const popup = '.popup:not([inert]) .pick-list-row';
const changes: Record<string, (round: number) => [selector: string, isDone: string]> = {
  // What the machine needs for any frame just now.
  'nothing but a frame': () => ['.settings-section-title', 'true'],
  theme(round) {
    const [place, theme] = round % 2 ? [2, 'light'] : [3, 'dark'];
    return [`${popup}:nth-child(${place})`, `${root}.dataset.theme === '${theme}'`];
  },
  palette(round) {
    const [id, wanted] = round % 2 ? ['ember', 'undefined'] : ['ocean', "'ocean'"];
    return [
      `.settings-palette-swatch[data-palette="${id}"]`,
      `${root}.dataset.palette === ${wanted}`,
    ];
  },
  'font scale'(round) {
    const [place, scale] = round % 2 ? [2, '1'] : [3, '1.15'];
    const shown = `${root}.style.getPropertyValue('--font-scale')`;
    return [`.settings-segment-item:nth-child(${place})`, `${shown} === '${scale}'`];
  },
};
for (const [name, change] of Object.entries(changes)) {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    if (name === 'theme') {
      await measure('[aria-label^="Theme:"]', `document.querySelector('${popup}')`);
    }
    times.push(await measure(...change(round)));
    await sleep(200);
  }
  show(name, times);
}

await end();
