/*
 * Reads the desktop bridge from window once, as the module loads.
 */
import type { WexaDesktop } from '#shared/ipc';

declare global {
  interface Window {
    wexaDesktop: WexaDesktop;
  }
}

export const desktop = window.wexaDesktop;
export const { invoke: requests, event: pushes } = desktop.channels;
