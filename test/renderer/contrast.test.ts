import { afterAll, beforeAll, expect, it } from 'vitest';
import { PALETTE_IDS } from '#shared/settings';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
  await gallery.open('palettes');
});
afterAll(() => gallery.close());

type Rgb = [number, number, number];

/** The colour that the browser paints when it lays these of a palette over one another. */
function paint(palette: string, theme: string, layers: string[]): Promise<Rgb> {
  const sample = `[data-palette="${palette}"][data-theme="${theme}"]`;
  return gallery.page.evaluate(`(() => {
    const probe = document.createElement('i');
    document.querySelector('${sample}').append(probe);
    const pixel = new OffscreenCanvas(1, 1).getContext('2d');
    for (const layer of ${JSON.stringify(layers)}) {
      probe.style.color = 'var(--ds-' + layer + ')';
      pixel.fillStyle = getComputedStyle(probe).color;
      pixel.fillRect(0, 0, 1, 1);
    }
    probe.remove();
    return [...pixel.getImageData(0, 0, 1, 1).data].slice(0, 3);
  })()`) as Promise<Rgb>;
}

function luminance(color: Rgb): number {
  const [red, green, blue] = color.map((value) => {
    const share = value / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  }) as Rgb;
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function contrast(one: Rgb, other: Rgb): number {
  const [dark, light] = [luminance(one), luminance(other)].sort((a, b) => a - b) as [
    number,
    number,
  ];
  return (light + 0.05) / (dark + 0.05);
}

const PAPERS = ['paper', 'paper-sunken', 'paper-raised', 'paper-floating', 'tint'];
const SIGNALS = ['success', 'warning', 'danger'];
const CODE = ['text', 'name', 'string', 'number', 'type', 'function', 'keyword', 'escape'].map(
  (kind) => `code-${kind}`,
);

/** Inks and the papers that they stand on, with the least contrast. */
const PAIRS: { on: string[]; inks: string[]; least: number }[] = [
  ...PAPERS.flatMap((paper) => [
    { on: [paper], inks: ['ink', 'ink-soft', 'ink-faint', 'accent', ...SIGNALS], least: 4.5 },
    { on: [paper, 'pressed'], inks: ['ink', 'ink-soft'], least: 4.5 },
    { on: [paper, 'accent-wash'], inks: ['ink', 'ink-soft'], least: 4.5 },
    { on: [paper, 'chosen'], inks: ['accent-glow', 'accent', 'ink-faint', ...SIGNALS], least: 3 },
  ]),
  ...SIGNALS.map((signal) => ({
    on: ['paper-floating', `${signal}-wash`],
    inks: [signal, 'ink'],
    least: 4.5,
  })),
  { on: ['paper-sunken'], inks: [...CODE, 'code-comment'], least: 4.5 },
  ...['added', 'deleted'].flatMap((change) => [
    { on: [`${change}-line`], inks: [...CODE, 'code-comment'], least: 4.5 },
    { on: [`${change}-word`], inks: [...CODE, 'ink-soft'], least: 4.5 },
  ]),
  { on: ['accent'], inks: ['accent-ink'], least: 4.5 },
];

it.each(PALETTE_IDS.flatMap((palette) => ['light', 'dark'].map((theme) => [palette, theme])))(
  'everything is readable in %s, %s',
  async (palette = '', theme = '') => {
    const faint: string[] = [];
    for (const { on, inks, least } of PAIRS) {
      const ground = await paint(palette, theme, on);
      for (const ink of inks) {
        const ratio = contrast(await paint(palette, theme, [...on, ink]), ground);
        if (ratio < least) faint.push(`${ink} on ${on.join(' + ')}: ${ratio.toFixed(2)}`);
      }
    }
    expect(faint).toEqual([]);
  },
);
