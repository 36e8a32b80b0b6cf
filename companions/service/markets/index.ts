import { type Route, ServiceError, sendJson } from '../http.ts';
import type { KeyGate } from '../key.ts';
import { diaryRoutes } from './diary.ts';
import { marketDataRoutes } from './market-data.ts';
import { openPluginMarket, type PluginMarket } from './plugins.ts';
import { registryRoutes } from './registry.ts';
import { repositoryRoutes } from './repositories.ts';
import { sourceRoutes } from './sources.ts';
import { tideRoutes } from './tides.ts';

export interface MarketOptions {
  keys: Pick<KeyGate, 'admits'>;
  diary: Parameters<typeof diaryRoutes>[0];
}

/**
 * Public places that the application looks for elsewhere. A development build asks here instead,
 * under "/hosts/" and the place's name.
 */
export const marketRoutes = ({ keys, diary }: MarketOptions): Route[] => [
  ...pluginRoutes(),
  ...registryRoutes,
  ...repositoryRoutes(),
  ...sourceRoutes,
  ...marketDataRoutes(keys),
  ...tideRoutes,
  ...diaryRoutes(diary),
];

function pluginRoutes(): Route[] {
  // Holds the promise, not the result, so that requests that arrive during the packing wait for
  // the same run instead of starting another.
  let market: Promise<PluginMarket> | undefined;
  const open = () => {
    market ??= openPluginMarket().catch((error) => {
      // A failed run is forgotten, so the next request tries again rather than getting the old
      // error.
      market = undefined;
      throw error;
    });
    return market;
  };
  // Three hosts share one market: the plain name and those with "-github" or "-mirror".
  const place = '/hosts/plugins(?:-github|-mirror)?\\.tessary\\.example';

  return [
    {
      method: 'GET',
      path: new RegExp(`^${place}/catalog\\.json$`),
      async handle({ response }) {
        sendJson(response, 200, (await open()).catalogue);
      },
    },
    {
      method: 'GET',
      path: new RegExp(`^${place}/packages/(?<name>[\\w.+-]+)$`),
      async handle({ response, params }) {
        // The name is a key of the map, not a path on the disk, so only packages that were
        // published can be fetched.
        const bytes = (await open()).packages.get(params.name ?? '');
        if (!bytes) throw new ServiceError(404, 'There is no such package.');
        response.writeHead(200, {
          'content-type': 'application/octet-stream',
          'content-length': bytes.length,
        });
        response.end(bytes);
      },
    },
  ];
}
