import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Shell } from '#platform';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';

/** Says why the application could not even be built, or must not run. `explain` gets its texts. */
export async function showFailedStart(
  shell: Shell,
  explain: (text: ReturnType<typeof textsIn>['text']) => string,
): Promise<void> {
  const { application, dialogs } = shell;
  // The browser needs a folder, and the usual one may be missing or taken.
  const folder = mkdtempSync(join(tmpdir(), 'tessary-'));
  try {
    application.setFolder('userData', folder);
    await application.whenReady();
    const { text } = textsIn(resolveLocale(application.locale));
    const message = text('startup.stalledTitle');
    const buttons = [text('common.close')];
    await dialogs.messageBox({
      type: 'error',
      title: message,
      message,
      detail: explain(text),
      buttons,
    });
    await shell.dispose();
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
