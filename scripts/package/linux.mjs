// Packs for Linux: an archive that runs from any folder, and a package for Debian and its
// relatives.
import { cp, mkdir, readFile, rename, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { APP_VERSION } from '../../src/shared/app/index.ts';
import { LICENCES } from '../build.mjs';
import { TRUST } from '../runtime.mjs';
import { laySystem, MAIN_PROGRAM, RUNTIME, runtimeName } from './application.mjs';
import { run, sizeOf } from './tools.mjs';

const starter = (system, program) => `#!/bin/sh
folder=$(dirname "$(readlink -f "$0")")
export ${TRUST}="\${${TRUST}:-1}"
exec "$folder/${runtimeName(system)}" "$folder/app/${program}" "$@"
`;

/** The window calls itself by the application's name, and so finds its icon. */
const MENU_ENTRY = `[Desktop Entry]
Type=Application
Name=Tessary
GenericName=Coding assistant
Comment=Work on your projects together with an agent
Exec=tessary
Icon=tessary
Terminal=false
Categories=Development;
StartupWMClass=Tessary
`;

/** Any of these draws the windows. */
const BROWSERS = 'chromium | google-chrome-stable | microsoft-edge-stable | chromium-browser';
const LIBRARIES = 'libatomic1, libc6, libstdc++6, libx11-6, libxrandr2, libxt6, libxtst6';

const control = (manifest, architecture, size) => `Package: tessary
Version: ${APP_VERSION}
Architecture: ${architecture}
Maintainer: Tessary <desktop@tessary.example>
Installed-Size: ${Math.ceil(size / 1024)}
Depends: ${BROWSERS}, ${LIBRARIES}
Recommends: ca-certificates, git, xdg-utils, zenity | kdialog
Section: devel
Priority: optional
Description: ${manifest.description}
 Open a project folder and talk to an agent that reads and edits files and runs
 commands there.
`;

const LIBRARY = '/usr/lib/tessary';

/** The beginning of a script that the installer runs. */
const SCRIPT = `#!/bin/sh
set -e
runs() { find /proc -maxdepth 2 -name exe -lname "$1/*" 2>/dev/null | grep -q .; }
`;

/**
 * Each version has a folder of its own, which stays for as long as somebody works with it. The
 * installer takes the former one away before it has set up the new one, so it lies aside meanwhile.
 */
const SCRIPTS = {
  preinst: `${SCRIPT}
rm -rf ${LIBRARY}/former
if [ "$1" = upgrade ] && [ "$2" != ${APP_VERSION} ] && runs "${LIBRARY}/$2"; then
  cp -al "${LIBRARY}/$2" ${LIBRARY}/former
fi
`,
  postinst: `${SCRIPT}
if [ -d ${LIBRARY}/former ]; then mv ${LIBRARY}/former "${LIBRARY}/$2"; fi
for version in ${LIBRARY}/*; do
  [ "$version" = ${LIBRARY}/${APP_VERSION} ] || runs "$version" || rm -rf "$version"
done
`,
  postrm: `#!/bin/sh
if [ "$1" = remove ]; then rm -rf ${LIBRARY}; fi
`,
};

/** A folder from which the application runs, wherever it lies. */
export async function layLinux({ programs, folder, system, manifest }) {
  const app = join(folder, 'app');
  await cp(programs, app, { recursive: true });
  await laySystem(app, folder, system, manifest);
  const starters = { tessary: MAIN_PROGRAM, 'wexa-plugin': 'dist/commands/wexa-plugin.mjs' };
  for (const [name, program] of Object.entries(starters)) {
    await writeFile(join(folder, name), starter(system, program), { mode: 0o755 });
  }
  return Object.keys(starters);
}

export async function packLinux({ programs, work, out, system, manifest }) {
  const name = `tessary-${APP_VERSION}-${system}`;
  const folder = join(work, name);
  const commands = await layLinux({ programs, folder, system, manifest });
  const archive = join(out, `${name}.tar.xz`);
  await run('tar', ['-C', work, '--owner=0', '--group=0', '-cf', archive, '-I', 'xz -T0', name]);

  const root = join(work, 'debian');
  const place = async (path) => {
    await mkdir(join(root, path, '..'), { recursive: true });
    return join(root, path);
  };
  const size = await sizeOf(folder);
  const library = `${LIBRARY}/${APP_VERSION}`;
  await rename(folder, await place(library));
  for (const command of commands) {
    await symlink(`../..${library}/${command}`, await place(`usr/bin/${command}`));
  }
  await writeFile(await place('usr/share/applications/tessary.desktop'), MENU_ENTRY);
  await symlink(
    `../../../../../..${library}/app/resources/icons/icon.png`,
    await place('usr/share/icons/hicolor/256x256/apps/tessary.png'),
  );
  for (const [name, script] of Object.entries(SCRIPTS)) {
    await writeFile(await place(`DEBIAN/${name}`), script, { mode: 0o755 });
  }
  const texts = [`${RUNTIME}.LICENSE`, LICENCES].map((name) =>
    readFile(join(root, library, 'app', name), 'utf8'),
  );
  const copyright = `Tessary is not free. It contains these works of others.\n\n`;
  await writeFile(
    await place('usr/share/doc/tessary/copyright'),
    copyright + (await Promise.all(texts)).join('\n\n'),
  );
  const architecture = system.endsWith('x64') ? 'amd64' : 'arm64';
  await writeFile(await place('DEBIAN/control'), control(manifest, architecture, size));
  const debian = join(out, `tessary_${APP_VERSION}_${architecture}.deb`);
  await run('dpkg-deb', ['--root-owner-group', '-Zxz', '--build', root, debian]);
  return [archive, debian];
}
