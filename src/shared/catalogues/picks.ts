// biome-ignore-all lint/suspicious/noTemplateCurlyInString: servers take their values this way.
import type { TextKey, Texts } from '#shared/texts';
import type { CatalogCategory, McpCatalogEntry } from './server-entry.ts';
import type { SkillCatalogEntry, SkillMarketSource } from './skill-entry.ts';

/** The names of the picks that have texts in a section of the settings. */
type NameIn<Section extends string> = TextKey extends infer Key
  ? Key extends `settings.${Section}.picks.${infer Name}`
    ? Name
    : never
  : never;

/**
 * The base of homepages and repository addresses, and also of the source that one server is
 * installed from, so a change here alters what is run.
 */
const SITE = 'https://github.com';

/** The servers that the market has without asking anybody, in the reader's language. */
export function builtinMcpServers({ text }: Pick<Texts, 'text'>): McpCatalogEntry[] {
  // Ids and notes are tied to the keys of the texts, so a pick without a description, or a
  // misspelt note, fails the type check and not at run time.
  type Name = NameIn<'mcpMarket'>;
  const say = (name: Name) => text(`settings.mcpMarket.picks.${name}`);
  // The id serves as the name of the description too. Renaming a pick therefore needs its text
  // renamed in the same step. Names are not translated.
  const described = (id: Name, name: string, category: CatalogCategory) => ({
    id,
    name,
    description: say(id),
    categories: [category],
  });

  /** One of the reference servers, which the makers of the protocol publish. */
  const reference = (id: Name, name: string, category: CatalogCategory) => ({
    ...described(id, name, category),
    author: 'modelcontextprotocol',
    homepage: `${SITE}/modelcontextprotocol/servers/tree/main/src/${id.replace('-', '')}`,
  });
  // `-y` lets npx install the package without asking; the server speaks over standard input and
  // output, where nobody could answer the question. These picks are marked as verified by this
  // helper, those of uvx are not.
  const npx = (...args: string[]) => ({
    transport: 'stdio' as const,
    command: 'npx',
    args: ['-y', ...args],
    verified: true,
  });
  // uvx has to be on the machine already, so its picks say so. An entry that lists prerequisites
  // of its own after this replaces the whole array and must repeat the one for uv, as serena does.
  const uvx = (...args: string[]) => ({
    transport: 'stdio' as const,
    command: 'uvx',
    args,
    prerequisites: [say('uv')],
  });
  // Nothing is installed for these; the address is used as it stands. It has to be public https,
  // or the checks for catalogue entries refuse it.
  const remote = (url: string) => ({ transport: 'http' as const, url, verified: true });

  // Later members win over what the helpers spread, so overrides must stand after them:
  // brave-search replaces the homepage that `reference` derives. That one loses the first hyphen
  // of the id, as in "sequentialthinking". `${NAME}` in plain quotes is not filled here but when
  // the server is installed, and each such name must be declared in requiredEnv. MCP_FS_ROOT has a
  // default, while GITHUB_PAT and BRAVE_API_KEY have none and are not optional, so installing
  // fails until the user gives them.
  return [
    {
      ...reference('memory', 'Memory', 'productivity'),
      ...npx('@modelcontextprotocol/server-memory'),
      notes: say('firstStart'),
    },
    {
      ...reference('sequential-thinking', 'Sequential Thinking', 'productivity'),
      ...npx('@modelcontextprotocol/server-sequential-thinking'),
    },
    {
      ...reference('everything', 'Everything', 'docs'),
      ...npx('@modelcontextprotocol/server-everything'),
    },
    {
      ...reference('filesystem', 'Filesystem', 'data'),
      ...npx('@modelcontextprotocol/server-filesystem', '${MCP_FS_ROOT}'),
      notes: say('insideFolder'),
      requiredEnv: [{ name: 'MCP_FS_ROOT', description: say('folder'), defaultValue: '.' }],
    },
    {
      ...described('playwright', 'Playwright', 'web'),
      author: 'microsoft',
      homepage: `${SITE}/microsoft/playwright-mcp`,
      ...npx('@playwright/mcp@latest'),
      prerequisites: [say('browser')],
    },
    {
      ...described('context7', 'Context7', 'docs'),
      author: 'upstash',
      homepage: `${SITE}/upstash/context7`,
      ...npx('@upstash/context7-mcp'),
    },
    { ...reference('fetch', 'Fetch', 'web'), ...uvx('mcp-server-fetch'), verified: true },
    { ...reference('git', 'Git', 'devtools'), ...uvx('mcp-server-git') },
    { ...reference('time', 'Time', 'productivity'), ...uvx('mcp-server-time') },
    {
      ...described('serena', 'Serena', 'devtools'),
      author: 'oraios',
      homepage: `${SITE}/oraios/serena`,
      ...uvx(
        '--from',
        `git+${SITE}/oraios/serena`,
        'serena',
        'start-mcp-server',
        '--context',
        'ide-assistant',
      ),
      prerequisites: [say('uv'), say('sources')],
    },
    {
      ...described('deepwiki', 'DeepWiki', 'docs'),
      author: 'devin',
      homepage: 'https://deepwiki.com',
      ...remote('https://mcp.deepwiki.com/mcp'),
    },
    {
      ...described('notion', 'Notion', 'productivity'),
      author: 'notion',
      homepage: 'https://developers.notion.com/docs/mcp',
      ...remote('https://mcp.notion.com/mcp'),
      notes: say('signIn'),
    },
    {
      ...described('exa', 'Exa', 'web'),
      author: 'exa',
      homepage: `${SITE}/exa-labs/exa-mcp-server`,
      ...remote('https://mcp.exa.ai/mcp'),
    },
    {
      ...described('github', 'GitHub', 'devtools'),
      author: 'github',
      homepage: `${SITE}/github/github-mcp-server`,
      ...remote('https://api.githubcopilot.com/mcp/'),
      headers: { Authorization: 'Bearer ${GITHUB_PAT}' },
      requiredEnv: [{ name: 'GITHUB_PAT', description: say('githubToken') }],
    },
    {
      ...reference('brave-search', 'Brave Search', 'web'),
      homepage: `${SITE}/modelcontextprotocol/servers-archived/tree/main/src/brave-search`,
      ...npx('@modelcontextprotocol/server-brave-search'),
      env: { BRAVE_API_KEY: '${BRAVE_API_KEY}' },
      requiredEnv: [{ name: 'BRAVE_API_KEY', description: say('braveKey') }],
    },
  ];
}

/** The skills that the market has without asking anybody. Their documents are read from the web. */
export function builtinSkills({ text }: Pick<Texts, 'text'>): SkillCatalogEntry[] {
  // One id leads to the description, the homepage and the document, so it must equal the folder's
  // name in the repository: "pdf" is read from skills/pdf/SKILL.md. Both addresses follow the main
  // branch, so the document can change without a change here.
  const pick = (id: NameIn<'sklm'>, name: string, ...categories: string[]) => ({
    id,
    name,
    description: text(`settings.sklm.picks.${id}`),
    author: 'anthropic',
    verified: true,
    categories,
    homepage: `${SITE}/anthropics/skills/tree/main/skills/${id}`,
    url: `https://cdn.jsdelivr.net/gh/anthropics/skills@main/skills/${id}/SKILL.md`,
  });
  // These ids must also stay as they are when a catalogue is read, hence small letters and
  // hyphens. The arguments after the name are categories, of which a skill may have several, as
  // xlsx does.
  return [
    pick('docx', 'Word documents', 'docs'),
    pick('pdf', 'PDF files', 'docs'),
    pick('pptx', 'PowerPoint decks', 'docs'),
    pick('xlsx', 'Excel spreadsheets', 'docs', 'data'),
    pick('frontend-design', 'Frontend Design', 'coding'),
    pick('webapp-testing', 'Webapp Testing', 'coding'),
    pick('mcp-builder', 'MCP Builder', 'coding'),
    pick('skill-creator', 'Skill Creator', 'coding', 'workflow'),
  ];
}

/**
 * The name doubles as the path of the repository, so it has to be the owner and the project with a
 * slash between them and can't be reworded for display. The id is independent of it.
 */
const repository = (id: string, name: string): SkillMarketSource => ({
  id,
  name,
  url: `${SITE}/${name}`,
});

/** The repositories that the market of skills always asks, beside the user's own sources. */
export const BUILTIN_SKILL_MARKET_SOURCES: readonly SkillMarketSource[] = [
  repository('anthropics-skills', 'anthropics/skills'),
  repository('anthropics-plugins', 'anthropics/claude-plugins-official'),
  repository('obra-superpowers', 'obra/superpowers'),
  repository('mattpocock-skills', 'mattpocock/skills'),
  repository('wshobson-agents', 'wshobson/agents'),
  repository('alirezarezvani-skills', 'alirezarezvani/claude-skills'),
  repository('composio-awesome', 'ComposioHQ/awesome-claude-skills'),
];
