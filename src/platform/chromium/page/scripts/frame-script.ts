import type { makeAppLike } from './app-like-page.ts';
import type { askAboutKey, KeyQuestion } from './ask-about-key.ts';
import type { createBrowserKeys } from './browser-keys.ts';
import type { PageWindow } from './dom.ts';
import type { keepListeners } from './keep-listeners.ts';
import type { PageMessage } from './messages.ts';
import type { tellPresses } from './presses.ts';

export interface FrameScriptOptions extends KeyQuestion {
  platform: string;
  codesBySign: Record<string, string>;
  /** The binding that carries messages to the main process, each by itself. */
  frameBinding: string;
}

export interface FrameScriptTools {
  askAboutKey: typeof askAboutKey;
  createBrowserKeys: typeof createBrowserKeys;
  keepListeners: typeof keepListeners;
  makeAppLike: typeof makeAppLike;
  tellPresses: typeof tellPresses;
}

/**
 * Runs in the frames within a page, out of reach of their own scripts: for its user they are one page.
 * Runs in pages as source text.
 */
export function frameScript(
  window: PageWindow & Record<string, unknown>,
  options: FrameScriptOptions,
  tools: FrameScriptTools,
): void {
  if (window.top === window) return;
  tools.keepListeners(window);
  const binding = window[options.frameBinding] as (text: string) => void;
  const post = (message: PageMessage) => binding(JSON.stringify(message));
  tools.tellPresses(window, post);
  tools.makeAppLike(
    window,
    { canBeClosed: false, codesBySign: options.codesBySign },
    tools.createBrowserKeys(options.platform),
    post,
    (press) => tools.askAboutKey(window, options, press),
  );
}
