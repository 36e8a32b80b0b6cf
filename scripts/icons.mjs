// Draws the application's icons from its logo into resources/icons. Run it when the logo changes.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import puppeteer from 'puppeteer-core';
import { ensureBrowser, ensurePackages } from './prepare.mjs';
import { projectRoot } from './runtime.mjs';

await ensurePackages();
const folder = join(projectRoot, 'resources/icons');
const logo = readFileSync(join(projectRoot, 'src/renderer/kit/pictures/logo.svg'), 'utf8');

/** The bird in other colours than those of the page's themes. */
const bird = (colors) =>
  logo.replace(
    'class="light"',
    `style="${Object.entries(colors)
      .map(([name, color]) => `--${name}:${color}`)
      .join(';')}"`,
  );

const onPaper = bird({
  body: '#c8623a',
  deep: '#a54a27',
  ink: '#33271f',
  nib: '#33271f',
  page: '#fffdf7',
});
/** Beside the clock it stands on light bars and on dark ones. */
const onAnyBar = bird({
  body: '#d97249',
  deep: '#b0552f',
  ink: '#2a1d15',
  nib: '#9a7b66',
  page: '#fffdf7',
});
/** The white parts become holes: macOS colours the rest by itself. */
const silhouette = bird({
  body: '#000',
  deep: '#000',
  ink: '#fff',
  nib: '#000',
  page: '#fff',
});

/** The bird on a sheet of warm paper, with this much room around the sheet. */
function sheet(margin) {
  const side = 1024 - 2 * margin;
  const size = side * 0.72;
  const start = (1024 - size) / 2;
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1024 1024">
    <defs>
      <linearGradient id="paper" x2="0" y2="1">
        <stop stop-color="#fffcf5"/><stop offset="1" stop-color="#f0e3d0"/>
      </linearGradient>
    </defs>
    <rect x="${margin}" y="${margin}" width="${side}" height="${side}" rx="${side * 0.225}"
      fill="url(#paper)"/>
    <rect x="${margin + 3}" y="${margin + 3}" width="${side - 6}" height="${side - 6}"
      rx="${side * 0.222}" fill="none" stroke="#a54a27" stroke-opacity=".18" stroke-width="6"/>
    ${onPaper.replace('<svg', `<svg x="${start}" y="${start}" width="${size}" height="${size}"`)}
  </svg>`;
}

const browser = await puppeteer.launch({
  executablePath: await ensureBrowser(),
  args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
});
const page = await browser.newPage();

/** The picture as a PNG file of that size. */
async function draw(svg, size, { template = false } = {}) {
  const address = await page.evaluate(
    async (source, side, isTemplate) => {
      const image = new Image();
      image.src = `data:image/svg+xml,${encodeURIComponent(source)}`;
      await image.decode();
      const canvas = document.createElement('canvas');
      canvas.width = canvas.height = side;
      const context = canvas.getContext('2d');
      context.drawImage(image, 0, 0, side, side);
      if (isTemplate) {
        const pixels = context.getImageData(0, 0, side, side);
        for (let at = 0; at < pixels.data.length; at += 4) {
          pixels.data[at + 3] *= 1 - pixels.data[at] / 255;
          pixels.data.fill(0, at, at + 3);
        }
        context.putImageData(pixels, 0, 0);
      }
      return canvas.toDataURL();
    },
    svg,
    size,
    template,
  );
  return Buffer.from(address.split(',')[1], 'base64');
}

/** Several PNG files as one icon of Windows. */
function ico(pictures) {
  const header = Buffer.alloc(6 + 16 * pictures.length);
  header.writeUInt16LE(1, 2);
  header.writeUInt16LE(pictures.length, 4);
  let offset = header.length;
  for (const [index, { size, png }] of pictures.entries()) {
    const entry = 6 + 16 * index;
    header.writeUInt8(size % 256, entry);
    header.writeUInt8(size % 256, entry + 1);
    header.writeUInt16LE(1, entry + 4);
    header.writeUInt16LE(32, entry + 6);
    header.writeUInt32LE(png.length, entry + 8);
    header.writeUInt32LE(offset, entry + 12);
    offset += png.length;
  }
  return Buffer.concat([header, ...pictures.map(({ png }) => png)]);
}

mkdirSync(folder, { recursive: true });
const save = (name, bytes) => writeFileSync(join(folder, name), bytes);
save('icon_1024.png', await draw(sheet(100), 1024));
save('icon.png', await draw(sheet(32), 256));
save('tray-icon.png', await draw(onAnyBar, 64));
save('tray-icon-mac.png', await draw(silhouette, 36, { template: true }));
const pictures = [];
for (const size of [16, 24, 32, 48, 64, 128, 256]) {
  // A sheet around a small bird would leave no bird.
  pictures.push({ size, png: await draw(size < 32 ? onPaper : sheet(32), size) });
}
save('app-icon.ico', ico(pictures));
await browser.close();
