/*
 * Draws a search field over a list of plugins, opens the panel of the chosen one and then
 * dismisses the launcher. The plugins come from the API, are ranked by query, launch history and
 * romanized names, and are cut to a short list. Keys and pointer move one shared selection while
 * the focus stays in the field. As the component outlives a single use, a reset on each appearance
 * clears its state and reads plugins and history again. Failures of reading and of opening share
 * one error text.
 */
import './plugin-launcher.css';
import { ArrowRight, Plug, Search } from 'lucide-react';
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { shortcutLabel } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { joinClassNames, scaledIcon } from '#renderer/kit';
import { nameGlyph } from '#renderer/market';
import { useAppStore } from '#renderer/store';
import { messageOf } from '#shared/errors';
import type { PluginRecord } from '#shared/ipc';
import { pluginName } from '#shared/plugins';
import {
  type Romanize,
  rankLaunchablePlugins,
  readLaunchHistory,
  recordPluginLaunch,
} from './plugin-search.ts';

const ArrowIcon = scaledIcon(ArrowRight);
const PlugIcon = scaledIcon(Plug);
const SearchIcon = scaledIcon(Search);

const MAX_SHOWN = 7;
const LIST_ID = 'plugin-launcher-results';
/**
 * The field's aria-activedescendant and the scrolling in select both find a row by this id, so
 * they must build it the same way.
 */
const optionId = (id: string) => `plugin-launcher-option-${id}`;
/**
 * Used until the tables are there, and for good if they fail to load: each character counts as its
 * own syllable.
 */
const letters: Romanize = (text) => [...text];

const dismiss = () => api.dismissPluginLauncher();

/** Reads Chinese names. The tables for that are large, and loaded once such a name is there. */
function useRomanize(plugins: readonly PluginRecord[]): Romanize {
  // React calls a function that is passed to useState or to its setter, so both places wrap the
  // romanizer in another arrow function to have it stored.
  const [romanize, setRomanize] = useState<Romanize>(() => letters);
  const isNeeded = plugins.some((plugin) => /\p{Script=Han}/u.test(pluginName(plugin)));
  useEffect(() => {
    if (!isNeeded) return;
    // Depends on the boolean alone, so a newly read list that still has such names doesn't set off
    // another import. A failed import is ignored, and the names can still be found as they are
    // written.
    import('pinyin-pro').then(
      ({ pinyin }) =>
        setRomanize(() => (text: string) => pinyin(text, { toneType: 'none', type: 'array' })),
      () => {},
    );
  }, [isNeeded]);
  return romanize;
}

/** The plugins, read anew each time that the window appears. */
function usePlugins() {
  const [plugins, setPlugins] = useState<PluginRecord[]>([]);
  const [isLoading, setLoading] = useState(true);
  const [error, setError] = useState('');
  // A ref, because a second call must see the change at once and not after the next render. If the
  // window reports that it is shown while the first read still runs, the list is read once.
  const isReading = useRef(false);
  const read = async () => {
    if (isReading.current) return;
    isReading.current = true;
    setLoading(true);
    setError('');
    try {
      // Replaced only on success: after a failure, the plugins read earlier stay in the list
      // beside the error.
      setPlugins((await api.listPlugins()).plugins);
    } catch (failure) {
      setError(messageOf(failure));
    }
    isReading.current = false;
    setLoading(false);
  };
  return { plugins, isLoading, error, setError, read };
}

/**
 * Finds the window of a plugin, and opens it. The launcher's own window stays between its uses: it
 * starts afresh whenever it appears.
 */
export function PluginLauncher() {
  const { t } = useTranslator();
  const field = useRef<HTMLInputElement>(null);
  const { plugins, isLoading, error, setError, read } = usePlugins();
  const [query, setQuery] = useState('');
  const [selected, setSelected] = useState(0);
  const [opening, setOpening] = useState('');
  const [history, setHistory] = useState(readLaunchHistory);
  const results = rankLaunchablePlugins(plugins, query, history, useRomanize(plugins));
  const shown = results.slice(0, MAX_SHOWN);
  // The list can shrink below the selected index. With selected at 5 and 3 rows, this gives min(5,
  // 2) = 2; with no rows it gives 0, and shown[0] is undefined.
  const current = Math.min(selected, Math.max(0, shown.length - 1));

  // As an effect event it needs no place in the dependencies, so the effect below subscribes once
  // and still calls the latest version.
  const reset = useEffectEvent(() => {
    setQuery('');
    setSelected(0);
    // A successful launch leaves this set, so without clearing it here the rows would stay
    // disabled at the next appearance.
    setOpening('');
    setHistory(readLaunchHistory());
    field.current?.focus();
    void read();
    // The window may have been away while the user chose another theme.
    useAppStore
      .getState()
      .refreshSettings()
      .catch(() => {});
  });
  useEffect(() => {
    reset();
    return api.onPluginLauncherShown(() => reset());
  }, []);

  const open = async ({ id }: PluginRecord) => {
    // One launch at a time. A failure clears the mark so that the user can try again; after a
    // success it stays until the reset.
    if (opening) return;
    setOpening(id);
    setError('');
    try {
      await api.openPluginPanel(id);
      // Comes after the panel has opened, so that a failed attempt doesn't move the plugin up in
      // the history.
      recordPluginLaunch(id);
      await dismiss();
    } catch (failure) {
      setError(messageOf(failure));
      setOpening('');
    }
  };

  /** Large letters leave no room for all rows. */
  const select = (index: number) => {
    setSelected(index);
    // The row is already drawn, since only the selection changes, and 'nearest' doesn't move one
    // that is in full view. Pointer moves set the selection directly, without scrolling.
    const row = document.getElementById(optionId(shown[index]?.id ?? ''));
    row?.scrollIntoView({ block: 'nearest' });
  };
  const handleKey = (event: KeyboardEvent) => {
    // While an input method composes, Enter and the arrows belong to it. Key code 229 is what
    // browsers report for a key that the input method has taken.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };
    // Undefined for keys other than the two arrows. Adding the length below keeps the remainder
    // from going negative: with 7 rows, up from row 0 gives (0 - 1 + 7) % 7 = 6, and down from row
    // 6 gives 0.
    const step = steps[event.key];
    const result = shown[current];
    if (event.key === 'Escape') dismiss().catch(() => {});
    else if (!result) return;
    else if (event.key === 'Enter') void open(result);
    else if (step) select((current + step + shown.length) % shown.length);
    else return;
    // Reached only by keys handled above, so the arrows don't move the text cursor, while ordinary
    // typing still gets to the field.
    event.preventDefault();
  };

  const emptyKey = query.trim() ? 'pluginLauncher.noResults' : 'pluginLauncher.empty';
  const result = shown[current];
  return (
    <main className="plugin-launcher" aria-label={t('pluginLauncher.title')}>
      <div className="plugin-launcher-search">
        <SearchIcon />
        <input
          ref={field}
          role="combobox"
          aria-expanded={shown.length > 0}
          aria-controls={LIST_ID}
          aria-activedescendant={result && optionId(result.id)}
          aria-label={t('pluginLauncher.placeholder')}
          placeholder={t('pluginLauncher.placeholder')}
          autoComplete="off"
          autoCorrect="off"
          autoCapitalize="off"
          spellCheck={false}
          value={query}
          onChange={({ target }) => {
            setQuery(target.value);
            // A new query ranks the list anew, so the selection returns to the best match.
            setSelected(0);
          }}
          onKeyDown={handleKey}
        />
        <span>{shortcutLabel('openPluginLauncher')}</span>
      </div>
      <div
        id={LIST_ID}
        role="listbox"
        aria-label={t('pluginLauncher.title')}
        className={joinClassNames('plugin-launcher-list', opening && 'is-opening')}
      >
        {shown.map((plugin, index) => (
          <button
            key={plugin.id}
            id={optionId(plugin.id)}
            type="button"
            role="option"
            tabIndex={-1}
            aria-selected={index === current}
            disabled={opening !== ''}
            onPointerMove={() => setSelected(index)}
            onClick={() => void open(plugin)}
          >
            <span className="plugin-launcher-letter" aria-hidden="true">
              {nameGlyph(pluginName(plugin))}
            </span>
            <strong className="truncate">{pluginName(plugin)}</strong>
            <span className="truncate">{plugin.description || plugin.id}</span>
            <ArrowIcon />
          </button>
        ))}
        {shown.length === 0 && (
          <p role="status">
            <PlugIcon />
            {t(isLoading ? 'pluginLauncher.loading' : emptyKey)}
          </p>
        )}
      </div>
      <footer>
        <span>{t('pluginLauncher.navigateHint')}</span>
        <span>{t('pluginLauncher.openHint')}</span>
        <span>{t('pluginLauncher.dismissHint')}</span>
        {error && (
          <span role="alert" className="truncate">
            {error}
          </span>
        )}
      </footer>
    </main>
  );
}
