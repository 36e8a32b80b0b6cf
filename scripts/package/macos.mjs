// Packs for macOS: an archive with an application folder, unsigned.
import { cp, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { APP_ID, APP_NAME, APP_VERSION } from '../../src/shared/app/index.ts';
import { projectRoot, TRUST } from '../runtime.mjs';
import { laySystem, MAIN_PROGRAM, runtimeName } from './application.mjs';
import { run } from './tools.mjs';

/**
 * Keys are the second half of a system's name, values are what the property list calls that
 * processor: darwin-x64 gives x64, and so x86_64.
 */
const ARCHITECTURES = { x64: 'x86_64', arm64: 'arm64' };

/**
 * CFBundleExecutable has to match the name under which packMacos writes the starter into MacOS,
 * and CFBundleIconFile the icon it writes into Resources. Change them together, or the bundle
 * won't start or loses its icon.
 */
const information = (architecture) => `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>CFBundleExecutable</key><string>${APP_NAME}</string>
  <key>CFBundleIconFile</key><string>icon.icns</string>
  <key>CFBundleIdentifier</key><string>${APP_ID}</string>
  <key>CFBundleInfoDictionaryVersion</key><string>6.0</string>
  <key>CFBundleName</key><string>${APP_NAME}</string>
  <key>CFBundlePackageType</key><string>APPL</string>
  <key>CFBundleShortVersionString</key><string>${APP_VERSION}</string>
  <key>CFBundleVersion</key><string>${APP_VERSION}</string>
  <key>LSApplicationCategoryType</key><string>public.app-category.developer-tools</string>
  <key>LSArchitecturePriority</key><array><string>${architecture}</string></array>
  <key>LSMinimumSystemVersion</key><string>13.5</string>
  <key>LSUIElement</key><true/>
  <key>NSMicrophoneUsageDescription</key><string>To write down what you say.</string>
</dict>
</plist>
`;

/**
 * The system takes the application for one that has ended, and so starts it anew with every click on
 * it. The copy that runs then comes forward.
 */
const starter = (system) => `#!/bin/sh
set -m
contents=$(cd "$(dirname "$0")/.." && pwd)
export ${TRUST}="\${${TRUST}:-1}"
"$contents/MacOS/${runtimeName(system)}" "$contents/Resources/app/${MAIN_PROGRAM}" "$@" </dev/null >/dev/null 2>&1 &
`;

/** An icon file is a list of pictures, each behind its kind and its length. */
function iconFile(pictures) {
  // The length is big-endian and counts its own four bytes and the four of the kind: a picture of
  // 100 bytes gets 108. A kind must therefore be four ASCII characters.
  const chunk = (kind, contents) => {
    const length = Buffer.alloc(4);
    length.writeUInt32BE(contents.length + 8);
    return Buffer.concat([Buffer.from(kind), length, contents]);
  };
  const entries = Object.entries(pictures).map(([kind, contents]) => chunk(kind, contents));
  // The file is itself such a chunk around the others. Pictures of 100 and 200 bytes make 108 +
  // 208, and with the outer head the file says 324.
  return chunk('icns', Buffer.concat(entries));
}

export async function packMacos({ programs, work, out, system, manifest }) {
  const arch = system.split('-')[1];
  const contents = join(work, `${APP_NAME}.app`, 'Contents');
  const app = join(contents, 'Resources/app');
  await mkdir(app, { recursive: true });
  await cp(programs, app, { recursive: true });
  // This creates the MacOS folder and moves the runtime into it, so the starter can only be
  // written afterwards.
  await laySystem(app, join(contents, 'MacOS'), system, manifest);
  await writeFile(join(contents, 'MacOS', APP_NAME), starter(system), { mode: 0o755 });
  await writeFile(join(contents, 'Info.plist'), information(ARCHITECTURES[arch]));
  const icons = join(projectRoot, 'resources/icons');
  // The kind tells the size of the picture: ic08 is 256 pixels wide, ic10 is 1024. Both may hold a
  // PNG as it is.
  const icon = iconFile({
    ic08: await readFile(join(icons, 'icon.png')),
    ic10: await readFile(join(icons, 'icon_1024.png')),
  });
  await writeFile(join(contents, 'Resources/icon.icns'), icon);
  const archive = join(out, `tessary-${APP_VERSION}-macos-${arch}.zip`);
  // Run from the work folder, so that paths in the archive begin with the application folder. With
  // -y, symbolic links stay links instead of becoming copies.
  await run('zip', ['-q', '-r', '-y', '-9', archive, `${APP_NAME}.app`], { cwd: work });
  return [archive];
}
