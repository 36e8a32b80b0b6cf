/*
 * Fills a home folder with chats, settings and skills in the forms of several other tools, for
 * tests of the import. Content and times are fixed, so each run gets the same files. One part is a
 * table of single files, whole and damaged, that writeToolHome() writes out. The other makes as
 * many similar chats as a test asks for, from the same builder that the table uses for its
 * half-written chat.
 */
import { TESSARY_BASE_URL } from '#shared/models';
import { writeIn } from '#test/write-in';

/**
 * Chats start a minute apart and their lines a second apart: chat 2, step 1 is two minutes and one
 * second after midnight UTC. From the sixteenth round on, a chat reaches step 60 and runs into the
 * minute of the next.
 */
const timeOf = (chat: number, step = 0) =>
  new Date(Date.UTC(2026, 0, 1) + chat * 60_000 + step * 1000).toISOString();
/**
 * 612 characters. Each round of a chat holds it twice, as answer and as tool result, so it largely
 * decides how big the files get.
 */
const REPLY = 'The tide turns at noon, so the ferry waits for it. '.repeat(12);

/** One chat as a JSONL file with blocks, with unknown members as later versions may have them. */
export function claudeChat(chat: number, rounds: number, reply = REPLY): object[] {
  // The folder in `cwd` repeats after 40 chats, just like the one that writeClaudeChats() chooses.
  // For lines of the user, `model` is undefined, which JSON leaves out.
  const line = (type: string, step: number, content: unknown) => ({
    type,
    timestamp: timeOf(chat, step),
    cwd: `/home/ada/project-${chat % 40}`,
    version: '99.0.0',
    later: { flags: [1, 2] },
    message: { role: type, content, model: type === 'assistant' ? 'opus' : undefined },
  });
  // Four lines a round: question, answer with a tool call, result of the tool, last answer. Round
  // 2 takes the steps 8 to 11, so the times rise through the whole chat. The id, such as t2, ties
  // a result to its call and is unique within one chat only.
  return Array.from({ length: rounds }, (_, round) => [
    line('user', round * 4, `When does ferry ${chat} leave on day ${round}?`),
    line('assistant', round * 4 + 1, [
      { type: 'text', text: reply },
      { type: 'later', data: {} },
      { type: 'tool_use', id: `t${round}`, name: 'Read', input: { path: 'tides.json' } },
    ]),
    line('user', round * 4 + 2, [
      { type: 'tool_result', tool_use_id: `t${round}`, content: reply },
    ]),
    line('assistant', round * 4 + 3, [{ type: 'text', text: 'At noon.' }]),
  ]).flat();
}

/** Chats of one tool, in folders by project. */
export function writeClaudeChats(home: string, count: number, rounds = 3): void {
  for (let chat = 0; chat < count; chat += 1) {
    // Chats 0, 40 and 80 share a folder. The number in the file name keeps them apart.
    const path = `.claude/projects/project-${chat % 40}/chat-${chat}.jsonl`;
    writeIn(home, path, claudeChat(chat, rounds));
  }
}

/**
 * The same text stands wherever these files hold a credential: as a token, in an environment and
 * in a header. A test can thus search for one string to see where it ended up.
 */
const KEY = 'sk-of-another-tool';
/**
 * Content by its path in the home. Half lines, comments and a byte order mark are given as
 * strings, because an object can't hold them. Some entries belong together: the server `log`
 * stands in two files with different commands, `tide tables` and `tide-tables` differ in one
 * character, and `hidden` belongs to a project. Arguments and environments also hold numbers, a
 * boolean and null in place of strings.
 */
const FILES: Record<string, string | object> = {
  // Chats, each in the form of its tool.
  '.claude/projects/harbour/half-written.jsonl': [
    ...claudeChat(1, 1),
    '{"type":"assistant","message":{"rol',
  ],
  '.codex/sessions/2026/01/01/rollout.jsonl': [
    { type: 'session_meta', timestamp: timeOf(2), payload: { id: 'codex-1', cwd: '/home/ada/x' } },
    {
      type: 'response_item',
      timestamp: timeOf(2, 1),
      payload: { type: 'message', role: 'user', content: [{ type: 'input_text', text: 'Dredge' }] },
    },
  ],
  '.local/share/opencode/storage/session/p/s.json': {
    id: 'open-1',
    title: 'Buoys',
    time: { created: Date.parse(timeOf(3)) },
  },
  '.local/share/opencode/storage/message/open-1/m.json': { id: 'm', role: 'user' },
  '.local/share/opencode/storage/part/m/1.json': { type: 'text', text: 'Count them' },
  '.wexa/agent/sessions/p/w.jsonl': [
    { type: 'session', id: 'wexa-1', timestamp: timeOf(4) },
    { type: 'message', timestamp: timeOf(4, 1), message: { role: 'user', content: 'Locks' } },
  ],
  // Damaged ones.
  '.codex/sessions/2026/01/01/empty.jsonl': '',
  '.wexa/agent/sessions/p/noise.jsonl': '\0\0\0\nnull\n[1]\n"text"\n',

  // Models and servers stand in the same files.
  '.codex/config.toml': `
[model_providers.service]
base_url = "${TESSARY_BASE_URL}"
models = "gpt-6-luna"
experimental_bearer_token = "${KEY}"

[mcp_servers.charts] # of the coast
command = "chart-server"
args = [
  "-y",
  "sea-charts",
]
[mcp_servers.charts.env]
CHART_KEY = "${KEY}"
`,
  '.config/Claude/claude_desktop_config.json': `\uFEFF${JSON.stringify({
    mcpServers: {
      'tide tables': {
        command: ' tide-server ',
        args: ['-y', 3, 'tides'],
        env: { PORT: 80, DEBUG: true, X: null },
      },
      'tide-tables': { command: 'other' },
      '123': { type: 'sse', url: 'https://buoys.example/sse', headers: { Authorization: KEY } },
    },
  })}`,
  '.claude.json': {
    mcpServers: { log: { command: 'old-log' }, flags: { type: 'http', url: 'ws://flags' } },
    projects: { '/home/ada/x': { mcpServers: { hidden: { command: 'x' } } } },
  },
  '.claude/settings.json': { mcpServers: { log: { command: 'new-log', disabled: true } } },
  '.cursor/mcp.json': '{ "mcpServers": ',
  '.config/opencode/opencode.json': `{
    // Written by hand
    "mcp": {
      "pilot": { "type": "local", "command": ["pilot-server", "pilot"], "environment": { "A": "b" }, "enabled": false },
      "radio": { "type": "remote", "url": "https://radio.example/mcp" },
    },
  }`,

  '.claude/skills/knots/SKILL.md':
    '---\nname: Knots\ndescription: >\n  Use when a rope\n  is named.\n---\nTie a bowline.',
  '.claude/skills/knots/pictures.txt': 'A drawing',
  '.claude/skills/潮汐.md': '---\nname: 潮汐\n---\nLook at the moon.',
  '.claude/skills/plain.MD': 'No head at all.',
  '.claude/skills/empty.md': '---\nname: Empty\n---\n',
  '.claude/skills/notes.txt': 'no skill',
  '.claude/skills/long.md': 'x'.repeat(200_000),
};

/**
 * A home with something of every tool that can be imported from, whole and damaged. Nothing in it was
 * written by such a tool.
 */
export function writeToolHome(home: string): void {
  // May share a home with writeClaudeChats(), as none of the paths here lies in a folder called
  // project- and a number.
  for (const [path, content] of Object.entries(FILES)) writeIn(home, path, content);
}
