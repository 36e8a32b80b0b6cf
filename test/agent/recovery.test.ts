/*
 * Plays one long story against the desktop program and kills one of its programs at each of the
 * moments listed in KILLS. The story announces its moments through onMoment, and once it has run,
 * faultsOf compares it with what the data folder holds.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { createDesktopProgram, type ProgramName } from '#test/desktop-process';
import { temporaryFolder } from '#test/host-core';
import { startService } from '#test/service';
import { Story } from '#test/story';
import { faultsOf } from '#test/story-checks';

/** "npm run soak" does the same at random moments. */
const KILLS = new Map<string, ProgramName>([
  ['steered after tool_start', 'main'],
  ['a reply that others wait for', 'agent-sidecar'],
  ['a reply in the middle', 'host-core'],
]);

it('loses and doubles nothing that was said, whichever program dies over it', async () => {
  const folder = temporaryFolder();
  onTestFinished(folder.remove);
  const dataDir = join(folder.path, 'data');
  const projectPath = join(folder.path, 'project');
  mkdirSync(projectPath);
  const service = await startService(join(folder.path, 'service'));
  onTestFinished(() => service.stop());
  const program = await createDesktopProgram();
  onTestFinished(program.dispose);

  const killed: string[] = [];
  const onMoment = (moment: string, kill: (program: ProgramName) => boolean) => {
    const victim = KILLS.get(moment);
    // Moments without a victim pass by, and only a kill that reports success is noted.
    if (victim && kill(victim)) killed.push(moment);
  };
  const story = new Story({ program, service, dataDir, projectPath, onMoment });
  onTestFinished(() => story.abandon());
  await story.run();
  expect(faultsOf(story, dataDir)).toEqual([]);
  // Proves that each kill took place, once and in the order of the map. Otherwise a story that
  // never reached a moment would pass undisturbed.
  expect(killed).toEqual([...KILLS.keys()]);
});
