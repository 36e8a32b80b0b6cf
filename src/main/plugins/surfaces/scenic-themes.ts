/*
 * Turns the scenic theme cards in plugins' manifests into pages for the settings, and stores the
 * blur that the user picks for one of them. Reading and writing begin with the same permission
 * check. Reading then holds each card against the theme in the manifest and against the registered
 * contributions, and takes the present blur from the plugin's settings. Nothing is kept here
 * between calls, so a change of locale, permissions or loaded plugins shows at the next request.
 */
import type { Contributions } from '#main/contributions';
import type { ScenicThemeDestination } from '#shared/ipc';
import {
  CONTRIBUTION_KINDS,
  normalizeThemeAssetPath,
  pluginThemeId,
  resolvePluginLocalizedString,
  type ScenicText,
  type ScenicThemeCardContribution,
  type ScenicThemesContribution,
} from '#shared/plugins';
import { denied, invalid, notFound } from '../api/api-error.ts';
import type { PluginSettings } from '../api/settings/settings.ts';
import type { PluginThemes } from '../api/themes.ts';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import type { PluginRuntime } from '../process/runtime.ts';
import { themeAssetUrl } from './theme-assets.ts';

/** How far the picture of a theme is blurred. Every scenic theme declares this variable. */
const BLUR = '--zedar-backdrop-blur';
/**
 * Serves twice: as the largest blur that is accepted, and as the `max` that a theme's variable
 * must declare. Changing it hides the pages of plugins that still declare the old one.
 */
const MAX_BLUR = 20;

/**
 * Refuses fractions, NaN and numbers in strings, since `Number.isInteger` is false for them.
 * Manifest defaults, stored values and new values all pass through here.
 */
const isBlur = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 0 && Number(value) <= MAX_BLUR;

export interface ScenicThemesOptions {
  plugins: Pick<PluginRuntime, 'getLoaded' | 'listLoaded'>;
  contributions: Pick<Contributions, 'find'>;
  settings: Pick<PluginSettings, 'readThemeVariableValues'>;
  themes: Pick<PluginThemes, 'setVariables'>;
  getLocale(): string;
}

/** The themes that the settings show as pictures, a page for each plugin that has some. */
export interface ScenicThemes {
  /** By the names of the plugins. One card that does not work hides the whole page. */
  destinations(): Promise<ScenicThemeDestination[]>;
  /**
   * `themeId` is the full id, such as 'plugin:a.one:dusk', not the short one in the manifest.
   * Rejects for a blur out of range, a plugin without usable scenic themes, or a theme without a
   * card.
   */
  setScenicThemeBlur(change: { pluginId: string; themeId: string; blur: number }): Promise<void>;
}

/**
 * A page needs the permission for scenic themes and the one for themes, because its cards only
 * point at themes of the same plugin.
 */
function scenicOf({ manifest, permissions }: LoadedPlugin): ScenicThemesContribution | undefined {
  const { scenicThemes, themes } = CONTRIBUTION_KINDS;
  const isAllowed = permissions.has(scenicThemes.permission) && permissions.has(themes.permission);
  return isAllowed ? manifest.contributes?.scenicThemes : undefined;
}

/** The blur that a theme begins with; nothing when the card can't be shown or set. */
function defaultBlur(run: LoadedPlugin, card: ScenicThemeCardContribution): number | undefined {
  // Cards and themes are matched by the manifest's short ids; the prefixed id is only for
  // registered themes.
  const theme = run.manifest.contributes?.themes?.find(({ id }) => id === card.themeId);
  const preview = normalizeThemeAssetPath(card.previewAsset);
  const assets = theme?.assets?.map(normalizeThemeAssetPath) ?? [];
  const blur = theme?.variables?.find(({ name }) => name === BLUR);
  const isWhole =
    preview !== '' &&
    assets.includes(preview) &&
    blur?.type === 'length' &&
    blur.min === 0 &&
    blur.max === MAX_BLUR;
  // A default of 0 is valid, so callers must compare the result with undefined and not test
  // whether it is truthy.
  return isWhole && isBlur(blur.default) ? blur.default : undefined;
}

export function createScenicThemes(options: ScenicThemesOptions): ScenicThemes {
  const { plugins, contributions, settings, themes } = options;

  async function destinationOf(run: LoadedPlugin): Promise<ScenicThemeDestination | undefined> {
    const scenic = scenicOf(run);
    if (!scenic) return undefined;
    const locale = options.getLocale();
    const textOf = (text: ScenicText, fallback = '') =>
      resolvePluginLocalizedString(text, locale, fallback);

    const cards: ScenicThemeDestination['themes'] = [];
    for (const card of scenic.themes) {
      const themeId = pluginThemeId(run.id, card.themeId);
      const blurDefault = defaultBlur(run, card);
      // A theme in the manifest may not be registered. The owner is compared as well, so a card
      // can't show a theme that another plugin contributed.
      const isThere = contributions.find('themes', themeId)?.pluginId === run.id;
      // Leaves the whole page out, not just this card, even when earlier cards were fine.
      if (!isThere || blurDefault === undefined) return undefined;
      // A stored value that is no valid blur is passed over below in favour of the default: a
      // stored 25 with a default of 4 shows as 4.
      const { [BLUR]: blur } = await settings.readThemeVariableValues(run, themeId);
      cards.push({
        themeId,
        label: textOf(card.label, card.themeId),
        description: textOf(card.description),
        previewUrl: themeAssetUrl(run.id, card.previewAsset),
        blur: isBlur(blur) ? blur : blurDefault,
        blurDefault,
      });
    }
    return {
      pluginId: run.id,
      destinationId: scenic.id,
      ref: `${run.id}/${scenic.id}`,
      label: textOf(scenic.label, scenic.id),
      description: textOf(scenic.description),
      pluginName: run.manifest.name,
      icon: 'palette',
      keywords: (scenic.keywords ?? []).map((keyword) => textOf(keyword)),
      themes: cards,
    };
  }

  return {
    async destinations() {
      const found = await Promise.all(plugins.listLoaded().map(destinationOf));
      return found
        .filter((destination) => destination !== undefined)
        .sort(
          (one, other) =>
            one.pluginName.localeCompare(other.pluginName) ||
            one.destinationId.localeCompare(other.destinationId),
        );
    },

    async setScenicThemeBlur({ pluginId, themeId, blur }) {
      if (!isBlur(blur)) {
        throw invalid(`blur must be an integer from 0 to ${MAX_BLUR}`);
      }
      const run = plugins.getLoaded(pluginId);
      const scenic = run && scenicOf(run);
      // An unloaded plugin, a missing permission and a manifest without scenic themes all end in
      // this same refusal.
      if (!scenic) throw denied('scenic theme controls unavailable');
      // Only themes that have a card can be set here, even if the plugin has others with a blur
      // variable.
      if (!scenic.themes.some((card) => pluginThemeId(pluginId, card.themeId) === themeId)) {
        throw notFound('scenic theme not found');
      }
      await themes.setVariables(run, themeId, { [BLUR]: blur });
    },
  };
}
