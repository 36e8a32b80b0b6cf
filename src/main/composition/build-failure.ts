import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Shell } from '#platform';
import { messageOf } from '#shared/errors';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';

/** Says why the application could not even be built, as where its data folder can't be made. */
export async function showBuildFailure(shell: Shell, error: unknown): Promise<void> {
  const { application, dialogs } = shell;
  // The browser needs a folder, and the usual one may be what is missing.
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
      detail: messageOf(error),
      buttons,
    });
    await shell.dispose();
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
