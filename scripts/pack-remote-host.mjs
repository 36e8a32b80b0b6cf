// Packs the program that serves a user's sessions on another machine, for the download site whose
// folder is named. Run it with the application's own Node.js.
import { createHash } from 'node:crypto';
import { cp, mkdir, mkdtemp, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, relative, resolve } from 'node:path';
import process from 'node:process';
import { pathToFileURL } from 'node:url';
import { APP_VERSION } from '../src/shared/app/index.ts';
import { REMOTE_HOST_TARGET, remoteHostBundle } from '../src/shared/racp/bundle.ts';
import { buildPrograms, EXTERNAL, licenceFile, PROGRAMS } from './build.mjs';
import { notePackages } from './licences.mjs';
import { layPackages } from './package/packages.mjs';
import { run } from './package/tools.mjs';
import { projectRoot } from './runtime.mjs';

/** The programs of the application that it consists of, beside its own main process. */
const COMPANIONS = [
  'main/proxy-script-thread',
  'companions/host-core',
  'companions/host-core-parent-watch',
  'companions/agent-sidecar',
  'companions/agent-sidecar-pictures',
];

const RESOURCES = ['models', 'skills'];

/** Packages that its programs load on a desktop only. */
const FOR_DESKTOPS = ['uiohook-napi'];

/** As in an installed application, variables may stand in a file of the data folder. */
const ENTRY = `#!/usr/bin/env node
const { existsSync } = require('node:fs');
const { homedir } = require('node:os');
const dataDir = process.env.WEXA_DESKTOP_DATA_DIR || homedir() + '/.wexa-desktop/wexa-host/data';
const variables = dataDir + '/environment';
if (existsSync(variables)) process.loadEnvFile(variables);
import('./dist/main/remote-host.mjs');
`;

/**
 * Installs the program. A running earlier version keeps its files until the next installation. Older
 * ones than Node.js 22.15 do not know the option, which the agent is started with, and crash with the
 * package of the database.
 */
const INSTALL = `#!/bin/sh
set -eu
umask 077
if ! node --use-system-ca -e 0 2>/dev/null; then
  echo 'this Node.js is too old' >&2
  exit 1
fi
source=$(cd "$(dirname "$0")" && pwd)
home="$HOME/.wexa-desktop/wexa-host"
mkdir -p "$home/versions"
former=$(readlink "$home/current" || true)
new=$(mktemp -d "$home/versions/VERSION.XXXXXX")
cp -R "$source/." "$new/" || { rm -rf "$new"; exit 1; }
ln -sfn "$new" "$home/current"
for version in "$home/versions"/*; do
  if [ "$version" != "$new" ] && [ "$version" != "$former" ]; then rm -rf "$version"; fi
done
`;

async function programFiles() {
  const { build, stop } = await import('esbuild');
  const { bundle, packages } = notePackages(build);
  const files = await buildPrograms(
    bundle,
    {
      absWorkingDir: projectRoot,
      outdir: 'dist',
      bundle: true,
      write: false,
      minify: true,
      logLevel: 'warning',
      // The machine brings its own Node.js.
      target: 'node22',
    },
    {
      'main/remote-host': 'src/main/composition/remote-host.ts',
      ...Object.fromEntries(COMPANIONS.map((name) => [name, PROGRAMS[name]])),
    },
  );
  await stop();
  return [...files, await licenceFile(packages)];
}

/** The packages that the programs load from node_modules. */
const packagesOf = (files) =>
  EXTERNAL.filter(
    (name) =>
      !FOR_DESKTOPS.includes(name) &&
      files.some(({ contents }) => Buffer.from(contents).includes(`"${name}`)),
  );

/** Answers where the archive lies. */
export async function packRemoteHost(site) {
  const { bundleDir, artifactName, path } = remoteHostBundle(APP_VERSION);
  const work = await mkdtemp(join(tmpdir(), 'wexa-host-'));
  try {
    const bundle = join(work, bundleDir);
    const put = async (name, contents) => {
      await mkdir(dirname(join(bundle, name)), { recursive: true });
      await writeFile(join(bundle, name), contents);
    };
    const programs = await programFiles();
    await Promise.all([
      ...programs.map(({ path, contents }) => put(relative(projectRoot, path), contents)),
      ...RESOURCES.map((name) =>
        cp(join(projectRoot, 'resources', name), join(bundle, 'resources', name), {
          recursive: true,
        }),
      ),
      layPackages(join(bundle, 'node_modules'), packagesOf(programs), REMOTE_HOST_TARGET),
      put(
        'package.json',
        JSON.stringify({ name: 'wexa-host', version: APP_VERSION, type: 'commonjs' }),
      ),
      put('wexa-host.js', ENTRY),
      put('install.sh', INSTALL.replace('VERSION', APP_VERSION)),
    ]);
    await run('tar', ['-czf', artifactName, bundleDir], { cwd: work });

    const target = join(resolve(site), path);
    const archive = await readFile(join(work, artifactName));
    const digest = createHash('sha256').update(archive).digest('hex');
    await mkdir(dirname(target), { recursive: true });
    await writeFile(`${target}.new`, archive);
    await rename(`${target}.new`, target);
    await writeFile(`${target}.sha256`, `${digest}  ${artifactName}\n`);
    return target;
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  console.log(await packRemoteHost(process.argv[2] ?? 'dist/site'));
}
