/*
 * Turns the themes of plugins into cleaned entries of the contributions. Manifest themes are read
 * from files when a plugin registers, and themes written by its code come through `themes.upsert`;
 * both pass `sanitizeThemeCss` and end in `enter`. `entered` remembers which ids each run has put
 * in, and updating, removing, listing and the limit all rely on it. Values of theme variables live
 * in the settings and are made into a separate CSS rule, so a change of values needs no new
 * cleaning of the sheet.
 */
import { join } from 'node:path';
import type { Contributions, PluginTheme } from '#main/contributions';
import { readProjectFile } from '#node/files';
import { messageOf, stableCode } from '#shared/errors';
import {
  CONTRIBUTION_KINDS,
  formatPluginThemeVariables,
  isExternalThemeAssetPath,
  isWindowBackgroundColor,
  normalizePluginThemeVariableValues,
  normalizeThemeAssetPath,
  type PluginThemeContribution,
  pluginThemeId,
  sanitizeThemeCss,
  THEME_CSS_MAX_BYTES,
  validatePluginThemeVariables,
} from '#shared/plugins';
import { THEME_IDS } from '#shared/settings';
import { record, stringOf, trimmed } from '#shared/values';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import type { ThemeAssets } from '../surfaces/theme-assets.ts';
import { apiError, invalid, notFound } from './api-error.ts';
import { shortText } from './arguments.ts';
import { type Audit, createSkipped } from './audit.ts';
import type { Handlers } from './handler.ts';
import type { PluginSettings } from './settings/settings.ts';
import { createSpacedWork } from './spaced-work.ts';

/** Plugins join paths as their system does, and in a sheet a backslash would swallow what follows. */
const WINDOWS_PATH = /\burl\(\s*["']?[a-z]:\\[^"')]*/gi;

/** Most themes of a plugin: each can be as long as a whole sheet. */
const MAX_THEMES = 64;

/**
 * One letter, then up to 63 more characters, so an id has 1 to 64 of them. No colon or slash can
 * get in.
 */
const THEME_LOCAL_ID_PATTERN = /^[a-zA-Z][a-zA-Z0-9_-]{0,63}$/;

export interface PluginThemesOptions {
  contributions: Contributions;
  assets: ThemeAssets;
  settings: Pick<PluginSettings, 'readThemeVariableValues' | 'changeThemeVariableValues'>;
  /** Chooses a theme in the place of the user. */
  setThemePreference(theme: string): Promise<void>;
  audit: Audit;
}

/** The themes of plugins: those of their manifests, and those that their code makes. */
export interface PluginThemes {
  handlers: Handlers<'themes'> & Pick<Handlers, 'app.setTheme'>;
  /** Enters the themes of a plugin's manifest. One that can't be taken is left out. */
  registerThemes(run: LoadedPlugin): Promise<void>;
  /** Gives variables of a declared theme other values, by the theme's full id or its own. */
  setVariables(run: LoadedPlugin, themeId: string, values: unknown): Promise<void>;
}

const declared = (run: LoadedPlugin): PluginThemeContribution[] =>
  run.manifest.contributes?.themes ?? [];

/** The colours behind the page that the plugin may set. */
function resolveWindowBackground({
  manifest,
  permissions,
}: LoadedPlugin): PluginTheme['windowBackground'] {
  // A missing permission costs only the colours and is passed over silently here, since
  // `registerThemes` logs it once for the whole plugin.
  if (!permissions.has(CONTRIBUTION_KINDS.windowAppearance.permission)) return undefined;
  const colors = manifest.contributes?.windowAppearance?.backgroundColor ?? {};
  const isColor = ([, color]: [string, unknown]) => isWindowBackgroundColor(color);
  // Colours are judged one by one, so a bad one doesn't take the good ones with it. When none is
  // left, the answer is undefined and the theme gets no `windowBackground` at all.
  const valid = Object.entries(colors).filter(isColor);
  return valid.length > 0 ? Object.fromEntries(valid) : undefined;
}

export function createPluginThemes(options: PluginThemesOptions): PluginThemes {
  const { contributions, assets, settings, audit } = options;
  const skipped = createSkipped(audit, 'themes');
  /** The full ids of what each run has entered itself: another entry may stand in for its theme. */
  const entered = new WeakMap<LoadedPlugin, Set<string>>();
  // A long sheet takes 100 ms to clean.
  const inOrder = createSpacedWork((tookMs) => 9 * tookMs);

  // A run that has entered nothing gets a new set that is not yet stored, so `enter` has to write
  // the set back after adding to it.
  const ownIds = (run: LoadedPlugin) => entered.get(run) ?? new Set<string>();
  const ownTheme = (run: LoadedPlugin, id: string) =>
    ownIds(run).has(id) ? contributions.find('themes', id) : undefined;

  function enter(run: LoadedPlugin, theme: PluginTheme): void {
    // Callers come here after awaiting files or settings, and the plugin may have ended meanwhile.
    // Throwing before both writes keeps an ended run from leaving an entry behind.
    run.ended.throwIfAborted();
    entered.set(run, ownIds(run).add(theme.id));
    contributions.add('themes', run, theme);
  }

  /** The rule with the values that were set, or with the defaults once one of them does not fit. */
  async function themeVariablesCss(
    run: LoadedPlugin,
    { id, variables = [] }: PluginThemeContribution,
  ) {
    // Without declared variables there is no rule, and the settings are not read.
    if (variables.length === 0) return undefined;
    const fullId = pluginThemeId(run.id, id);
    const stored = await settings.readThemeVariableValues(run, fullId);
    const checked = normalizePluginThemeVariableValues(variables, stored);
    return formatPluginThemeVariables(fullId, variables, checked.ok ? checked.values : {});
  }

  /** Fails with the code and the words that say why the theme is left out. */
  async function read(run: LoadedPlugin, theme: PluginThemeContribution): Promise<PluginTheme> {
    const id = pluginThemeId(run.id, theme.id);
    // The bound is the sheet limit plus 3 bytes for a UTF-8 byte order mark plus 1, so a sheet of
    // exactly the limit fits even with a mark. Whatever makes the read fail is told as NOT_FOUND
    // with the manifest's path, not the full one.
    const sheet = await readProjectFile(
      run.path,
      join(run.path, theme.path),
      THEME_CSS_MAX_BYTES + Buffer.byteLength('\uFEFF') + 1,
    ).catch(() => {
      throw apiError('NOT_FOUND', theme.path);
    });
    const files = await assets.resolveThemeAssets(run, theme.id, theme.assets ?? []);
    // Assets that can't be used are logged but don't stop the theme.
    if (files.dropped > 0) {
      const message = `${files.dropped} declared asset(s) ignored`;
      skipped(run, 'INVALID_ASSET', { themeId: theme.id, message });
    }
    const clean = sanitizeThemeCss(sheet.bytes.toString('utf8'), files);
    if (!clean.ok) throw apiError('INVALID_CSS', clean.error);
    // With two themes of one id in a manifest, the first stays and the second fails here. The
    // check stands before `files.accept()`, so files are accepted only for a sheet that is clean
    // and whose id is not taken by this run.
    if (ownTheme(run, id)) throw apiError('DUPLICATE', id);
    files.accept();
    const rule = await themeVariablesCss(run, theme);
    const windowBackground = resolveWindowBackground(run);
    return {
      id,
      pluginId: run.id,
      label: trimmed(theme.label) ?? theme.id,
      base: theme.base === 'light' ? 'light' : 'dark',
      css: clean.css,
      ...(rule && { variablesCss: rule }),
      ...(windowBackground && { windowBackground }),
    };
  }

  /** Cleans a sheet that the plugin's code has written. It can show files by their full paths. */
  async function cleanCss(run: LoadedPlugin, written: string): Promise<string> {
    // Each run of backslashes inside such a path becomes one slash: `url("C:\pics\a.png")` turns
    // into `url("C:/pics/a.png")`. This must happen before cleaning, which would otherwise see the
    // backslashes as CSS escapes.
    const css = written.replace(WINDOWS_PATH, (path) => path.replace(/\\+/g, '/'));
    const wanted = new Set<string>();
    const collect = (target: string) => {
      const reference = normalizeThemeAssetPath(target);
      if (!isExternalThemeAssetPath(reference)) return undefined;
      wanted.add(reference);
      return target;
    };
    // The first pass finds out which external paths the sheet uses, because `assets.allow` has to
    // be awaited before a resolver exists. The second pass cleans the same text again with that
    // resolver. When the sheet names no external path, the first result is already final.
    const first = sanitizeThemeCss(css, { resolve: collect });
    if (!first.ok) throw invalid(first.error);
    if (wanted.size === 0) return first.css;
    const clean = sanitizeThemeCss(css, { resolve: await assets.allow(run, wanted) });
    if (!clean.ok) throw invalid(clean.error);
    return clean.css;
  }

  async function setVariables(run: LoadedPlugin, given: string, values: unknown): Promise<void> {
    // Takes off the prefix that `pluginThemeId` puts before an id, so the full id and the plugin's
    // own one lead to the same declared theme.
    const themeId = given.replace(pluginThemeId(run.id, ''), '');
    const theme = declared(run).find(({ id }) => id === themeId);
    if (!theme) throw notFound(`theme not found: ${given}`);
    if (!theme.variables?.length) throw invalid('theme declares no runtime variables');
    const checked = validatePluginThemeVariables(theme.variables, values);
    if (!checked.ok) throw invalid(checked.error);
    const id = pluginThemeId(run.id, themeId);
    // The values are stored first, and the rule is then built from what the settings give back.
    // The order matters: built earlier, the rule would still show the old values.
    await settings.changeThemeVariableValues(run, id, checked.values);
    const rule = await themeVariablesCss(run, theme);
    // A declared theme may not be shown, for instance after its sheet was refused or it was
    // removed. Then the values are only stored, and `read` picks them up when the theme is next
    // registered.
    const shown = ownTheme(run, id);
    if (shown && rule) enter(run, { ...shown, variablesCss: rule });
    audit({ pluginId: run.id, api: 'themes.setVariables', ok: true, themeId });
  }

  return {
    setVariables: (run, themeId, values) => inOrder(run, () => setVariables(run, themeId, values)),

    async registerThemes(run) {
      const themes = declared(run);
      if (themes.length === 0) return;
      // Without the themes permission nothing enters, and one log entry tells how many were left
      // out. A missing permission for the window's appearance is milder: it is logged, and the
      // themes still enter without those colours.
      if (!run.permissions.has(CONTRIBUTION_KINDS.themes.permission)) {
        return skipped(run, 'PERMISSION_DENIED', { count: themes.length });
      }
      const { permission } = CONTRIBUTION_KINDS.windowAppearance;
      if (run.manifest.contributes?.windowAppearance && !run.permissions.has(permission)) {
        const message = `contributes.windowAppearance requires ${permission}`;
        skipped(run, 'PERMISSION_DENIED', { message });
      }
      let count = 0;
      for (const theme of themes) {
        try {
          enter(run, await read(run, theme));
          count += 1;
        } catch (error) {
          // When the plugin has ended, the failure says nothing about the theme, so it is thrown
          // on and stops the loop. Any other failure costs this one theme, and the next is tried.
          run.ended.throwIfAborted();
          const message = messageOf(error);
          skipped(run, stableCode(error) ?? 'READ_FAILED', { themeId: theme.id, message });
        }
      }
      if (count > 0) audit({ pluginId: run.id, api: 'plugin.themes.register', ok: true, count });
    },

    handlers: {
      async 'app.setTheme'({ audit: log }, given) {
        const theme = trimmed(given) ?? '';
        // Knows the built-in ids and the themes of all plugins, not only those of the caller.
        const isKnown = THEME_IDS.some((id) => id === theme) || contributions.find('themes', theme);
        if (!isKnown) throw invalid(`unknown theme id: ${theme || '(empty)'}`);
        await options.setThemePreference(theme);
        log({ ok: true, theme });
      },

      'themes.upsert': ({ run, audit: log }, given) =>
        inOrder(run, async () => {
          const { id: givenId, label, base, css } = record(given) ?? {};
          const themeId = trimmed(givenId) ?? '';
          if (!THEME_LOCAL_ID_PATTERN.test(themeId)) {
            throw invalid(`theme id must match [a-zA-Z][a-zA-Z0-9_-]{0,63}: ${themeId}`);
          }
          const id = pluginThemeId(run.id, themeId);
          // Replacing a theme needs no free place: with 64 ids entered, a 65th is refused but an
          // update of one of the 64 passes. Manifest themes count too, because they go through the
          // same `enter`.
          const before = ownTheme(run, id);
          if (!before && ownIds(run).size >= MAX_THEMES) {
            throw apiError('LIMIT_EXCEEDED', `a plugin may have at most ${MAX_THEMES} themes`);
          }
          // Cleaning comes before `enter`, so a sheet that is refused leaves the earlier theme in
          // place. A `css` that is no string is treated as an empty sheet.
          const clean = await cleanCss(run, typeof css === 'string' ? css : '');
          enter(run, {
            id,
            pluginId: run.id,
            label: trimmed(shortText(label)) ?? themeId,
            base: base === 'light' ? 'light' : 'dark',
            css: clean,
            ...(before?.windowBackground && { windowBackground: before.windowBackground }),
          });
          log({ ok: true, themeId });
        }),

      'themes.remove': ({ run, audit: log }, given) =>
        inOrder(run, async () => {
          const name = trimmed(given) ?? '';
          // A name that starts with "plugin:" is taken as a full id. Another plugin's full id
          // finds nothing in this run's set and ends in the same error as an unknown one.
          const id = name.startsWith('plugin:') ? name : pluginThemeId(run.id, name);
          if (!ownTheme(run, id)) throw notFound(`theme not found: ${name}`);
          // The id has to leave the set as well as the contributions, or it would go on taking one
          // of the places that `themes.upsert` counts.
          ownIds(run).delete(id);
          contributions.remove('themes', id);
          log({ ok: true, themeId: id.slice(pluginThemeId(run.id, '').length) });
        }),

      'themes.list': ({ run }) =>
        [...ownIds(run)].sort().flatMap((id) => {
          // An id whose entry is gone from the contributions gives an empty array, which `flatMap`
          // drops from the list.
          const theme = contributions.find('themes', id);
          const themeId = id.slice(pluginThemeId(run.id, '').length);
          return theme ? { id, themeId, label: theme.label, base: theme.base } : [];
        }),

      'themes.setVariables': ({ run }, themeId, values) =>
        inOrder(run, () => setVariables(run, stringOf(themeId), values)),
    },
  };
}
