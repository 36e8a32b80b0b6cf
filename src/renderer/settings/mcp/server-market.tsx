/*
 * Lists MCP servers from the built-in catalog and from the market sources, and installs a chosen
 * one at the global level. The sources feed the search, which goes to useMarket along with the
 * built-in entries, and rowOf turns an entry into a row of the view. Choosing an entry puts it in
 * `open`, which the install sheet shows. The sheet makes a server record from the entry and the
 * typed values, checks that its id is still free and saves it. A finished install leaves the
 * market through onBack, whereas closing the sheet only clears `open`.
 */
import { Database } from 'lucide-react';
import { useCallback, useMemo, useState } from 'react';
import { useTask } from '#renderer/commands';
import { api, translator, useTranslator } from '#renderer/foundation';
import {
  FetchIcon,
  Field,
  type Icon,
  PasswordInput,
  PlanIcon,
  ReadIcon,
  scaledIcon,
  ToolIcon,
} from '#renderer/kit';
import {
  EVERYTHING,
  type MarketAnswer,
  MarketPage,
  type MarketRow,
  MarketSheet,
  MarketView,
  marketTextsOf,
  SheetSection,
  useMarket,
} from '#renderer/market';
import {
  builtinMcpServers,
  CATALOG_CATEGORIES,
  type CatalogCategory,
  DEFAULT_MARKET_SOURCE,
  entryText,
  instantiateCatalogEntry,
  type McpCatalogEntry,
  missingInputs,
  sanitizeMarketSources,
  targetLine,
} from '#shared/catalogues';
import { legible } from '#shared/legible';
import { GLOBAL_SCOPE } from '#shared/projects';
import { InstallButton, InstallFooter } from '../capabilities/install-buttons.tsx';
import { useMarketSources } from '../capabilities/market-sources.ts';
import { saySuccess } from '../capabilities/use-capability-data.ts';
import { ProgramIcon } from './server-status.tsx';

/**
 * Being a Record over CatalogCategory, it fails to compile when a category is added without an
 * icon.
 */
const ICONS: Record<CatalogCategory, Icon> = {
  devtools: ToolIcon,
  web: FetchIcon,
  docs: ReadIcon,
  data: scaledIcon(Database),
  productivity: PlanIcon,
};

const MCP_MARKET_SOURCES_KEY = 'wexa.mcp-market.sources.v1';

const TEXTS = marketTextsOf('settings.mcpMarket');
/**
 * loadMore must come after the spread, so that it wins over a text of the same name there.
 */
const VIEW_TEXTS = { ...TEXTS.view, loadMore: 'settings.mcpMarket.loadMore' } as const;
/**
 * Serves twice: for the kind shown with a listed source and for the kinds offered when one is
 * added.
 */
const SOURCE_KINDS = {
  registry: 'settings.mcpMarket.kindRegistry',
  catalog: 'settings.mcpMarket.kindCatalog',
} as const;

/**
 * Stands outside the component, so useMarket gets the same function at every render.
 */
const textsOf = ({ name, description, author }: McpCatalogEntry) => [name, description, author];

function McpEntryIcon({ entry }: { entry: McpCatalogEntry | undefined }) {
  // Only the first category counts: an entry with data and web gets the icon of data.
  const [category] = entry?.categories ?? [];
  // Without a category the transport decides. No entry at all, as when the sheet is closed, ends
  // at ProgramIcon.
  const Mark = category ? ICONS[category] : entry?.transport === 'http' ? FetchIcon : ProgramIcon;
  return <Mark size={15} />;
}

/** MCP servers to find and install. */
export function McpMarket(props: { installedIds: readonly string[]; onBack(): void }) {
  const { installedIds, onBack } = props;
  const { t } = useTranslator();
  const [choice, onChoose] = useState(EVERYTHING);
  const [open, setOpen] = useState<McpCatalogEntry>();
  const { sources, add, remove } = useMarketSources({
    storageKey: MCP_MARKET_SOURCES_KEY,
    sanitize: sanitizeMarketSources,
    unsafe: 'settings.mcpMarket.sourceUnsafe',
  });
  const builtIn = useMemo(() => builtinMcpServers({ text: t }), [t]);
  // The default source has a translated name and the others their own. An id that is no longer
  // among the sources, or none, falls back to the general remote label.
  const nameOfSource = useCallback(
    (id: string | undefined) =>
      id === DEFAULT_MARKET_SOURCE.id
        ? t('settings.mcpMarket.officialSource')
        : (sources.find((source) => source.id === id)?.name ?? t('settings.mcpMarket.remoteBadge')),
    [sources, t],
  );

  // Depends on `sources`, so a search after one was added or removed asks the new list.
  const search = useCallback(
    async (query: string, more: boolean) => {
      // Asks the registry once. While sources are pending, the answer carries `rest`, which
      // repeats the same query without `quick` to get what they still owe. A request for more
      // starts without `quick`.
      const ask = async (quick: boolean): Promise<MarketAnswer<McpCatalogEntry>> => {
        const answer = await api.searchMcpMarketRegistry(query, sources, { more, quick });
        const { entries, failedSources, pendingSources, exhausted } = answer;
        const isPartial = pendingSources.length > 0;
        const names = failedSources.join(', ');
        // Failed sources are an error only if nothing was found and nobody is still pending. With
        // two sources, one failed and the other giving three entries, the entries are shown with a
        // warning that names the failed one. No entries and no failure is simply an empty result.
        if (entries.length === 0 && names && !isPartial) {
          throw new Error(`${t('settings.mcpMarket.remoteError')} (${names})`);
        }
        return {
          entries,
          hasMore: !exhausted,
          warning: names ? { title: t('settings.sklm.remotePartial', { names }) } : undefined,
          rest: isPartial ? () => ask(false) : undefined,
        };
      };
      // Asking once more for the next part would bring the one after it.
      return ask(!more);
    },
    [sources, t],
  );
  const market = useMarket<McpCatalogEntry>({ choice, onChoose, builtIn, textsOf, search });

  const { foundIds } = market;
  // Depends on installedIds, so the button of a row changes once its server is installed.
  const rowOf = useCallback(
    (entry: McpCatalogEntry): MarketRow => {
      const [category] = entry.categories ?? [];
      // Only entries in foundIds name their source. The notes stand in where an entry has no
      // description.
      return {
        mark: <McpEntryIcon entry={entry} />,
        isVerified: entry.verified === true,
        object: targetLine(entry),
        facts: [
          foundIds.has(entry.id) ? nameOfSource(entry.sourceId) : undefined,
          category && t(`settings.mcpMarket.category.${category}`),
        ],
        description: entry.description ?? entry.notes,
        action: (
          <InstallButton
            area="settings.mcpMarket"
            name={entry.name}
            isInstalled={installedIds.includes(entry.id)}
            homepage={entry.homepage}
            onClick={() => setOpen(entry)}
          />
        ),
      };
    },
    [installedIds, foundIds, nameOfSource, t],
  );
  // The sheet is keyed by the id of the open entry, so opening another or closing it drops the
  // typed values and the refusal. Without the key, what was typed for one server could appear in
  // the form of the next, where two inputs share a name.
  return (
    <MarketPage
      texts={TEXTS}
      sources={sources.map((source) => ({
        ...source,
        name: nameOfSource(source.id),
        kind: t(SOURCE_KINDS[source.kind]),
        isBuiltIn: source.builtin === true,
      }))}
      kinds={[
        { value: 'registry', label: t(SOURCE_KINDS.registry) },
        { value: 'catalog', label: t(SOURCE_KINDS.catalog) },
      ]}
      onAdd={add}
      onRemove={remove}
      onBack={onBack}
    >
      <MarketView
        market={market}
        texts={VIEW_TEXTS}
        categories={CATALOG_CATEGORIES}
        nameOfCategory={(category) =>
          t(`settings.mcpMarket.category.${category as CatalogCategory}`)
        }
        rowOf={rowOf}
        onOpen={setOpen}
        openId={open?.id}
      />
      <McpInstallSheet
        key={open?.id}
        entry={open}
        source={open?.sourceId && nameOfSource(open.sourceId)}
        isInstalled={open !== undefined && installedIds.includes(open.id)}
        onClose={() => setOpen(undefined)}
        onInstalled={onBack}
      />
    </MarketPage>
  );
}

/**
 * Shows the command that will run or the address that is asked, and takes the values that it needs.
 */
function McpInstallSheet(props: {
  /**
   * Undefined keeps the sheet closed.
   */
  entry: McpCatalogEntry | undefined;
  /** The market that offers the server, when it is not built in. */
  source: string | undefined;
  isInstalled: boolean;
  onClose(): void;
  /**
   * Called only after the server was saved; onClose is for leaving without that.
   */
  onInstalled(): void;
}) {
  const { entry, source, isInstalled, onClose, onInstalled } = props;
  const { t } = useTranslator();
  const { isBusy, run } = useTask();
  // Holds only what the user has typed. An untouched input has no key here and shows its default
  // value.
  const [values, setValues] = useState<Record<string, string>>({});
  // Set by the first install that does not succeed and kept until the sheet is mounted anew, so no
  // field is marked as missing before the user has tried.
  const [wasRefused, setRefused] = useState(false);
  const inputs = entry?.requiredEnv ?? [];
  // Worked out again at each render, so the marks follow the values as they are typed.
  const missing = wasRefused && entry ? missingInputs(entry, values) : [];
  const install = async () => {
    if (!entry) return;
    const isDone = await run(async () => {
      // Comes first because the check below needs the id of the finished server.
      const server = instantiateCatalogEntry(entry, values);
      // Only the global level is asked, as the server is saved there; a project's server with the
      // same id does not stop the install.
      const { servers } = await api.listMcpServers({ level: 'global' });
      // Saving would write over a server that was set up meanwhile.
      if (servers.some(({ id }) => id === server.id)) {
        throw new Error(translator.t('settings.mcpDuplicate'));
      }
      // Level and scope stand after the spread, so they win over whatever the entry brought along.
      await api.upsertMcpServer({ ...server, level: 'global', scope: GLOBAL_SCOPE });
      saySuccess('settings.mcpMarket.installSuccess', { name: entry.name });
    });
    if (isDone) onInstalled();
    else setRefused(true);
  };
  // A field shows its value openly only while that equals a non-empty default. With the default
  // "main" and nothing typed, isPublic is true; typing "main2" makes it false. Emptying the field
  // stores an empty string, which ?? keeps, so the default does not jump back in.
  return (
    <MarketSheet
      open={entry !== undefined}
      busy={isBusy}
      name={entry?.name ?? ''}
      mark={<McpEntryIcon entry={entry} />}
      verifiedLabel={entry?.verified && t('settings.mcpMarket.verified')}
      facts={[entry?.description, entry?.author, source]}
      onClose={onClose}
      footer={
        <InstallFooter
          area="settings.mcpMarket"
          isInstalled={isInstalled}
          isBusy={isBusy}
          isReady
          onClose={onClose}
          onInstall={install}
        />
      }
    >
      <SheetSection title={t('settings.mcpMarket.willRun')}>
        <code className="market-target">{entry && entryText(entry)}</code>
      </SheetSection>
      {(entry?.prerequisites || entry?.notes) && (
        <div className="market-notes">
          {entry.prerequisites && entry.prerequisites.length > 0 && (
            <p>{legible(t('settings.mcpMarket.prerequisites') + entry.prerequisites.join('; '))}</p>
          )}
          {entry.notes && <p>{legible(t('settings.mcpMarket.notes') + entry.notes)}</p>}
        </div>
      )}
      {inputs.length > 0 && (
        <SheetSection title={t('settings.mcpMarket.requiredValues')}>
          <div className="market-values">
            {inputs.map(({ name, description = '', optional, defaultValue = '' }) => (
              <Field
                key={name}
                label={name}
                note={[
                  description && legible(description),
                  optional && t('settings.mcpMarket.optionalHint'),
                ]
                  .filter(Boolean)
                  .join(' · ')}
              >
                <PasswordInput
                  showLabel={t('settings.platformShowToken')}
                  hideLabel={t('settings.platformHideToken')}
                  isPublic={defaultValue !== '' && (values[name] ?? defaultValue) === defaultValue}
                  autoComplete="off"
                  placeholder={defaultValue || name}
                  aria-invalid={missing.includes(name)}
                  value={values[name] ?? defaultValue}
                  onChange={({ target }) => setValues({ ...values, [name]: target.value })}
                />
              </Field>
            ))}
          </div>
        </SheetSection>
      )}
    </MarketSheet>
  );
}
