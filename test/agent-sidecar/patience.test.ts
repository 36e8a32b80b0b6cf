/*
 * Scripts runs of 503 answers to see how long the sidecar goes on asking, with a sidecar of its
 * own for each test.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { refuses, says } from '#test/scripted-model';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

let sidecar: SidecarUnderTest;
beforeEach(async () => {
  sidecar = await startSidecar({ AGENT_SIDECAR_SPEED: '1000' });
});
afterEach(() => sidecar.stop());

const busy = refuses(503, { message: 'Busy' });

it('gives up after ten more tries', async () => {
  // Twelve answers for eleven requests, the first and ten more, so the script can't run out before
  // the sidecar gives up.
  sidecar.model.script(...Array.from({ length: 12 }, () => busy));
  await sidecar.prompt('Speak');
  expect(await sidecar.ended()).toMatchObject({ error: { code: 'PROVIDER_ERROR' } });
  expect(sidecar.model.calls).toHaveLength(11);
});

it('never gives up when the user wants it so', async () => {
  sidecar.model.script(...Array.from({ length: 13 }, () => busy), says('At last.'));
  await sidecar.prompt('Speak', { infiniteProviderRetry: true });
  expect(await sidecar.ended()).toEqual({ type: 'agent_end' });
});
