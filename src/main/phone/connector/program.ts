import { existsSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import type { ConnectorProgram } from './transport.ts';

/** The systems that the connector is shipped for. */
const SHIPPED = new Set(['win32-x64', 'darwin-arm64', 'darwin-x64']);

export interface ConnectorPlaces {
  /** Names the connector of a start from the sources, as a JSON list: a script and its arguments. */
  development: string | undefined;
  resourcesPath: string;
  system?: string;
}

/** The program that reaches the phone. Nothing on systems without one, and where it is missing. */
export function findConnector({
  development,
  resourcesPath,
  system = `${process.platform}-${process.arch}`,
}: ConnectorPlaces): ConnectorProgram | undefined {
  if (development) return { command: process.execPath, args: JSON.parse(development) };
  if (!SHIPPED.has(system)) return undefined;
  const name = system.startsWith('win32') ? 'wexa-phone-connector.exe' : 'wexa-phone-connector';
  const command = join(resourcesPath, 'bin', name);
  return existsSync(command) ? { command, args: [] } : undefined;
}
