import { legibleName } from '#shared/legible';
import { extensionToolName, pluginToolName } from './ids.ts';

/** The facts about an installed plugin that its tools are named by. */
export interface ToolOwner {
  id: string;
  name?: string;
  /** Whether the plugin came with the application. */
  bundled?: boolean;
}

const MAX_OWNER_LENGTH = 40;

const plain = (name: string) => name.replace(/[_-]+/g, ' ').trim();

/** Only a plugin of ours goes by its name alone: others choose theirs freely, so the id follows. */
function ownerText({ id, name, bundled }: ToolOwner): string {
  const given = name?.trim();
  if (!given) return id;
  const signs = [...given];
  const short =
    signs.length > MAX_OWNER_LENGTH ? `${signs.slice(0, MAX_OWNER_LENGTH).join('')}…` : given;
  return bundled ? short : `${short} (${id})`;
}

/**
 * A tool of a plugin or MCP server as the user knows it, with whose it is: "Browser · page".
 * Nothing for all other tools, and where the name does not tell for sure which plugin it belongs
 * to.
 */
export function contributedToolTitle(
  toolName: string,
  plugins: readonly ToolOwner[],
): string | undefined {
  const titled = (owner: string, tool: string) =>
    plain(tool) ? legibleName(`${owner} · ${plain(tool)}`) : undefined;
  if (toolName.startsWith('mcp_')) return titled('MCP', toolName.slice('mcp_'.length));
  const nameOf = toolName.startsWith('extension_') ? extensionToolName : pluginToolName;
  const [owner, ...others] = plugins.filter(({ id }) => toolName.startsWith(nameOf(id, '')));
  if (!owner || others.length > 0) return undefined;
  return titled(ownerText(owner), toolName.slice(nameOf(owner.id, '').length));
}
