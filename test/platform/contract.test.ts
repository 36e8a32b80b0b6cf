/*
 * Hands the desktop contract suite a headless shell whose user data lives under the folder the
 * suite supplies.
 */
import { createShell } from '#platform/chromium';
import { describeDesktop } from '#test/desktop-contract';

describeDesktop('the desktop, driven through the browser', ({ folder, endProcess }) => {
  const shell = createShell({ applicationPath: folder, headless: true, endProcess });
  shell.application.setFolder('userData', `${folder}/data`);
  return shell;
});
