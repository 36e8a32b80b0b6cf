import { execFileSync, spawn } from 'node:child_process';
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import process from 'node:process';

export const SSHD = '/usr/sbin/sshd';

/**
 * The system's own ssh server for the user of this machine, who has another home there. `identityFile`
 * opens it, and while it runs, "ssh" leaves the user's own list of machines as it is.
 */
export function startSshServer(folder: string, port: number) {
  const home = join(folder, 'home');
  mkdirSync(home, { recursive: true });
  const key = (name: string) =>
    execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', join(folder, name)]);
  key('host');
  key('user');
  writeFileSync(
    join(folder, 'sshd.conf'),
    [
      `Port ${port}`,
      'ListenAddress 127.0.0.1',
      `HostKey ${join(folder, 'host')}`,
      `AuthorizedKeysFile ${join(folder, 'user.pub')}`,
      'PermitRootLogin yes',
      'StrictModes no',
      'UsePAM no',
      `PidFile ${join(folder, 'pid')}`,
      // The program is installed there, and not for the user of this machine.
      `SetEnv "HOME=${home}" "PATH=${dirname(process.execPath)}:/usr/bin:/bin"`,
    ].join('\n'),
  );
  if (process.getuid?.() === 0) mkdirSync('/run/sshd', { recursive: true });
  const sshd = spawn(SSHD, ['-D', '-f', join(folder, 'sshd.conf')], { stdio: 'inherit' });
  const ssh = join(folder, 'bin/ssh');
  mkdirSync(dirname(ssh));
  writeFileSync(
    ssh,
    `#!/bin/sh\nexec /usr/bin/ssh -F none -o UserKnownHostsFile=${join(folder, 'known')} "$@"\n`,
  );
  chmodSync(ssh, 0o755);
  const path = process.env.PATH;
  process.env.PATH = `${dirname(ssh)}:${path}`;
  return {
    home,
    identityFile: join(folder, 'user'),
    end() {
      process.env.PATH = path;
      sshd.kill();
    },
  };
}
