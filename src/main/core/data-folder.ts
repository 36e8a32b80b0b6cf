import { join, resolve } from 'node:path';

/** Everything that the application keeps for its user, apart from what the shell keeps. */
const INSTALLATION_DATA_DIR_NAME = '.wexa-desktop';
const DEVELOPMENT_DATA_DIR_NAME = '.wexa-desktop-dev';

export interface DataDirOptions {
  /** `WEXA_DESKTOP_DATA_DIR`; a blank one counts as none. */
  override: string | undefined;
  development: boolean;
  home: string;
}

/** The data folder, absolute. A relative override counts from the working folder. */
export function resolveDataDir({ override, development, home }: DataDirOptions): string {
  const named = override?.trim();
  return resolve(
    named || join(home, development ? DEVELOPMENT_DATA_DIR_NAME : INSTALLATION_DATA_DIR_NAME),
  );
}
