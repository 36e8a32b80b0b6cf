/*
 * Checks how trouble with starting host-core is explained: from its last stderr or its exit
 * message, from the version of the C library, and from the processor. Versions, platforms and
 * machine names are passed in, so the results do not depend on the computer that runs the tests.
 */
import { describe, expect, it } from 'vitest';
import { detectRuntimeArch } from './architecture.ts';
import { diagnoseHostFailure, schemaTooNewOf } from './diagnosis.ts';
import { assertLinuxGlibcSupported } from './glibc.ts';

const TOO_NEW = 'fatal: database schema version 12 is newer than supported 11\n';

it.each([
  [TOO_NEW, 'host-core exited', { code: 'DB_SCHEMA_TOO_NEW', found: 12, supported: 11 }],
  ['', `host-core process error: ${TOO_NEW}`, { code: 'DB_SCHEMA_TOO_NEW' }],
  ["libc.so.6: version `GLIBC_2.38' not found", 'host-core exited', { code: 'GLIBC_UNSUPPORTED' }],
  ['out of memory', 'host-core exited', null],
])('%j, %j is diagnosed as %j', (lastStderr, message, expected) => {
  const error = diagnoseHostFailure({ lastStderr, message });
  // The specific cause is in code, while errorCode stays HOST_UNAVAILABLE for each diagnosis.
  if (expected) expect(error).toMatchObject({ ...expected, errorCode: 'HOST_UNAVAILABLE' });
  else expect(error).toBeNull();
});

it('reads the schema versions from an error in any form', () => {
  const versions = { found: 12, supported: 11 };
  expect(schemaTooNewOf({ code: 'DB_SCHEMA_TOO_NEW', ...versions })).toEqual(versions);
  expect(schemaTooNewOf(new Error(TOO_NEW))).toEqual(versions);
  expect(schemaTooNewOf(new Error('no'))).toBeNull();
});

describe('the C library', () => {
  const report = (glibcVersionRuntime?: string) => ({ header: { glibcVersionRuntime } });

  // 2.100 passes because 100 is compared with 35 as a whole number; read as a decimal it would be
  // below 2.35. A missing or unreadable version passes too.
  it.each(['2.35', '2.100', '3.0', undefined, 'musl'])('%s passes', (version) => {
    expect(() => assertLinuxGlibcSupported(report(version), 'linux')).not.toThrow();
  });

  it('2.34 is too old, where there is one', () => {
    expect(() => assertLinuxGlibcSupported(report('2.34'), 'linux')).toThrow(
      'Linux builds need glibc 2.35 or newer (Ubuntu 22.04, Debian 12, Fedora 36+); this system has 2.34.',
    );
    expect(() => assertLinuxGlibcSupported(report('2.34'), 'darwin')).not.toThrow();
  });
});

// 'AMD64 ' is trimmed and lowercased, then mapped to x64, which differs from ia32. A name without
// a mapping, such as riscv64, stays as it is. On darwin the translation flag decides instead of
// the machine name.
it.each([
  [{ platform: 'linux', processArch: 'x64', machine: 'x86_64' }, 'x64', false],
  [{ platform: 'win32', processArch: 'ia32', machine: 'AMD64 ' }, 'x64', true],
  [{ platform: 'linux', processArch: 'riscv64', machine: 'riscv64' }, 'riscv64', false],
  [{ platform: 'darwin', processArch: 'x64', darwinTranslated: true }, 'arm64', true],
  [{ platform: 'darwin', processArch: 'x64', darwinTranslated: false }, 'x64', false],
])('%j runs on %s', (probe, machineArch, mismatch) => {
  expect(detectRuntimeArch(probe)).toMatchObject({ machineArch, mismatch });
});
