// Somebody writes prompts while pages are reloaded, programs hang and are killed, turns are stopped and
// queued prompts edited, all at random. At the end each prompt stands in one place, and ran once at most.
// node scripts/soak.mjs prompts [RUNS] [SEED] [STEPS]
import process from 'node:process';
import { setTimeout as pass } from 'node:timers/promises';
import { type BackEnd, freeze, kill, thaw } from '#test/frozen-programs';
import { createPromptPlaces } from '#test/prompt-places';
import { startWholeApplication } from '#test/whole-application';

const [runs = 5, firstSeed = Math.floor(Math.random() * 1e6), steps = 40] = process.argv
  .slice(2)
  .map(Number);

const LONGEST_PAUSE_MS = 900;
const LONGEST_HANG_MS = 2500;
/** The application gives up on a child for a while when it dies more often, or hangs for long. */
const MOST_KILLS = 1;
const SETTLED_WITHIN_MS = 90_000;

const whole = await startWholeApplication();
const placesOf = createPromptPlaces(whole);
const js = (script: string) => whole.page.evaluate(script).catch(() => undefined);

/** Presses the last such button, if there is one. */
const click = (selector: string) =>
  js(`[...document.querySelectorAll(${JSON.stringify(selector)})].at(-1)?.click()`);

async function write(text: string, { steer = false } = {}): Promise<boolean> {
  const isWritten = await js(`(() => {
    const field = document.querySelector('.composer-input');
    if (!field?.isContentEditable) return false;
    field.focus();
    const selection = getSelection();
    selection.selectAllChildren(field);
    selection.collapseToEnd();
    document.execCommand('insertText', false, ${JSON.stringify(text)});
    const key = { key: 'Enter', altKey: ${steer}, bubbles: true, cancelable: true };
    field.dispatchEvent(new KeyboardEvent('keydown', key));
    return true;
  })()`);
  return isWritten === true;
}

async function run(seed: number): Promise<boolean> {
  let state = seed;
  /** The same numbers for the same seed. */
  const draw = (below: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
  const written: string[] = [];
  const log: string[] = [];
  const hanging: Promise<void>[] = [];
  let kills = 0;
  let words = 0;

  const prompt = async (options?: { steer: boolean }) => {
    // No word is part of another, nor written twice: the page may be lost before it has answered.
    const word = `quay${seed}x${words++}x`;
    const slowly = draw(3) === 0 ? `be slow for ${1 + draw(4)} seconds, then ` : '';
    if (await write(`\n${slowly}say ${word}`, options)) written.push(word);
  };
  const program = (): BackEnd => (draw(2) === 0 ? 'host-core' : 'agent-sidecar');
  const hang = async (name: BackEnd, time: number) => {
    freeze(name);
    await pass(time);
    thaw(name);
  };
  const actions: Record<string, () => unknown> = {
    prompt,
    'another prompt': prompt,
    'and another': prompt,
    'said into the turn': () => prompt({ steer: true }),
    'Enter alone': () => write(''),
    reload: () => whole.page.reload(),
    hang: () => void hanging.push(hang(program(), draw(LONGEST_HANG_MS))),
    kill: () => kills++ < MOST_KILLS && kill(program()),
    stop: () => click('.stop-btn'),
    edit: () => click('.queued-prompts [aria-label=Edit]'),
    'send now': () => click('.queued-prompt-send'),
    'new task': () =>
      js(`[...document.querySelectorAll('button')]
        .find(({ ariaLabel, innerText }) => [ariaLabel, innerText].includes('New task'))?.click()`),
    'other task': () =>
      js(`{
        const rows = document.querySelectorAll('[data-sidebar-session-row] .thread-item-main');
        rows[${draw(5)} % (rows.length || 1)]?.click();
      }`),
  };
  const names = Object.keys(actions);
  for (let step = 0; step < steps; step++) {
    const name = names[draw(names.length)] ?? '';
    const pause = draw(LONGEST_PAUSE_MS);
    log.push(`${name} ${pause}`);
    await actions[name]?.();
    await pass(pause);
  }
  await Promise.all(hanging);

  const faultOf = async (word: string) => {
    const places = await placesOf(word).catch(() => ['unknown']);
    return places.length === 1 && !['on its way', 'unknown'].includes(places[0] ?? '')
      ? []
      : [`${word}: ${places.join(' + ') || 'nowhere'}`];
  };
  let faults: string[] = [];
  for (const end = Date.now() + SETTLED_WITHIN_MS; Date.now() < end; ) {
    faults = (await Promise.all(written.map(faultOf))).flat();
    if (faults.length === 0) break;
    await pass(1000);
  }
  console.log(
    `${faults.length === 0 ? 'whole ' : 'BROKEN'} seed ${seed}, ${written.length} prompts`,
  );
  if (faults.length > 0) console.log(`    ${log.join(', ')}`);
  for (const fault of faults) console.log(`  ${fault}`);
  return faults.length === 0;
}

let broken = 0;
for (let seed = firstSeed; seed < firstSeed + runs; seed++) {
  if (!(await run(seed))) broken += 1;
  // Programs that have died too often in one run would stay away for a while.
  await whole.restart();
}
console.log(
  `${runs - broken} of ${runs} runs from seed ${firstSeed} kept each prompt in its place`,
);
await whole.end();
process.exit(broken === 0 ? 0 : 1);
