// Plays the story of a person at work while programs of the application are killed at random.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '#shared/errors';
import { createDesktopProgram, type ProgramName } from '#test/desktop-process';
import { temporaryFolder } from '#test/host-core';
import { startService } from '#test/service';
import { Story } from '#test/story';
import { faultsOf } from '#test/story-checks';

const RUNS = Number(process.argv[2] ?? 10);
/**
 * The seed decides the whole plan of kills and a run prints its own, so the arguments 1 and that
 * seed repeat the plan. The arguments 3 and 100 play seeds 100, 101 and 102.
 */
const FIRST_SEED = Number(process.argv[3] ?? Math.floor(Math.random() * 1_000_000));
const SIDE_BY_SIDE = 2;

/** Number of moments in a story, more or less. */
const MOMENTS = 260;
/** Replies come in so many pieces that most of them count for nothing. */
const PIECES_PER_MOMENT = 5;
const MOST_STRIKES = 7;
/** The application gives up on a child for a while when it dies more often. */
const KILLS_OF_ONE_CHILD = 3;
const LONGEST_DELAY_MS = 25;
/** The person only looks, many times a second. */
const LOOKS = new Set(['agentGetStatus', 'agentQueueList', 'plansPending', 'scheduledListRuns']);

const VICTIMS: ProgramName[][] = [
  ['main'],
  ['host-core'],
  ['agent-sidecar'],
  ['host-core', 'agent-sidecar'],
];

/** Numbers from 0 to 1 that are the same for the same seed. */
function createRandom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // The shift by zero makes the number unsigned, and the divisor is one more than the largest
    // such number. The result therefore stays below 1, and `below` cannot reach its limit.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/**
 * Maps the number of a moment to what is killed there. One to seven strikes are drawn, but two on
 * the same moment share a key and the later one wins, so there may be fewer. All draws come from
 * one sequence, so adding or reordering a draw changes what a seed means.
 */
function planKills(seed: number) {
  const random = createRandom(seed);
  const below = (limit: number) => Math.floor(random() * limit);
  const count = 1 + below(MOST_STRIKES);
  return new Map(
    Array.from({ length: count }, () => [
      below(MOMENTS),
      { victims: VICTIMS[below(VICTIMS.length)] ?? [], delay: below(LONGEST_DELAY_MS) },
    ]),
  );
}

async function run(program: Awaited<ReturnType<typeof createDesktopProgram>>, seed: number) {
  const folder = temporaryFolder();
  const dataDir = join(folder.path, 'data');
  const projectPath = join(folder.path, 'project');
  mkdirSync(projectPath);
  const service = await startService(join(folder.path, 'service'));
  const kills = planKills(seed);
  const killed: Record<ProgramName, number> = { main: 0, 'host-core': 0, 'agent-sidecar': 0 };
  const log: string[] = [];
  let moments = 0;
  let pieces = 0;

  // A strike on main sets the counts of both children back to zero. Until then a child can be
  // struck three times, and a fourth strike is left out without an entry in the log. A strike
  // counts even if the program was away.
  const strike = (name: ProgramName, kill: (name: ProgramName) => boolean) => {
    if (name === 'main') Object.assign(killed, { 'host-core': 0, 'agent-sidecar': 0 });
    else if (killed[name] === KILLS_OF_ONE_CHILD) return;
    killed[name] += 1;
    log.push(kill(name) ? name : `${name}, which was away`);
  };
  const story = new Story({
    program,
    service,
    dataDir,
    projectPath,
    onMoment(moment, kill) {
      if (LOOKS.has(moment)) return;
      if (moment === 'message_update') {
        pieces += 1;
        // Only pieces 5, 10, 15 and so on go on to count as moments.
        if (pieces % PIECES_PER_MOMENT > 0) return;
      }
      moments += 1;
      const planned = kills.get(moments);
      if (!planned) return;
      const { victims, delay } = planned;
      // The story does not wait for this: it goes on during the 0 to 24 ms, so a strike can fall
      // into a later step.
      setTimeout(() => {
        log.push(`${delay} ms after ${moment} ${moments}:`);
        for (const name of victims) strike(name, kill);
      }, delay);
    },
  });

  let faults: string[];
  const started = Date.now();
  try {
    await story.run();
    faults = faultsOf(story, dataDir);
  } catch (error) {
    // A story that breaks off counts as one fault, so the run still reports its seed and the
    // remaining seeds are played.
    faults = [messageOf(error)];
    await story.abandon();
  }
  await service.stop();
  const seconds = ((Date.now() - started) / 1000).toFixed(0);
  console.log(`${faults.length === 0 ? 'whole ' : 'BROKEN'} seed ${seed}, ${seconds} s`);
  console.log(`    killed ${log.join(' ')}`);
  for (const fault of faults) console.log(`  ${fault}`);
  if (faults.length === 0) folder.remove();
  else console.log(`  see ${folder.path}`);
  return faults.length === 0;
}

const program = await createDesktopProgram();
const seeds = Array.from({ length: RUNS }, (_, index) => FIRST_SEED + index);
let broken = 0;
await Promise.all(
  Array.from({ length: SIDE_BY_SIDE }, async () => {
    // Taking a seed involves no wait, so the two loops cannot get the same one, and a loop that is
    // done early takes the next.
    for (let seed = seeds.shift(); seed !== undefined; seed = seeds.shift()) {
      if (!(await run(program, seed))) broken += 1;
    }
  }),
);
await program.dispose();
console.log(`${RUNS - broken} of ${RUNS} runs from seed ${FIRST_SEED} kept everything`);
process.exitCode = broken === 0 ? 0 : 1;
