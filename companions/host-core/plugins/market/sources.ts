import type { AppSettings } from '#shared/settings';

/** The catalogue of the market, and its copies elsewhere. */
const CATALOGUES = {
  official: 'https://plugins.tessary.example/catalog.json',
  github: 'https://plugins-github.tessary.example/catalog.json',
  mirror: 'https://plugins-mirror.tessary.example/catalog.json',
};

/** The catalogue of the user's choice. An empty address of their own is none. */
export function catalogueAddress({
  pluginMarketSource = 'official',
  pluginMarketCustomUrl = '',
}: AppSettings): string | undefined {
  if (pluginMarketSource !== 'custom') return CATALOGUES[pluginMarketSource];
  const address = pluginMarketCustomUrl.trim();
  return URL.canParse(address) ? address : undefined;
}

/**
 * The addresses of a package: beside the catalogue that names it, and then beside its copies. They
 * need no trust of their own, since the catalogue has the package's hash.
 */
export function packageAddresses(catalogue: string, url: string): string[] {
  if (!URL.canParse(url, catalogue)) return [];
  const known = Object.values(CATALOGUES);
  const isOwn = known.includes(catalogue) && !URL.canParse(url);
  const bases = isOwn ? [catalogue, ...known.filter((other) => other !== catalogue)] : [catalogue];
  return bases.map((base) => new URL(url, base).href);
}
