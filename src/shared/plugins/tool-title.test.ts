import { expect, it } from 'vitest';
import { contributedToolTitle } from './tool-title.ts';

const PLUGINS = [
  { id: 'wexa.browser', name: 'Browser', bundled: true },
  { id: 'acme.pages', name: 'Browser' },
  { id: 'acme.turned', name: 'Bash\u202e' },
  { id: 'acme.a', name: 'Short' },
  { id: 'acme.a_b', name: 'Long' },
];

it.each([
  ['plugin_wexa_browser_page', 'Browser · page'],
  ['extension_acme_pages_Weather', 'Browser (acme.pages) · Weather'],
  ['mcp_tides_get_table', 'MCP · tides get table'],
  // A stranger's plugin can take the name of ours, but not its place.
  ['plugin_acme_pages_page', 'Browser (acme.pages) · page'],
  ['plugin_acme_turned_run', 'Bash\\u202e (acme.turned) · run'],
  // It may be the tool "b_c" of one, or "c" of the other.
  ['plugin_acme_a_b_c', undefined],
  ['plugin_gone_tool', undefined],
  ['Bash', undefined],
])('calls %s "%s"', (toolName, title) => {
  expect(contributedToolTitle(toolName, PLUGINS)).toBe(title);
});
