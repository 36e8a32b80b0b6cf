import { useAppStore } from '#renderer/store';
import { contributedToolTitle } from '#shared/plugins';

/** How a tool that a plugin or MCP server has brought is called; nothing for all others. */
export function useContributedTitle(toolName = ''): string | undefined {
  const isContributed = /^(?:plugin|extension|mcp)_/.test(toolName);
  const plugins = useAppStore((state) => (isContributed ? state.plugins : undefined));
  return plugins && contributedToolTitle(toolName, plugins);
}
