// The thread that makes pictures small, as JPEG. They may come from anybody, so what decodes them runs in a
// sandbox, and has none of our environment.
import { parentPort, workerData } from 'node:worker_threads';
import { PhotonImage, resize, rotate, SamplingFilter } from '@silvia-odwyer/photon-node';
import { imageSize } from 'image-size';
import type { ModelImage } from '#shared/model-requests';
import { MAX_PICTURE_BYTES } from './limits.ts';

/** Decoded, a picture takes several bytes for each. */
const MAX_PIXELS = 64_000_000;
/** Models look at no more than about this, and can still read the text of a screen. */
const SCALED_SIDE = 1_600;
const QUALITY = 80;

/** How far a camera was turned, by the numbers that it writes into its pictures. */
const TURNED: Record<number, number> = { 3: 180, 6: 90, 8: 270 };

/** Makes an image in the place of another, whose memory is needed for the next ones. */
function replaced(image: PhotonImage, make: (image: PhotonImage) => PhotonImage): PhotonImage {
  const made = make(image);
  image.free();
  return made;
}

/** The result has no transparency, and what had would become black. */
function onWhite(image: PhotonImage): PhotonImage {
  const pixels = image.get_raw_pixels();
  for (let at = 0; at < pixels.length; at += 4) {
    const opacity = (pixels[at + 3] ?? 0) / 255;
    for (let color = at; color < at + 3; color += 1) {
      pixels[color] = (pixels[color] ?? 0) * opacity + 255 * (1 - opacity);
    }
  }
  return new PhotonImage(pixels, image.get_width(), image.get_height());
}

function scaled(image: PhotonImage, side: number): PhotonImage {
  const [width, height] = [image.get_width(), image.get_height()];
  const share = side / Math.max(width, height);
  if (share >= 1) return image;
  const size = (length: number) => Math.max(1, Math.round(length * share));
  return replaced(image, () => resize(image, size(width), size(height), SamplingFilter.Triangle));
}

/** Gives up resolution until the picture is small enough. */
function smaller(picture: ModelImage): ModelImage {
  const bytes = Buffer.from(picture.data, 'base64');
  const { width, height, orientation = 1 } = imageSize(bytes);
  if (width * height > MAX_PIXELS) return picture;
  let image = scaled(PhotonImage.new_from_byteslice(bytes), SCALED_SIDE);
  image = replaced(image, onWhite);
  const angle = TURNED[orientation];
  if (angle) image = replaced(image, () => rotate(image, angle));
  for (;;) {
    const jpeg = image.get_bytes_jpeg(QUALITY);
    const excess = jpeg.length / MAX_PICTURE_BYTES;
    if (excess <= 1) {
      image.free();
      return { mimeType: 'image/jpeg', data: Buffer.from(jpeg).toString('base64') };
    }
    // Fewer pixels take nearly as much less room.
    const side = Math.max(image.get_width(), image.get_height());
    image = scaled(image, (0.9 * side) / Math.sqrt(excess));
  }
}

parentPort?.postMessage(
  workerData.map((picture: ModelImage) => {
    try {
      return smaller(picture);
    } catch {
      // The service may still read what we can't.
      return picture;
    }
  }),
);
