/*
 * Serves plain files from a folder under `/updates` and `/download`. Before the routes are
 * returned, a sample feed, installer and page are written for each target, leaving files that
 * exist as they are, so replacements outlast a restart. A request's path is then looked up below
 * the folder, with a directory standing for its `index.html`. Requests for the remote host's
 * program first wait for a packing script that is given the same folder.
 */
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, stat, writeFile } from 'node:fs/promises';
import { dirname, extname, join } from 'node:path';
import process from 'node:process';
import { pipeline } from 'node:stream/promises';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { remoteHostBundle } from '#shared/racp';
import { type Route, ServiceError } from './http.ts';

const TARGETS = ['windows-x64', 'macos-x64', 'macos-arm64'];
const SAMPLE_VERSION = '0.26.0';
const SAMPLE_NOTES = `A sample release of the development service.

- Start faster with many sessions open.
- Keep the draft when a session is moved to another project.`;

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.yml': 'text/yaml; charset=utf-8',
};

/** Seen from the built program. */
const packer = () => fileURLToPath(new URL('../../scripts/pack-remote-host.mjs', import.meta.url));
/**
 * The last two segments of the bundle's path are cut off. What remains is the prefix by which the
 * handler knows requests that need packing.
 */
const REMOTE_HOST = dirname(dirname(remoteHostBundle('').path));

/**
 * The download site: the release feed that the application asks, and the pages that it opens. They
 * are plain files below `folder`, to be changed or replaced while the service runs.
 */
export async function updateRoutes(folder: string): Promise<Route[]> {
  await Promise.all(TARGETS.map((target) => writeSample(folder, target)));
  /** The program for other machines is made of the present sources when somebody first wants it. */
  let packing: Promise<unknown> | undefined;
  return [
    {
      method: 'GET',
      path: /^\/(?<area>updates|download)(?:\/(?<rest>[\w.-]+(?:\/[\w.-]+)*))?\/?$/,
      async handle({ request, response, params }) {
        if (request.url?.startsWith(REMOTE_HOST)) {
          // The promise is stored before it is awaited, so requests that arrive during the packing
          // share one run, and later ones do not start another.
          packing ??= promisify(execFile)(process.execPath, [packer(), folder]);
          await packing;
        }
        const segments = [params.area ?? '', ...(params.rest?.split('/') ?? [])];
        // The route's pattern allows dots in a segment, so ".." gets this far. It must be refused
        // before `join`, which would resolve it and could lead out of the folder.
        const file = segments.includes('..') ? undefined : await fileAt(join(folder, ...segments));
        if (!file) throw new ServiceError(404, 'There is no such file.');
        response.writeHead(200, {
          'content-type': CONTENT_TYPES[extname(file.path)] ?? 'application/octet-stream',
          'content-length': file.size,
        });
        if (request.method === 'HEAD') response.end();
        else await pipeline(createReadStream(file.path), response);
      },
    },
  ];
}

async function fileAt(path: string): Promise<{ path: string; size: number } | undefined> {
  // Any failure of `stat`, not just a missing file, ends as "no such file".
  const found = await stat(path).catch(() => undefined);
  // `/download/macos-arm64` is answered with the `index.html` in that folder. A folder without one
  // gives nothing, hence a 404.
  if (found?.isDirectory()) return fileAt(join(path, 'index.html'));
  return found?.isFile() ? { path, size: found.size } : undefined;
}

/** Writes the feed and the download page of one target, unless they are there already. */
async function writeSample(folder: string, target: string): Promise<void> {
  const installer = `tessary-${SAMPLE_VERSION}-${target}.txt`;
  // Plain ASCII, so its length in characters, which the feed gives as `size`, equals its bytes.
  // With other characters the two would differ.
  const content = 'A real release would be an installer.\n';
  const sha512 = createHash('sha512').update(content).digest('base64');
  // JSON is YAML too, so readers of either can follow the feed.
  const feed = JSON.stringify(
    {
      version: SAMPLE_VERSION,
      files: [{ url: installer, sha512, size: content.length }],
      path: installer,
      sha512,
      releaseDate: '2026-01-01T00:00:00.000Z',
      releaseNotes: SAMPLE_NOTES,
    },
    null,
    2,
  );
  const page = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Download Tessary</title>
<h1>Tessary ${SAMPLE_VERSION}</h1>
<p>A sample download for ${target}: <a href="/updates/${target}/${installer}">${installer}</a></p>
</html>
`;
  const updates = join(folder, 'updates', target);
  const download = join(folder, 'download', target);
  // The folders must exist before the files are written, as `writeFile` does not create them.
  await Promise.all([updates, download].map((path) => mkdir(path, { recursive: true })));
  await Promise.all([
    writeNew(join(updates, target.startsWith('macos') ? 'latest-mac.yml' : 'latest.yml'), feed),
    writeNew(join(updates, installer), content),
    writeNew(join(download, 'index.html'), page),
  ]);
}

async function writeNew(path: string, content: string): Promise<void> {
  // The flag `wx` makes the write fail if the file exists, without a separate check beforehand.
  // Just that failure is ignored; others, such as a full disk, reject `updateRoutes`.
  await writeFile(path, content, { flag: 'wx' }).catch((error) => {
    if (error.code !== 'EEXIST') throw error;
  });
}
