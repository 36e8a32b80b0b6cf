/*
 * Decides from the query of the address what the page shows: a sheet of samples, the app's window
 * on a sample store, or the shelf to choose from. The shelf loads this same page in two frames,
 * one light and one dark, and puts its choices into their addresses. Each frame is a document of
 * its own, so store, theme and language do not mix. `Gallery` applies the settings first and marks
 * the page as ready afterwards.
 */
import { type ComponentType, useEffect, useLayoutEffect, useState } from 'react';
import { applyUiLanguage } from '#renderer/foundation';
import {
  installHeldEnterGuard,
  installLinkAddresses,
  installScrollMarker,
  SegmentedControl,
  SettingsMenuSelect,
} from '#renderer/kit';
import { SAMPLE_VIEWS, sampleState } from '#renderer/samples';
import { AppShell } from '#renderer/shell';
import { useAppStore } from '#renderer/store';
import { showFonts, showTheme } from '#renderer/theme';
import { supportedLocales } from '#shared/locales';
import { PALETTE_IDS } from '#shared/settings';
import { ACCOUNT_VIEWS, openAccountView } from './account.ts';
import { Basics } from './basics.tsx';
import { CodeSamples } from './code.tsx';
import { Controls } from './controls.tsx';
import { Lists } from './lists.tsx';
import { MarketSample } from './market.tsx';
import { Overlays } from './overlays.tsx';
import { Palettes } from './palettes.tsx';
import { Prose } from './prose.tsx';
import { Settings } from './settings.tsx';

/** The window itself, on a store that was filled by hand. */
function SampleWindow({ view }: { view: string }) {
  // The initializer of `useState` runs during the first render, before `AppShell` renders, so the
  // shell finds a filled store at once; an effect would come too late. Account views have no
  // sample state of their own and borrow that of `turn`.
  useState(() => useAppStore.setState(sampleState(ACCOUNT_VIEWS.includes(view) ? 'turn' : view)));
  useEffect(() => openAccountView(view), [view]);
  return <AppShell />;
}

const SHEETS: Record<string, ComponentType> = {
  basics: Basics,
  controls: Controls,
  code: CodeSamples,
  prose: Prose,
  lists: Lists,
  settings: Settings,
  market: MarketSample,
  overlays: Overlays,
  palettes: Palettes,
};
const WINDOWS = [...SAMPLE_VIEWS, ...ACCOUNT_VIEWS];
const VIEWS = [...WINDOWS, ...Object.keys(SHEETS)];

/** One view as it is, by the address; without a view, all of them to choose from. */
export function Gallery() {
  const address = new URLSearchParams(location.search);
  const view = address.get('view') ?? '';
  // Undefined for a name that is no sheet, although the `Record` type does not say so; hence the
  // check before it is rendered.
  const Sheet = SHEETS[view];

  // A layout effect runs before the browser paints, so the view does not first appear in other
  // colours or sizes.
  useLayoutEffect(() => {
    // Holds every query entry as a string, so the scale needs `Number`: `1.25` becomes 1.25, and
    // without an entry it is 1.
    const settings = Object.fromEntries(new URLSearchParams(location.search));
    showFonts({ fontScale: Number(settings.scale ?? 1) });
    applyUiLanguage(settings.language ?? 'en');
    // The spread comes second, so a theme in the address replaces `light`. What `showTheme`
    // returns is the effect's cleanup.
    return showTheme({ theme: 'light', ...settings }, [], () => {});
  }, []);
  useEffect(() => {
    // Set after the layout effect above, so whoever waits for this attribute finds fonts, language
    // and theme already requested.
    document.body.dataset.galleryReady = '';
    installHeldEnterGuard();
    installLinkAddresses();
    return installScrollMarker(document);
  }, []);

  if (Sheet) return <Sheet />;
  return WINDOWS.includes(view) ? <SampleWindow view={view} /> : <Shelf />;
}

const SIZES = ['1040x700', '1440x900', '1920x1200'];
const SCALES = ['0.85', '1', '1.25'];

const optionsOf = (values: readonly string[]) => values.map((value) => ({ value, label: value }));

/** Every view in both schemes, side by side, each a window of its own. */
function Shelf() {
  const [view, setView] = useState('turn');
  const [size, setSize] = useState('1440x900');
  const [palette, setPalette] = useState<string>('ember');
  const [scale, setScale] = useState('1');
  const [language, setLanguage] = useState<string>('en');
  // `1440x900` becomes 1440 and 900. The defaults satisfy the type, which cannot know that there
  // are two parts.
  const [width = 0, height = 0] = size.split('x').map(Number);
  return (
    <div className="shelf">
      <header>
        <SegmentedControl label="View" value={view} options={optionsOf(VIEWS)} onChange={setView} />
        <SegmentedControl label="Size" value={size} options={optionsOf(SIZES)} onChange={setSize} />
        <SegmentedControl
          label="Font scale"
          value={scale}
          options={optionsOf(SCALES)}
          onChange={setScale}
        />
        <SettingsMenuSelect
          label="Palette"
          value={palette}
          options={optionsOf(PALETTE_IDS)}
          onChange={setPalette}
        />
        <SettingsMenuSelect
          label="Language"
          value={language}
          options={supportedLocales.map(({ id, nativeName }) => ({ value: id, label: nativeName }))}
          onChange={setLanguage}
        />
      </header>
      {['light', 'dark'].map((theme) => {
        // These names are the query keys that `Gallery` reads, so rename them on both sides. A new
        // choice changes `src` and loads the frames again; the size is left out, so resizing does
        // not.
        const address = new URLSearchParams({ view, theme, palette, scale, language });
        return (
          <iframe key={theme} title={theme} src={`?${address}`} width={width} height={height} />
        );
      })}
    </div>
  );
}
