// How soon a letter stands in the search of a market with 500 plugins, and what it finds below it.
// The worst of the latter wait for the market: no list that was there before holds their answer.
import { openGallery } from '#test/gallery';

const { page, address, close } = await openGallery({
  source: 'test/bench/page-market.ts',
  fast: true,
  viewport: { width: 1440, height: 900 },
});
page.on('pageerror', (error) => console.error(error));
try {
  await page.goto(address);
  const { typing, standing } = (await page.evaluate('typeWords()')) as Record<string, number[]>;
  for (const [what, times = []] of Object.entries({ 'is typed': typing, 'is found': standing })) {
    const sorted = times.toSorted((left, right) => left - right);
    const at = (share: number) =>
      `${sorted[Math.floor((sorted.length - 1) * share)]?.toFixed(1)} ms`;
    console.log(
      `a letter ${what} among 500 plugins: ${at(0.5)}, 95 % within ${at(0.95)}, worst ${at(1)}`,
    );
  }
} finally {
  await close();
}
