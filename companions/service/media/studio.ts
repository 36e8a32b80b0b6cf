/*
 * Turns noted commissions into PNG pictures and MP4 films and keeps both notes and results as
 * files named by id. A commission must be noted before its result is asked for, since the work
 * starts from the note on disk. Within one studio, callers who want the same id at the same time
 * share one piece of work, and later ones get the stored file.
 */
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as pause } from 'node:timers/promises';
import type { Image } from '@napi-rs/canvas';
import { drawScene, loadCanvas } from './draw.ts';

/** An order, kept so that it can be made again when the service has died meanwhile. */
export interface Commission {
  kind: 'picture' | 'film';
  prompt: string;
  width: number;
  height: number;
  /** Of a film. */
  seconds?: number;
}

const FRAMES_PER_SECOND = 12;

export interface Studio {
  /** Keeps a commission, which makes nothing yet. */
  note(id: string, commission: Commission): Promise<void>;
  find(id: string): Promise<Commission | undefined>;
  /** Waits for the result; begins, or begins again, if nobody works on it. */
  finished(id: string, inputs?: readonly Uint8Array[]): Promise<Buffer>;
  /** The same if it is there already. */
  ready(id: string): Promise<Buffer | undefined>;
}

async function drawPicture(id: string, wish: Commission, images: readonly Image[]) {
  const { createCanvas } = await loadCanvas();
  const canvas = createCanvas(wish.width, wish.height);
  // The id is the seed, so making the same order again gives the same landscape.
  drawScene(canvas.getContext('2d'), { ...wish, seed: id, images });
  return canvas.encode('png');
}

async function shootFilm(id: string, wish: Commission, images: readonly Image[]) {
  const { createCanvas } = await loadCanvas();
  const { createH264MP4Encoder } = (await import('h264-mp4-encoder')).default;
  const { width, height, seconds = 4 } = wish;
  const context = createCanvas(width, height).getContext('2d');
  const encoder = await createH264MP4Encoder();
  // The encoder reads these settings when it is initialized, so they must be set before.
  Object.assign(encoder, { width, height, frameRate: FRAMES_PER_SECOND, speed: 10 });
  encoder.initialize();
  // 4 seconds make 48 frames, whose time runs from 0 to 47/48 and does not reach 1.
  const frames = seconds * FRAMES_PER_SECOND;
  for (let frame = 0; frame < frames; frame += 1) {
    drawScene(context, { ...wish, seed: id, images, time: frame / frames });
    encoder.addFrameRgba(context.getImageData(0, 0, width, height).data);
    // The service answers others meanwhile.
    await pause();
  }
  encoder.finalize();
  // The film lies in the encoder's own memory: it is complete only after finalize and has to be
  // read before delete.
  const film = encoder.FS.readFile(encoder.outputFilename);
  encoder.delete();
  return film;
}

/** Makes pictures and films, each once, and keeps them in a folder. */
export function createStudio(folder: string, seconds: number): Studio {
  // Work in progress by id. It lives in memory only, so after a restart everything unfinished
  // counts as not begun.
  const working = new Map<string, Promise<Buffer>>();
  const noteOf = (id: string) => join(folder, `${id}.json`);
  const resultOf = (id: string) => join(folder, `${id}.made`);

  const studio: Studio = {
    async note(id, commission) {
      await mkdir(folder, { recursive: true });
      await writeFile(noteOf(id), JSON.stringify(commission));
    },
    async find(id) {
      const text = await readFile(noteOf(id), 'utf8').catch(() => undefined);
      return text && JSON.parse(text);
    },
    ready: (id) => readFile(resultOf(id)).catch(() => undefined),
    async finished(id, inputs = []) {
      const earlier = working.get(id);
      // Whoever comes later gets the running work, and their inputs are ignored. There is no await
      // between this look and the entry below, so two calls cannot both begin.
      if (earlier) return earlier;
      const work = async () => {
        const made = await studio.ready(id);
        const wish = await studio.find(id);
        // A stored result wins. With neither result nor note, the answer is an empty buffer, not
        // an error.
        if (made || !wish) return made ?? Buffer.alloc(0);
        const { loadImage } = await loadCanvas();
        const images = await Promise.all(inputs.map((bytes) => loadImage(bytes)));
        const make = wish.kind === 'film' ? shootFilm : drawPicture;
        // The timer runs beside the drawing, so the whole takes at least the given seconds, and
        // longer only if drawing does.
        const [result] = await Promise.all([
          make(id, wish, images),
          new Promise((resolve) => setTimeout(resolve, seconds * 1000)),
        ]);
        await writeFile(`${resultOf(id)}.part`, result);
        // Renaming a complete file keeps ready from ever finding one that is half written.
        await rename(`${resultOf(id)}.part`, resultOf(id));
        return Buffer.from(result);
      };
      // The entry goes after a failure too, so that the next call can try again.
      const result = work().finally(() => working.delete(id));
      working.set(id, result);
      return result;
    },
  };
  return studio;
}
