/*
 * Lets the host, the model service and the sidecar work together on a project folder, with no
 * scripted answers in between. The sidecar's requests to its host are passed on to the real one,
 * its model requests go to the service, and the proof is a file that the turn leaves on disk.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { type HostCore, startHostCore, temporaryFolder } from '#test/host-core';
import { type RunningService, startService } from '#test/service';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';

const folder = temporaryFolder();
let host: HostCore;
let service: RunningService;
let sidecar: SidecarUnderTest;

beforeEach(async () => {
  [host, service, sidecar] = await Promise.all([
    startHostCore(join(folder.path, 'data')),
    startService(join(folder.path, 'service')),
    startSidecar(),
  ]);
});
afterEach(async () => {
  // The folder holds the data of the host and the service, so it is removed after they have
  // stopped.
  await Promise.all([host.end(), service.stop(), sidecar.stop()]);
  folder.remove();
});

it('works on a real project with the real tools and the development model', async () => {
  const projectPath = join(folder.path, 'project');
  mkdirSync(projectPath);
  writeFileSync(join(projectPath, 'notes.txt'), 'milk\n');
  // The test answers no questions about permissions, so the session has to run in a mode that gets
  // by without them.
  const { session } = await host.call('session.create', {
    title: 'Shopping',
    permissionMode: 'auto',
    projectPath,
  });
  // Whatever method the sidecar looks up, it gets a function that forwards the call under that
  // name, so no list of handlers has to be kept.
  sidecar.host = new Proxy(
    {},
    { get: (_, method: string) => (params: object) => host.request(method, params) },
  );
  const { provider } = sidecar.launch();
  const models = await fetch(`${service.url}/v1/models`, {
    headers: { authorization: `Bearer ${service.key}` },
  });
  const { data } = (await models.json()) as { data: { id: string }[] };
  // Takes the first model that the service lists, so the test does not depend on its name.
  const modelId = data[0]?.id ?? '';
  const launch = sidecar.launch({
    sessionId: session.id,
    projectPath,
    provider: { ...provider, baseUrl: `${service.url}/v1`, apiKey: service.key, modelId },
  });
  await sidecar.call('agent.prompt', {
    ...launch,
    turnId: 'turn-1',
    userMessageId: 'user-1',
    attachments: [],
    content: 'read notes.txt, then write "bread" to list.txt',
  });
  expect(await sidecar.ended('turn-1')).toEqual({ type: 'agent_end' });
  // Reading the file shows that the tool really ran, which the model's words alone would not.
  expect(readFileSync(join(projectPath, 'list.txt'), 'utf8')).toContain('bread');
});
