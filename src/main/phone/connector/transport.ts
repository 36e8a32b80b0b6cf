import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import process from 'node:process';
import { endWithUs } from '#main/core';
import {
  MAX_LINE_BYTES,
  MEDIA_ROOT_VARIABLE,
  type PhoneConnectorCommand,
  type PhoneConnectorEvent,
  type StagedFile,
} from '#shared/phone';
import { readNdjsonLines } from '#shared/rpc';
import { readIncomingFiles } from '../files/incoming.ts';
import type { PhoneMediaFile } from '../files/types.ts';
import { PhoneMediaDelivery } from './delivery.ts';
import { readConnectorEvent } from './events.ts';

/** A connector that was told to end has this long. */
const END_MS = 2000;

/** The events of the connector, save the answers to files. */
export type PhoneEvent = Exclude<PhoneConnectorEvent, { transfer: string }>;

export interface ConnectorProgram {
  command: string;
  args: readonly string[];
}

export interface PhoneTransportOptions {
  program: ConnectorProgram;
  onEvent(event: PhoneEvent): void;
  /** The connector has ended, or breaks the protocol. Not called after `stop`. */
  onExit(): void;
  /** Told when the connector's folder could not be removed. */
  warn(message: string, error: unknown): void;
}

/** A connector that runs. There is no way back from its end. */
export interface PhoneTransport {
  stop(): void;
  /** Fails once it has ended. */
  send(command: PhoneConnectorCommand): void;
  /** The files of a message, until they are released. */
  readIncoming(messageId: string): Promise<PhoneMediaFile[]>;
  /** Nothing for a message without files. */
  releaseIncoming(messageId: string): void;
  /** Settles when the file has arrived. Fails where the connector can't send any. */
  sendMedia(messageId: string, file: PhoneMediaFile): Promise<void>;
}

/** The connector's environment: none of ours, as no key and no account is its business. */
function environment(folder: string): NodeJS.ProcessEnv {
  const { SystemRoot } = process.env;
  return { [MEDIA_ROOT_VARIABLE]: folder, ...(SystemRoot && { SystemRoot }) };
}

export async function startPhoneTransport(options: PhoneTransportOptions): Promise<PhoneTransport> {
  const folder = await mkdtemp(join(await realpath(tmpdir()), 'wexa-phone-media-'));
  try {
    const { command, args } = options.program;
    const child = spawn(command, args, { env: environment(folder), windowsHide: true });
    endWithUs(child);
    return new ConnectorTransport(child, folder, options);
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
}

class ConnectorTransport implements PhoneTransport {
  readonly #child: ChildProcess;
  readonly #folder: string;
  readonly #options: PhoneTransportOptions;
  readonly #delivery: PhoneMediaDelivery;
  readonly #reads = new Set<Promise<unknown>>();
  #isStopped = false;
  #sendsMedia = false;
  #incoming: { id: string; files: StagedFile[] } | undefined;

  constructor(child: ChildProcess, folder: string, options: PhoneTransportOptions) {
    this.#child = child;
    this.#folder = folder;
    this.#options = options;
    this.#delivery = new PhoneMediaDelivery(folder, (command) => this.send(command));

    const end = () => this.#end();
    child.on('error', end).on('exit', end);
    for (const stream of [child.stdin, child.stdout, child.stderr]) stream?.on('error', end);
    if (child.stdout) {
      const limit = { maxFrameBytes: MAX_LINE_BYTES, onError: end };
      readNdjsonLines(child.stdout, (line) => this.#read(line), limit);
    }
    child.stderr?.resume();
    // A program that could not be started has no streams to close.
    const tidy = () => void this.#tidy();
    if (child.pid === undefined) child.once('error', tidy);
    else child.once('close', tidy);
  }

  stop(): void {
    if (this.#isStopped) return;
    this.#isStopped = true;
    this.#delivery.stop();
    const child = this.#child;
    child.stdin?.end();
    child.kill();
    const timer = setTimeout(() => child.kill('SIGKILL'), END_MS).unref();
    child.once('exit', () => clearTimeout(timer));
  }

  send(command: PhoneConnectorCommand): void {
    const { stdin } = this.#child;
    if (this.#isStopped || !stdin) throw new Error('Connector stopped');
    const line = `${JSON.stringify(command)}\n`;
    if (Buffer.byteLength(line) > MAX_LINE_BYTES || stdin.writableLength > MAX_LINE_BYTES) {
      this.#end();
      throw new Error('Connector backpressure');
    }
    stdin.write(line);
  }

  async readIncoming(messageId: string): Promise<PhoneMediaFile[]> {
    if (this.#isStopped || this.#incoming?.id !== messageId) {
      throw new Error('Incoming media unavailable');
    }
    const reading = readIncomingFiles(this.#folder, this.#incoming.files);
    this.#reads.add(reading);
    return reading.finally(() => this.#reads.delete(reading));
  }

  releaseIncoming(messageId: string): void {
    if (this.#isStopped || this.#incoming?.id !== messageId) return;
    this.#incoming = undefined;
    try {
      this.send({ type: 'release_incoming', id: messageId });
    } catch {
      // The connector does not keep up, and `onExit` was told.
    }
  }

  async sendMedia(messageId: string, file: PhoneMediaFile): Promise<void> {
    if (!this.#sendsMedia) throw new Error('Connector lacks media support');
    await this.#delivery.deliver(messageId, file);
  }

  #end(): void {
    if (this.#isStopped) return;
    this.stop();
    this.#options.onExit();
  }

  #read(line: string): void {
    if (this.#isStopped) return;
    try {
      this.#handle(readConnectorEvent(line));
    } catch {
      this.#end();
    }
  }

  #handle(event: PhoneConnectorEvent): void {
    if ('transfer' in event) {
      this.#delivery.acknowledge(event);
      return;
    }
    if (event.type === 'online') this.#sendsMedia = event.media === true;
    if (event.type === 'message' && event.attachments) {
      if (this.#incoming) throw new Error('Overlapping incoming batches');
      this.#incoming = { id: event.id, files: event.attachments };
    }
    this.#options.onEvent(event);
  }

  /** The folder goes when nobody reads or writes in it any more. */
  async #tidy(): Promise<void> {
    this.#delivery.stop();
    await Promise.allSettled([this.#delivery.whenIdle(), ...this.#reads]);
    const always = { recursive: true, force: true, maxRetries: 3 };
    await rm(this.#folder, always).catch((error) =>
      this.#options.warn('Phone media staging cleanup failed', error),
    );
  }
}
