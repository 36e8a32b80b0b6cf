import { randomUUID } from 'node:crypto';
import { constants, createWriteStream } from 'node:fs';
import { chmod, type FileHandle, lstat, open, rename, rm } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { requireRegularFile } from '#node/files';
import type { SchemeRequest, SchemeResponse } from '#platform';
import { onceReleased } from '#shared/files';
import type { VideoSource } from '#shared/ipc';

export const VIDEO_SCHEME = 'wexa-video';

const MAX_SOURCES = 512;
const HEAD_BYTES = 12;

interface Container {
  extensions: readonly string[];
  mimeType: string;
  /** The place of the mark that files of this kind have near their beginning. */
  at: number;
  mark: Buffer;
}

const FTYP = { at: 4, mark: Buffer.from('ftyp') };
const CONTAINERS: Container[] = [
  { extensions: ['.mp4', '.m4v'], mimeType: 'video/mp4', ...FTYP },
  { extensions: ['.mov'], mimeType: 'video/quicktime', ...FTYP },
  { extensions: ['.webm'], mimeType: 'video/webm', at: 0, mark: Buffer.from('1a45dfa3', 'hex') },
  { extensions: ['.ogv'], mimeType: 'video/ogg', at: 0, mark: Buffer.from('OggS') },
  { extensions: ['.m4a'], mimeType: 'audio/mp4', ...FTYP },
  { extensions: ['.wav'], mimeType: 'audio/wav', at: 8, mark: Buffer.from('WAVE') },
  { extensions: ['.mp3'], mimeType: 'audio/mpeg', at: 0, mark: Buffer.from('ID3') },
  // Without a title, the sound itself begins at once, in one of three forms.
  ...['fffb', 'fff3', 'fff2'].map((mark) => ({
    extensions: ['.mp3'],
    mimeType: 'audio/mpeg',
    at: 0,
    mark: Buffer.from(mark, 'hex'),
  })),
  { extensions: ['.flac'], mimeType: 'audio/flac', at: 0, mark: Buffer.from('fLaC') },
  {
    extensions: ['.ogg', '.oga', '.opus'],
    mimeType: 'audio/ogg',
    at: 0,
    mark: Buffer.from('OggS'),
  },
];

/** Stored attachments are called by their hash: with them, the content alone tells. */
const isStored = (path: string) => /^[\da-f]{64}$/i.test(basename(path));

function containerOf(path: string, head: Buffer): Container | undefined {
  const extension = extname(path).toLowerCase();
  return CONTAINERS.find(
    ({ extensions, at, mark }) =>
      (extensions.includes(extension) || isStored(path)) &&
      head.subarray(at, at + mark.length).equals(mark),
  );
}

interface OpenVideo {
  file: FileHandle;
  path: string;
  size: number;
  /** The file's name when it is saved. */
  name: string;
  mimeType: string;
}

/** The first and the last byte that a request wants; nothing when there are none such. */
function rangeOf(header: string, size: number): [start: number, end: number] | undefined {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (!first && !last) return undefined;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  const isExact = [first, last].every((text) => Number.isSafeInteger(Number(text)));
  return isExact && start < size && end >= start ? [start, end] : undefined;
}

export interface VideoPreviewOptions {
  /** The file behind all links, where a page may see it. */
  resolvePath(path: string): Promise<string | undefined>;
  /** Asks the user where to; nothing when they cancel. */
  chooseSavePath(name: string): Promise<string | undefined>;
}

/**
 * Lends pages addresses that play a video or a recording of the disk, until they are given back or the page goes.
 * The page never has a path that it could load by itself.
 */
export class VideoPreviewService {
  readonly #options: VideoPreviewOptions;
  readonly #sources = new Map<string, string>();
  #epoch = 0;

  constructor(options: VideoPreviewOptions) {
    this.#options = options;
  }

  /** Looks at the file anew each time: it may have been replaced, or the project left. */
  async #openVideo(wanted: string): Promise<OpenVideo> {
    const path = await this.#options.resolvePath(wanted);
    if (!path) throw new Error('Video is outside allowed roots or missing');
    await requireRegularFile(path).catch(() => {
      throw new Error('Not a video file');
    });
    const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;
    const file = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    try {
      const found = await file.stat();
      if (!found.isFile()) throw new Error('Not a video file');
      const head = Buffer.alloc(HEAD_BYTES);
      await file.read(head, 0, HEAD_BYTES, 0);
      const container = containerOf(path, head);
      if (!container) throw new Error('Unsupported video container');
      const { mimeType, extensions } = container;
      const name = basename(path) + (isStored(path) ? extensions[0] : '');
      return { file, path, size: found.size, name, mimeType };
    } catch (error) {
      await file.close();
      throw error;
    }
  }

  async acquire(wanted: string): Promise<VideoSource> {
    const epoch = this.#epoch;
    const { file, path, name, mimeType } = await this.#openVideo(wanted);
    await file.close();
    if (epoch !== this.#epoch) throw new Error('Video preview canceled');
    if (this.#sources.size >= MAX_SOURCES) throw new Error('Too many active video previews');
    const url = `${VIDEO_SCHEME}://preview/${randomUUID()}`;
    this.#sources.set(url, path);
    return { url, name, mimeType };
  }

  release(url: string): void {
    this.#sources.delete(url);
  }

  /** The page that had them is gone, or about to go. */
  clear(): void {
    this.#epoch += 1;
    this.#sources.clear();
  }

  async respond({ method, url, headers, signal }: SchemeRequest): Promise<SchemeResponse> {
    if (method !== 'GET' && method !== 'HEAD') return { status: 405 };
    const path = this.#sources.get(url);
    const video = path && (await this.#openVideo(path).catch(() => undefined));
    if (!video) return { status: 404 };
    const { file, size, mimeType } = video;
    const common = {
      'content-type': mimeType,
      'accept-ranges': 'bytes',
      'cache-control': 'no-store',
      'x-content-type-options': 'nosniff',
    };
    const wanted = headers.range;
    const range = wanted === undefined ? [0, size - 1] : rangeOf(wanted, size);
    if (!range) {
      await file.close();
      return { status: 416, headers: { ...common, 'content-range': `bytes */${size}` } };
    }
    const [start = 0, end = 0] = range;
    const answer = {
      status: wanted === undefined ? 200 : 206,
      headers: {
        ...common,
        ...(wanted !== undefined && { 'content-range': `bytes ${start}-${end}/${size}` }),
        'content-length': String(end - start + 1),
      },
    };
    if (method === 'HEAD' || signal.aborted) {
      await file.close();
      return answer;
    }
    // The file closes with its stream.
    const body = file.createReadStream({ start, end });
    const stop = () => body.destroy();
    signal.addEventListener('abort', stop, { once: true });
    body.once('close', () => signal.removeEventListener('abort', stop));
    return { ...answer, body };
  }

  /** Puts a copy where the user wants it. What was there stays until the copy is whole. */
  async save(url: string): Promise<{ canceled: boolean }> {
    const path = this.#sources.get(url);
    if (!path) throw new Error('Video preview expired');
    const { file: looked, name } = await this.#openVideo(path);
    await looked.close();
    const target = await this.#options.chooseSavePath(name);
    if (!target) return { canceled: true };

    const { file } = await this.#openVideo(path);
    const draft = `${target}.${randomUUID()}.tmp`;
    try {
      const own = await file.stat();
      const earlier = await lstat(target).catch(() => undefined);
      if (earlier && !earlier.isFile()) throw new Error(`${target} is no regular file`);
      if (earlier?.ino === own.ino && earlier.dev === own.dev) return { canceled: false };
      const copy = createWriteStream(draft, { flags: 'wx', mode: 0o600, flush: true });
      await pipeline(file.createReadStream({ start: 0, autoClose: false }), copy);
      if (earlier) await chmod(draft, earlier.mode);
      await onceReleased(() => rename(draft, target));
      return { canceled: false };
    } catch (error) {
      await rm(draft, { force: true });
      throw error;
    } finally {
      await file.close();
    }
  }
}
