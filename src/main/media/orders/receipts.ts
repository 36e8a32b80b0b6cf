import { readdir, realpath, writeFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { readRegularFile } from '#node/files';
import { CodedError } from '#shared/errors';
import { type JsonRecord, record } from '#shared/values';

export const INVOCATIONS = 'platform-media';
export const MARKER = 'invocation.json';

const RECEIPT = /\.(?:request|task)\.json$/;
const KINDS: readonly unknown[] = ['image', 'image_batch', 'video'];
const MAX_RECEIPT_BYTES = 72 * 1024 * 1024;
const MAX_MARKER_BYTES = 4096;
const MAX_CHILDREN = 10;

const invalid = (message: string) => new CodedError('INVALID_RECEIPT', message);

async function readMediaJson(path: string, maxBytes: number): Promise<JsonRecord> {
  const { bytes, isWhole } = await readRegularFile(path, maxBytes);
  if (!isWhole) throw invalid('Receipt is not a bounded regular file.');
  const fields = record(JSON.parse(bytes.toString('utf8')));
  if (!fields) throw invalid('Invalid receipt object.');
  return fields;
}

export interface Receipt {
  path: string;
  fields: JsonRecord;
}

/** The owner of the receipts that a call may use. */
export interface ReceiptOwner {
  scratchPath: string;
  /** Folders of the chats that this one was branched off. */
  inheritedPaths: readonly string[];
  providerId: string;
  /** Whether there still is a provider with this id. */
  hasProvider(id: string): Promise<boolean>;
}

/**
 * A receipt that an earlier call has left for the same provider, in this session or before it was
 * branched off. Also one whose provider is gone: who signs out and in again has another, and the
 * service gives nothing to a stranger.
 */
export async function readOwnedMediaReceipt(given: string, owner: ReceiptOwner): Promise<Receipt> {
  const path = await realpath(resolve(owner.scratchPath, given));
  const folder = dirname(path);
  const roots = await Promise.all(
    [owner.scratchPath, ...owner.inheritedPaths].map((scratch) =>
      realpath(join(scratch, INVOCATIONS)).catch(() => undefined),
    ),
  );
  if (!roots.includes(dirname(folder)) || !RECEIPT.test(path)) {
    throw invalid("Use a PlatformMedia receipt from this session's scratch directory.");
  }
  const marker = join(folder, MARKER);
  if ((await realpath(marker)) !== marker) throw invalid('Invalid receipt ownership marker.');
  const { providerId } = await readMediaJson(marker, MAX_MARKER_BYTES);
  const isOwn = providerId === owner.providerId;
  if (!isOwn && (typeof providerId !== 'string' || (await owner.hasProvider(providerId)))) {
    throw invalid('This receipt belongs to another platform provider row.');
  }
  const fields = await readMediaJson(path, MAX_RECEIPT_BYTES);
  if (!KINDS.includes(fields.kind)) throw invalid('Unsupported media receipt.');
  return { path, fields };
}

/** Lies beside the receipts of a call whose answer has reached the agent. */
const REPORTED = 'reported';

export const markReported = (directory: string) => writeFile(join(directory, REPORTED), '');

const namesIn = (folder: string) => readdir(folder).catch((): string[] => []);

/** A call of the session that has ordered something, and whose answer nobody got. */
export async function findUnreported(
  scratchPath: string,
  running: ReadonlySet<string>,
): Promise<string | undefined> {
  const root = join(scratchPath, INVOCATIONS);
  for (const name of await namesIn(root)) {
    const directory = join(root, name);
    if (running.has(directory)) continue;
    const files = await namesIn(directory);
    if (!files.includes(REPORTED) && files.some((file) => RECEIPT.test(file))) return directory;
  }
  return undefined;
}

const writeNew = (path: string, fields: object) =>
  writeFile(path, JSON.stringify(fields), { flag: 'wx', mode: 0o600 });

/**
 * Copies the receipt of one picture or several into `directory`, where the pictures are to go, and
 * answers the path of the copy.
 */
export async function copyImageReceipt(
  { path, fields }: Receipt,
  owner: ReceiptOwner,
  directory: string,
): Promise<string> {
  const isBatch = fields.kind === 'image_batch';
  const children = isBatch ? fields.items : [{ receipt: path }];
  const isList = Array.isArray(children) && children.length > 0 && children.length <= MAX_CHILDREN;
  if (!isList) throw invalid('Invalid image batch receipt.');
  const items: { receipt: string }[] = [];
  for (const [index, child] of children.entries()) {
    const given = record(child)?.receipt;
    if (typeof given !== 'string') throw invalid('Invalid child receipt.');
    const single = await readOwnedMediaReceipt(given, owner);
    if (single.fields.kind !== 'image' || dirname(single.path) !== dirname(path)) {
      throw invalid('Image child receipt is outside its original invocation.');
    }
    const { model, state, response, request_id } = single.fields;
    const out = join(directory, `image-${index + 1}.png`);
    const receipt = `${out}.request.json`;
    await writeNew(receipt, { kind: 'image', model, count: 1, out, state, response, request_id });
    items.push({ receipt });
  }
  if (!isBatch) return items[0]?.receipt ?? '';
  const out = join(directory, 'image.png');
  const { model } = fields;
  const copy = { kind: 'image_batch', model, count: items.length, items, out };
  await writeNew(`${out}.request.json`, copy);
  return `${out}.request.json`;
}

export interface PlatformMediaRecovery {
  receipt?: string;
  kind?: unknown;
  status?: unknown;
  submissionState?: unknown;
  taskId?: unknown;
  requestId?: unknown;
  receipts?: object[];
  invocation: string;
  noAutomaticResubmit: true;
  message?: string;
}

async function summaryOf(path: string) {
  try {
    const fields = await readMediaJson(path, MAX_RECEIPT_BYTES);
    return {
      receipt: path,
      kind: fields.kind,
      status: fields.status ?? fields.state,
      submissionState: fields.submission_state,
      taskId: fields.task_id,
      requestId: fields.request_id,
    };
  } catch (error) {
    const isCut = error instanceof SyntaxError;
    const message = isCut ? 'Receipt is incomplete.' : 'Receipt could not be read.';
    return { receipt: path, status: 'unknown', message };
  }
}

/** Finds the orders of a call, and tells how the agent gets their results without paying again. */
export async function mediaRecovery(directory: string): Promise<PlatformMediaRecovery> {
  const invocation = join(directory, MARKER);
  const names = await readdir(directory).catch(() => undefined);
  if (!names) return { invocation, noAutomaticResubmit: true };
  const paths = names
    .filter((name) => RECEIPT.test(name))
    .slice(0, MAX_CHILDREN + 1)
    .map((name) => join(directory, basename(name)));
  const found = await Promise.all(
    paths.map(async (path) => ((await realpath(path)) === path ? [await summaryOf(path)] : [])),
  );
  const receipts = found.flat();
  const batch = receipts.find((summary) => 'kind' in summary && summary.kind === 'image_batch');
  return {
    ...(batch ?? receipts[0]),
    receipts,
    invocation,
    noAutomaticResubmit: true,
    message:
      'A submitted request may be billed even when interrupted. Recover the saved receipt or query the same task; do not repeat generation automatically.',
  };
}
