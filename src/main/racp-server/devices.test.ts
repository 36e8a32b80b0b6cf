/*
 * Checks the pairing of devices against real files, in a temporary folder made anew for each test.
 * One test follows a pairing token through replacement and expiry with a clock it sets by hand;
 * the other reopens the folder to see what was kept.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { openPairedDevices } from './devices.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'devices-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

it('offers one pairing token at a time, for as long as it was said to live', async () => {
  let now = 0;
  const devices = await openPairedDevices(folder, () => now);
  const replaced = devices.offerPairing(1000);
  const { token, expiresAt } = devices.offerPairing(1000);
  expect(expiresAt).toBe(1000);
  expect([replaced.token, token].map(devices.isPairingToken)).toEqual([false, true]);
  // The exact moment of expiry already counts as too late: the token serves only while now is less
  // than expiresAt.
  now = 1000;
  expect(devices.isPairingToken(token)).toBe(false);
  await expect(devices.pair(token, 'late')).rejects.toMatchObject({ errorCode: 'PAIRING_FAILED' });
});

it('knows its devices after a restart, and nobody by a damaged file', async () => {
  const devices = await openPairedDevices(folder);
  const token = await devices.pair(devices.offerPairing(1000).token, ' laptop ');
  const again = await openPairedDevices(folder);
  expect(again.hostId).toBe(devices.hostId);
  expect(again.find(token)).toMatchObject({ roles: ['owner'], pairedDevice: true });
  expect(again.find(`${token}x`)).toBeUndefined();

  // The JSON breaks off midway, so parsing fails and not even its complete entry is used.
  writeFileSync(join(folder, 'paired-devices.json'), '{"devices": [{"id": "x"}, 7');
  expect((await openPairedDevices(folder)).find(token)).toBeUndefined();
});
