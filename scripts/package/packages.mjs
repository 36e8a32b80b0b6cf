// The packages that an installed application needs beside its own files, for whichever system.
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { cp, mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { projectRoot } from '../runtime.mjs';
import { run } from './tools.mjs';

const lock = JSON.parse(await readFile(join(projectRoot, 'package-lock.json'), 'utf8'));
const entryOf = (name) => lock.packages[`node_modules/${name}`];

/** Lists of files can be long. */
const LONG = 64 * 1024 * 1024;

/** The compiled parts of a package that calls the systems by names of its own. */
const RECORDERS = {
  'linux-x64': 'linux/x86_64',
  'win32-x64': 'windows/amd64',
  'darwin-x64': 'mac/x86_64',
  'darwin-arm64': 'mac/arm64',
};

/** Sources, tests, types and instructions for builders, by their places in a package. */
const FOR_DEVELOPERS =
  /^(?:src|deps|test|include|share|libuiohook|binding\.gyp|jest\.config\.js|copy\.js)(?:\/|$)|(?<!^LICENSE)\.(?:map|md|[cm]?ts)$|^tsconfig/;

/** Only for compiling others. */
const HEADERS = 'node-addon-api';

function isFor(system, { os, cpu, libc }) {
  const [platform, arch] = system.split('-');
  const allows = (list, value) => !list || [list].flat().includes(value);
  return allows(os, platform) && allows(cpu, arch) && allows(libc, 'glibc');
}

/** These packages and all that they need on a system. */
function withNeeded(names, system) {
  const needed = new Set(names);
  for (const name of needed) {
    const { dependencies, optionalDependencies } = entryOf(name);
    for (const other of Object.keys({ ...dependencies, ...optionalDependencies })) {
      if (other !== HEADERS && entryOf(other) && isFor(system, entryOf(other))) needed.add(other);
    }
  }
  return [...needed];
}

/** Whether a running application reads a file of a package, given by its path there. */
function isRead(path, system) {
  if (FOR_DEVELOPERS.test(path)) return false;
  const [, compiled] = /^prebuilds\/([^/]+?)(?:\.node)?(?:\/|$)/.exec(path) ?? [];
  if (compiled) return compiled === system;
  return !path.endsWith('pv_recorder.node') || path.includes(`/${RECORDERS[system]}/`);
}

/** Fetches a package as the lock file has it, and unpacks it into `folder`. */
async function fetchPackage(name, folder) {
  const { version, integrity } = entryOf(name);
  await mkdir(folder, { recursive: true });
  const { stdout } = await run(
    'npm',
    ['pack', `${name}@${version}`, '--json', '--prefer-offline'],
    {
      cwd: folder,
      maxBuffer: LONG,
    },
  );
  const [{ filename }] = Object.values(JSON.parse(stdout));
  const archive = join(folder, filename);
  const [algorithm, digest] = integrity.split('-');
  const actual = createHash(algorithm)
    .update(await readFile(archive))
    .digest('base64');
  if (actual !== digest) throw new Error(`${name} ${version} is not what the lock file names`);
  // Everything lies in one folder there, mostly called "package".
  await run('tar', ['-xzf', archive, '-C', folder, '--strip-components=1']);
  await rm(archive);
}

/** Lays packages, and what they need, into `folder`, without what a system has no use for. */
export async function layPackages(folder, names, system) {
  const work = await mkdtemp(join(tmpdir(), 'tessary-packages-'));
  const lay = async (name) => {
    let source = join(projectRoot, 'node_modules', name);
    // Those of other systems are not installed here.
    if (!existsSync(source)) {
      source = join(work, name);
      await fetchPackage(name, source);
    }
    await cp(source, join(folder, name), {
      recursive: true,
      filter: (path) => isRead(relative(source, path), system),
    });
  };
  try {
    await Promise.all(withNeeded(names, system).map(lay));
    await run('find', [folder, '-type', 'd', '-empty', '-delete']);
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}
