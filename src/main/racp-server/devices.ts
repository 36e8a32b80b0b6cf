import { randomBytes, randomUUID, timingSafeEqual } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '#node/files';
import { digestOfToken } from '#node/sealed-lines';
import { CodedError } from '#shared/errors';
import type { RacpPrincipal } from '#shared/racp';
import { record, recordsOf, trimmed } from '#shared/values';

const MAX_LABEL_LENGTH = 200;

interface Device {
  id: string;
  label: string;
  /** The SHA-256 of its token, in hexadecimal digits. */
  digest: string;
  pairedAt: string;
}

/** The desktops that may use this machine. Only digests of their tokens are known and kept. */
export interface PairedDevices {
  /** Names this machine to its clients, the same at every start. */
  hostId: string;
  /** The port where devices found this machine last; 0 at first. Paired ones look there again. */
  port: number;
  /** Fails when it can't be written. */
  notePort(port: number): Promise<void>;
  /** A token that lets one desktop pair, once, until it expires. Another one takes its place. */
  offerPairing(lifetimeMs: number): { token: string; expiresAt: number };
  isPairingToken(token: string): boolean;
  /** Of all tokens that serve now. */
  digests(): string[];
  /** Answers the token of a new device. "PAIRING_FAILED" when the pairing token serves no more. */
  pair(pairingToken: string, label: string): Promise<string>;
  /** On whose behalf the bearer of the token acts; nothing for an unknown one. */
  find(token: string): RacpPrincipal | undefined;
}

const newToken = () => randomBytes(32).toString('base64url');
const isSame = (one: string, other: string) =>
  one.length === other.length && timingSafeEqual(Buffer.from(one), Buffer.from(other));

/** A damaged file counts as none: who was paired has to pair again. */
async function readDevices(
  path: string,
): Promise<{ hostId?: string; port?: unknown; devices: Device[] }> {
  const text = await readFile(path, 'utf8').catch((error) => {
    if (error.code === 'ENOENT') return '';
    throw error;
  });
  let file: unknown;
  try {
    file = JSON.parse(text);
  } catch {
    return { devices: [] };
  }
  const devices = recordsOf(record(file)?.devices).flatMap(({ id, label, digest, pairedAt }) =>
    trimmed(id) && trimmed(digest)
      ? { id: String(id), label: String(label), digest: String(digest), pairedAt: String(pairedAt) }
      : [],
  );
  return { hostId: trimmed(record(file)?.hostId), port: record(file)?.port, devices };
}

export async function openPairedDevices(
  dataDir: string,
  now: () => number = Date.now,
): Promise<PairedDevices> {
  const path = join(dataDir, 'paired-devices.json');
  const { hostId = randomUUID(), devices, ...known } = await readDevices(path);
  let port = Number.isInteger(known.port) ? Number(known.port) : 0;
  let offer: { digest: string; expiresAt: number } | undefined;
  const save = () =>
    replaceFile(path, `${JSON.stringify({ hostId, port, devices }, null, 2)}\n`, 0o600);

  const openOffer = () => (offer && now() < offer.expiresAt ? [offer.digest] : []);
  const isOffered = (token: string) =>
    openOffer().some((digest) => isSame(digestOfToken(token), digest));

  return {
    hostId,
    port,

    async notePort(present) {
      port = present;
      await save();
    },

    offerPairing(lifetimeMs) {
      const token = newToken();
      offer = { digest: digestOfToken(token), expiresAt: now() + lifetimeMs };
      return { token, expiresAt: offer.expiresAt };
    },

    isPairingToken: isOffered,
    digests: () => [...devices.map(({ digest }) => digest), ...openOffer()],

    async pair(pairingToken, label) {
      if (!isOffered(pairingToken)) {
        throw new CodedError('PAIRING_FAILED', 'the pairing token was used, or has expired');
      }
      // Before anything else happens, so that it serves once whoever asks at the same time.
      offer = undefined;
      const token = newToken();
      devices.push({
        id: randomUUID(),
        label: label.trim().slice(0, MAX_LABEL_LENGTH) || 'desktop',
        digest: digestOfToken(token),
        pairedAt: new Date(now()).toISOString(),
      });
      await save().catch((error) => {
        devices.pop();
        throw error;
      });
      return token;
    },

    find(token) {
      const digest = digestOfToken(token);
      const device = devices.filter((known) => isSame(known.digest, digest))[0];
      return device && { subject: `device:${device.id}`, roles: ['owner'], pairedDevice: true };
    },
  };
}
