import { mkdir, readFile, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';

const BROWSER = 'plugin_wexa_browser_page';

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
  sessionId = session.id;
  await vi.waitFor(() =>
    expect(whole.application.plugins.getLoaded('wexa.browser')?.state).toBe('running'),
  );
});
afterAll(() => whole?.end());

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
  const before = await lastResult();
  const content = `use ${tool} with ${JSON.stringify(args)}`;
  const ask = () => whole.application.invokeInternal('agentPrompt', { sessionId, content });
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
  await use('Bash', { command: 'node serve.mjs > /dev/null 2>&1 &' });
  const port = await vi.waitFor(async () => {
    const text = await readFile(join(project, 'port'), 'utf8');
    // The file is there before its content.
    return text || expect.fail();
  });
  const url = `localhost:${port}`;

  const press = async () => {
    const opened = await look('open', { url });
    await look('fill', { element: markOf(opened, 'textbox'), text: '7' });
    return look('click', { element: markOf(opened, 'button') });
  };
  expect(await press()).toContain('ReferenceError: peir is not defined');
  await use('Read', { path: 'show.js' });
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
  const script = 'typeof wexaDesktop + typeof pluginBridge + typeof bridgeHost';
  expect(await look('evaluate', { script })).toContain('"undefinedundefinedundefined"');
  expect(await look('picture')).toContain('The picture is kept as');
});

it('tells the agent in plain words why a page can not be had', async () => {
  expect(await look('open', { url: 'localhost:49151' })).toContain('Is the server running');
  expect(await look('open', { url: '/etc/hosts' })).toContain('no such file in the project');
  expect(await look('read')).toContain('Open one first');
});

it('fills in a form within a frame, and tells what can not be filled', async () => {
  const form = `<select><option value="1">North</option><option value="2">South</option></select>
    <input type="checkbox">`;
  await writeFile(join(project, 'form.html'), form);
  await writeFile(join(project, 'frame.html'), '<iframe src="form.html"></iframe>');
  const opened = await look('open', { url: 'frame.html' });
  const list = markOf(opened, 'combobox');
  expect(await look('fill', { element: list, text: 'South' })).toContain('Filled.');
  expect(await look('fill', { element: list, text: 'West' })).toContain('no such option');
  const box = markOf(opened, 'checkbox');
  expect(await look('fill', { element: box, text: 'on' })).toContain('chosen by a click');
  const clicked = await look('click', { element: box });
  expect(clicked).toContain('checkbox (checked)');
  expect(clicked).toContain('combobox = \\"South\\"');
});

it('shows a page its own files, and none of another project', async () => {
  const other = join(whole.folder, 'other');
  await mkdir(other);
  await writeFile(join(other, '.env'), 'PASSWORD="hunter2"');
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>';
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
  for (const folder of ['../other/', 'link/', `${pathToFileURL(other)}/`]) {
    const html = `${sizes(folder)}<script src="${folder}.env"></script>`;
    await writeFile(join(project, 'nosy.html'), html);
    expect(await look('open', { url: 'nosy.html' })).not.toContain('Within');
    expect(await look('evaluate', { script: measure })).toMatch(/\d{3},0,undefined,undefined/);
  }
  await writeFile(join(project, 'honest.html'), `${sizes('')}<script src="own.js"></script>`);
  expect(await look('open', { url: 'honest.html' })).toContain('Within');
  expect(await look('evaluate', { script: measure })).toContain('70,30,undefined,string');
});

it('gets out of a page whose script has no end', async () => {
  await writeFile(join(project, 'endless.html'), '<h1>Endless</h1>');
  await look('open', { url: 'endless.html' });
  await look('evaluate', { script: 'setTimeout(() => { for (;;); })' });
  expect(await look('open', { url: 'endless.html' })).toContain('Endless');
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
  await writeFile(join(project, 'parts', 'page.css'), 'h1 { width: 90px }');
  await vi.waitFor(async () => expect(await width()).toContain('90px'));
});
