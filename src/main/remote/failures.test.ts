/*
 * Gives inWords an error for each row and looks for a telling piece of the English text in what
 * comes back. A row holds that piece, the error's message and its data, whose step and stderr are
 * searched together with the message.
 */
import { expect, it } from 'vitest';
import { CodedError } from '#shared/errors';
import { inWords } from './failures.ts';

const ssh = (said: string) => `ssh command failed with exit code 255: ${said}`;
/**
 * This step alone would give the text for a failed download; what stderr says of space or a
 * missing program wins, as those signs are tried earlier.
 */
const download = { step: 'download-failed' };

it.each([
  ['refused the login', ssh('ada@box: Permission denied (publickey).'), {}],
  ['Use a key', 'password authentication is not supported by OpenSSH on Windows', {}],
  ['another key', ssh('Host key verification failed.'), {}],
  ["can't be reached", ssh('connect to host box port 22: Connection refused'), {}],
  ['Check the network', 'no', { ...download, stderr: 'curl: (7) Connection refused' }],
  ['no room left', 'no', { ...download, stderr: 'curl: (23) Failure writing output' }],
  ['curl or wget', 'no', { ...download, stderr: 'neither curl nor wget is installed' }],
  ['Install OpenSSH', 'ssh could not be started: spawn ssh ENOENT', {}],
  ['wss://', 'plain ws:// is accepted only on loopback', {}],
  ["can't be reached", 'getaddrinfo ENOTFOUND box.example', {}],
  ['22.15', 'no', { step: 'install-failed', stderr: 'this Node.js is too old' }],
  // Said by a program there, long after the login.
  ['mkdir', 'exit code 1: mkdir: /home/ada/.wexa-desktop: Permission denied', {}],
])('tells why a machine could not be set up: %s', (told, message, data) => {
  const failure = new CodedError('HOST_BOOTSTRAP_FAILED', message, data);
  // The mkdir row matches no sign, since a refused login needs "Permission denied (", so the error
  // comes back with its own message.
  expect(inWords(failure, 'en')).toMatchObject({ message: expect.stringContaining(told) });
});
