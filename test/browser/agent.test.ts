/*
 * Drives the browser plugin through the running application, mostly as an agent would: a prompt
 * names a tool and its arguments, and the test reads the tool message that this adds to the
 * session. A few tests call the application's own browser commands instead, where the user or the
 * timing matters. The application, the project folder and the session are shared, so the tests run
 * in order and a page opened by one is still there for the next. Marks such as e5, read from the
 * text of a page, are how later calls point at its elements.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { ToolPermissionRequest } from '#shared/chat';
import { freePort } from '#test/free-port';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';

const BROWSER = 'plugin_wexa_browser_page';

/**
 * The misspelt 'peir' in show.js is the fault that the first test has the agent find. The right
 * name works without a declaration, because a browser offers an element with an id as a global
 * variable. The server takes a port that the system chooses, leaves its number in the file 'port',
 * and ends by itself after ten minutes, as no test stops it.
 */
const FILES = {
  'index.html': `<!doctype html>
<title>Harbour</title>
<h1>Departures</h1>
<label>Pier <input id="pier"></label>
<button onclick="show()">Show</button>
<output></output>
<script src="show.js"></script>`,
  'show.js': `function show() {
  document.querySelector('output').value = 'Boats at pier ' + peir.value;
}`,
  'serve.mjs': `import { createServer } from 'node:http';
import { readFile, writeFile } from 'node:fs/promises';
const server = createServer(async ({ url }, response) => {
  const name = url === '/' ? 'index.html' : url.slice(1);
  response.setHeader('content-type', name.endsWith('.js') ? 'text/javascript' : 'text/html');
  response.end(await readFile(name).catch(() => ''));
});
server.listen(0, '127.0.0.1', () => writeFile('port', String(server.address().port)));
setTimeout(() => process.exit(), 600_000);`,
};

let whole: WholeApplication;
let project: string;
let sessionId: string;

beforeAll(async () => {
  whole = await startWholeApplication();
  project = join(whole.folder, 'harbour');
  await mkdir(project);
  for (const [name, text] of Object.entries(FILES)) await writeFile(join(project, name), text);
  const { session } = await whole.application.invokeInternal('sessionCreate', {
    permissionMode: 'auto',
    projectPath: project,
  });
  // The tests prompt this one session, so its messages pile up from test to test.
  sessionId = session.id;
  // The plugin starts on its own time, and its tool is needed from the first test on.
  await vi.waitFor(() =>
    expect(whole.application.plugins.getLoaded('wexa.browser')?.state).toBe('running'),
  );
});
// If the start itself failed, there is nothing to end, and a second error here would only hide the
// first.
afterAll(() => whole?.end());

/**
 * The result is turned into JSON, so quotes within its strings stay escaped as \" and expectations
 * have to write them so. Line ends are turned back into real ones. Without any tool message the id
 * is undefined.
 */
const lastResult = async () => {
  const { session } = await whole.application.invokeInternal('sessionGet', { id: sessionId });
  const message = session?.messages.findLast(({ role }) => role === 'tool');
  return {
    id: message?.id,
    text: JSON.stringify(message?.toolResult ?? '').replaceAll('\\n', '\n'),
  };
};

/** Has the agent use a tool, and answers what came of it. */
async function use(tool: string, args: object): Promise<string> {
  // The id is taken before the prompt. Two uses may give the very same text, so only a new id
  // tells that the answer belongs to this use.
  const before = await lastResult();
  const content = `use ${tool} with ${JSON.stringify(args)}`;
  const ask = () => whole.application.invokeInternal('agentPrompt', { sessionId, content });
  // Asks again as long as the prompt is rejected, until the time of waitFor is up.
  await vi.waitFor(ask);
  const now = await vi.waitFor(async () => {
    const result = await lastResult();
    expect(result.id).not.toBe(before.id);
    return result;
  });
  return now.text;
}
const look = (action: string, args: object = {}) => use(BROWSER, { action, ...args });
/** The mark of the line that holds the words. */
const markOf = (tree: string, words: string) =>
  new RegExp(`- (e\\d+) ${words}`).exec(tree)?.[1] ?? `no ${words} in ${tree}`;

it('has the agent start a server, find a fault in its page, and mend it', async () => {
  // Runs in the background with its output sent away, so that the command can end while the server
  // goes on.
  await use('Bash', { command: 'node serve.mjs > /dev/null 2>&1 &' });
  // Both a missing file, where readFile rejects, and an empty one, where expect.fail throws, lead
  // to another try.
  const port = await vi.waitFor(async () => {
    const text = await readFile(join(project, 'port'), 'utf8');
    // The file is there before its content.
    return text || expect.fail();
  });
  const url = `localhost:${port}`;

  // Opens the page anew each time, so that the second call gets the mended script, and takes its
  // marks from that fresh text. Where a mark is not found, markOf hands on a sentence that holds
  // the whole text, which then shows up in the failure.
  const press = async () => {
    const opened = await look('open', { url });
    await look('fill', { element: markOf(opened, 'textbox'), text: '7' });
    return look('click', { element: markOf(opened, 'button') });
  };
  expect(await press()).toContain('ReferenceError: peir is not defined');
  await use('Read', { path: 'show.js' });
  // The second line of show.js, the one with 'peir', taken from the source itself so that the
  // search text fits to the letter.
  const [, faulty = ''] = FILES['show.js'].split('\n');
  const ops = [
    '<<<<<<< SEARCH',
    faulty,
    '=======',
    faulty.replace('peir', 'pier'),
    '>>>>>>> REPLACE',
  ];
  await use('Edit', { path: 'show.js', ops: ops.join('\n') });
  expect(await press()).toContain('Boats at pier 7');
  // typeof gives 'undefined' for a name that does not exist instead of throwing. Three of them in
  // a row mean that the page sees none of these names.
  const script = 'typeof wexaDesktop + typeof pluginBridge + typeof bridgeHost';
  expect(await look('evaluate', { script })).toContain('"undefinedundefinedundefined"');
  expect(await look('picture')).toContain('The picture is kept as');
});

it('tells the agent in plain words why a page can not be had', async () => {
  expect(await look('open', { url: `localhost:${await freePort()}` })).toContain(
    'Is the server running',
  );
  expect(await look('open', { url: '/etc/hosts' })).toContain('no such file in the project');
  // The first test left a page open in this session, so this also shows that an open that fails
  // leaves no page behind to read.
  expect(await look('read')).toContain('Open one first');
});

it('fills in a form within a frame, and tells what can not be filled', async () => {
  const form = `<select><option value="1">North</option><option value="2">South</option></select>
    <input type="checkbox">`;
  await writeFile(join(project, 'form.html'), form);
  await writeFile(join(project, 'frame.html'), '<iframe src="form.html"></iframe>');
  const opened = await look('open', { url: 'frame.html' });
  const list = markOf(opened, 'combobox');
  // The option is chosen by the words that a person sees, 'South', and not by its value, '2'.
  expect(await look('fill', { element: list, text: 'South' })).toContain('Filled.');
  expect(await look('fill', { element: list, text: 'West' })).toContain('no such option');
  const box = markOf(opened, 'checkbox');
  // The refusal names the way that works, and the click below then takes it with the same mark.
  expect(await look('fill', { element: box, text: 'on' })).toContain('chosen by a click');
  const clicked = await look('click', { element: box });
  expect(clicked).toContain('checkbox (checked)');
  // The choice made before the click is still there, and the refused 'West' did not replace it.
  expect(clicked).toContain('combobox = \\"South\\"');
});

it('finds each element by the mark that the agent knows, and none of another page', async () => {
  // Both pages have the same elements in the same order and differ in the words of the button
  // alone. A mark that was merely a position would therefore hit 'Delete account' where the agent
  // meant 'Save'.
  const form = `<input aria-label="Name"><input type="password" aria-label="Password">
    <input aria-label="Language"><button onclick="location = 'danger.html'">Save</button>`;
  await writeFile(join(project, 'account.html'), form);
  await writeFile(join(project, 'danger.html'), form.replaceAll('Save', 'Delete account'));
  const opened = await look('open', { url: 'account.html' });
  const names = ['Name', 'Password', 'Language'];
  // The words become part of a regular expression. The four backslashes end up as one escaped
  // backslash there, which matches the one that JSON puts before the quote.
  const marks = names.map((name) => markOf(opened, `textbox \\\\"${name}`));
  for (const [index, element] of marks.entries()) {
    const filled = await look('fill', { element, text: `text ${index}` });
    expect(filled).toContain(`"subject":"${names[index]}"`);
  }
  const script = `[...document.querySelectorAll('input')].map(({ value }) => value).join()`;
  expect(await look('evaluate', { script })).toContain('text 0,text 1,text 2');
  const save = markOf(opened, 'button');
  // The click leads to the other page, and its result already describes that page. From here on
  // the marks of the first one, that of the pressed button included, must be refused.
  expect(await look('click', { element: save })).toContain('Delete account');
  for (const element of [...marks, save]) {
    expect(await look('click', { element })).toContain('unknown or stale');
  }
});

it('asks the user about an element by its name', async () => {
  await writeFile(join(project, 'pay.html'), '<button>Pay</button>');
  const element = markOf(await look('open', { url: 'pay.html' }), 'button');
  const { events, invokeInternal } = whole.application;
  // Listens before the prompt is sent, since a request that came earlier would be missed and the
  // test would wait in vain.
  const asked = new Promise<ToolPermissionRequest>((resolve) => {
    events.agent.event(({ envelope: { event } }) => {
      if (event.type === 'tool_permission_request') resolve(event.request);
    });
  });
  // Prompts directly and not by use(), which waits for a result: here none comes until the
  // question is answered. The mode 'ask' is given with this prompt, as the session was made with
  // 'auto'.
  const content = `use ${BROWSER} with ${JSON.stringify({ action: 'click', element })}`;
  await vi.waitFor(() =>
    invokeInternal('agentPrompt', { sessionId, content, permissionMode: 'ask' }),
  );
  const { requestId, argsPreview } = await asked;
  // The agent gave the bare mark. For a mark e5 the user is shown 'e5 (Pay)', as the mark alone
  // would tell them nothing.
  expect(argsPreview).toEqual({ action: 'click', element: `${element} (Pay)` });
  await invokeInternal('toolResolvePermission', { requestId, decision: 'allow-once' });
  await vi.waitFor(async () => expect((await lastResult()).text).toContain('"subject":"Pay"'));
});

it('shows a page its own files, and none of another project', async () => {
  const other = join(whole.folder, 'other');
  await mkdir(other);
  await writeFile(join(other, '.env'), 'PASSWORD="hunter2"');
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>';
  // Each file leaves a trace that can be measured: the style makes the heading 70 wide, the
  // picture is 30 wide, the frame says 'Within', and the scripts set PASSWORD or OWN. Both folders
  // hold the same files, so only the way to them differs.
  const style = 'h1 { width: 70px }';
  await writeFile(join(project, 'own.js'), 'OWN = "mine"');
  for (const folder of [other, project]) {
    await writeFile(join(folder, 'picture.svg'), picture);
    await writeFile(join(folder, 'style.css'), style);
    await writeFile(join(folder, 'page.html'), '<h2>Within</h2>');
  }
  await symlink(other, join(project, 'link'));
  const sizes = (folder: string) => `<h1>Files</h1><div>
    <link rel="stylesheet" href="${folder}style.css"><img src="${folder}picture.svg">
    <iframe src="${folder}page.html"></iframe></div>`;
  const measure = `[document.querySelector('h1').offsetWidth, document.images[0].naturalWidth,
    typeof PASSWORD, typeof OWN].join()`;
  // Three ways out of the project: up by a relative path, through a symbolic link that lies inside
  // it, and by a full file address.
  for (const folder of ['../other/', 'link/', `${pathToFileURL(other)}/`]) {
    const html = `${sizes(folder)}<script src="${folder}.env"></script>`;
    await writeFile(join(project, 'nosy.html'), html);
    expect(await look('open', { url: 'nosy.html' })).not.toContain('Within');
    // Without the style the heading is as wide as the page, a number of three digits and not 70.
    // The picture that did not load has width 0, and neither script has run.
    expect(await look('evaluate', { script: measure })).toMatch(/\d{3},0,undefined,undefined/);
  }
  await writeFile(join(project, 'honest.html'), `${sizes('')}<script src="own.js"></script>`);
  expect(await look('open', { url: 'honest.html' })).toContain('Within');
  // The same measures with the page's own files: 70 from the style, 30 from the picture, and OWN
  // is a string. This proves that the zeros above come from the refusal and not from the way of
  // measuring.
  expect(await look('evaluate', { script: measure })).toContain('70,30,undefined,string');
});

it('hands a program of the project to the system only when the user says so', async () => {
  const { invokeInternal } = whole.application;
  const { dialogs, system } = whole.shell;
  // Answers the question once with button 0, after which the program must not be opened. The
  // system call is replaced too, so that nothing really opens on the machine of the test.
  const asked = vi.spyOn(dialogs, 'messageBox').mockResolvedValueOnce(0);
  const opened = vi.spyOn(system, 'openPath').mockResolvedValue('');
  await writeFile(join(project, 'run.py'), 'print(1)');
  const tab = { pluginId: 'wexa.browser', viewId: 'browser', sessionId, tabId: 'outside' };
  await invokeInternal('pluginViewOpen', tab);
  // The second command is given no address: it acts on what was navigated to just before, so the
  // order matters.
  const openOutside = async (url: string) => {
    await invokeInternal('browserNavigate', { url, sessionId });
    await invokeInternal('browserOpenExternal', {});
  };
  await openOutside('run.py');
  expect(asked).toHaveBeenCalledOnce();
  expect(opened).not.toHaveBeenCalled();
  await openOutside(pathToFileURL(project).href);
  // The folder's address arrives as a plain path. As the whole list of calls is compared, it also
  // shows that run.py was never handed over.
  expect(opened.mock.calls).toEqual([[project]]);
  await invokeInternal('pluginViewClose', tab);
  // The application is shared with the tests below, which need the real functions again.
  asked.mockRestore();
  opened.mockRestore();
});

// A script that never yields, one that puts up a dialog again and again, and one that does so by a
// timer.
it.each(['for (;;);', `for (;;) alert('again')`, `setInterval(() => alert('again'), 1)`])(
  'gets out of a page that runs %s',
  async (loop) => {
    await writeFile(join(project, 'endless.html'), '<h1>Endless</h1>');
    await look('open', { url: 'endless.html' });
    // The timer lets the evaluation return first. Run directly, the loop would hold up this very
    // call.
    await look('evaluate', { script: `setTimeout(() => { ${loop} })` });
    expect(await look('open', { url: 'endless.html' })).toContain('Endless');
  },
);

it('goes elsewhere at once while a server keeps silent, and knows the way back', async () => {
  // Takes connections but has no handler, so a request to it never gets an answer.
  const silent = createServer().listen(0, '127.0.0.1');
  await once(silent, 'listening');
  const { port } = silent.address() as AddressInfo;
  for (const name of ['first', 'second']) await writeFile(join(project, `${name}.html`), name);
  const go = (url: string) =>
    whole.application.invokeInternal('browserNavigate', { url, sessionId });
  await go('first.html');
  // Not awaited, because it ends only when the next navigation takes its place, with null as its
  // result. Waiting for the connection makes sure that the page is truly under way by then.
  const hanging = go(`http://127.0.0.1:${port}/`);
  await once(silent, 'connection');
  const start = performance.now();
  expect(await go('second.html')).not.toBeNull();
  // Pages that hang are given five seconds.
  expect(performance.now() - start).toBeLessThan(4_000);
  expect(await hanging).toBeNull();
  const state = () => go('');
  // The history may follow a little after the answer, so it is asked for until first.html counts
  // as the page behind.
  await vi.waitFor(async () => expect(await state()).toMatchObject({ canGoBack: true }));
  silent.close();
});

it('is there again when its program has died', async () => {
  await writeFile(join(project, 'plain.html'), '<h1>Plain</h1>');
  const { plugins } = whole.application;
  // Kept for comparison: right after the kill the old entry might still say 'running', so only a
  // different object proves a new start.
  const former = plugins.getLoaded('wexa.browser');
  // Looks among the children of this process alone, by their full command line, so that a browser
  // of another run is left in peace. It throws if there is none, and prints one process number per
  // line otherwise.
  const children = execFileSync('pgrep', ['-P', `${process.pid}`, '-f', 'wexa.browser'], {
    encoding: 'utf8',
  });
  for (const child of children.trim().split('\n')) process.kill(Number(child), 'SIGKILL');
  await vi.waitFor(() => {
    const run = plugins.getLoaded('wexa.browser');
    expect(run).not.toBe(former);
    expect(run?.state).toBe('running');
  });
  expect(await look('open', { url: 'plain.html' })).toContain('Plain');
});

it('loads a page of the project anew when one of its files changes', async () => {
  await mkdir(join(project, 'parts'));
  await writeFile(join(project, 'parts', 'page.css'), 'h1 { width: 70px }');
  await writeFile(
    join(project, 'page.html'),
    '<link rel="stylesheet" href="parts/page.css"><h1>Boats</h1>',
  );
  expect(await look('open', { url: 'page.html' })).toContain('Boats');
  const width = () =>
    look('evaluate', { script: "getComputedStyle(document.querySelector('h1')).width" });
  expect(await width()).toContain('70px');
  // Nothing opens the page again after this, so the 90px can only appear if it was loaded anew by
  // itself.
  await writeFile(join(project, 'parts', 'page.css'), 'h1 { width: 90px }');
  await vi.waitFor(async () => expect(await width()).toContain('90px'));
});
