/*
 * Runs the whole application once and goes through its internal calls as a user would: search a
 * market, install the hit, then prove that it works. Servers are proved by prompting the agent and
 * reading its reply, skills by reading back what was stored. The tests share one application, so a
 * server installed by one test is still there for the next. They also share one list of agent
 * events, so prompts have to run one after another.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import {
  BUILTIN_SKILL_MARKET_SOURCES,
  buildSkillPreview,
  builtinSkills,
  instantiateCatalogEntry,
  type McpCatalogEntry,
} from '#shared/catalogues';
import type { AgentEventEnvelope } from '#shared/chat';
import { textsIn } from '#shared/translations';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';

// From the markets into a chat, in the whole application.

let whole: WholeApplication;
/**
 * Holds the events of whichever session is running. The envelope's other fields are dropped, so
 * two replies at once could not be told apart.
 */
const events: AgentEventEnvelope['event'][] = [];

let ask: WholeApplication['application']['invokeInternal'];

beforeAll(async () => {
  whole = await startWholeApplication();
  ask = whole.application.invokeInternal;
  whole.application.events.agent.event(({ envelope }) => events.push(envelope.event));
});
afterAll(() => whole.end());

const sourceNamed = (name: string) => ({
  id: name,
  name,
  url: `${whole.service.url}/markets/${name}.json`,
  kind: 'catalog' as const,
});

/**
 * Opens a new session for each prompt, so nothing said earlier can help the agent. The result is
 * the last piece of content among all finished messages, or undefined if no message ended.
 */
async function replyTo(content: string) {
  const { session } = await ask('sessionCreate', { permissionMode: 'auto' });
  // Must come before the prompt: an `agent_end` left from the previous reply would end the wait
  // below at once.
  events.length = 0;
  await ask('agentPrompt', { sessionId: session.id, content });
  await vi.waitFor(() => {
    if (!events.some(({ type }) => type === 'agent_end')) throw new Error('still at work');
  });
  return events
    .flatMap((event) => (event.type === 'message_end' ? event.message.content : []))
    .at(-1);
}

/**
 * Takes the first hit only, so a query has to rank the wanted server on top.
 */
async function install(query: string): Promise<McpCatalogEntry> {
  const { entries } = await ask('mcpMarketSearch', { query });
  const [entry] = entries;
  if (!entry) throw new Error(`there is no "${query}"`);
  await ask('mcpUpsert', instantiateCatalogEntry(entry));
  return entry;
}

it('finds a server among thousands, and the agent uses it', async () => {
  const some = await ask('mcpMarketSearch', {});
  expect(some).toMatchObject({ failedSources: [], exhausted: false });
  const more = await ask('mcpMarketSearch', { more: true });
  expect(more.entries.length).toBeGreaterThan(some.entries.length * 4);
  // A set drops duplicates, so equal sizes mean that no id comes twice in the longer list.
  expect(new Set(more.entries.map(({ id }) => id)).size).toBe(more.entries.length);

  await install('tides');
  expect(await replyTo('use tides_tides with {"place":"Husum","date":"2027-01-31"}')).toMatch(
    /^It answered: Husum, 2027-01-31\n\d\d:\d\d high water/,
  );
});

it('signs in to a server that wants that', async () => {
  // Plays the user at the browser: loads the sign-in page and follows its first link. The link
  // stands in HTML, where `&` is written `&amp;`, and unless that is undone the query parameters
  // would get wrong names.
  const openExternal = vi
    .spyOn(whole.shell.system, 'openExternal')
    .mockImplementation(async (address) => {
      const page = await (await fetch(address)).text();
      const [, next = ''] = /href="([^"]+)"/.exec(page) ?? [];
      await fetch(next.replaceAll('&amp;', '&'));
    });
  const { id } = await install('diary');
  await ask('mcpOauthStart', { id });
  const status = () =>
    ask('mcpList').then(({ statuses }) => statuses.find((one) => one.serverId === id));
  // Asks for a new list on each try, since the server need not be ready when `mcpOauthStart`
  // returns.
  await vi.waitFor(async () =>
    expect(await status()).toMatchObject({ state: 'ready', toolCount: 2 }),
  );
  expect(openExternal).toHaveBeenCalledOnce();
  await replyTo('use diary_write_entry with {"text":"Sailed to Husum"}');
  // This is another session than the one that wrote, so the entry has to come from the server and
  // not from the conversation.
  expect(await replyTo('use diary_read_entries with {}')).toContain('Sailed to Husum');
});

it('loses nothing by sources that fail', async () => {
  const sources = ['mixed', 'page', 'huge', 'elsewhere'].map(sourceNamed);
  const found = await ask('mcpMarketSearch', { query: 'hand', sources });
  expect(found.entries.map(({ name }) => name)).toEqual(['By hand']);
  // `mixed` is missing here although it may hold bad entries: a source counts as failed as a
  // whole, and its one usable hit is kept.
  expect(found.failedSources).toEqual(['page', 'huge', 'elsewhere']);
  const skills = await ask('skillMarketSearch', { query: 'hand', sources });
  expect(skills.failureKinds).toEqual({ page: 'network', huge: 'network', elsewhere: 'policy' });
});

it('reads a skill with the documents beside it, and installs what it has shown', async () => {
  const { entries, failedSources } = await ask('skillMarketSearch', {
    sources: [...BUILTIN_SKILL_MARKET_SOURCES],
  });
  expect(failedSources).toEqual([]);
  expect(entries.length).toBeGreaterThan(1500);
  const entry = entries.find(({ id }) => id === 'release-notes');
  if (!entry) throw new Error('there is no such skill');
  const document = await ask('skillMarketFetch', { entry });
  expect(document.resources?.map(({ path }) => path)).toEqual(['example.md', 'reference/style.md']);
  const { name, description, body } = buildSkillPreview(document, entry);
  await ask('skillCreate', { id: entry.id, name, description, body });
  // The stored body is expected without the white space around it, hence the `trim`.
  expect(await ask('skillRead', 'release-notes')).toMatchObject({ body: body.trim() });
});

it('has a document for each skill that the market offers by itself', async () => {
  for (const entry of builtinSkills(textsIn('en'))) {
    const preview = buildSkillPreview(await ask('skillMarketFetch', { entry }), entry);
    // The name in the document must equal the entry's id.
    expect(preview).toMatchObject({ name: entry.id, tooLarge: false });
  }
});
