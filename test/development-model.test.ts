/*
 * Sends plain prompts to a real sidecar, whose model is played by a local service, and checks both
 * the agent's words and the files it leaves. The service and the sidecar start once, while each
 * test gets its own project folder, session and tool handlers. A prompt goes to the sidecar, which
 * asks the service. Tool calls come back through sidecar.host to the handlers, which work in the
 * project folder, and the last message_end holds the answer.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { PlanExecution } from '#shared/chat';
import type { SidecarParams } from '#shared/sidecar';
import { type RunningService, startService } from '#test/service';
import { type SidecarUnderTest, startSidecar } from '#test/sidecar';
import { createToolHandlers } from '../companions/host-core/tools/index.ts';

// What a new user tries first, with the real agent and its real tools.

let folder: string;
let project: string;
let service: RunningService;
let sidecar: SidecarUnderTest;
/**
 * Numbers the tests from 1, so that neither a folder nor a session is shared between two of them.
 */
let sessions = 0;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tessary-model-'));
  service = await startService(join(folder, 'service'));
  sidecar = await startSidecar();
});

afterAll(async () => {
  // The sidecar stops before the service that it calls, and the folder goes when neither needs it.
  await sidecar.stop();
  await service.stop();
  await rm(folder, { recursive: true });
});

beforeEach(async () => {
  sessions += 1;
  project = join(folder, `project-${sessions}`);
  await mkdir(project);
  // Four lines with Hello in two of them. The expected counts and texts below rest on this.
  await writeFile(join(project, 'notes.txt'), 'one\nHello\nHello\ntwo\n');
  // Every session id leads to this test's project. The mode "auto" matters because no test answers
  // a permission request. The review and change functions keep nothing, as these tests don't look
  // at them.
  const { handlers } = createToolHandlers({
    findSession: () => ({
      projectPath: project,
      scratchPath: join(folder, 'scratch'),
      mode: 'agent',
      permissionMode: 'auto',
    }),
    runnerOf: async () => '',
    configuredShell: () => undefined,
    notify: () => undefined,
    reviews: {
      keep: () => true,
      find: () => undefined,
      hasLater: () => false,
      begin: () => undefined,
      giveUp: () => undefined,
      settle: () => undefined,
      forget: () => undefined,
    },
    fileChanges: { showsChange: () => false, markRolledBack: () => undefined },
    noteUnanswered: () => undefined,
    draftFolder: join(folder, 'drafts'),
  });
  // Overwrites the handlers of the test before on the same host object. Otherwise the tools would
  // still work in the earlier project.
  Object.assign(sidecar.host, handlers);
});

function launch(): SidecarParams {
  const params = sidecar.launch({ sessionId: `session-${sessions}`, projectPath: project });
  const { url, key } = service;
  const provider = { baseUrl: `${url}/v1`, apiKey: key, modelId: 'gpt-6-luna' };
  // Only the address, key and model are replaced; the other provider settings stay as the
  // sidecar's helper made them.
  return { ...params, provider: { ...params.provider, ...provider } };
}

const file = (name: string) => readFile(join(project, name), 'utf8');

/** The agent's last words in the turn. */
async function answerTo(content: string, more: Partial<SidecarParams> = {}): Promise<string> {
  // Emptied first, so that the last message_end can't be one from an earlier turn.
  sidecar.events.length = 0;
  await sidecar.prompt(content, { ...launch(), ...more });
  await sidecar.ended();
  // A turn often has several messages, one before each tool call for example, and the last one is
  // the answer. Without any, the answer is empty.
  return sidecar.all('message_end').at(-1)?.message.content ?? '';
}

it.each([
  ['list the files', 'The project folder holds 1 entry: `notes.txt`.'],
  ['search for Hello', '`Hello` stands in 2 lines of `notes.txt`.'],
  ['find *.txt', '1 file fits `**/*.txt`: `notes.txt`.'],
  ['read nothing.txt', 'I could not read `nothing.txt`: There is no file'],
  ['run exit 3', '`exit 3` ended with exit code 3.'],
])('%s', async (content, answer) => {
  expect(await answerTo(content)).toContain(answer);
});

it.each([
  ['write notes.txt with Something else!', 'Something else!\n'],
  ['replace Hello with Bye in notes.txt', 'one\nBye\nBye\ntwo\n'],
  ['add "three" to notes.txt', 'one\nHello\nHello\ntwo\nthree\n'],
])('%s', async (content, text) => {
  // The replacement covers both lines with Hello, not just the first.
  await answerTo(content);
  expect(await file('notes.txt')).toBe(text);
});

it('asks the user', async () => {
  // Not awaited yet: the turn can't end before the question is answered below.
  const answer = answerTo('ask me which colour');
  const { request } = await sidecar.next('asktool_request');
  const { sessionId, requestId } = request;
  await sidecar.call('asktool.resolve', { sessionId, requestId, answers: [['Green']] });
  expect(await answer).toBe('Thank you: Green.');
});

it('hands a task to a subagent', async () => {
  const subagents = [{ name: 'explorer', description: 'Looks around.', prompt: 'Look around.' }];
  // The s flag lets the match run over line breaks between the helper's name and its count of
  // lines.
  expect(await answerTo('delegate read notes.txt', { subagents })).toMatch(/helper.*4 lines/s);
});

it('submits a plan and carries it out once it is approved', async () => {
  let plan = '';
  // Takes the place of the plan store. It keeps the text and reports it as awaiting approval, so
  // the first turn ends without carrying anything out.
  Object.assign(sidecar.host, {
    'plans.enter': () => ({}),
    'plans.submit': (proposal: { plan: string }) => {
      plan = proposal.plan;
      const artifact = { relativePath: 'plan.md' };
      return { state: 'awaiting_approval', proposal: { id: 'p', version: 1, artifact } };
    },
  });
  await answerTo('make a plan for a garden');
  expect(plan).toContain('# A garden');

  // The cast is needed because only the fields that matter here are filled in.
  const execution = { kind: 'plan', plan, targetPermissionMode: 'auto' } as PlanExecution;
  await sidecar.call('agent.executeApprovedPlan', { ...launch(), turnId: 'approved', execution });
  // Waits for the turn named "approved", since the turn that wrote the plan has already ended.
  await sidecar.ended('approved');
  expect(await file('notes/a-garden.md')).toContain('Notes on a garden');
});
