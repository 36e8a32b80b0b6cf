/*
 * Types the step that lays a runnable folder, answering its starters' names.
 */
import type { Manifest } from './application.mjs';

export function layLinux(options: {
  programs: string;
  folder: string;
  system: string;
  manifest: Manifest;
}): Promise<string[]>;
