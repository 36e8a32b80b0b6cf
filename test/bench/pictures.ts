// How long eight pictures take that the agent orders in one call, beside what the service needs for
// them when it is asked directly, two at a time.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { compare } from '#test/compare';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { temporaryFolder } from '#test/host-core';
import { startService } from '#test/service';

const PICTURES = 8;
const ROUNDS = 5;

const folder = temporaryFolder();
const dataDir = join(folder.path, 'data');
mkdirSync(dataDir);
// Half a second for each.
const service = await startService(join(folder.path, 'service'), { TESSARY_MODEL_SPEED: '8' });
// The address has to be in the environment before #main/media is loaded. That module is therefore
// imported dynamically on the next line, as a static import would run before this assignment.
process.env.TESSARY_SERVICE_URL = service.url;
const { createImageGenerationTool } = await import('#main/media');

const baseUrl = `${service.url}/v1`;
const provider = { id: 'p', enabled: true, vendorKey: 'tessary', baseUrl, authKind: 'api_key' };
const host = createFakeHost({
  'settings.get': { defaultProviderId: 'p' } as never,
  'session.get': { session: {} } as never,
  'providers.get': { provider } as never,
  'providers.getSecret': { value: service.key },
  'session.getScratchPath': { path: join(dataDir, 'scratch', 's') },
  'session.getInheritedPaths': { paths: [] },
});
const tool = createImageGenerationTool({
  dataDir,
  backends: fakeBackends(() => host),
  onDiagnostic() {},
});

async function askDirectly(): Promise<void> {
  const headers = { authorization: `Bearer ${service.key}`, 'content-type': 'application/json' };
  const body = JSON.stringify({ prompt: 'a fox' });
  const lane = async () => {
    // Two lanes of 8 / 2 = 4 requests each, one after another within a lane, so no more than two
    // are under way. At half a second for a picture that is about two seconds. An odd count would
    // be rounded up: 7 gives 4 in each lane, 8 in all.
    for (let picture = 0; picture < PICTURES / 2; picture += 1) {
      // The body is read to its end before the lane goes on, so the transfer of the picture counts
      // too.
      await (
        await fetch(`${baseUrl}/images/generations`, { method: 'POST', headers, body })
      ).text();
    }
  };
  await Promise.all([lane(), lane()]);
}

async function askForAgent(): Promise<void> {
  const args = { items: [{ prompt: 'a fox', count: PICTURES }] };
  const { signal } = new AbortController();
  const { ok } = await tool({ sessionId: 's', toolCallId: 't', args, signal });
  // A failed call ends the benchmark, since its time would say nothing about eight pictures.
  if (!ok) throw new Error('There are no pictures');
}

const ways = { 'the service alone, in two lanes': askDirectly, 'for the agent': askForAgent };
await compare(`${PICTURES} pictures`, ways, ROUNDS);
// The service stops first because its own folder lies in the one that is removed next.
await service.stop();
folder.remove();
