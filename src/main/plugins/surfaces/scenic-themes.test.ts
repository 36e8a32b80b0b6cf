/*
 * Checks the scenic theme pages with the actual contributions, settings, themes and assets; only
 * the loaded plugin is a fake. `setUp` gives that plugin two themes and one page with a card for
 * each, registers the themes and returns the object under test. A test then varies the permissions
 * or the second theme, `dawn`. As one bad card hides the page, spoiling `dawn` alone must empty
 * the list.
 */
import { expect, it } from 'vitest';
import { createContributions } from '#main/contributions';
import type { PluginPermission, PluginThemeContribution } from '#shared/plugins';
import { fakeLoadedPlugin } from '#test/loaded-plugin';
import { createPluginSettings } from '../api/settings/settings.ts';
import { createPluginThemes } from '../api/themes.ts';
import { createScenicThemes } from './scenic-themes.ts';
import { createThemeAssets } from './theme-assets.ts';

/**
 * These ends are the ones that a card requires of its theme; with a `max` of 30 the card is
 * refused.
 */
const blur = {
  name: '--zedar-backdrop-blur',
  type: 'length',
  unit: 'px',
  min: 0,
  max: 20,
} as const;
/**
 * The mark at the end shows which language was chosen: 'Sky!' can only come from the Chinese text.
 */
const text = (en: string) => ({ en, 'zh-CN': `${en}!` });

async function setUp(
  change: Partial<PluginThemeContribution> = {},
  granted: PluginPermission[] = ['ui.settings'],
) {
  // The theme says 'b.png' and the card './b.png', so the two match only once both are normalized.
  const theme = { path: 'a.css', assets: ['b.png'], variables: [{ ...blur, default: 4 }] };
  const card = { label: text('Dusk'), description: text('Late'), previewAsset: './b.png' };
  const { run } = fakeLoadedPlugin({
    granted: ['ui.theme', ...granted],
    contributes: {
      themes: [
        { ...theme, id: 'dusk' },
        { ...theme, id: 'dawn', ...change },
      ],
      scenicThemes: {
        id: 'sky',
        icon: 'palette',
        label: text('Sky'),
        description: text('Above'),
        themes: ['dusk', 'dawn'].map((themeId) => ({ ...card, themeId })),
      },
    },
    files: { 'a.css': 'a {}', 'b.png': 'picture' },
  });
  const contributions = createContributions();
  const settings = createPluginSettings();
  const assets = createThemeAssets(() => undefined);
  const themes = createPluginThemes({
    contributions,
    settings,
    assets,
    audit() {},
    setThemePreference: async () => {},
  });
  // Without this step no card would find its theme among the contributions, and the list would be
  // empty.
  await themes.registerThemes(run);
  const plugins = { listLoaded: () => [run], getLoaded: () => run };
  const getLocale = () => 'zh-CN';
  return createScenicThemes({ plugins, contributions, settings, themes, getLocale });
}

it('shows the themes of a plugin as pictures, with the blur that the user has set', async () => {
  const scenic = await setUp();
  const dusk = { pluginId: 'a.one', themeId: 'plugin:a.one:dusk' };
  await scenic.setScenicThemeBlur({ ...dusk, blur: 7 });
  const [destination] = await scenic.destinations();
  expect(destination).toMatchObject({ ref: 'a.one/sky', label: 'Sky!' });
  // Only `dusk` was set to 7. `dawn` still has its default of 4, so a value belongs to one theme,
  // not to the page.
  expect(destination?.themes).toMatchObject([
    { themeId: dusk.themeId, blur: 7, blurDefault: 4, previewUrl: 'plugin-asset://a.one/b.png' },
    { blur: 4 },
  ]);
  // Just above the range, just below it, and inside it but not whole.
  for (const wrong of [21, -1, 7.5]) {
    await expect(scenic.setScenicThemeBlur({ ...dusk, blur: wrong })).rejects.toThrow(
      'from 0 to 20',
    );
  }
  // The blur of 1 is valid, so the call gets past the range check and fails because no card names
  // `noon`.
  const other = { ...dusk, themeId: 'plugin:a.one:noon', blur: 1 };
  await expect(scenic.setScenicThemeBlur(other)).rejects.toThrow('not found');
});

it.each([
  ['a picture that its theme does not declare', { assets: [] }],
  ['a blur of another range', { variables: [{ ...blur, max: 30, default: 4 }] }],
])('shows none of them with %s', async (_, change) => {
  expect(await (await setUp(change)).destinations()).toEqual([]);
});

it('needs the permission for the settings', async () => {
  expect(await (await setUp({}, [])).destinations()).toEqual([]);
});
