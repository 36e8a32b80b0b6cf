/*
 * Takes a machine from an ssh login to a running, paired host. `bootstrap` checks the request and
 * builds the transport; `run` then goes through the steps in a fixed order: probe the platform,
 * find the release and its checksum, install and start, open the forward, and pair through it.
 * Each step needs what the ones before it found. Errors thrown in `run` reach `bootstrap`, which
 * logs them, disposes of the transport and passes them on; after a success the forward stays open
 * and belongs to the caller.
 */
import { CodedError, messageOf, stableCode } from '#shared/errors';
import type { SshBootstrapRequest, SshHostMetadata } from '#shared/ipc';
import { TESSARY_ORIGIN } from '#shared/models';
import { RACP_WS_PATH, REMOTE_HOST_TARGET, remoteHostBundle } from '#shared/racp';
import { record, textOf, trimmed } from '#shared/values';
import type { Log } from '../log.ts';
import {
  parseBootstrapOutput,
  redactBootstrapOutput,
  remoteStepMessage,
} from './bootstrap-output.ts';
import { buildBootstrapScript } from './bootstrap-script.ts';
import { reserveLocalPort } from './ports.ts';
import {
  defaultFetchChecksum,
  parseChecksumFile,
  resolveTarget,
  targetKey,
  versionsMatch,
} from './release.ts';
import {
  resolveRemotePort,
  sshMetadataFromTarget,
  synthesizeSshHostKey,
  validateTarget,
} from './request.ts';
import type { SshTarget } from './target.ts';
import { createSystemSshTransport, type SshForward, type SshTransport } from './transport.ts';

export interface SshBootstrapOptions {
  /** Of the desktop, and of the program that the other machine gets. */
  version: string;
  /** Answers the token that this desktop keeps. */
  exchangePairing(pairing: { url: string; pairingToken: string; label: string }): Promise<string>;
  log?: Log;
  /** The download site. */
  origin?: string;
  /**
   * The functions from here to `reservePort` have working defaults; tests put in their own to do
   * without a network or a real ssh.
   */
  buildTransport?(target: SshTarget): SshTransport;
  fetchChecksum?(url: string): Promise<string>;
  reservePort?(): Promise<number>;
  readyTimeoutSec?: number;
  installTimeoutMs?: number;
  /**
   * Called as a step begins, not when it is done.
   */
  onProgress?(step: BootstrapStep): void;
}

export type BootstrapStep =
  'probe' | 'resolve-release' | 'download-checksum' | 'install' | 'forward' | 'pair';

/** A machine that runs the program now, paired with this desktop. */
export interface SshBootstrapOutcome {
  /**
   * Taken from the request, or made from host and label when the request has none. Never contains
   * a colon.
   */
  hostKey: string;
  label: string;
  /** Still open. */
  forward: SshForward;
  url: string;
  deviceToken: string;
  ssh: SshHostMetadata;
  /** The password, where one was used. */
  sshSecret?: string;
  /**
   * In the order in which they began; complete here, because an outcome exists only after pairing.
   */
  steps: BootstrapStep[];
}

const DEFAULT_READY_TIMEOUT_SEC = 120;
/**
 * Fifteen minutes for the whole script. curl may take 600 seconds and the wait for readiness 120,
 * which leaves 180 for the rest.
 */
const DEFAULT_INSTALL_TIMEOUT_MS = 900_000;
/**
 * Ten minutes, which must cover the wait for readiness, the forward and the exchange, as the host
 * gets this number when it starts.
 */
const PAIRING_LIFETIME_MS = 600_000;

const failed = (message: string, data?: unknown, code = 'HOST_BOOTSTRAP_FAILED') =>
  new CodedError(code, message, data);

/**
 * Always the loopback address: the near end of the forward is on this machine, wherever the host
 * runs.
 */
export const racpUrlForLocalPort = (port: number) => `ws://127.0.0.1:${port}${RACP_WS_PATH}`;

/**
 * Keeps the end of the error output, where the newest lines are.
 */
const stepFailure = (step: string, stderr: unknown) =>
  failed(remoteStepMessage(step), { step, stderr: textOf(stderr).slice(-2000) });

/** Answers what kind of machine it is. */
async function probe(ssh: SshTransport): Promise<string> {
  const { stdout } = await ssh.exec('uname -s && uname -m');
  const target = resolveTarget(stdout);
  if (!target) {
    // A login greeting may be long, so only 200 characters go into the error.
    const uname = stdout.trim().slice(0, 200);
    throw failed('the remote platform could not be identified', { uname });
  }
  const key = targetKey(target);
  // There is a bundle for one target only, so a machine that was identified can still be refused
  // here.
  if (key !== REMOTE_HOST_TARGET) {
    throw failed(`no wexa-host bundle is published for ${key}`, { target: key });
  }
  return key;
}

/** Runs the script, and answers where the program listens and how to pair with it. */
async function install(ssh: SshTransport, script: string, timeoutMs: number) {
  // The script goes in through standard input, so it needs no quoting for the remote command line.
  const run = ssh.execWithInput('sh -s', script, { timeoutMs });
  // The script ends with status 1 when a step fails, and the transport rejects on such a status.
  // The printed lines are then in the error's data, and the step they name explains more than the
  // status does. Without such a line, the transport's own error goes on unchanged.
  const { stdout, stderr } = await run.catch((error) => {
    const data = record(record(error)?.data);
    const { failure } = parseBootstrapOutput(textOf(data?.stdout));
    throw failure ? stepFailure(failure, data?.stderr) : error;
  });
  const { failure, ready, pairing } = parseBootstrapOutput(stdout);
  if (failure) throw stepFailure(failure, stderr);
  if (ready && pairing) return { ready, pairing };
  // The token may well be in this output when only the ready line was missing, so it is redacted
  // before it enters the error.
  throw failed('the remote bootstrap produced no ready/pairing output', {
    stdout: redactBootstrapOutput(stdout).slice(-2000),
    stderr: stderr.slice(-2000),
  });
}

/** Turns a machine that the user can log in to into one whose sessions the window can show. */
export function createSshBootstrap(options: SshBootstrapOptions) {
  const { version, exchangePairing, log, onProgress, origin = TESSARY_ORIGIN } = options;
  const { fetchChecksum = defaultFetchChecksum, reservePort = reserveLocalPort } = options;
  const {
    readyTimeoutSec = DEFAULT_READY_TIMEOUT_SEC,
    installTimeoutMs = DEFAULT_INSTALL_TIMEOUT_MS,
  } = options;
  const { buildTransport = (target) => createSystemSshTransport(target, { log }) } = options;

  async function run(
    ssh: SshTransport,
    request: SshBootstrapRequest,
    label: string,
  ): Promise<
    Pick<SshBootstrapOutcome, 'forward' | 'url' | 'deviceToken' | 'steps'> & {
      /**
       * Needed for the metadata only; `bootstrap` takes it out before it answers.
       */
      ready: { port: number; version: string };
    }
  > {
    const steps: BootstrapStep[] = [];
    // Recorded before the work, so after a failure the last step reported is the one that failed.
    const begin = (step: BootstrapStep) => {
      steps.push(step);
      onProgress?.(step);
    };

    begin('probe');
    const target = await probe(ssh);

    begin('resolve-release');
    const { bundleDir, artifactName, path } = remoteHostBundle(version, target);
    const artifactUrl = `${origin}${path}`;
    const checksumUrl = `${artifactUrl}.sha256`;

    begin('download-checksum');
    const checksums = await fetchChecksum(checksumUrl);
    // Undefined when no line fits the artifact. Going on without a digest would leave the script
    // nothing to compare with.
    const expectedSha256 = parseChecksumFile(checksums, artifactName);
    if (!expectedSha256) {
      const message = `no usable SHA-256 published for ${artifactName}`;
      throw failed(message, { url: checksumUrl });
    }

    begin('install');
    const script = buildBootstrapScript({
      version,
      artifactUrl,
      artifactName,
      bundleDir,
      expectedSha256,
      port: resolveRemotePort(request),
      pairingLifetimeMs: PAIRING_LIFETIME_MS,
      readyTimeoutSec,
    });
    const { ready, pairing } = await install(ssh, script, installTimeoutMs);
    // The host itself says what it runs. A leading `v` makes no difference, but an empty version
    // never matches.
    if (!versionsMatch(ready.version, version)) {
      throw failed(
        `the remote host runs ${ready.version}; this desktop runs ${version}`,
        { remote: ready.version, local: version },
        'HOST_VERSION_MISMATCH',
      );
    }

    begin('forward');
    // The far end is the loopback address of the other machine, with the port that the host
    // reported; that matters when 0 was asked for and the host chose.
    const forward = await ssh.forward({
      localPort: await reservePort(),
      remoteHost: '127.0.0.1',
      remotePort: ready.port,
    });
    const url = racpUrlForLocalPort(forward.localPort);

    begin('pair');
    try {
      const deviceToken = await exchangePairing({ url, pairingToken: pairing.token, label });
      return { forward, url, deviceToken, steps, ready };
    } catch (error) {
      // Nobody else holds the forward yet, so it must be closed here. An error from closing is
      // dropped, so that the caller sees why the pairing failed.
      await forward.close().catch(() => {});
      throw error;
    }
  }

  return {
    async bootstrap(request: SshBootstrapRequest): Promise<SshBootstrapOutcome> {
      const label = trimmed(request.label) ?? 'remote host';
      // The target and the key are checked before a transport exists, so a bad request leaves
      // nothing to clean up.
      const target = validateTarget(request);
      const hostKey = trimmed(request.hostKey) ?? synthesizeSshHostKey(target, label);
      if (hostKey.includes(':')) {
        throw failed("hostKey must not contain ':'", { field: 'hostKey' }, 'INVALID_ARGUMENT');
      }
      const ssh = buildTransport(target);
      try {
        // Splits off `ready`, which is not part of the outcome.
        const { ready, ...outcome } = await run(ssh, request, label);
        const metadata: SshHostMetadata = {
          ...sshMetadataFromTarget(target),
          remotePort: ready.port,
          version: ready.version,
        };
        // Names the kind of login only; neither the password nor a token goes into the log.
        const data = { hostKey, url: outcome.url, version: ready.version, auth: metadata.auth };
        log?.('info', 'ssh bootstrap completed', data);
        return {
          hostKey,
          label,
          ...outcome,
          ssh: metadata,
          ...(target.password !== undefined && { sshSecret: target.password }),
        };
      } catch (error) {
        // Both are undefined for an error that carries no such data, and the log line is written
        // all the same.
        const { step, stderr } = record(record(error)?.data) ?? {};
        log?.('error', 'ssh bootstrap failed', {
          host: target.host,
          message: messageOf(error),
          errorCode: stableCode(error),
          step,
          stderr: textOf(stderr).slice(-500),
        });
        // Only the failing path disposes; after a success the caller still uses the forward.
        ssh.dispose();
        throw error;
      }
    },
  };
}
