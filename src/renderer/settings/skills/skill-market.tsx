/*
 * Lets the user search built-in and remote skills, read the whole document of one, and install it
 * for all projects. The built-in sources and the user's own go together into each search, whose
 * results become rows; a click on a row's button puts its skill into the state that the sheet
 * reads from. The sheet then fetches the document, builds a preview from it, and offers to install
 * only once that preview is there and not too large. A successful install leaves the market by the
 * same way as the back button.
 */
import { ChartColumn } from 'lucide-react';
import { useCallback, useMemo, useState } from 'react';
import { showErrorToast, useTask } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import {
  Button,
  CodeIcon,
  DiagramIcon,
  EditIcon,
  type Icon,
  Notice,
  ReadIcon,
  scaledIcon,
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
  useAnswer,
  useMarket,
} from '#renderer/market';
import {
  BUILTIN_SKILL_MARKET_SOURCES,
  buildSkillPreview,
  builtinSkills,
  type SkillCatalogEntry,
  sanitizeSkillMarketSources,
} from '#shared/catalogues';
import { messageOf } from '#shared/errors';
import { legible, legibleName } from '#shared/legible';
import { GLOBAL_SCOPE } from '#shared/projects';
import { InstallButton, InstallFooter } from '../capabilities/install-buttons.tsx';
import { useMarketSources } from '../capabilities/market-sources.ts';
import { saySuccess } from '../capabilities/use-capability-data.ts';
import { classifyMarketFetchError, FAILURES, sourcesWarning } from './market-failures.ts';

/** By category, in the order of the tabs. */
const ICONS: Record<string, Icon> = {
  workflow: DiagramIcon,
  writing: EditIcon,
  coding: CodeIcon,
  data: scaledIcon(ChartColumn),
  docs: ReadIcon,
};
/**
 * The order of the tabs. Each word is also the end of a text key, 'settings.sklm.category.' and
 * the word, so a new one needs a text and should get an icon above.
 */
const SKILL_MARKET_CATEGORIES = ['workflow', 'writing', 'coding', 'data', 'docs'] as const;
/**
 * Gives the word back with its narrow type, or undefined for a category that has no text of its
 * own.
 */
const isCategory = (word: string) => SKILL_MARKET_CATEGORIES.find((category) => category === word);

/**
 * The name under which the user's own sources are stored; with another one, the sources saved so
 * far would not be found.
 */
const SKILL_MARKET_SOURCES_KEY = 'wexa.skill-market.sources.v1';

const TEXTS = marketTextsOf('settings.sklm');

type Skill = SkillCatalogEntry & { name: string };
/**
 * Lists may leave the name empty. The id steps in here once, so that rows, search texts and the
 * sheet can count on a name.
 */
const named = (entry: SkillCatalogEntry): Skill => ({ ...entry, name: entry.name || entry.id });
const textsOf = ({ name, description, author }: Skill) => [name, description, author];

function SkillCategoryIcon({ skill }: { skill: Skill | undefined }) {
  // Only the first category counts. A skill without one, or with an unknown one, gets the icon for
  // reading.
  const Mark = ICONS[skill?.categories?.[0] ?? ''] ?? ReadIcon;
  return <Mark size={15} />;
}

/** Skills to find, read and install. */
export function SkillMarket(props: { installedIds: readonly string[]; onBack(): void }) {
  const { installedIds, onBack } = props;
  const { t } = useTranslator();
  const [choice, onChoose] = useState(EVERYTHING);
  // Holds the whole entry and not just its id, so the sheet does not depend on the row still being
  // in the list.
  const [open, setOpen] = useState<Skill>();
  // Sources that the user added. They pass through the sanitizer, while the built-in ones are put
  // in front of them below and cannot be removed through this store.
  const own = useMarketSources({
    storageKey: SKILL_MARKET_SOURCES_KEY,
    sanitize: sanitizeSkillMarketSources,
    unsafe: 'settings.sklm.sourceUnsafe',
  });
  // Keeps the same array between renders, because the search and the rows below are rebuilt
  // whenever it changes. Built-in sources come first, so they win when a source is looked up by
  // its id.
  const sources = useMemo(() => [...BUILTIN_SKILL_MARKET_SOURCES, ...own.sources], [own.sources]);
  // These texts come from the translator, so the list is built anew when the language function
  // changes.
  const builtIn = useMemo(() => builtinSkills({ text: t }).map(named), [t]);

  // A new function whenever the sources or the language change, since both shape the answer.
  const search = useCallback(
    async (query: string) => {
      // Asks quickly first. If the answer still has pending sources, it carries a way to ask the
      // same query again without haste: one pending source gives a function in 'rest', none gives
      // undefined.
      const ask = async (quick: boolean): Promise<MarketAnswer<Skill>> => {
        const answer = await api.searchSkillMarket(query, sources, { quick });
        return {
          entries: answer.entries.map(named),
          warning: sourcesWarning(answer),
          rest: answer.pendingSources.length > 0 ? () => ask(false) : undefined,
        };
      };
      // The message is put together here, with the general text first and the cause after it,
      // because the market gets no more than the error itself. Failures of single sources do not
      // come this way; they are in the warning.
      return ask(true).catch((error) => {
        const detail = t('settings.sklm.failureDetail') + messageOf(error);
        throw new Error(`${t('settings.sklm.remoteErrorQuery')} · ${detail}`);
      });
    },
    [sources, t],
  );
  const market = useMarket<Skill>({ choice, onChoose, builtIn, textsOf, search });

  const rowOf = useCallback(
    (skill: Skill): MarketRow => {
      // A source that was removed since is not found, and its skills then carry the general remote
      // badge. A skill without a source id shows no source at all.
      const source = sources.find(({ id }) => id === skill.sourceId);
      // The check comes before the text key is built, so an unknown word from a remote list shows
      // no category instead of asking for a text that is not there.
      const category = isCategory(skill.categories?.[0] ?? '');
      return {
        mark: <SkillCategoryIcon skill={skill} />,
        isVerified: skill.verified === true,
        object: skill.author || skill.id,
        facts: [
          skill.sourceId && (source?.name ?? t('settings.sklm.remoteBadge')),
          category && t(`settings.sklm.category.${category}`),
        ],
        description: skill.description,
        action: (
          <InstallButton
            area="settings.sklm"
            name={skill.name}
            isInstalled={installedIds.includes(skill.id)}
            homepage={skill.homepage}
            onClick={() => setOpen(skill)}
          />
        ),
      };
    },
    [installedIds, sources, t],
  );
  return (
    <MarketPage
      texts={TEXTS}
      sources={[
        ...BUILTIN_SKILL_MARKET_SOURCES.map((source) => ({
          ...source,
          kind: 'GitHub',
          isBuiltIn: true,
        })),
        ...own.sources,
      ]}
      kinds={[{ value: 'catalog', label: t('settings.mcpMarket.kindCatalog') }]}
      onAdd={({ name, url }) => own.add({ name, url })}
      onRemove={own.remove}
      onBack={onBack}
    >
      <MarketView
        market={market}
        texts={TEXTS.view}
        categories={SKILL_MARKET_CATEGORIES}
        nameOfCategory={(word) => {
          // Unlike in the rows, an unknown word is shown here as it is.
          const category = isCategory(word);
          return category ? t(`settings.sklm.category.${category}`) : word;
        }}
        rowOf={rowOf}
        onOpen={setOpen}
        openId={open?.id}
      />
      <SkillPreviewSheet
        skill={open}
        isInstalled={open !== undefined && installedIds.includes(open.id)}
        onClose={() => setOpen(undefined)}
        onInstalled={onBack}
      />
    </MarketPage>
  );
}

/** The whole document of a skill. What is installed is exactly what it shows. */
function SkillPreviewSheet(props: {
  /**
   * Undefined while no skill is chosen. The sheet stays mounted and closed then, so everything
   * below has to cope without one.
   */
  skill: Skill | undefined;
  isInstalled: boolean;
  onClose(): void;
  onInstalled(): void;
}) {
  const { skill, isInstalled, onClose, onInstalled } = props;
  const { t } = useTranslator();
  const { isBusy, run } = useTask();
  // Refuses without a skill, which also narrows the type for the two calls below. The preview is
  // built from the document together with the list entry.
  const read = useCallback(async () => {
    if (!skill) throw new Error('there is no skill to read');
    return buildSkillPreview(await api.fetchSkillMarketDocument(skill), skill);
  }, [skill]);
  // The id of the skill stands for the question, and retry asks the same one again.
  const { value: preview, error, isLoading, retry } = useAnswer(skill?.id, read);
  // The classifier answers 'network' to whatever it does not know, so the absence of an error has
  // to be told apart before it is called.
  const failure = error === undefined ? undefined : classifyMarketFetchError(error);
  const install = () =>
    run(async () => {
      // The button is not ready without a preview, but the types do not know that.
      if (!skill || !preview) return;
      const { name, description, body } = preview;
      // Name, description and body come from the document that was read, and only the id from the
      // list, so a list that describes the skill otherwise has no say in what is saved.
      const fields = { id: skill.id, name, description, body, enabled: true };
      await api.createUserSkill({ ...fields, level: 'global', scope: GLOBAL_SCOPE });
      saySuccess('settings.sklm.installSuccess', { name });
      onInstalled();
    });
  const detail = messageOf(error);
  // Lists may describe a skill otherwise than its own document, which the agent reads.
  const shown = preview ?? skill;
  // Undefined without a failure, and also for 'network', which has no hint; the notice then shows
  // only the detail.
  const hint = failure && FAILURES[failure].hint;
  return (
    <MarketSheet
      open={skill !== undefined}
      busy={isBusy}
      name={shown?.name ?? ''}
      mark={<SkillCategoryIcon skill={skill} />}
      verifiedLabel={skill?.verified && t('settings.sklm.verified')}
      facts={[shown?.description, skill?.author]}
      onClose={onClose}
      footer={
        <InstallFooter
          area="settings.sklm"
          isInstalled={isInstalled}
          isBusy={isBusy}
          isReady={preview !== undefined && !preview.tooLarge}
          onClose={onClose}
          onInstall={() => void install().catch(showErrorToast)}
        />
      }
    >
      <SheetSection title={t('settings.sklm.willInstall')}>
        <code className="market-target">{legibleName(skill?.url ?? '')}</code>
      </SheetSection>
      {skill?.notes && (
        <div className="market-notes">
          <p>{legible(t('settings.sklm.notes') + skill.notes)}</p>
        </div>
      )}
      <SheetSection title={t('settings.sklm.preview')}>
        {isLoading && <p role="status">{t('common.loading')}</p>}
        {failure && (
          <Notice
            tone="error"
            title={t(FAILURES[failure].document)}
            actions={
              <Button size="sm" disabled={isBusy} onClick={retry}>
                {t('settings.sklm.retryPreview')}
              </Button>
            }
          >
            {hint && t(hint)} {detail && `${t('settings.sklm.failureDetail')}${detail}`}
          </Notice>
        )}
        {preview?.tooLarge && <Notice tone="warning" title={t('settings.sklm.documentTooLarge')} />}
        {preview?.isPartial && (
          <Notice
            tone="warning"
            title={t('settings.sklm.documentPartial')}
            actions={
              <Button size="sm" disabled={isBusy} onClick={retry}>
                {t('settings.sklm.retryPreview')}
              </Button>
            }
          />
        )}
        {preview && <pre className="market-document">{legible(preview.body)}</pre>}
      </SheetSection>
    </MarketSheet>
  );
}
