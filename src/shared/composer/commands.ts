/** What a chosen command puts into the draft. */
export function slashCommandText(name: string): string {
  return `/${name} `;
}

/** Chinese input methods type "、" for the key of "/". */
export function normalizeSlashPrefix(query: string): string {
  return query.replace(/^、/, '/');
}

const EXTENSION_PREFIX = 'extension:';

/** Commands of trusted agent extensions carry their name behind a prefix. */
export function trustedExtensionCommandId(name: string): string {
  return `${EXTENSION_PREFIX}${name}`;
}

export function trustedExtensionCommandName(commandId: string): string | undefined {
  return commandId.startsWith(EXTENSION_PREFIX)
    ? commandId.slice(EXTENSION_PREFIX.length)
    : undefined;
}
