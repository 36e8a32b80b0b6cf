import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Appearance, OpenWorkspace } from '#main/core';
import { pathIsWithin } from '#node/files';
import { APP_VERSION } from '#shared/app';
import { loggableUrl, parseAllowedExternalUrl } from '#shared/network';
import { resolvePluginLocalizedString } from '#shared/plugins';
import { record, trimmed } from '#shared/values';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import { apiError, invalid, notAvailable, notFound } from './api-error.ts';
import type { Handler, Handlers } from './handler.ts';
import { createRunRate } from './rate.ts';

/** The plugin's own window, as it is to be shown. */
export interface PluginPanelOpenRequest {
  title: string;
  /** The file of the panel's page, below the plugin's folder. */
  htmlPath: string;
}

export interface ApplicationHandlerOptions {
  getLocale(): string;
  getAppearance(): Appearance;
  /** The folder that the window works in; null where the plugin is not active. */
  getWorkspace(pluginId: string): OpenWorkspace | null;
  /** Opens an address that is allowed, in the user's own programs. */
  openExternal(url: string): Promise<void>;
  /** The windows of plugins. */
  panels: {
    open(run: LoadedPlugin, request: PluginPanelOpenRequest): Promise<void>;
    close(pluginId: string): Promise<void>;
  };
}

export type ApplicationHandlers = Handlers<'workspace' | 'shell' | 'audio'> &
  Pick<
    Handlers,
    'app.getVersion' | 'app.getLocale' | 'app.getAppearance' | 'ui.openPanel' | 'ui.closePanel'
  >;

/** More at once can only be a loop. */
const MAX_PAGES = 5;
const PAGES_WINDOW_MS = 10_000;

/** Refuses a window whose page is missing, or lies outside the plugin's folder. */
export function panelOf(
  { manifest, path }: LoadedPlugin,
  wanted: unknown,
  locale: string,
): PluginPanelOpenRequest {
  const { panel, title } = manifest.ui ?? {};
  if (!panel) throw notFound('plugin does not declare ui.panel');
  const htmlPath = join(path, panel);
  if (htmlPath === path || !pathIsWithin(path, htmlPath)) {
    throw apiError('INVALID_PARAMS', `panel html must stay inside the plugin: ${panel}`);
  }
  if (!existsSync(htmlPath)) throw notFound(`panel html missing: ${panel}`);
  const ownTitle = resolvePluginLocalizedString(title, locale, manifest.name);
  return { title: trimmed(record(wanted)?.title) ?? ownTitle, htmlPath };
}

/** Refuses all that needs a sound device: none can be reached yet. */
const refuseAudio =
  (name: keyof Handlers<'audio'>): Handler =>
  ({ audit }) => {
    audit({ ok: false, errorCode: 'UNSUPPORTED' });
    throw notAvailable(name);
  };

/** Calls about the application and its window, and those that open something beside it. */
export function createApplicationHandlers(options: ApplicationHandlerOptions): ApplicationHandlers {
  const { getLocale, panels } = options;
  const mayOpenPage = createRunRate(MAX_PAGES, PAGES_WINDOW_MS);

  return {
    'app.getVersion': () => APP_VERSION,
    'app.getLocale': () => getLocale(),
    'app.getAppearance': () => options.getAppearance(),
    'workspace.get': ({ run }) => options.getWorkspace(run.id),

    async 'ui.openPanel'({ run, audit }, given) {
      const request = panelOf(run, given, getLocale());
      await panels.open(run, request);
      audit({ ok: true });
    },
    // The page that asks for it would not hear the answer.
    'ui.closePanel': ({ run }) => void panels.close(run.id),

    async 'shell.openExternal'({ run, audit }, given) {
      const url = parseAllowedExternalUrl(given);
      if (!url) throw invalid('only http(s)/mailto URLs allowed');
      if (!mayOpenPage(run)) throw apiError('LIMIT_EXCEEDED', 'too many pages at once');
      await options.openExternal(url);
      audit({ ok: true, url: loggableUrl(url) });
    },

    'audio.getInputDevices': refuseAudio('audio.getInputDevices'),
    'audio.openInput': refuseAudio('audio.openInput'),
    'audio.closeInput': refuseAudio('audio.closeInput'),
    'audio.getCaptureState': refuseAudio('audio.getCaptureState'),
    'audio.onInputFrame': refuseAudio('audio.onInputFrame'),
    'audio.offInputFrame': refuseAudio('audio.offInputFrame'),
    'audio.openOutput': refuseAudio('audio.openOutput'),
    'audio.writeOutput': refuseAudio('audio.writeOutput'),
    'audio.stopOutput': refuseAudio('audio.stopOutput'),
    'audio.closeOutput': refuseAudio('audio.closeOutput'),
  };
}
