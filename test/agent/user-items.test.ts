/*
 * Starts one whole application with a project folder and a single chat, then drives both through
 * internal calls and judges each turn by the agent's recorded events. Two listeners fill the
 * shared event list and turn counter, and `ask` clears them before each prompt, so turns must run
 * one after the other. The tests write skill, file and server definitions to disk, change them
 * through the application and prompt again to see what the agent now has.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { AgentEventEnvelope } from '#shared/chat';
import { mcpProgram } from '#test/mcp-server';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';

// What the user gives the agent, from their files to the model of the whole application.

let whole: WholeApplication;
let project: string;
let sessionId: string;
let endedTurns = 0;
const events: AgentEventEnvelope['event'][] = [];

beforeAll(async () => {
  whole = await startWholeApplication();
  whole.application.events.agent.event(({ envelope }) => events.push(envelope.event));
  project = join(whole.folder, 'project');
  mkdirSync(project);
  whole.application.events.turns.event(() => {
    endedTurns += 1;
  });
  const { invokeInternal } = whole.application;
  await invokeInternal('projectSet', project);
  // No test here answers a permission question, so the chat runs in `auto` mode.
  const chat = { permissionMode: 'auto', projectPath: project } as const;
  sessionId = (await invokeInternal('sessionCreate', chat)).session.id;
});

afterAll(() => whole.end());

function write(path: string, text: string) {
  // `recursive` creates missing parents and accepts a folder that is already there, so the same
  // helper serves new folders and the existing project.
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

/** All that the agent is told and says in the next turn of one chat. */
async function ask(content: string): Promise<string> {
  // The listener holds on to this very array, so it is emptied in place.
  events.length = 0;
  // The counter goes back to zero before the prompt is sent; afterwards, a turn that ends quickly
  // could be wiped out and the wait below would run out.
  endedTurns = 0;
  await whole.application.invokeInternal('agentPrompt', { sessionId, content });
  await vi.waitFor(() => expect(endedTurns).toBe(1));
  // JSON escapes quotes and line breaks, so texts looked for in the result should contain neither.
  return JSON.stringify(events);
}

it('works by a skill that lies in a folder, and by its next version from the next prompt on', async () => {
  const { invokeInternal } = whole.application;
  const path = join(whole.folder, 'agents/skills/release-notes/SKILL.md');
  write(path, '---\nname: Release notes\ndescription: For releases\n---\nBegin with the date.');
  const commands = async () => (await invokeInternal('composerCommands')).commands;
  expect(await commands()).toContainEqual(
    expect.objectContaining({ name: 'release-notes', kind: 'skill', title: 'Release notes' }),
  );
  expect(await ask('/release-notes')).toContain('Begin with the date.');

  const place = { level: 'global' } as const;
  // Only the body is passed. The last check of this test reads the file again to see that the
  // `name` line outlived both this update and the switching off.
  await invokeInternal('skillUpdate', {
    id: 'release-notes',
    body: 'Begin with a name.',
    ...place,
  });
  expect(await ask('/release-notes')).toContain('Begin with a name.');
  await invokeInternal('skillSetEnabled', { id: 'release-notes', enabled: false, ...place });
  expect((await commands()).map(({ name }) => name)).not.toContain('release-notes');
  expect(readFileSync(path, 'utf8')).toContain('name: Release notes');
});

const delegate = (agent: string, task: string) =>
  ask(`use Task with ${JSON.stringify({ agent, description: 'Look', task })}`);

it('hands tasks to each built-in subagent, and to the copy that takes the place of one', async () => {
  const { invokeInternal } = whole.application;
  write(join(project, 'notes.txt'), 'one\ntwo\n');
  const catalog = await invokeInternal('subagentCatalog');
  // With an empty catalog the loop below would pass without checking anything.
  expect(catalog.builtins).toHaveLength(5);
  for (const { name } of catalog.builtins) {
    // The file holds `one` and `two`, so an answer with `2 lines` shows that the subagent really
    // read it.
    expect(await delegate(name, 'read notes.txt')).toContain('2 lines');
  }
  // This copy gets `Glob` and nothing to read files with, which is why the same task must now end
  // in a different answer.
  const copy = { name: 'Explorer', description: 'Mine', body: 'Look.', tools: ['Glob'] };
  await invokeInternal('subagentCreate', copy);
  const { subagents, builtins } = await invokeInternal('subagentCatalog');
  expect(subagents[0]).toMatchObject({ name: 'explorer', source: 'user', tools: ['Glob'] });
  expect(builtins.map(({ name }) => name)).not.toContain('explorer');
  expect(await delegate('explorer', 'read notes.txt')).toContain('I have none here');
  await invokeInternal('subagentSetBuiltinEnabled', { id: 'fixer', enabled: false });
  expect(await delegate('fixer', 'read notes.txt')).not.toContain('2 lines');
});

it("uses a project's server once the user has agreed to its command, until it is switched off", async () => {
  const { invokeInternal } = whole.application;
  const place = { level: 'project', projectPath: project } as const;
  const { command, args } = mcpProgram();
  // The project gets a small module that imports the real server program, so its definition can
  // name a file inside the project.
  write(join(project, 'tools.mjs'), `import ${JSON.stringify(args[0])};`);
  const definition = JSON.stringify({ command, args: ['tools.mjs'] });
  write(join(project, '.agents/servers/tools.json'), definition);
  const list = async () => await invokeInternal('mcpList', place);
  // What the list says must be agreed to is handed back as `agreedTo` when the server is enabled.
  const { toAgreeTo } = (await list()).servers[0] ?? {};
  const say = 'use tools_echo with {"text":"Hello"}';
  const agreed = { id: 'tools', enabled: true, agreedTo: toAgreeTo, ...place };
  await expect(invokeInternal('mcpTest', { id: 'tools', ...place })).rejects.toThrow('switched on');
  expect(await ask(say)).toContain('I have no tool');
  await invokeInternal('mcpSetEnabled', agreed);
  await vi.waitFor(async () => {
    const { statuses } = await list();
    // The message is checked before the state, so that a failed start shows its reason in the
    // test's output.
    expect(statuses[0]?.message).toBeUndefined();
    expect(statuses).toMatchObject([{ serverId: 'tools', state: 'ready' }]);
  });
  expect(await ask(say)).toContain('It answered: Hello');
  // `enabled` stands after the spread, so it overrides the `true` in `agreed`.
  await invokeInternal('mcpSetEnabled', { ...agreed, enabled: false });
  expect(await ask(say)).toContain('I have no tool');
});
