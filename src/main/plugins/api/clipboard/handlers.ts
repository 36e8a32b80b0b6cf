/*
 * Gives plugins the clipboard's text and its history. A text that a plugin writes goes to the
 * clipboard and then into the same history that is read here. Reads of the history go through
 * `inOrder`, with a rest measured by the pictures handed out.
 */
import type { Clipboard } from '#platform';
import { requireText } from '../arguments.ts';
import type { Handlers } from '../handler.ts';
import { createSpacedWork } from '../spaced-work.ts';
import type { ClipboardHistoryEntry, PluginClipboardHistory } from './history.ts';

export interface ClipboardHandlerOptions {
  clipboard: Pick<Clipboard, 'readText' | 'writeText'>;
  history: PluginClipboardHistory;
}

/** Pictures take as long as this on their way to the plugin, ten times over. */
const REST_MS_PER_BYTE = 20 / (1024 * 1024);

const sizeOf = (entries: ClipboardHistoryEntry[] = []) =>
  entries.reduce((sum, entry) => sum + (entry.type === 'image' ? entry.data.length : 0), 0);

export function createClipboardHandlers({
  clipboard,
  history,
}: ClipboardHandlerOptions): Handlers<'clipboard'> {
  // 1 MiB of pictures makes 20 ms of rest and 50 MiB a second; a history of text alone makes none.
  const inOrder = createSpacedWork<ClipboardHistoryEntry[]>(
    (_, entries) => sizeOf(entries) * REST_MS_PER_BYTE,
  );
  return {
    async 'clipboard.readText'({ audit }) {
      const text = await clipboard.readText();
      audit({ ok: true });
      return text;
    },
    async 'clipboard.writeText'({ audit }, given) {
      const text = requireText(given, 'text');
      await clipboard.writeText(text);
      // After the write, so that a text which the clipboard failed to take isn't recorded.
      history.recordText(text);
      audit({ ok: true });
    },
    'clipboard.getHistory': ({ run, audit }) =>
      inOrder(run, async () => {
        const entries = history.getHistory();
        audit({ ok: true, entryCount: entries.length });
        return entries;
      }),
  };
}
