import { CONTRIBUTION_KINDS, type PluginContributions } from '#shared/plugins';

/** Kinds that say nothing to the application, or that only a plugin of many pictures needs. */
type Untold = 'agentTools' | 'scenicThemes';

type Examples = Required<Omit<PluginContributions, Untold>>;

/** One example of each kind, and what comes of it. */
export const CONTRIBUTION_EXAMPLES: {
  readonly [Kind in keyof Examples]: readonly [example: NonNullable<Examples[Kind]>, what: string];
} = {
  commands: [
    [{ id: 'notes.show', title: 'Show notes', category: 'Notes' }],
    'A command that `main.js` registers by the same id. The "/" menu shows the category beside it.',
  ],
  settings: [
    [
      { key: 'folder', title: 'Folder', type: 'string', default: 'notes' },
      { key: 'order', title: 'Order', type: 'select', enum: [{ label: 'By name', value: 'name' }] },
    ],
    'What the user can set on the Extensions page. Other types are `number`, `boolean`, `json`, and `shortcut` with a `command`. Others can read it: a key belongs into a file below `plugin.getDataPath()`.',
  ],
  views: [
    [{ id: 'notes', title: 'Notes', entry: 'view/index.html', icon: 'book' }],
    'A page in the work panel, beside the chat.',
  ],
  themes: [
    [{ id: 'dusk', label: 'Dusk', path: 'themes/dusk.css', base: 'dark' }],
    'Colours for the whole window.',
  ],
  windowAppearance: [
    { backgroundColor: { dark: '#1a1030' } },
    'The colour behind the page while one of these themes is on.',
  ],
  globalShortcuts: [
    [{ id: 'show', command: 'notes.show', default: 'Ctrl+Alt+N' }],
    'Keys that run a command while other programs have the focus, too.',
  ],
  services: [
    [{ id: 'watch', label: 'Watcher' }],
    'Work that never ends. `main.js` calls `wexa.services.register({ id, start(), stop() })`. After a crash, the plugin is started again.',
  ],
  bus: [
    { publish: ['acme.notes.changed'], subscribe: ['acme.*'] },
    'The topics by which the plugin talks to others.',
  ],
  skills: [['skills/notes/SKILL.md'], 'Instructions that the agent reads when a task fits them.'],
  agentExtensions: [['extension.js'], 'A module that runs within the agent.'],
  mcpServers: [
    [{ id: 'notes', transport: 'stdio', command: 'node', args: ['server.js'] }],
    'An MCP server whose tools the agent gets. It needs `mcp.server.local`, or `mcp.server.remote` with `"transport": "http"` and a `url`.',
  ],
  providers: [
    [
      {
        id: 'local',
        name: 'Local models',
        baseUrl: 'http://127.0.0.1:8000/v1',
        apiStyle: 'chat_completions',
        models: [{ id: 'small' }],
      },
    ],
    'A service for speech. Chats use the models of Tessary only.',
  ],
  sessionSources: [
    [{ id: 'old-chat', label: 'Old chat' }],
    'Where chats come from that the plugin brings with `session.import`.',
  ],
};

/** One line for each kind, with the permission that it needs. */
export const contributionLines = (): string[] =>
  Object.entries(CONTRIBUTION_EXAMPLES).map(([kind, [example, what]]) => {
    const facts = CONTRIBUTION_KINDS[kind as keyof Examples];
    const needed = 'permission' in facts ? ` (${facts.permission})` : '';
    return `\`${JSON.stringify({ [kind]: example }).slice(1, -1)}\`${needed}: ${what}`;
  });
