import { createHash } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import type { Image, SKRSContext2D } from '@napi-rs/canvas';

/** The subject of a picture, or of a frame of a film. */
export interface Scene {
  prompt: string;
  /** Makes two pictures of the same prompt differ. */
  seed: string;
  width: number;
  height: number;
  /** Pictures that it goes by. */
  images?: readonly Image[];
  /** How far a film has come, from 0 to 1. */
  time?: number;
}

const FONT = '@fontsource-variable/hanken-grotesk/files/hanken-grotesk-latin-wght-normal.woff2';
const FAMILY = 'Hanken Grotesk';
const MAX_LINES = 6;
const HILLS = 4;
/** Between the points of their outlines. */
const STEP = 8;

let hasTypeface = false;

/** The drawing library, loaded with the first picture. */
export async function loadCanvas() {
  const canvas = await import('@napi-rs/canvas');
  if (!hasTypeface) {
    canvas.GlobalFonts.registerFromPath(fileURLToPath(import.meta.resolve(FONT)), FAMILY);
    hasTypeface = true;
  }
  return canvas;
}

function linesOf(context: SKRSContext2D, text: string, width: number): string[] {
  const lines = [''];
  for (const word of text.split(/\s+/)) {
    const last = lines.length - 1;
    const longer = `${lines[last]} ${word}`.trim();
    if (context.measureText(longer).width <= width || !lines[last]) lines[last] = longer;
    else lines.push(word);
  }
  if (lines.length <= MAX_LINES) return lines;
  return [...lines.slice(0, MAX_LINES - 1), `${lines[MAX_LINES - 1]} …`];
}

/** A landscape whose colours and hills follow from the prompt, which stands below it. */
export function drawScene(context: SKRSContext2D, scene: Scene): void {
  const { prompt, seed, width, height, images = [], time = 0 } = scene;
  // A player's controls cover the lower end of a film.
  const bottom = scene.time === undefined ? height * 0.95 : height * 0.75;
  const numbers = [...createHash('sha256').update(`${prompt}\n${seed}`).digest()];
  const number = (index: number) => (numbers[index] ?? 0) / 255;
  const hue = Math.round(number(0) * 360);

  const sky = context.createLinearGradient(0, 0, 0, height);
  sky.addColorStop(0, `hsl(${hue} 60% 32%)`);
  sky.addColorStop(0.7, `hsl(${(hue + 50) % 360} 75% 78%)`);
  context.fillStyle = sky;
  context.fillRect(0, 0, width, height);

  const sun = { x: width * (0.2 + 0.6 * number(1)), y: height * (0.2 + 0.2 * number(2)) };
  context.fillStyle = `hsl(${(hue + 40) % 360} 95% 88%)`;
  context.beginPath();
  context.arc(sun.x + width * 0.2 * time, sun.y, Math.min(width, height) * 0.08, 0, Math.PI * 2);
  context.fill();

  for (let hill = 0; hill < HILLS; hill += 1) {
    const base = height * (0.45 + hill * 0.1);
    context.fillStyle = `hsl(${(hue + 20) % 360} 35% ${48 - hill * 10}%)`;
    context.beginPath();
    context.moveTo(0, height);
    for (let x = 0; x < width + STEP; x += STEP) {
      const way = (x / width) * (2 + number(hill + 3) * 4) + number(hill + 8) * 7;
      context.lineTo(x, base + Math.sin(way + time * (hill + 1)) * height * 0.05);
    }
    context.lineTo(width, height);
    context.fill();
  }

  const margin = width * 0.05;
  const side = Math.min(width, height) * 0.2;
  for (const [index, image] of images.entries()) {
    const x = margin + index * (side + margin / 2);
    context.fillStyle = 'white';
    context.fillRect(x - 4, margin - 4, side + 8, side + 8);
    context.drawImage(image, x, margin, side, side);
  }

  const size = Math.round(Math.min(width, height) * 0.045);
  context.font = `600 ${size}px "${FAMILY}"`;
  context.fillStyle = 'white';
  const lines = linesOf(context, prompt, width - 2 * margin);
  for (const [index, line] of lines.entries()) {
    context.fillText(line, margin, bottom - (lines.length - 1 - index) * size * 1.3);
  }
}
