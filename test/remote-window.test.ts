/*
 * Drives the whole application through its window while a remote host runs in a folder beside it
 * and plays the other machine. The helpers either act on the page as a user does or call the
 * application's own channels from within it. The first group of tests tells one story in order:
 * the machine is paired, used, interrupted, killed and at last removed, in one remote session. The
 * second group installs the program over SSH on a server started for it.
 */
import { existsSync, readFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { AgentEvent, SessionRecord, SessionWindow } from '#shared/chat';
import type { RequestKey } from '#shared/ipc';
import { remoteHostBundle } from '#shared/racp';
import { eventually } from '#test/eventually';
import { freePort } from '#test/free-port';
import { installRemoteHost } from '#test/remote-host';
import { SSHD, startSshServer } from '#test/ssh-server';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';
import { createWindowUser } from '#test/window-user';

let whole: WholeApplication;
let host: ReturnType<typeof installRemoteHost>;
let running: Awaited<ReturnType<typeof host.start>>;

/**
 * The page is looked up at each call, so these helpers also work after the application has been
 * restarted.
 */
const js = (script: string) => whole.page.evaluate(script);
/**
 * Writes the arguments as JSON into a script that runs in the page: asking for sessionGet with {
 * id: 'x' } spreads [{"id":"x"}] behind the channel. What JSON can't carry gets lost, so a field
 * that is undefined is left out.
 */
const ask = async (key: RequestKey, ...args: unknown[]) => {
  const list = JSON.stringify(args);
  const answer = await js(`wexaDesktop.invoke(wexaDesktop.channels.invoke.${key}, ...${list})`);
  return answer as { ok: boolean; data: never; error?: { code: string; message: string } };
};
const { see, press, answer, prompt, type, waitUntilGone } = createWindowUser(() => whole.page);

const sessionsThere = async () =>
  ((await ask('sessionList')).data as { sessions: SessionRecord[] }).sessions.filter(
    ({ source }) => source === 'remote',
  );

/** All that the agent has said in the first of them. */
async function repliesThere(): Promise<string> {
  const [session] = await sessionsThere();
  const { data } = await ask('sessionGet', { id: session?.id });
  const { messages } = (data as { session: SessionWindow }).session;
  // Prompts count as empty text, so a word that a prompt asks for is found just where the agent
  // has said it.
  return messages.map(({ role, content }) => (role === 'assistant' ? content : '')).join('\n');
}

beforeAll(async () => {
  whole = await startWholeApplication();
  // Has a home of its own under the application's folder, so a path with 'elsewhere' in it shows
  // that something ran there.
  host = installRemoteHost(join(whole.folder, 'elsewhere'), {
    TESSARY_SERVICE_URL: whole.service.url,
    WEXA_DESKTOP_DATA_DIR: '',
  });
  running = await host.start();
  await host.enterKey(whole.service.key);
});
afterAll(async () => {
  // Ended before the application, whose folder and service it uses.
  await host.end();
  await whole.end();
});

// Each test goes on where the one before it stopped, so they can't run alone or in another order.
describe('a task on another machine', () => {
  it('stands in the list once the machine is paired, and asks for leave here', async () => {
    const { url, pairingToken } = running;
    const request = { url, pairingToken, label: 'Box upstairs' };
    expect(await ask('remoteHostPair', request)).toMatchObject({
      ok: true,
      data: { host: { connected: true } },
    });
    await see('[data-sidebar-session-row^="remote:"]', 'Box upstairs');
    await press('[data-sidebar-session-row^="remote:"] button');
    await prompt('run `echo $HOME`');
    await see('.request-card', 'Box upstairs');
    // A card that has just come takes no press yet.
    await eventually(async () => {
      // Clicks again until the card is gone. Once there is no button any more, the click does
      // nothing.
      await js(`document.querySelector('.request-card .btn-primary')?.click()`);
      expect(await js(`document.querySelector('.request-card')`)).toBeNull();
    });
    // The command has printed the home of the other machine, not that of this one.
    await see('main', join(whole.folder, 'elsewhere'));
  });

  it('is written with the help of this machine, but offers nothing that only this one has', async () => {
    await type('.composer-input', '/');
    await see('[role=option]', '/compact');
    expect(await js(`document.querySelector('.composer-ac-list').innerText`)).not.toContain(
      'imagegen',
    );
    // Typing @ must leave no list open, though the slash has just opened one.
    await type('.composer-input', '@');
    await waitUntilGone('.composer-ac-list');
    await type('.composer-input', 'look at the tides');
    await press('[aria-label="Enhance prompt"]');
    await see('[aria-label="Undo enhancement"]');
    // Leaves the field empty for the prompt of the next test.
    await type('.composer-input', '');
  });

  it('says where the pictures lie that were made there', async () => {
    await prompt('draw a lighthouse');
    await answer('.permission-card button', 'Allow once');
    await see('.generated-images', 'This file is on another machine: Box upstairs.');
  });

  it('takes no other chat along when its machine says what can not be shown', async () => {
    const [session] = await sessionsThere();
    // Feeds an event into the application as if it had come from the other machine. The host
    // itself takes no part in it.
    const say = (event: object) =>
      whole.application.events.agent.emit({
        envelope: { sessionId: session?.id ?? '', ts: 0, event: event as AgentEvent },
        origin: 'remote',
      });
    // A question without any content, on which the view of this chat breaks.
    const request = { requestId: 'q', sessionId: session?.id, questions: [{ question: {} }] };
    say({ type: 'asktool_request', request });
    await see('.crash-panel');
    // If more than the one chat had broken, there would be no new task to open here.
    await press('button', 'New task');
    await see('.thread-item.active', 'New task');
    // Ends the turn with the bad question, and has to reach the page before the chat is opened
    // again.
    say({ type: 'agent_end' });
    // The page hears of it a little later than of a press.
    await new Promise((over) => setTimeout(over, 1000));
    await press('[data-sidebar-session-row^="remote:"] button');
    await see('main', join(whole.folder, 'elsewhere'));
  });

  it('goes on when the window is gone, and is whole in the next one', async () => {
    await prompt('be slow for 3 seconds, then say done');
    // The answer has begun, so the restart falls into the middle of the turn.
    await see('main', 'This answer');
    // Restarts the application alone. The host runs on and finishes the answer without a window.
    await whole.restart();
    await eventually(async () => expect(await sessionsThere()).toHaveLength(1));
    await press('[data-sidebar-session-row^="remote:"] button');
    // The s flag lets the dot run across line breaks, since the replies are joined with them.
    await eventually(async () => expect(await repliesThere()).toMatch(/seen enough of it.*done/is));
    const replies = await repliesThere();
    // Two parts mean that the sentence occurs once; an answer that was stored twice would give
    // three.
    expect(replies.split('This answer takes its time')).toHaveLength(2);
    await eventually(async () => {
      const shown = String(await js(`document.querySelector('main').innerText`));
      expect(shown.split('This answer takes its time')).toHaveLength(2);
    });
  });

  // Each row has its own word, so that the reply of the first doesn't count in the second.
  it.each([
    ['stands in its chat alone', 'anchor', false],
    ['is done once, also when it is sent again meanwhile', 'buoy', true],
  ])('%s after the line has hung for longer than one waits', async (_, word, isSentAgain) => {
    // Stops the process but leaves its connections open. The application gets no sign that the
    // line is dead and has to notice by waiting.
    running.child.kill('SIGSTOP');
    await prompt(`say ${word}`);
    await see('main', 'The other machine does not answer');
    // The prompt that got no answer is back in the field, from where the second row sends it
    // again.
    await see('.composer-input', word);
    if (isSentAgain) await press('.send-btn');
    // The host now reads what has piled up, which may include a prompt that the application has
    // already given up on.
    running.child.kill('SIGCONT');
    await eventually(async () => {
      expect((await repliesThere()).split(word)).toHaveLength(2);
      // The prompt did arrive after all, so the field must not offer it a second time.
      expect(await js(`document.querySelector('.composer-input').innerText.trim()`)).toBe('');
    });
    // A second one would come right behind the first.
    await new Promise((over) => setTimeout(over, 2000));
    expect((await repliesThere()).split(word)).toHaveLength(2);
    await see('main', word);
  });

  it('says in words what it can not do, and that its machine is out of reach', async () => {
    const [session] = await sessionsThere();
    const sessionId = session?.id;
    const attachments = [{ path: '/a', name: 'a' }];
    // Goes through the channel instead of the window, so the refusal is checked with its code as
    // well as its words.
    expect(await ask('agentPrompt', { sessionId, content: 'Look', attachments })).toMatchObject({
      error: { code: 'CAPABILITY_UNAVAILABLE', message: expect.stringContaining('no files') },
    });
    // Long enough that the turn is still going when the host is killed.
    await prompt('be slow for 20 seconds');
    await see('.stop-btn');
    running.child.kill('SIGKILL');
    await see('main', 'The other machine does not answer');
    // A turn that can't be reached can't be stopped either, so the button must go although no end
    // of the turn has come.
    expect(await js(`document.querySelector('.stop-btn')`)).toBeNull();
    // The machine stays in the list without a connection; the next test removes it from there.
    expect(await ask('remoteHostList')).toMatchObject({ data: { hosts: [{ connected: false }] } });
  });

  it('makes way for a new one when its machine is removed in the settings', async () => {
    // Matches the pane that is shown, and must find nothing once its session has gone with the
    // machine.
    const pane = '.session-pane[data-visible="true"]';
    await see(pane);
    // Nobody loses what they write: the prompt that has failed stands in the field again.
    await type('.composer-input', '');
    await press('[data-nav="settings"]');
    await see('[data-nav="back-to-app"]');
    const { data } = await ask('remoteHostList');
    const [{ hostKey }] = (data as { hosts: [{ hostKey: string }] }).hosts;
    // Works although the host is dead, so removing a machine must not depend on an answer from it.
    await ask('remoteHostRemove', { hostKey });
    await waitUntilGone('[data-sidebar-session-row^="remote:"]');
    await press('[data-nav="back-to-app"]');
    await waitUntilGone(pane);
  });
});

describe.runIf(existsSync(SSHD))('a machine that somebody can log in to', () => {
  let server: ReturnType<typeof startSshServer>;
  let port: number;
  beforeAll(async () => {
    port = await freePort();
    server = startSshServer(join(whole.folder, 'ssh'), port);
  });
  afterAll(() => server.end());

  it('gets the program, and is reached through a tunnel', async () => {
    // The service packs the program when it is first asked for it, perhaps for longer than the
    // application waits for an answer.
    await fetch(new URL(remoteHostBundle('').path, whole.service.url));
    const { home, identityFile } = server;
    // Has no identity file, so the first attempt is refused.
    const way = { host: '127.0.0.1', port, user: userInfo().username };
    // Until the server listens, the attempt fails with another message, so it is repeated until
    // the refusal comes.
    await eventually(async () =>
      expect(await ask('remoteHostBootstrap', way)).toMatchObject({
        error: { message: expect.stringContaining('refused the login') },
      }),
    );
    const answer = await ask('remoteHostBootstrap', { ...way, identityFile, label: 'Far' });
    expect(answer).toMatchObject({ data: { host: { connected: true, transport: 'ssh' } } });
    // Told apart by its label, as the list may hold sessions of other machines too.
    const far = (await sessionsThere()).filter(({ machine }) => machine === 'Far');
    expect(far).toHaveLength(1);
    const { hostKey } = (answer.data as { host: { hostKey: string } }).host;
    await ask('remoteHostRemove', { hostKey });
    expect(await sessionsThere()).not.toContainEqual(far[0]);
    // Removing the machine in the application leaves the program running over there, so the test
    // ends it by the process id it has noted. The kill would throw if there were no such process.
    const pid = join(home, '.wexa-desktop/wexa-host/.bootstrap/wexa-host.pid');
    process.kill(Number(readFileSync(pid, 'utf8')));
  });
});
