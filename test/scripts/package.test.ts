/*
 * Lays out the Linux application in a temporary home and starts it there as an installed program.
 * Two scripts fill the folders, one after the other, and the test then looks at the files, a
 * probing start, the plugin command and two starts that fail. Every start of the application gets
 * a complete environment of its own, so nothing of the developer's setup can help it. A local
 * HTTPS service records whether the application got through to it.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { layPrograms } from '../../scripts/package/application.mjs';
import { layLinux } from '../../scripts/package/linux.mjs';

const run = promisify(execFile);

/** A service whose certificate only this system trusts. */
async function startTrustedService(folder: string) {
  const [key, certificate] = [join(folder, 'key.pem'), join(folder, 'certificate.pem')];
  // The name is also given as an alternative name, because that is where current TLS clients look
  // for it.
  const subject = ['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost'];
  const files = ['-keyout', key, '-out', certificate];
  // The key is written without a passphrase, so the server can read it unattended.
  await run('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', ...subject, ...files]);
  const asked: string[] = [];
  // Every request is noted and refused with 503: the test needs to know that one arrived, not that
  // it succeeded. Port 0 lets the system choose a free one.
  const server = createServer(
    { key: await readFile(key), cert: await readFile(certificate) },
    ({ url = '' }, response) => {
      asked.push(url);
      response.writeHead(503).end();
    },
  ).listen(0);
  await once(server, 'listening');
  // Connections that are kept alive would otherwise hold the server open after the test.
  onTestFinished(() => void server.close().closeAllConnections());
  const { port } = server.address() as AddressInfo;
  // The certificate is its own issuer, so it is accepted only by a program that honours
  // SSL_CERT_FILE.
  const env = { SSL_CERT_FILE: certificate, TESSARY_SERVICE_URL: `localhost:${port}` };
  return { asked, env };
}

// The package is laid out for linux-x64 and then run, so the test is skipped on other machines.
test.runIf(process.platform === 'linux' && process.arch === 'x64')(
  'an installed application needs nothing but its own folder and a browser',
  async () => {
    const home = await mkdtemp(join(tmpdir(), 'tessary-installed-'));
    onTestFinished(() => rm(home, { recursive: true }));
    const manifest = JSON.parse(await readFile('package.json', 'utf8'));
    const programs = join(home, 'programs');
    const folder = join(home, 'installed');
    // The programs have to be there first, since the second step takes them from that folder.
    await layPrograms(programs, manifest);
    await layLinux({ programs, folder, system: 'linux-x64', manifest });

    const files = await readdir(folder, { recursive: true });
    // Tests, the named service parts and the native modules for Windows have no place in the
    // installed folder.
    expect(
      files.filter((file) => /\.test\.|service\.mjs|phone-connector|win32-x64\.node/.test(file)),
    ).toEqual([]);

    // Those of what was bundled: others have theirs in their folders.
    const licences = await readFile(join(folder, 'app/packages.LICENSE'), 'utf8');
    // With these flags a caret matches at every line start and a dot also matches line breaks, so
    // the permission text may follow any number of lines after the katex heading.
    expect(licences).toMatch(/^katex .*?^Permission is hereby granted/ms);

    // The variables for the probe are put into a file in the home folder rather than into the
    // environment of the process.
    await mkdir(join(home, '.wexa-desktop'));
    const variables = 'WEXA_DESKTOP_BOOT_PROBE=1\nWEXA_DESKTOP_KEY_STORE=none\n';
    await writeFile(join(home, '.wexa-desktop', 'environment'), variables);
    const service = await startTrustedService(home);
    const { stdout } = await run(join(folder, 'tessary'), {
      cwd: home,
      env: { HOME: home, PATH: '/usr/bin:/bin', ...service.env },
    });
    expect(stdout).toContain('BOOT_PROBE {"ok":true');
    // A request is noted after the TLS handshake, so an entry shows that the certificate was
    // accepted.
    expect(service.asked).not.toEqual([]);
    // The rejection of a failed command carries its output, too. Turning it into a value lets the
    // help be read whatever the exit code is.
    const { stderr: help } = await run(join(folder, 'wexa-plugin'), { cwd: home }).catch(
      (error) => error,
    );
    expect(help).toContain('wexa-plugin check');

    // Nobody reads the terminal of an application that was started from a menu.
    await writeFile(join(home, 'zenity'), '#!/bin/sh\necho "$@" >"$HOME/said"\n', { mode: 0o755 });
    // A second home has no environment file, so these starts do not run as a probe.
    const other = await mkdtemp(join(home, 'other-'));
    // The folder with the false zenity comes first in PATH, so that one is found before any real
    // one. The browser is a program that fails at once.
    const env = {
      HOME: other,
      PATH: `${home}:/usr/bin:/bin`,
      TERM: 'dumb',
      TESSARY_BROWSER: '/bin/false',
      WEXA_DESKTOP_KEY_STORE: 'none',
    };
    await expect(run(join(folder, 'tessary'), { env })).rejects.toMatchObject({ code: 1 });
    // The script overwrites its file at each call, so what is read here is the last message alone.
    const said = () => readFile(join(other, 'said'), 'utf8');
    expect(await said()).toContain('the browser did not start');
    // An address with a blank in it cannot be used. The message has to quote it as it was given.
    const unusable = { ...env, TESSARY_SERVICE_URL: 'tessary company' };
    await expect(run(join(folder, 'tessary'), { env: unusable })).rejects.toMatchObject({
      code: 1,
    });
    expect(await said()).toContain('not an address: tessary company');
  },
);
