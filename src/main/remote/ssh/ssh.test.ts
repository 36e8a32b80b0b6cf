/*
 * Exercises the ssh code from its arguments up to a whole bootstrap without reaching another
 * machine. Small shell programs stand in for ssh and Node.js, and the install script runs for real
 * in a home folder of its own under a temporary folder. The bootstrap and tunnel tests use a
 * transport made of plain functions. Tests that need a POSIX shell, Linux or curl are skipped
 * where these are absent.
 */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import process from 'node:process';
import { pathToFileURL } from 'node:url';
import { afterAll, describe, expect, it, vi } from 'vitest';
import { isAlive } from '#test/alive';
import { temporaryFolder } from '#test/host-core';
import { createSshAskpass } from './askpass.ts';
import { createSshBootstrap } from './bootstrap.ts';
import { parseBootstrapOutput } from './bootstrap-output.ts';
import { buildBootstrapScript } from './bootstrap-script.ts';
import { parseChecksumFile, resolveTarget, versionsMatch } from './release.ts';
import { sshCommonArgs } from './target.ts';
import { createSystemSshTransport, type SshTransport } from './transport.ts';
import { createSshTunnelManager } from './tunnels.ts';

const folder = temporaryFolder();
afterAll(folder.remove);

/**
 * Writes an executable shell script, with its parent folders, and answers its path. The name may
 * contain folders, as in `good/bin/node`.
 */
const program = (name: string, script: string) => {
  const path = join(folder.path, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return path;
};

describe('ssh', () => {
  it('asks nothing without a password, and for that alone with one', () => {
    // The spaces around `ada` must be gone from the result, and the destination must come last.
    const args = sshCommonArgs({ host: 'box', user: ' ada ', port: 2222, identityFile: '~/key' });
    expect(args.join(' ')).toBe(
      '-o BatchMode=yes -o StrictHostKeyChecking=accept-new -o ConnectTimeout=15 ' +
        '-o ExitOnForwardFailure=yes -p 2222 -i ~/key ada@box',
    );
    const withPassword = sshCommonArgs({ host: 'box', password: 'x' });
    // With a password, keys are switched off, and the password itself must not appear among the
    // arguments, where a process list would show it.
    expect(withPassword).toContain('PubkeyAuthentication=no');
    expect(withPassword).not.toContain('x');
  });

  it.runIf(process.platform !== 'win32')(
    'finds the password while it may ask, no longer',
    async () => {
      const dir = join(folder.path, 'askpass');
      // A folder for this test alone, so that whatever is left in it afterwards came from the
      // helper.
      mkdirSync(dir);
      // A space, both kinds of quotes and a variable: a shell that expanded or split the text
      // would change it.
      const password = 'a b\'c"$HOME';
      const { env, dispose } = await createSshAskpass(password, { dir });
      expect(Object.values(env).join()).not.toContain(password);
      // `0o077` covers the bits for group and others, so mode `0o600` gives 0.
      expect(statSync(env.WEXA_SSH_ASKPASS_SECRET ?? '').mode & 0o077).toBe(0);
      // Runs the helper as ssh would, with the secret's path in the environment.
      const { stdout } = spawnSync(env.SSH_ASKPASS ?? '', { env: { ...process.env, ...env } });
      expect(String(stdout)).toBe(`${password}\n`);
      await dispose();
      // Both the folder and the files in it have to be gone.
      expect(readdirSync(dir)).toEqual([]);
      await expect(createSshAskpass('x', { dir, platform: 'win32' })).rejects.toThrow('on Windows');
    },
  );

  it.runIf(process.platform !== 'win32')('says what went wrong, without the token', async () => {
    // Prints a token and then fails, so the error's data would show it if the output were not
    // redacted.
    const binary = program(
      'failing-ssh',
      `echo 'WEXA_HOST_PAIRING_TOKEN {"token":"t0k3n"}'; echo 'Permission denied.' >&2; exit 255`,
    );
    const ssh = createSystemSshTransport({ host: 'box' }, { binary });
    // Turns the rejection into a value, so that message and data can be looked at separately.
    const failure = await ssh.exec('true').catch((error) => error);
    expect(failure.message).toBe('ssh command failed with exit code 255: Permission denied.');
    expect(JSON.stringify(failure.data)).not.toContain('t0k3n');
    // Long before the time is up in which a forward may open.
    await expect(
      ssh.forward({ localPort: 1, remoteHost: '127.0.0.1', remotePort: 1 }),
    ).rejects.toMatchObject({
      errorCode: 'REMOTE_FORWARD_FAILED',
    });
  });
});

// The third case has a greeting above the answer, and only the last two lines count. In the fourth
// the processor is known but the system is not, which gives undefined.
it.each([
  ['Linux\nx86_64\n', { platform: 'linux', arch: 'x64' }],
  ['Darwin\narm64', { platform: 'darwin', arch: 'arm64' }],
  ['Welcome!\nLinux\naarch64\n', { platform: 'linux', arch: 'arm64' }],
  ['FreeBSD\namd64', undefined],
])('reads what machine answers %j', (said, expected) => {
  expect(resolveTarget(said)).toEqual(expected);
});

it('finds the digest of an archive in the forms that there are', () => {
  // Upper case on purpose, because the result has to be in lower case.
  const digest = 'AB'.repeat(32);
  for (const line of [digest, `${digest}  a.tgz`, `${digest} *dist/a.tgz`]) {
    // The first line has 63 digits and must be passed over. The three forms after it are a bare
    // digest, one with a name, and one with a star and a folder before the name.
    expect(parseChecksumFile(`${digest.slice(1)}  a.tgz\n${line}\n`, 'a.tgz')).toBe(
      digest.toLowerCase(),
    );
  }
  expect(parseChecksumFile(`${digest}  b.tgz`, 'a.tgz')).toBeUndefined();
  // Two empty versions are equal as text but must not count as a match.
  expect([versionsMatch('v1.2', '1.2'), versionsMatch('', '')]).toEqual([true, false]);
});

describe.runIf(process.platform === 'linux')('the script that installs the program', () => {
  /** A machine with a Node.js of that version, where 0 is one that does not start, and a program that does as the archive says. */
  function run(
    name: string,
    { host, sha = '', node = 22 }: { host: string; sha?: string; node?: number },
  ) {
    // The name picks the home folder, so a second run under the same name meets the files and the
    // process of the first.
    const home = join(folder.path, name);
    const bundle = join(home, 'bundle');
    mkdirSync(bundle, { recursive: true });
    // Puts the program where the bootstrap script starts it from, and does nothing else.
    writeFileSync(
      join(bundle, 'install.sh'),
      'mkdir -p "$HOME/.wexa-desktop/wexa-host/current"\n' +
        'cp "$(dirname "$0")/wexa-host.js" "$HOME/.wexa-desktop/wexa-host/current/"\n',
    );
    writeFileSync(join(bundle, 'wexa-host.js'), host);
    const archive = join(home, 'bundle.tar.gz');
    spawnSync('tar', ['-czf', archive, '-C', home, 'bundle']);
    // Stands in for Node.js: `-p` prints the wanted major version, and otherwise the "JavaScript"
    // file is run by `sh`. Since `exec` keeps the process, the number in the pid file is right,
    // and the command line still names `wexa-host.js`, by which the next run recognises it.
    program(
      `${name}/bin/node`,
      `[ "$1" = -p ] && { echo ${node}; exit ${node ? 0 : 127}; }; [ "$1" = --use-system-ca ] && shift; exec sh "$@"`,
    );
    // The archive is fetched through a file URL, so no server is needed. The quote in its name
    // tests the quoting of the variables.
    const script = buildBootstrapScript({
      version: '1',
      artifactUrl: pathToFileURL(archive).href,
      artifactName: "it's.tar.gz",
      bundleDir: 'bundle',
      expectedSha256: sha || createHash('sha256').update(readFileSync(archive)).digest('hex'),
      port: 0,
      pairingLifetimeMs: 1000,
      readyTimeoutSec: 5,
    });
    const env = { HOME: home, PATH: `${join(home, 'bin')}:/usr/bin:/bin` };
    // Feeds the script through standard input to `sh -s`, just as the bootstrap does on the other
    // machine.
    const { stdout, status } = spawnSync('sh', ['-s'], { input: script, env, encoding: 'utf8' });
    return { home, status, ...parseBootstrapOutput(stdout) };
  }
  const READY = `echo 'WEXA_HOST_READY {"hostId":"h","host":"box","port":7,"version":"1"}'`;
  const TOKEN = `echo 'WEXA_HOST_PAIRING_TOKEN {"token":"t","expiresAt":1}'`;

  // curl is required because the file URL is beyond wget.
  it.runIf(existsSync('/usr/bin/curl'))('starts it, and ends the one before', () => {
    // The loop keeps the host alive after its two lines, so that the second run has something to
    // end.
    const host = `${READY}\n${TOKEN}\nwhile sleep 0.1; do :; done`;
    const first = run('good', { host });
    expect(first).toMatchObject({
      status: 0,
      steps: ['download', 'verify', 'install', 'start', 'await-ready', 'ok'],
      ready: { port: 7 },
      pairing: { token: 't' },
    });
    const pidFile = join(first.home, '.wexa-desktop/wexa-host/.bootstrap/wexa-host.pid');
    // Read before the second run, which overwrites the file.
    const former = Number(readFileSync(pidFile, 'utf8'));
    expect(run('good', { host }).status).toBe(0);
    expect(isAlive(former)).toBe(false);
    // Ends the second host, which would otherwise outlive the test.
    process.kill(Number(readFileSync(pidFile, 'utf8')));
  });

  it.runIf(existsSync('/usr/bin/curl')).each([
    ['node-too-old', { host: '', node: 21 }],
    ['node-fails', { host: '', node: 0 }],
    ['checksum-mismatch', { host: '', sha: '0'.repeat(64) }],
    ['host-exited', { host: READY }],
    ['host-start-failed', { host: `echo 'WEXA_HOST_FAILED {}'; sleep 3` }],
  ])('names the step "%s" at which it fails', (step, machine) => {
    expect(run(step, machine)).toMatchObject({ status: 1, failure: step });
  });
});

describe('a tunnel', () => {
  // A new object at each call, so that the closing of one forward can be told from that of
  // another.
  const forward = () => ({ localPort: 5, close: vi.fn(async () => {}) });
  // By default it answers the probe and the installation with success, and a test replaces only
  // what it is about.
  const transport = (more: Partial<SshTransport> = {}): SshTransport => ({
    exec: async () => ({ stdout: 'Linux\nx86_64', stderr: '', code: 0 }),
    execWithInput: async () => ({
      stdout:
        'WEXA_HOST_READY {"hostId":"h","host":"box","port":7,"version":"1"}\n' +
        'WEXA_HOST_PAIRING_TOKEN {"token":"t"}',
      stderr: '',
      code: 0,
    }),
    forward: async () => forward(),
    dispose: vi.fn(),
    ...more,
  });
  const ssh = { host: 'box', remotePort: 7, version: '1' };

  it('is opened once for a host, however many want it, and gives way to an adopted one', async () => {
    const own = forward();
    const open = vi.fn(async () => own);
    const tunnels = createSshTunnelManager({ buildTransport: () => transport({ forward: open }) });
    // The second call comes while the first is still opening, and both must share that one
    // forward.
    const both = await Promise.all([tunnels.open('box', ssh), tunnels.open('box', ssh)]);
    expect(both[0]).toEqual({ url: 'ws://127.0.0.1:5/v1/racp/ws', localPort: 5 });
    expect(open).toHaveBeenCalledOnce();
    const adopted = forward();
    // Adopting closes the tunnel that the manager opened itself, and from then on the manager owns
    // the new one, as its `dispose` shows.
    await tunnels.adopt('box', ssh, adopted);
    expect(own.close).toHaveBeenCalledOnce();
    await tunnels.dispose();
    expect(adopted.close).toHaveBeenCalledOnce();
  });

  it('does not outlive a pairing that fails', async () => {
    const opened = forward();
    const used = transport({ forward: async () => opened });
    // The version equals the one in the ready line, and a bare digest fits any artifact name, so
    // the run gets as far as pairing before it fails.
    const { bootstrap } = createSshBootstrap({
      version: '1',
      buildTransport: () => used,
      fetchChecksum: async () => '0'.repeat(64),
      exchangePairing: async () => Promise.reject(new Error('no')),
    });
    await expect(bootstrap({ host: 'box' })).rejects.toThrow('no');
    // Two owners clean up here: the pairing step closes the forward, and `bootstrap` disposes of
    // the transport.
    expect(opened.close).toHaveBeenCalledOnce();
    expect(used.dispose).toHaveBeenCalledOnce();
  });
});
