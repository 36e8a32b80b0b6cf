import type { Clipboard } from '#platform';
import type { Handlers } from '../handler.ts';
import { textOf } from '../refusal.ts';
import type { PluginClipboardHistory } from './history.ts';

export interface ClipboardHandlerOptions {
  clipboard: Pick<Clipboard, 'readText' | 'writeText'>;
  history: PluginClipboardHistory;
}

export const createClipboardHandlers = ({
  clipboard,
  history,
}: ClipboardHandlerOptions): Handlers<'clipboard'> => ({
  async 'clipboard.readText'({ audit }) {
    const text = await clipboard.readText();
    audit({ ok: true });
    return text;
  },
  async 'clipboard.writeText'({ audit }, given) {
    const text = textOf(given, 'text');
    await clipboard.writeText(text);
    history.recordText(text);
    audit({ ok: true });
  },
  'clipboard.getHistory'({ audit }) {
    const entries = history.entries();
    audit({ ok: true, entryCount: entries.length });
    return entries;
  },
});
