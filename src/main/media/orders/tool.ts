/*
 * Runs one media operation for the agent through an external script and turns whatever happens
 * into an outcome. `answer` parses the input, finds the provider and its key, opens a folder for
 * the call, writes a marker there and starts the script; an error thrown on the way goes to
 * `failure`. Both share a `Progress` that is filled in step by step, so a failure can tell how far
 * the call came and which folder holds receipts. The order matters: unreported orders are looked
 * for before a new folder is made, and the marker is written before the script starts.
 */
import { createHash } from 'node:crypto';
import { mkdir, realpath, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { LocalToolHandler } from '#main/children';
import { type Backends, openScratch } from '#main/core';
import type { Network } from '#main/network';
import { requireRegularFile } from '#node/files';
import { messageOf, stableCode } from '#shared/errors';
import { assertTessaryProvider, TESSARY_ORIGIN } from '#shared/models';
import { TOOLS } from '#shared/tools';
import { type JsonRecord, record } from '#shared/values';
import {
  findUnreported,
  INVOCATIONS,
  MARKER,
  markReported,
  mediaRecovery,
  type PlatformMediaRecovery,
} from './receipts.ts';
import { redact } from './redact.ts';
import { invalid, mediaError, parsePlatformMediaInput } from './request.ts';
import { type Launcher, runPlatformMediaCli } from './run-script.ts';
import { scriptRequest } from './script-request.ts';

export interface MediaToolOptions {
  dataDir: string;
  backends: Pick<Backends, 'getHost'>;
  /** The program that speaks to the service. */
  script: string;
  python?: Launcher;
  network: Pick<Network, 'withHttpProxy'>;
}

type Call = Parameters<LocalToolHandler>[0];

/** The page and the phone read it from the transcript. */
interface PlatformMediaContent {
  kind: 'platform-media';
  operation?: string | undefined;
  providerId?: string | undefined;
  /** The answer of the script. */
  result?: JsonRecord | undefined;
  recovery?: PlatformMediaRecovery | undefined;
  errorCode?: string;
  message?: string;
  /** Nothing can have been ordered. */
  submitted?: false;
}

interface Outcome {
  ok: boolean;
  errorCode?: string | undefined;
  content: PlatformMediaContent;
}

/** The progress of a call, for the message of its failure. */
interface Progress {
  operation?: string;
  providerId?: string;
  apiKey: string;
  /**
   * The folder whose receipts belong in the answer: that of this call, or of an earlier one when
   * the call is refused on its account.
   */
  directory?: string;
  /** Whether the script has begun. Before that, nothing can have been ordered. */
  wasStarted: boolean;
}

/** The folders of the calls that run. */
type Running = Set<string>;

/**
 * Notes the provider and the key in `progress` as soon as each is known, so an error in a later
 * step can still name the provider and have the key redacted.
 */
async function findService({ backends }: MediaToolOptions, id: string, progress: Progress) {
  const host = backends.getHost();
  if (!host) throw mediaError('HOST_UNAVAILABLE', 'Host unavailable.');
  const { session } = await host.call('session.get', { id, messageLimit: 1 });
  if (!session) throw mediaError('SESSION_NOT_FOUND', 'The media session no longer exists.');
  const { defaultProviderId, imageGeneration } = await host.call('settings.get');
  // The session's own provider goes before the default one.
  const providerId = session.providerId ?? defaultProviderId;
  if (!providerId) {
    const message = 'Select a configured Tessary service for this session in Settings > Models.';
    throw mediaError('PLATFORM_PROVIDER_REQUIRED', message);
  }
  progress.providerId = providerId;
  const { provider } = await host.call('providers.get', { id: providerId });
  if (!provider?.enabled) {
    const message = 'The selected platform service is unavailable.';
    throw mediaError('PLATFORM_PROVIDER_REQUIRED', message);
  }
  assertTessaryProvider(provider);
  const { value } = await host.call('providers.getSecret', { id: providerId });
  if (!value?.trim()) {
    const message =
      "Configure this platform service's API key in Settings > Models. Register and recharge at " +
      `${TESSARY_ORIGIN}, then create an API token there.`;
    throw mediaError('PLATFORM_AUTH_REQUIRED', message);
  }
  progress.apiKey = value;
  const { path } = await host.call('session.getScratchPath', { sessionId: id });
  const { paths: inheritedPaths } = await host.call('session.getInheritedPaths', { sessionId: id });
  const { projectPath } = session;
  // Asks only whether a provider still exists. One that is disabled counts too, unlike in the
  // check above.
  const hasProvider = async (id: string) =>
    Boolean((await host.call('providers.get', { id })).provider);
  return { providerId, hasProvider, imageGeneration, scratch: path, projectPath, inheritedPaths };
}

/**
 * Refuses an order once when the answer to an earlier one was lost, with the receipt of that. The
 * agent would else order again what is paid for.
 */
async function requireReported(scratchPath: string, running: Running, progress: Progress) {
  const directory = await findUnreported(scratchPath, running);
  if (!directory) return;
  // The handler marks this earlier folder as reported once the refusal is answered, so the same
  // request can go through when it is sent again.
  progress.directory = directory;
  const message =
    'Nothing was ordered now. An earlier order of this session was cut short, and may be paid for: ' +
    'fetch it by its receipt. If that is not what is wanted, send this request again.';
  throw mediaError('MEDIA_ORDER_UNREPORTED', message);
}

/**
 * Makes the folder of a call. There is one for each call for ever, so a call that comes twice
 * orders once.
 */
async function openInvocation(scratchPath: string, toolCallId: string, progress: Progress) {
  const root = join(scratchPath, INVOCATIONS);
  await mkdir(root, { recursive: true, mode: 0o700 });
  // `mkdir` with `recursive` accepts what is already there, even a link to a folder elsewhere.
  // Comparing with the real path refuses that, and it needs `scratchPath` to be free of links
  // itself.
  if ((await realpath(root)) !== root) throw invalid('Media directory must not be a symlink.');
  // The hash gives a name of 64 hex digits whatever the ID contains, so a slash or dots in it
  // can't lead out of `root`. The same ID leads to the same folder.
  const directory = join(root, createHash('sha256').update(toolCallId).digest('hex'));
  try {
    // Left without `recursive` on purpose: it must fail with `EEXIST` when the folder exists, as
    // that is how a repeated call is noticed, even after a restart.
    await mkdir(directory, { mode: 0o700 });
  } catch (error) {
    if (record(error)?.code !== 'EEXIST') throw error;
    // Checked before the path goes into `progress`, so that receipts are not read through a link,
    // nor a mark written through it.
    if ((await realpath(directory)) !== directory) {
      throw invalid('Invalid existing media invocation.');
    }
    progress.directory = directory;
    const message =
      'This tool call already has an invocation. Recover its receipts instead of submitting again.';
    throw mediaError('MEDIA_ALREADY_STARTED', message);
  }
  progress.directory = directory;
  return directory;
}

/**
 * Blank output gives `undefined`, and JSON that is no object gives an `error` field; `answer`
 * counts both as failures. Text that isn't JSON throws and ends in `failure`. The `response` field
 * is left out of what the agent gets.
 */
function readOutput(text: string): JsonRecord | undefined {
  if (!text.trim()) return undefined;
  const { response: _, ...rest } = record(JSON.parse(text)) ?? { error: 'no object' };
  return rest;
}

const ORDERS: readonly string[] = ['image', 'video-create'];
const MAKES_FILES: readonly string[] = [...ORDERS, 'image-download', 'video-download'];

async function answer(
  options: MediaToolOptions,
  call: Call,
  progress: Progress,
  running: Running,
): Promise<Outcome> {
  const { sessionId, toolCallId, args, signal } = call;
  const request = parsePlatformMediaInput(args);
  const { operation } = request;
  progress.operation = operation;
  signal.throwIfAborted();
  const service = await findService(options, sessionId, progress);
  const { providerId, hasProvider, projectPath, inheritedPaths, imageGeneration } = service;
  const scratchPath = await openScratch(options.dataDir, sessionId, service.scratch);
  if (!scratchPath) throw invalid('Invalid session scratch directory.');
  // Looking up, fetching and billing stay possible while an earlier order is unreported, since
  // they are the way to recover it.
  if (ORDERS.includes(operation)) await requireReported(scratchPath, running, progress);
  const directory = await openInvocation(scratchPath, toolCallId, progress);
  // Entered before the marker is written, so that a call running at the same time doesn't take
  // this folder for one that was cut short.
  running.add(directory);
  const marker = JSON.stringify({ providerId, operation, sessionId });
  await writeFile(join(directory, MARKER), marker, { flag: 'wx', mode: 0o600 });
  const wish = await scriptRequest(request, {
    dataDir: options.dataDir,
    scratchPath,
    projectPath,
    inheritedPaths,
    directory,
    signal,
    providerId,
    hasProvider,
    imageGeneration,
  });
  // Comes before `wasStarted` is set, so a missing script is answered with `submitted: false`.
  await requireRegularFile(options.script).catch(() => {
    const message = 'The bundled media scripts are missing. Reinstall or rebuild Wexa-Desktop.';
    throw mediaError('MEDIA_SCRIPTS_MISSING', message);
  });
  signal.throwIfAborted();

  // Set before the script is started, not after: from here on an error no longer proves that
  // nothing was ordered.
  progress.wasStarted = true;
  const run = await runPlatformMediaCli({
    script: options.script,
    request: wish,
    cwd: directory,
    apiKey: progress.apiKey,
    signal,
    timeoutMs: TOOLS.PlatformMedia.timeoutMs,
    python: options.python,
    network: options.network,
  });
  const result = readOutput(run.stdout);
  // An exit code of 0 is not enough. With `{"error": "x"}` or no output at all the operation has
  // still failed.
  const ok = run.exitCode === 0 && !run.interrupted && result !== undefined && !result.error;
  const message =
    run.interrupted && run.interrupted !== 'INPUT_FAILED'
      ? `Media operation ${run.interrupted.toLowerCase()}.`
      : run.stderr.trim() || 'Media CLI did not return a successful result.';
  // Receipts are added after a failure and for operations that make files. A successful status or
  // billing query is answered by `result` alone.
  const recovery =
    !ok || MAKES_FILES.includes(operation) ? await mediaRecovery(directory) : undefined;
  const content = { kind: 'platform-media', operation, providerId, result, recovery } as const;
  if (ok) return { ok, content };
  const errorCode = run.interrupted ?? 'MEDIA_CLI_FAILED';
  return { ok, errorCode, content: { ...content, errorCode, message } };
}

/**
 * Tells the agent whether it may simply try again. Cancelled before the script began, the answer
 * has `submitted: false`; cancelled afterwards, the field is missing, because an order may exist.
 */
async function failure(error: unknown, { signal }: Call, progress: Progress): Promise<Outcome> {
  // An abort goes before the error itself, which may be no more than its consequence.
  const errorCode = signal.aborted ? 'CANCELLED' : (stableCode(error) ?? 'MEDIA_FAILED');
  const { operation, providerId, directory, wasStarted } = progress;
  const message = signal.aborted
    ? 'Media operation cancelled. Recover any existing receipts before trying generation again.'
    : messageOf(error) || 'Media operation failed.';
  // Of a call that came before, nobody here knows whether it has ordered.
  const hasOrderedNothing =
    errorCode === 'PYTHON_REQUIRED' || (!wasStarted && errorCode !== 'MEDIA_ALREADY_STARTED');
  // Receipts that can't be read must not hide the error that is being reported.
  const recovery = directory ? await mediaRecovery(directory).catch(() => undefined) : undefined;
  const content: PlatformMediaContent = {
    kind: 'platform-media',
    operation,
    providerId,
    errorCode,
    ...(hasOrderedNothing && { submitted: false as const }),
    message,
    recovery,
  };
  return { ok: false, errorCode, content };
}

/** Has the media script order pictures and films, fetch them, and tell what they cost. */
export function createPlatformMediaTool(options: MediaToolOptions): LocalToolHandler {
  // Shared by all calls of this handler and kept in memory only. After a restart it is empty, so
  // folders left by the previous process no longer count as running.
  const running: Running = new Set();
  return async (call) => {
    const progress: Progress = { apiKey: '', wasStarted: false };
    const { ok, errorCode, content } = await answer(options, call, progress, running).catch(
      (error) => failure(error, call, progress),
    );
    const { directory } = progress;
    if (directory) {
      // Nobody reads the answer to a stopped call, so its orders stay unreported.
      if (!call.signal.aborted) await markReported(directory).catch(() => {});
      running.delete(directory);
    }
    // The key is redacted at this one exit, which successes and failures both pass.
    return {
      ok,
      isError: !ok,
      ...(errorCode && { errorCode }),
      content: redact(content, progress.apiKey),
    };
  };
}
