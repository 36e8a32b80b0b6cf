/*
 * Plays a user who sets up skills, MCP servers and subagents in the settings window, and checks
 * what comes of it. The presses go to the real page; the outcome is then read from the page, by
 * direct requests to the application, or from the events of an agent that is prompted in a new
 * session. The application, the project and the open settings are shared, and some tests continue
 * in the section that the former one left open, so their order matters.
 */
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { AgentEventEnvelope } from '#shared/chat';
import { mcpProgram } from '#test/mcp-server';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';
import { createWindowUser } from '#test/window-user';

// Skills, servers and subagents in the settings of the whole application.

let whole: WholeApplication;
let ask: WholeApplication['application']['invokeInternal'];
let project: string;
/**
 * One array for the whole file: the listener adds to it, and replyTo empties it in place.
 */
const events: AgentEventEnvelope['event'][] = [];
/**
 * The page is handed over as a function, as it does not exist until beforeAll has run.
 */
const { see, press, answer, type, waitUntilGone } = createWindowUser(() => whole.page);

beforeAll(async () => {
  whole = await startWholeApplication();
  ask = whole.application.invokeInternal;
  whole.application.events.agent.event(({ envelope }) => events.push(envelope.event));
  project = join(whole.folder, 'harbor-times');
  mkdirSync(join(project, '.agents/servers'), { recursive: true });
  const server = JSON.stringify({ ...mcpProgram(), label: 'Soundings' });
  // The project brings a server of its own, written before the project is opened. A later test
  // expects it to be listed but switched off.
  writeFileSync(join(project, '.agents/servers/soundings.json'), server);
  await ask('projectSet', project);
  await press('[aria-label^="Settings"]');
});
afterAll(() => whole.end());

const show = (section: string) => press('.settings-nav-item', section);

/**
 * Prompts a new session, so that it starts with the present settings, and returns the events up to
 * the end of the run as JSON.
 */
async function replyTo(content: string) {
  const { session } = await ask('sessionCreate', { permissionMode: 'auto', projectPath: project });
  // Without this the agent_end of an earlier reply would end the wait at once. It has to happen
  // before the prompt, or events of this reply could be lost.
  events.length = 0;
  await ask('agentPrompt', { sessionId: session.id, content });
  await vi.waitFor(() => expect(events.some(({ type: kind }) => kind === 'agent_end')).toBe(true));
  return JSON.stringify(events);
}

it('installs the skill that was read, and keeps what is edited, switched, moved and deleted', async () => {
  await show('Skills');
  await press('.capability-toolbar .btn', 'Market');
  await type('.market .search-field input', 'release notes');
  // An entry that is first and last child at once is the only one, so this waits until the search
  // has narrowed the list.
  await see('.market-entry:first-child:last-child', 'release-notes');
  await press('.market-entry .btn', 'Install');
  await see('.market-document', 'Attached resource: example.md');
  await press('.market-sheet .btn-primary', 'Install');
  await see('.capability-row', 'release');
  // The same words that the user saw before installing now reach the agent.
  expect(await replyTo('/release-notes')).toContain('Attached resource: example.md');

  await press('[aria-label^="Edit "]');
  await type('.draft-sheet input.field-input', 'Log of changes');
  // The agent writes in the same document, which must not be lost.
  const { skill } = await ask('skillRead', 'release-notes');
  // Changes the file behind the open draft, so that the draft rests on a version that is out of
  // date.
  appendFileSync(skill?.path ?? '', '\nName the people.\n');
  // This save does not go through: the window offers the newer version instead. Loading it
  // replaces the draft, so the name is typed a second time, and the next save keeps both the new
  // name and the added line.
  await press('.draft-sheet .btn-primary', 'Save');
  await press('.draft-sheet .btn', 'Load that version');
  await type('.draft-sheet input.field-input', 'Log of changes');
  await press('.draft-sheet .btn-primary', 'Save');
  await see('.capability-row', 'Log of changes');
  expect((await ask('skillRead', 'release-notes')).body).toContain('Name the people.');

  const inProject = { level: 'project', projectPath: project } as const;
  await press('[aria-label^="Actions for"]');
  await press('.menu-item', 'Move into harbor-times');
  // The move goes on after the press, so the project's list is asked until the skill is there,
  // still under its id, with the new name and switched on.
  await vi.waitFor(async () => {
    const { skills } = await ask('skillList', inProject);
    expect(skills).toMatchObject([{ id: 'release-notes', name: 'Log of changes', enabled: true }]);
  });
  // The state is part of the selector: the press waits for a switch that is on, and so cannot
  // switch the skill on by mistake.
  await press('[aria-label="Toggle Log of changes"][aria-checked="true"]');
  await see('.capability-row.is-off', 'Log of changes');
  expect((await ask('skillList', inProject)).skills).toMatchObject([{ enabled: false }]);

  await press('[aria-label^="Actions for"]');
  await see('.menu-item', 'Delete');
  // Both presses within the page: the second one counts for a moment only.
  await whole.page.evaluate(`(async () => {
    const item = (text) => [...document.querySelectorAll('.menu-item')]
      .find(({ textContent }) => textContent.includes(text));
    item('Delete').click();
    while (!item('Click again to delete')) await new Promise((resolve) => setTimeout(resolve, 10));
    item('Click again to delete').click();
  })()`);
  await waitUntilGone('.capability-row');
  expect((await ask('skillList', inProject)).skills).toEqual([]);
});

it('uses a server of the market, and one of the project once its command was allowed', async () => {
  await show('MCP');
  await press('.capability-toolbar .btn', 'Market');
  await type('.market .search-field input', 'tides');
  await see('.market-entry:first-child', 'ides');
  await press('.market-entry .btn', 'Install');
  await press('.market-sheet .btn-primary', 'Install');
  await see('.capability-row .status-mark-named', '1 tool');

  const say = 'use soundings_echo with {"text":"Four fathoms"}';
  // The project's server is known but was not allowed yet, so the agent must not have its tool.
  // The same sentence is sent again below, after the user agreed.
  expect(await replyTo(say)).toContain('I have no tool');
  await press('[aria-label="Toggle Soundings"][aria-checked="false"]');
  // The dialog has to show the command down to its last argument, as that is what the user agrees
  // to run.
  await see('.agreement-dialog pre', mcpProgram().args.at(-1) ?? '');
  await answer('.agreement-dialog .btn-primary', 'Allow');
  await see('.capability-row:not(.is-off)', 'Soundings');
  expect(await replyTo(say)).toContain('It answered: Four fathoms');

  await press('[aria-label="Edit Soundings"]');
  await press('.draft-sheet .btn', 'Test connection');
  await see('.server-test', 'Connected');
  await press('.draft-sheet .btn', 'Cancel');
});

it('signs in to a server that asks for it', async () => {
  // Stands in for the browser and the user in it: fetches the page of the sign-in, takes the first
  // link on it and follows it. The address stands escaped in the page, so its ampersands are
  // turned back first.
  vi.spyOn(whole.shell.system, 'openExternal').mockImplementation(async (address) => {
    const page = await (await fetch(address)).text();
    const [, next = ''] = /href="([^"]+)"/.exec(page) ?? [];
    await fetch(next.replaceAll('&amp;', '&'));
  });
  // Goes on in the MCP section, which the former test left open.
  await press('.capability-toolbar .btn', 'Market');
  await type('.market .search-field input', 'diary');
  await see('.market-entry:first-child', 'Diary');
  await press('.market-entry .btn', 'Install');
  await press('.market-sheet .btn-primary', 'Install');
  await see('.capability-row', 'Authorization required');
  await press('.capability-row .btn', 'Authorize');
  await see('.capability-row', 'OAuth');
});

it('tells what is wrong with a new server, and loses nothing of it', async () => {
  await press('.capability-toolbar .btn', 'Add');
  await type('.draft-sheet .draft-pair input', 'Soundings');
  await press('.draft-sheet .btn-primary', 'Save');
  // The first one is saved although the project has a server with the same label: names clash only
  // within one level. The second attempt below meets the one just saved.
  await waitUntilGone('.draft-sheet');
  await press('.capability-toolbar .btn', 'Add');
  await type('.draft-sheet .draft-pair input', 'Soundings');
  await press('.draft-sheet .btn-primary', 'Save');
  await see('.draft-problem', 'already exists at this level');
  // The name is still in its field after the refusal, so the user can correct it without typing
  // all again.
  expect(await whole.page.evaluate(`document.querySelector('.draft-pair input').value`)).toBe(
    'Soundings',
  );
  await press('.draft-sheet .btn', 'Cancel');
});

it('takes over servers that are pasted, and says what is left out', async () => {
  await show('MCP');
  await see('.capability-row');
  // Three servers for three outcomes. The space after the second 'buoys' makes it another key in
  // JSON, yet it comes to the same identifier and is refused; 'old' is left out because it is
  // switched off.
  const pasted = JSON.stringify({
    mcpServers: { buoys: mcpProgram(), 'buoys ': { command: 'x' }, old: { disabled: true } },
  });
  // The paste is made up within the page and rises from the search field. The text is JSON already
  // and is turned into JSON once more, to become a string literal of the script. The outer braces
  // keep the constants out of the page's global names.
  await whole.page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', ${JSON.stringify(pasted)});
    const event = { clipboardData, bubbles: true, cancelable: true };
    document.querySelector('[type=search]').dispatchEvent(new ClipboardEvent('paste', event));
  }`);
  await press('.draft-sheet .btn-primary', 'Add servers');
  await see('.pasted-server', 'buoys');
  await see('.pasted-server', 'There is a server with this identifier already.');
  await see('.pasted-server', 'It is switched off there.');
  await press('.draft-sheet .btn-primary', 'Close');
  await see('.capability-row', 'buoys');

  await press('.capability-toolbar .btn', 'Paste');
  await type('.draft-sheet textarea', 'npx tides');
  await press('.draft-sheet .btn-primary', 'Add servers');
  await see('.draft-problem', 'No servers can be read from this.');
  await press('.draft-sheet .btn', 'Cancel');
});

it('delegates to the copy of a built-in subagent, with the model that it is pinned to', async () => {
  await show('Subagents');
  await press('[aria-label$=": Explorer"]');
  // Takes Bash away: the copy is expected below with Read, Glob and Grep only.
  await press('.draft-sheet .ui-checkbox', 'Bash');
  await press('.draft-sheet .disclosure-summary');
  await press('.subagent-advanced .settings-menu-select-trigger');
  await press('[role="option"]:nth-of-type(2)');
  await press('.draft-sheet .btn-primary', 'Save');
  await see('.capability-row', 'Global only');
  const { subagents } = await ask('subagentCatalog');
  // Which model stands second in the list is not fixed here, so it is taken apart and only has to
  // be there. If no explorer is found, the empty object fails the next check.
  const { model, ...copy } = subagents.find(({ name }) => name === 'explorer') ?? {};
  expect(copy).toMatchObject({ source: 'user', tools: ['Read', 'Glob', 'Grep'] });
  expect(model?.modelId).toBeTruthy();

  // Two lines in a real file: the reply can only speak of '2 lines' if the subagent has read it.
  writeFileSync(join(project, 'notes.txt'), 'one\ntwo\n');
  const task = { agent: 'explorer', description: 'Look', task: 'read notes.txt' };
  expect(await replyTo(`use Task with ${JSON.stringify(task)}`)).toContain('2 lines');
  await press('[aria-label="Toggle Explorer"][aria-checked="true"]');
  await see('.capability-row', 'Task(explorer)');
});
