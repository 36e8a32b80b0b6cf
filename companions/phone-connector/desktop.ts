import { createHash, randomBytes } from 'node:crypto';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import process from 'node:process';
import { createInterface } from 'node:readline';
import {
  MEDIA_ROOT_VARIABLE,
  PHONE_FILE_TYPES,
  type PhoneConnectorCommand,
  type PhoneConnectorEvent,
  type PhoneFileType,
  type PhoneMessage,
} from '#shared/phone';

export interface GivenFile {
  mime: PhoneFileType;
  bytes: Uint8Array;
}

const folder = process.env[MEDIA_ROOT_VARIABLE] ?? '.';
const lineOf = (event: PhoneConnectorEvent) => `${JSON.stringify(event)}\n`;

/** The application at the other end of standard input and output. */
export class Desktop {
  #lastId = Date.now();
  /** Messages with files go one after another: the application holds the files of one at a time. */
  #withFiles: Promise<void> = Promise.resolve();
  #release: () => void = () => {};

  tell(event: PhoneConnectorEvent): void {
    process.stdout.write(lineOf(event));
  }

  /** Calls back for all commands that this class does not carry out itself. */
  listen(
    onCommand: (command: Exclude<PhoneConnectorCommand, { type: 'release_incoming' }>) => void,
  ) {
    createInterface({ input: process.stdin })
      .on('line', (line) => {
        const command: PhoneConnectorCommand = JSON.parse(line);
        if (command.type === 'release_incoming') this.#release();
        else onCommand(command);
      })
      .on('close', () => process.exit());
  }

  say(text: string, files: readonly GivenFile[] = [], unsupported = false): void {
    this.#lastId += 1;
    const message = { type: 'message' as const, id: String(this.#lastId), text, unsupported };
    if (files.length === 0) this.tell(message);
    else this.#withFiles = this.#withFiles.then(() => this.#sendWithFiles(message, files));
  }

  /** A file that the application wants to be sent. */
  async read(file: string): Promise<Buffer> {
    return readFile(join(folder, file));
  }

  async #sendWithFiles(message: PhoneMessage, files: readonly GivenFile[]): Promise<void> {
    const attachments = files.map(({ mime, bytes }) => ({
      file: `incoming-${randomBytes(16).toString('hex')}.${PHONE_FILE_TYPES[mime].extension}`,
      mime,
      size: bytes.length,
      sha256: createHash('sha256').update(bytes).digest('hex'),
    }));
    const paths = attachments.map(({ file }) => join(folder, file));
    await Promise.all(
      files.map(({ bytes }, index) => writeFile(paths[index] ?? '', bytes, { flag: 'wx' })),
    );
    const released = new Promise<void>((release) => {
      this.#release = release;
    });
    this.tell({ ...message, attachments });
    await released;
    await Promise.all(paths.map((path) => rm(path, { force: true })));
  }
}
