/* global wexa */

/** Characters of a page that come with every answer, and when it is asked for. */
const GLANCE = 6_000;
const WHOLE = 40_000;
/** How long a page may load before it is read as it is. */
const PATIENCE_MS = 10_000;
/** Pages draw themselves for a while after they have loaded. */
const REST_MS = 250;

const DESCRIPTION = `Looks at a page of the web or of the project in the application's browser, where the user sees it too, and works in it. Start the project's server first if the page needs one.
- open: goes to \`url\`, such as "localhost:5173" or "docs/index.html". Open it again to load it anew.
- read: what is on the page, an element a line. Its mark ("e12") names it for click and fill, as long as the page is there.
- picture: what the page looks like; with \`whole\`, all of it.
- console: what the page has logged, its errors and failed requests.
- click and fill: need \`element\`; fill also needs \`text\`, for a combobox one of its options.
- evaluate: runs \`script\` in the page and answers its value.`;

const SCHEMA = {
  type: 'object',
  properties: {
    action: {
      type: 'string',
      enum: ['open', 'read', 'picture', 'console', 'click', 'fill', 'evaluate'],
    },
    url: { type: 'string' },
    element: { type: 'string', description: 'The mark of an element.' },
    text: { type: 'string' },
    script: { type: 'string', description: 'An expression. A promise is waited for.' },
    whole: { type: 'boolean' },
  },
  required: ['action'],
};

const rest = (ms) => new Promise((done) => setTimeout(done, ms));

/**
 * Returns quietly when the signal is aborted or the patience runs out, so callers go on to read
 * the page in whatever state it is.
 */
async function untilLoaded(signal) {
  const latest = Date.now() + PATIENCE_MS;
  // A page that a click leads to may not count as loading at once. Without this pause the loop
  // could end before the loading has begun.
  await rest(REST_MS);
  while ((await wexa.browser.getState())?.isLoading) {
    if (signal.aborted || Date.now() > latest) return;
    await rest(100);
  }
  await rest(REST_MS);
}

/**
 * Cuts at the last line break within the limit, so that no line is left half shown; a text without
 * one is cut at the limit itself. With `most` 5, "ab\ncdef" becomes "ab" and the note. The note
 * comes on top of the limit.
 */
function cut(text, most, rest = 'There is more.') {
  if (text.length <= most) return text;
  const end = text.lastIndexOf('\n', most);
  return `${text.slice(0, end > 0 ? end : most)}\n(${rest})`;
}

const line = ({ type, text }) => `[${type}] ${text}`;

/**
 * Without messages it gives an empty string, so callers can append the result unconditionally.
 */
const section = (title, messages) =>
  messages.length > 0 ? `\n\n${title}:\n${cut(messages.map(line).join('\n'), 2_000)}` : '';

/** The errors of the page since it was opened, and what it has asked since an action began. */
async function troubles(began = Date.now()) {
  const { messages } = await wexa.browser.console(100);
  const asked = messages.filter(({ type, timestamp }) => type === 'dialog' && timestamp >= began);
  // Errors before the last `page` entry belong to earlier pages: of error, page, error, the last
  // one alone is told. Without such an entry the index is -1, and the slice starts at 0 and keeps
  // all messages.
  const opened = messages.findLastIndex(({ type }) => type === 'page');
  const errors = messages.slice(opened + 1).filter(({ type }) => type === 'error');
  return (
    section('The page asked, and was answered without the user', asked) +
    section('Errors in the console', errors)
  );
}

async function look(most) {
  const { url, title, tree } = await wexa.browser.snapshot();
  // The hint depends on the limit: `read` is itself a look with the limit `WHOLE`, so a text cut
  // there can only be followed up with `evaluate`.
  const rest = most < WHOLE ? 'There is more: `read` shows it.' : '`evaluate` reaches the rest.';
  return `${title || 'A page without a title'}\n${url}\n\n${cut(tree, most, rest)}`;
}

/**
 * Keyed by the `loadError` of the browser's state. A reason that is not listed is shown as it
 * stands.
 */
const REASONS = {
  ERR_CONNECTION_REFUSED: 'nothing answers there. Is the server running, and on this port?',
  ERR_NAME_NOT_RESOLVED: 'there is no such file in the project, and no such host.',
  ERR_TIMED_OUT: 'the server takes too long to answer.',
  ERR_ABORTED:
    "there is no page, but a file or an empty answer. A click on a file's link saves it to the user's downloads.",
  LOCAL_FILE_NOT_ALLOWED: 'there is no such file in the project.',
  INVALID_URL: 'this is neither an address of the web nor a file of the project.',
};

async function open(url) {
  if (!url) throw new Error('`url` is missing.');
  // A falsy answer means that the page was not opened. The reason is then read from the state, and
  // a state without an error is taken to mean that another page came in between.
  if (await wexa.browser.navigate({ url })) return;
  const reason = (await wexa.browser.getState())?.loadError ?? 'another page was opened meanwhile.';
  throw new Error(`${url} could not be opened: ${REASONS[reason] ?? reason}`);
}

/** An answer whose row in the conversation names the element that was worked. */
const about = (subject, text) => ({ content: [{ type: 'text', text }], subject });

/**
 * Each action gets the call's arguments and, where it waits for a page, the signal. It answers
 * with a string, or with an object whose `content` holds the parts.
 */
const ACTIONS = {
  async open({ url }, signal) {
    await open(url);
    await untilLoaded(signal);
    return (await look(GLANCE)) + (await troubles());
  },
  read: () => look(WHOLE),
  async picture({ whole }) {
    const { data, mimeType, path } = await wexa.browser.screenshot({ fullPage: whole === true });
    const text = path ? `The picture is kept as ${path}` : 'The page:';
    return {
      content: [
        { type: 'text', text },
        { type: 'image', data, mimeType },
      ],
    };
  },
  async console() {
    const { messages } = await wexa.browser.console(100);
    return cut(messages.map(line).join('\n'), WHOLE) || 'The console is empty.';
  },
  async click({ element }, signal) {
    // Taken before the click, so that dialogs which the click itself sets off are counted by
    // `troubles`.
    const began = Date.now();
    const name = await wexa.browser.click(element);
    await untilLoaded(signal);
    return about(name, (await look(GLANCE)) + (await troubles(began)));
  },
  async fill({ element, text = '' }, signal) {
    const began = Date.now();
    // The address before filling is kept to tell afterwards whether the input led to another page.
    const before = await wexa.browser.getState();
    const name = await wexa.browser.fill(element, text);
    await rest(REST_MS);
    const now = await wexa.browser.getState();
    // Still on the same address and not loading: a short answer will do. Otherwise the page is
    // awaited and shown anew, as after a click.
    if (now?.url === before?.url && !now?.isLoading) {
      return about(name, `Filled.${await troubles(began)}`);
    }
    await untilLoaded(signal);
    return about(name, (await look(GLANCE)) + (await troubles(began)));
  },
  async evaluate({ script }) {
    const value = await wexa.browser.evaluate(script);
    return typeof value === 'string' ? value : JSON.stringify(value, null, 2);
  },
};

async function execute(args, { signal }) {
  // Checking for own properties keeps inherited names such as "toString" from passing as actions.
  // Missing arguments also end in the error below.
  const run = Object.hasOwn(ACTIONS, args?.action) && ACTIONS[args.action];
  if (!run) throw new Error(`There is no action ${JSON.stringify(args?.action)}.`);
  try {
    // The `await` is needed here: without it a rejected action would leave the function past this
    // `catch`, and its code would not be translated.
    return await run(args, signal);
  } catch (error) {
    // These two codes become messages that say what to do next; other errors are passed on
    // unchanged.
    if (error?.code === 'UNAVAILABLE') throw new Error('No page is open. Open one first.');
    if (error?.code === 'TIMEOUT') throw new Error('The page hangs. Open it again to go on.');
    throw error;
  }
}

// Registers the tool once the plugin is loaded. Of its actions, `click`, `fill` and `evaluate`,
// which can change a page, are left out of `planSafeActions`.
module.exports = {
  onLoad: () =>
    wexa.agent.registerTool({
      name: 'page',
      description: DESCRIPTION,
      schema: SCHEMA,
      planSafeActions: ['open', 'read', 'picture', 'console'],
      execute,
    }),
};
